// Answers of Python's standard library, as a second opinion.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

// Runs a script; the lines that it prints. Empty when there is no Python.
inline std::vector<std::string> RunPython(const std::string& script) {
    const std::string name = ::testing::TempDir() + "lumaris_memdata_" + std::to_string(getpid()) + ".py";
    std::ofstream(name) << script;
    std::vector<std::string> lines;
    if (FILE* output = popen(("python3 " + name).c_str(), "r")) {
        std::string text;
        for (int c; (c = std::getc(output)) != EOF;) text += char(c);
        pclose(output);
        std::istringstream stream(text);
        for (std::string line; std::getline(stream, line);) lines.push_back(line);
    }
    std::remove(name.c_str());
    return lines;
}
