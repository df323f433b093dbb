// A folder of public keys, one file each, that outlives the process: the keys of the SSH
// servers that are trusted.
#pragma once

#include <string>
#include <string_view>

#include "pki/Key.h"

namespace lumaris {

// The folder is made when it is first written to, for this user only. An item's file is
// named by its percent-encoded name: no name leads out of the folder.
class TKeyStorage {
public:
    explicit TKeyStorage(std::string path) : path_(std::move(path)) {}

    TKeyRef Find(std::string_view name) const;  // null when there is none
    // Writes the file whole or not at all; raises when that fails. Without `replace` a key
    // that is there already stays, and Save returns it; otherwise it returns `key`.
    TKeyRef Save(std::string_view name, TKeyRef key, bool replace) const;

private:
    std::string FileName(std::string_view name) const;

    std::string path_;
};

}  // namespace lumaris
