/*
 * Names a server-side BFILE through its locator and reads its contents by way of TOraLob. The
 * names live in the locator, so changing one means reading the other back and writing both. Reads
 * that need the server first ask whether the file exists, then run the inherited code between Open
 * and Close; a missing file reads as empty. After EnableNameRollback the first change saves the
 * former names, which Cancel writes back and Commit drops.
 */
#include "oracle/File.h"

#include "base/Text.h"

namespace lumaris {

TOraFile::TNames TOraFile::GetNames() {
    if (!HasLocator() || !IsInit()) return {};
    const bool unicode = SvcCtx()->Environment->Unicode;
    // Room for 255 units of text: 510 bytes in UTF-16, of which UTF-8 uses 255. The call replaces
    // the sizes with the lengths it found.
    uint8_t directory[510], file[510];
    uint16_t directorySize = unicode ? 510 : 255, fileSize = directorySize;
    SvcCtx()->Check(SvcCtx()->API.OCILobFileGetName(SvcCtx()->EnvHandle(), SvcCtx()->ErrorHandle(), GetOCILobLocator(),
                                                    directory, &directorySize, file, &fileSize));
    TNames names{TextFromOCI(directory, directorySize, unicode), TextFromOCI(file, fileSize, unicode)};
    // A client library can't pass on an empty name.
    for (std::string* name : {&names.Directory, &names.File})
        if (*name == std::string_view("\0", 1)) name->clear();
    return names;
}

bool TOraFile::HasNames() {
    TNames names = GetNames();
    return !names.Directory.empty() && !names.File.empty();
}

void TOraFile::SetFileDir(std::string_view directory) { SetFileNames(AsciiUpper(directory), GetFileName()); }
void TOraFile::SetFileName(std::string_view name) { SetFileNames(GetFileDir(), name); }

void TOraFile::SetFileNames(std::string_view directory, std::string_view name) {
    // Only the first change saves: going from A to B to C keeps A for Cancel. The names must be
    // read before the locator is overwritten below.
    if (keepNames_ && !savedNames_) savedNames_ = GetNames();
    void** locator = GetOCILobLocatorPtr();
    const bool unicode = SvcCtx()->Environment->Unicode;
    auto orZero = [](std::string_view text) { return text.empty() ? std::string_view("\0", 1) : text; };
    TOCIText directoryText(orZero(directory), unicode), nameText(orZero(name), unicode);
    SvcCtx()->Check(SvcCtx()->API.OCILobFileSetName(SvcCtx()->EnvHandle(), SvcCtx()->ErrorHandle(), locator,
                                                    directoryText.Data(), uint16_t(directoryText.Size()),
                                                    nameText.Data(), uint16_t(nameText.Size())));
    NeedRead();
}

bool TOraFile::Exists() {
    if (!HasNames()) return false;
    CheckLocator();
    constexpr int noSuchFile = 22285;
    // Stays 0 when the server answers with error 22285, so a missing file gives false; other
    // errors reach the caller.
    int32_t exists = 0;
    auto lock = SvcCtx()->Lock();
    try {
        SvcCtx()->Check(
            SvcCtx()->API.OCILobFileExists(SvcCtx()->Handle(), SvcCtx()->ErrorHandle(), GetOCILobLocator(), &exists));
    } catch (const EOraError& error) {
        if (error.ErrorCode() != noSuchFile) throw;
    }
    return exists != 0;
}

void TOraFile::Open() {
    CheckLocator();
    constexpr uint8_t readOnly = 1;
    auto lock = SvcCtx()->Lock();
    SvcCtx()->Check(
        SvcCtx()->API.OCILobFileOpen(SvcCtx()->Handle(), SvcCtx()->ErrorHandle(), GetOCILobLocator(), readOnly));
}

void TOraFile::Close() {
    auto lock = SvcCtx()->Lock();
    SvcCtx()->Check(SvcCtx()->API.OCILobFileClose(SvcCtx()->Handle(), SvcCtx()->ErrorHandle(), GetOCILobLocator()));
}

template <class TStep>
void TOraFile::WhileOpen(TStep step) {
    Open();
    try {
        step();
    } catch (...) {
        try {
            Close();
        } catch (...) {
            // The first error is the one to tell.
        }
        // Raises the step's error again, even if Close has failed too.
        throw;
    }
    Close();
}

void TOraFile::ReadLob() {
    CheckLocator();
    if (!Exists()) return Clear();
    WhileOpen([&] { TOraLob::ReadLob(); });
}

uint64_t TOraFile::GetLength() {
    uint64_t length = 0;
    if (Exists()) WhileOpen([&] { length = TOraLob::GetLength(); });
    return length;
}

uint64_t TOraFile::Read(uint64_t position, std::span<uint8_t> dest) {
    if (IsCached()) return TOraLob::Read(position, dest);
    uint64_t count = 0;
    if (Exists()) WhileOpen([&] { count = TOraLob::Read(position, dest); });
    return count;
}

void TOraFile::Commit() {
    savedNames_.reset();
    keepNames_ = false;
}

void TOraFile::Cancel() {
    if (savedNames_) {
        // Both fields are reset before SetFileNames, which would otherwise save the names being
        // cancelled.
        TNames names = *std::exchange(savedNames_, std::nullopt);
        keepNames_ = false;
        SetFileNames(names.Directory, names.File);
    }
    keepNames_ = false;
}

}  // namespace lumaris
