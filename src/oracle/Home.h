// Oracle homes: where the entry points of connections come from. One is the direct protocol;
// each of the others is an installed client library.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "oci/OciTable.h"

namespace lumaris {

class TOCIEnvironment;
struct TOci7Table;

// Answers what a caller must know of the client that it works with. A client home is loaded
// by its first environment.
class TOracleHome : public std::enable_shared_from_this<TOracleHome> {
public:
    // `library` is handed to the loader as it is. Without one it is looked for in the folder
    // `path`, and for the home without a name where the loader looks.
    TOracleHome(std::string name, std::string path, std::string library = {})
        : Name(std::move(name)), Path(std::move(path)), library_(std::move(library)) {}
    // The direct protocol behind `table`.
    explicit TOracleHome(const TOciTable& table) : Name("Direct"), version_(9200), direct_(&table) {}

    // A client library that is in the process already.
    TOracleHome(std::string name, const TOciTable& api, uint16_t version, std::shared_ptr<TOci7Table> oci7 = nullptr);

    const std::string Name;
    const std::string Path;

    // Loads the client library and finds out what it is. Raises EError that says which file,
    // and what is wrong with it. A later call tries again.
    void Init();

    bool IsDirect() const { return direct_; }
    // The call interfaces on offer. The direct protocol has only the newer one.
    bool HasOCI8() const { return direct_ || hasOCI8_; }
    bool HasOCI7() const { return oci7_ != nullptr; }
    // Raises "Need Oracle 9 Call Interface" and the like, unless the client is of that release.
    void CheckRelease(uint16_t version, const char* name) const;
    // Whether the client has what came with a release; the direct protocol has it all.
    bool Has(uint16_t version) const { return direct_ || version_ >= version; }
    uint16_t Version() const { return version_; }  // 19300; the direct protocol stands for 9200
    const std::string& VersionText() const { return versionText_; }

    // An environment whose texts are UTF-16 or UTF-8, shared by all who ask for the same.
    // `oldStyle` works through the interface of release 7. A port is for notifications. A `unique`
    // one is new, and for this caller alone.
    std::shared_ptr<TOCIEnvironment> GetEnvironment(bool unicode, int32_t port = 0, bool oldStyle = false,
                                                    bool unique = false);

    // One that somebody else has made, and frees.
    std::shared_ptr<TOCIEnvironment> GetEnvironmentByHandle(void* handle);

    const TOciTable& API() const { return direct_ ? *direct_ : api_; }
    const TOci7Table* API7() const { return oci7_.get(); }

private:
    friend class TOracleHomes;
    void* Open();
    void ProbeVersion(void* library);

    std::mutex mutex_;
    std::string library_;
    std::string versionText_ = "9.2.0.0.0";
    uint16_t version_ = 0;
    bool hasOCI8_ = false;
    const TOciTable* direct_ = nullptr;
    TOciTable api_;
    std::shared_ptr<TOci7Table> oci7_;
    // A client's environment is dear, and stays for the next connection.
    std::vector<std::shared_ptr<TOCIEnvironment>> kept_;
    std::vector<std::weak_ptr<TOCIEnvironment>> environments_;
};

using THomeRef = std::shared_ptr<TOracleHome>;

// The homes of the process. The first one has no name: ORACLE_HOME and OCIDLL, the path of a
// library, describe it. Others come with the folders that connections name.
class TOracleHomes {
public:
    static TOracleHomes& Instance();

    void SetDirectTable(const TOciTable* table);
    THomeRef GetDirectHome();  // raises "OCI is not loaded." before SetDirectTable
    // "" gives the default home, other names those homes or folders; unknown ones raise
    // "Invalid Oracle Home: " and the name.
    THomeRef GetHome(const std::string& name);
    THomeRef FindHome(const std::string& name);  // null for unknown names
    THomeRef AddHome(THomeRef home);
    void SetDefault(const THomeRef& home);  // one of the list
    size_t Count();

    // Forgets all homes. What still works with one keeps it; the next question reads the
    // environment's variables again.
    void ReleaseAll();

private:
    void Detect();

    std::recursive_mutex mutex_;
    std::vector<THomeRef> homes_;
    THomeRef default_;
    THomeRef direct_;
};

// Hands over the entry points of the direct protocol, once, before the first connection.
// The table must stay where it is.
inline void SetDirectTable(const TOciTable* table) { TOracleHomes::Instance().SetDirectTable(table); }

}  // namespace lumaris
