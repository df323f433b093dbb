// BFILE values: files on the server's machine.
#pragma once

#include <optional>

#include "oracle/Lob.h"

namespace lumaris {

// Names a file by the alias of its directory and its own name. The contents are read on the
// first look at them; of a file that isn't there they are empty. Nothing is ever written to it.
class TOraFile final : public TOraLob {
public:
    explicit TOraFile(TSvcCtxRef svcCtx) : TOraLob(std::move(svcCtx), ltFile) {}

    // Both are empty until somebody names the file.
    std::string GetFileDir() { return GetNames().Directory; }
    std::string GetFileName() { return GetNames().File; }
    void SetFileDir(std::string_view directory);  // in upper case, as the server keeps it
    void SetFileName(std::string_view name);
    void SetFileNames(std::string_view directory, std::string_view name);
    bool HasNames();

    bool Exists();
    void Open();
    void Close();
    void ReadLob() override;
    uint64_t GetLength() override;
    uint64_t Read(uint64_t position, std::span<uint8_t> dest) override;

    // The next change of the names keeps the old ones, until Commit or Cancel.
    void EnableNameRollback() { keepNames_ = true; }
    void Commit() override;
    void Cancel() override;

private:
    struct TNames {
        std::string Directory, File;
    };
    TNames GetNames();
    template <class TStep>
    void WhileOpen(TStep step);

    bool keepNames_ = false;
    std::optional<TNames> savedNames_;
};

}  // namespace lumaris
