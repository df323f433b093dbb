// Small files as a whole. Failures are EError with the file's name.
#pragma once

#include <string>

#include "crypto/CryptoUtil.h"

namespace lumaris {

TSecretBytes ReadWholeFile(const std::string& path);

// For this user only, as is the folder when it has to be made. Others see all of the new file
// or nothing. Without `replace` a file that is there already stays: false.
bool WriteWholeFile(const std::string& path, TByteView bytes, bool replace);

}  // namespace lumaris
