// The text blocks ("-----BEGIN ...") that most files of keys and certificates consist of.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "crypto/CryptoUtil.h"

namespace lumaris {

struct TPemBlock {
    std::string Label;    // "CERTIFICATE"
    std::string DekInfo;  // the header of that name: how the data is encrypted
    TSecretBytes Data;
};
// Text around the blocks is skipped, and a block without an end.
std::vector<TPemBlock> ReadPem(std::string_view text);

// Characters outside the alphabet are skipped.
TSecretBytes DecodeSecretBase64(std::string_view text);

}  // namespace lumaris
