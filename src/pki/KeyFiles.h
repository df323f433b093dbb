// Keys in files: PEM and DER (PKCS #1, SEC 1, PKCS #8, public keys, certificates), the forms
// of SSH (OpenSSH's, one-line public keys, RFC 4716) and PuTTY's. The contents tell the form.
#pragma once

#include <string>
#include <string_view>

#include "pki/Key.h"

namespace lumaris {

// hePasswordNotSpecified for an encrypted key without a password; heBrokenKey for a wrong
// password and for damaged data alike.
TKeyRef ImportKey(TByteView contents, std::string_view password = {});
// Raises EError with the file's name when it can't be read.
TKeyRef LoadKeyFile(const std::string& path, std::string_view password = {});

}  // namespace lumaris
