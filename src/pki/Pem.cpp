#include "pki/Pem.h"

#include "base/Base64.h"
#include "base/Text.h"
#include "transport/HxUtils.h"

namespace lumaris {

TSecretBytes DecodeSecretBase64(std::string_view text) {
    TBytes bytes;
    bytes.reserve(text.size() / 4 * 3 + 3);  // growing would leave copies behind
    TBase64Decoder().Decode(text, bytes);
    TSecretBytes result(bytes.begin(), bytes.end());
    SecureZero(bytes);
    return result;
}

// Four dashes and a blank begin the lines of SSH's public keys, five dashes all others.
std::vector<TPemBlock> ReadPem(std::string_view text) {
    std::vector<TPemBlock> blocks;
    std::string_view line, rest = text;
    while (ReadLine(rest, line)) {
        line = Trim(line);
        size_t begin = line.find("BEGIN ");
        if (!line.starts_with("----") || begin > 5) continue;
        std::string_view label = line.substr(begin + 6);
        label = Trim(label.substr(0, label.find("----")));
        TPemBlock block{std::string(label), {}, {}};

        // Headers have a colon, and go on behind a line that ends with a backslash.
        const char* body = rest.data();
        bool goesOn = false, ends = false;
        while (!ends && ReadLine(rest, line)) {
            std::string_view trimmed = Trim(line);
            ends = trimmed.starts_with("----");
            if (ends) break;
            size_t colon = trimmed.find(':');
            if (!goesOn && colon == trimmed.npos) continue;
            if (SameText(trimmed.substr(0, colon), "DEK-Info")) block.DekInfo = Trim(trimmed.substr(colon + 1));
            goesOn = trimmed.ends_with('\\');
            body = rest.data();
        }
        if (!ends || line.find("END " + block.Label) == line.npos) continue;
        block.Data = DecodeSecretBase64({body, size_t(line.data() - body)});
        blocks.push_back(std::move(block));
    }
    return blocks;
}

}  // namespace lumaris
