// Programs that the tests ask and talk to.
#pragma once

#include <cstdio>
#include <string>

// What a shell command prints; empty when it can't run.
inline std::string Output(const std::string& command) {
    std::string text;
    if (FILE* output = popen((command + " 2>/dev/null").c_str(), "r")) {
        for (int c; (c = std::getc(output)) != EOF;) text += char(c);
        pclose(output);
    }
    return text;
}
