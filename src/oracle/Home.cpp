/*
 * Loads Oracle client libraries and hands out the environments made from them. The list turns a
 * name into a home without loading anything; the first request for an environment runs Init, which
 * opens the library, works out its release and fills the tables of entry points. Environments are
 * shared through weak references, and a client home also holds strong ones to those it may share
 * again. Each home has a plain mutex, the list a recursive one.
 */
#include "oracle/Home.h"

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "base/Text.h"
#include "oracle/Contexts.h"
#include "oracle/Oci7Table.h"

namespace lumaris {

namespace {

// The releases that groups of entry points came with.
struct TGroup {
    enum : uint16_t { Base = 0, Objects = 0, V81 = 8100, V90 = 9000, V100 = 10000 };
};

// What a library calls an entry; null for those that only the direct protocol has.
const char* SymbolOf(std::string_view entry) {
    constexpr std::pair<std::string_view, const char*> others[] = {
        {"OCIAttrGet1", "OCIAttrGet"},
        {"OCIAttrGet2", "OCIAttrGet"},
        {"OCIAttrSet1", "OCIAttrSet"},
        {"OCIAttrSet2", "OCIAttrSet"},
        {"OCIExtProcGetEnv", "ociepgoe"},
        {"OCIExtProcAllocCallMemory", "ociepacm"},
        {"OCIExtProcRaiseExcpWithMsg", "ociepmsg"},
        {"OCIStmtPrepare3", nullptr},
        {"OCIObjectPtr", nullptr},
        {"OCIObjectPin2", nullptr},
        {"OCIPStreamFromXMLType", nullptr},
        {"OCIPStreamRead", nullptr},
        {"OCIPStreamClose", nullptr},
    };
    for (auto& [name, symbol] : others)
        if (name == entry) return symbol;
    // dlsym needs a closing zero, which a string_view doesn't promise; it is there because
    // LinkLibrary passes string literals.
    return entry.data();
}

// Fills an entry, or leaves the one that raises "OCI function is not linked".
template <class F>
void Link(F& entry, void* library, const char* symbol) {
    void* address = symbol ? dlsym(library, symbol) : nullptr;
    // Copies the bits, since C++ doesn't guarantee a cast from an object pointer to a function
    // pointer.
    if (address) std::memcpy(&entry, &address, sizeof address);
}

// The version decides before the symbol does: a 9200 client gets the groups up to V90, and its
// V100 entries keep their defaults even if the library exports them.
TOciTable LinkLibrary(void* library, uint16_t version) {
    TOciTable table;
#define LUMARIS_LINK(group, result, name, arguments) \
    if (version >= TGroup::group) Link(table.name, library, SymbolOf(#name));
    LUMARIS_OCI_ENTRIES(LUMARIS_LINK)
#undef LUMARIS_LINK
    return table;
}

// The result is never null, which is how Init knows that a release 7 client, having no OCI8, is
// loaded already.
std::shared_ptr<TOci7Table> LinkOCI7(void* library) {
    auto table = std::make_shared<TOci7Table>();
#define LUMARIS_LINK(name, arguments) Link(table->name, library, #name);
    LUMARIS_OCI7_ENTRIES(LUMARIS_LINK)
#undef LUMARIS_LINK
    return table;
}

std::string Variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

constexpr const char* DefaultLibrary = "libclntsh.so";

// The library of an installed client: in "lib", or in the folder itself.
std::string FindLibrary(const std::string& home) {
    namespace fs = std::filesystem;
    // With the error codes, a folder that doesn't exist counts as one without a library, and the
    // search moves on.
    for (const fs::path& folder : {fs::path(home) / "lib", fs::path(home)}) {
        std::error_code error;
        if (fs::exists(folder / DefaultLibrary, error)) return folder / DefaultLibrary;
        // Some installations only have "libclntsh.so.19.1".
        std::string newest;
        for (auto& entry : fs::directory_iterator(folder, error)) {
            std::string name = entry.path().filename();
            if (name.starts_with(DefaultLibrary)) newest = std::max(newest, name);
        }
        if (!newest.empty()) return folder / newest;
    }
    return {};
}

}  // namespace

// --- One home ---

TOracleHome::TOracleHome(std::string name, const TOciTable& api, uint16_t version, std::shared_ptr<TOci7Table> oci7)
    : Name(std::move(name)), version_(version), hasOCI8_(version >= 8000), api_(api), oci7_(std::move(oci7)) {}

// Tries the library given or loaded before, then the one found in Path. Only the home without a
// name falls back on the loader's own search; for a named one that could load a client from some
// other folder.
void* TOracleHome::Open() {
    std::string library = library_;
    if (library.empty() && !Path.empty()) library = FindLibrary(Path);
    if (library.empty() && !Name.empty()) throw EError("OCI is not found: " + Path);
    if (library.empty()) library = DefaultLibrary;
    if (void* handle = dlopen(library.c_str(), RTLD_LAZY | RTLD_LOCAL)) {
        library_ = library;
        return handle;
    }
    // Read once and kept, because a second dlerror would return null.
    std::string reason = dlerror();
    if (!reason.starts_with(library)) reason = library + ": " + reason;
    throw EError("Cannot load OCI: " + reason);
}

void TOracleHome::ProbeVersion(void* library) {
    auto has = [&](const char* name) { return dlsym(library, name) != nullptr; };
    if (!has("OCIHandleAlloc") && !has("olog")) {
        throw EError("Cannot load OCI: " + library_ + ": it has no OCI functions");
    }
    // The initial text is that of the direct protocol; it must go, as the search below fills only
    // an empty one.
    versionText_.clear();
    void (*clientVersion)(int32_t*, int32_t*, int32_t*, int32_t*, int32_t*) = nullptr;
    Link(clientVersion, library, "OCIClientVersion");
    if (clientVersion) {
        std::array<int32_t, 5> v{};
        clientVersion(&v[0], &v[1], &v[2], &v[3], &v[4]);
        if (v[0] >= 10) versionText_ = Format("%d.%d.%d.%d.%d", v[0], v[1], v[2], v[3], v[4]);
    }
    // Newest first, and the first sign found wins: a library with OCIStmtFetch2 but none of those
    // before it counts as 9.0. The check at the top ensures that at least one sign matches.
    constexpr std::pair<const char*, const char*> signs[] = {
        {"OCIArrayDescriptorFree", "11.1.0.0.0"}, {"OCIClientVersion", "10.2.0.0.0"},
        {"OCILobWrite2", "10.1.0.0.0"},           {"OCISessionPoolCreate", "9.2.0.0.0"},
        {"OCIStmtFetch2", "9.0.0.0.0"},           {"OCIEnvCreate", "8.1.0.0.0"},
        {"OCIHandleAlloc", "8.0.0.0.0"},          {"olog", "7.3.0.0.0"}};
    for (auto& [name, text] : signs)
        if (versionText_.empty() && has(name)) versionText_ = text;
    version_ = VersionTextToNumber(versionText_);
}

void TOracleHome::Init() {
    std::lock_guard lock(mutex_);
    // True for the direct home and for one loaded before. If Open or ProbeVersion raises, neither
    // interface is set yet, so a later call starts over.
    if (HasOCI8() || HasOCI7()) return;
    void* library = Open();
    ProbeVersion(library);
    hasOCI8_ = version_ >= 8000;
    if (hasOCI8_) api_ = LinkLibrary(library, version_);
    oci7_ = LinkOCI7(library);
}

void TOracleHome::CheckRelease(uint16_t version, const char* name) const {
    // A client home that isn't loaded yet fails here too, so Init must come first.
    if (!HasOCI8() || (!direct_ && version_ < version)) throw EError(Format("Need Oracle %s Call Interface", name));
}

std::shared_ptr<TOCIEnvironment> TOracleHome::GetEnvironment(bool unicode, int32_t port, bool oldStyle, bool unique) {
    // Comes before the lock because Init takes the same mutex, which isn't recursive, and before
    // HasOCI8, which is known only once the client is loaded. A 7.3 client then turns each request
    // into an old-style one.
    Init();
    oldStyle = oldStyle || !HasOCI8();
    std::lock_guard lock(mutex_);
    std::erase_if(environments_, [](auto& environment) { return environment.expired(); });
    for (auto& known : environments_) {
        auto environment = unique ? nullptr : known.lock();
        if (environment && !environment->Unique && environment->Unicode == unicode &&
            environment->SubscriptionPort == port && environment->OldStyle == oldStyle) {
            return environment;
        }
    }
    std::shared_ptr<TOCIEnvironment> environment(
        new TOCIEnvironment(shared_from_this(), unicode, port, oldStyle, unique));
    environments_.push_back(environment);
    // This reference keeps the environment after its last connection, until ReleaseAll. Direct and
    // unique ones end with their last user, and a later call sweeps out their expired entries.
    if (!direct_ && !unique) kept_.push_back(environment);
    return environment;
}

std::shared_ptr<TOCIEnvironment> TOracleHome::GetEnvironmentByHandle(void* handle) {
    Init();
    std::lock_guard lock(mutex_);
    for (auto& known : environments_) {
        auto environment = known.lock();
        if (environment && environment->Handle() == handle) return environment;
    }
    std::shared_ptr<TOCIEnvironment> environment(new TOCIEnvironment(shared_from_this(), handle));
    // Listed weakly only: the same handle gives the same object for as long as somebody holds it.
    environments_.push_back(environment);
    return environment;
}

// --- The list ---

TOracleHomes& TOracleHomes::Instance() {
    static auto* homes = new TOracleHomes;  // never destroyed: connections may outlive static objects
    return *homes;
}

void TOracleHomes::SetDirectTable(const TOciTable* table) {
    std::lock_guard lock(mutex_);
    // A null table takes the direct home away; whoever holds the old one keeps it.
    direct_ = table ? std::make_shared<TOracleHome>(*table) : nullptr;
}

THomeRef TOracleHomes::GetDirectHome() {
    std::lock_guard lock(mutex_);
    if (!direct_) throw EError("OCI is not loaded.");
    return direct_;
}

void TOracleHomes::Detect() {
    // The caller holds the mutex. The list is empty only at first use and after ReleaseAll, so the
    // variables are read just then.
    if (!homes_.empty()) return;
    default_ =
        homes_.emplace_back(std::make_shared<TOracleHome>(std::string(), Variable("ORACLE_HOME"), Variable("OCIDLL")));
}

THomeRef TOracleHomes::FindHome(const std::string& name) {
    std::lock_guard lock(mutex_);
    Detect();
    if (name.empty()) return default_;
    auto found = std::ranges::find(homes_, name, [](const THomeRef& home) { return home->Name; });
    return found == homes_.end() ? nullptr : *found;
}

THomeRef TOracleHomes::GetHome(const std::string& name) {
    // Held from the search to AddHome, so that two threads naming one folder add one home. Both
    // callees lock again, which takes a recursive mutex.
    std::lock_guard lock(mutex_);
    if (THomeRef home = FindHome(name)) return home;
    std::error_code error;
    // The folder also becomes the home's name, so the next call finds it in the list. A name
    // without a slash is never tried as a folder.
    if (name.find('/') != name.npos && std::filesystem::is_directory(name, error))
        return AddHome(std::make_shared<TOracleHome>(name, name));
    throw EError("Invalid Oracle Home: " + name);
}

THomeRef TOracleHomes::AddHome(THomeRef home) {
    std::lock_guard lock(mutex_);
    Detect();
    return homes_.emplace_back(std::move(home));
}

void TOracleHomes::SetDefault(const THomeRef& home) {
    std::lock_guard lock(mutex_);
    Detect();
    // Compares pointers, not names: another home of the same name is refused.
    if (std::ranges::find(homes_, home) == homes_.end()) throw EError("Invalid OracleHome");
    default_ = home;
}

size_t TOracleHomes::Count() {
    std::lock_guard lock(mutex_);
    Detect();
    return homes_.size();
}

void TOracleHomes::ReleaseAll() {
    std::vector<THomeRef> homes;
    {
        std::lock_guard lock(mutex_);
        // Taken out first, so that the list isn't locked while the homes let go of their
        // environments. The direct home isn't in the list and stays.
        homes.swap(homes_);
        default_.reset();
    }
    for (const THomeRef& home : homes) {
        std::lock_guard lock(home->mutex_);
        home->kept_.clear();
    }
}

}  // namespace lumaris
