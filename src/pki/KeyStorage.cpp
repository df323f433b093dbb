/*
 * Stores each public key as a line of type and Base64 blob, which LoadKeyFile reads back for Find
 * and Save alike.
 */
#include "pki/KeyStorage.h"

#include <unistd.h>

#include <cerrno>

#include "base/Base64.h"
#include "pki/Files.h"
#include "pki/KeyFiles.h"
#include "pki/SshData.h"
#include "transport/HxUtils.h"

namespace lumaris {

// The suffix keeps "." and ".." from being what they are elsewhere.
std::string TKeyStorage::FileName(std::string_view name) const { return path_ + "/" + PercentEncode(name) + ".pub"; }

TKeyRef TKeyStorage::Find(std::string_view name) const {
    std::string path = FileName(name);
    // Only a missing file means "no key". After other failures LoadKeyFile is still tried, so that
    // a key that can't be reached isn't reported as unknown.
    if (::access(path.c_str(), F_OK) != 0 && errno == ENOENT) return nullptr;
    return LoadKeyFile(path);
}

TKeyRef TKeyStorage::Save(std::string_view name, TKeyRef key, bool replace) const {
    TBytes blob = ExportSSHPublicKeyBlob(*key);
    std::string line = std::string(TSshReader(blob).ReadText()) + " " + Base64Encode(blob) + "\n",
                path = FileName(name);
    // False means that a key was there already and `replace` is off: that one is returned.
    if (!WriteWholeFile(path, AsBytes(line), replace)) return LoadKeyFile(path);
    return key;
}

}  // namespace lumaris
