// Cases that Python's own types work out: each line a script prints, split at blanks.
#pragma once

#include <cstdio>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "base/Text.h"

namespace lumaris {

using TPythonCases = std::vector<std::vector<std::string>>;

// Runs each script once. No cases: it failed.
inline const TPythonCases& PythonCases(const char* script) {
    static std::map<std::string, TPythonCases> known;
    auto [found, isNew] = known.try_emplace(script);
    TPythonCases& cases = found->second;
    if (!isNew) return cases;
    FILE* output = popen((std::string("python3 " TEST_DATA "/") + script).c_str(), "r");
    if (!output) return cases;
    char line[1024];
    while (fgets(line, sizeof line, output)) {
        std::istringstream words(line);
        auto& fields = cases.emplace_back();
        for (std::string word; words >> word;) fields.push_back(word);
    }
    if (pclose(output) != 0) cases.clear();
    return cases;
}

inline std::string Hex(TByteView bytes) { return ToHex(bytes.data(), bytes.size()); }
inline TBytes FromHex(std::string_view hex) {
    TBytes bytes;
    for (size_t i = 0; i + 1 < hex.size(); i += 2)
        bytes.push_back(uint8_t(std::stoul(std::string(hex.substr(i, 2)), nullptr, 16)));
    return bytes;
}

}  // namespace lumaris
