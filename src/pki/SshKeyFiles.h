// Private keys in the files of SSH's own programs.
#pragma once

#include <string_view>

#include "pki/Key.h"

namespace lumaris {

// The block "OPENSSH PRIVATE KEY".
TKeyRef ReadOpenSSHKey(TByteView data, std::string_view password);

// The text of a file that begins with "PuTTY-User-Key-File-2" or "-3". Keys of version 3 with a
// password are heUnsupportedKeyEncryption: they need another derivation.
TKeyRef ReadPuttyKey(std::string_view text, std::string_view password);

}  // namespace lumaris
