// Files that other programs make and read: a folder of their own for each test.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>
#include <string>

#include "../base/Raised.h"
#include "base/Bytes.h"
#include "pki/Certificate.h"

namespace lumaris {

class TWorkshop : public testing::Test {
protected:
    TWorkshop() {
        std::string name = testing::TempDir() + "pkiXXXXXX";
        folder_ = ::mkdtemp(name.data());
    }
    ~TWorkshop() override { std::filesystem::remove_all(folder_); }

    std::string Path(const std::string& name) const { return folder_ + "/" + name; }

    // Runs shell commands in the folder. The test fails with their words when they fail.
    std::string Run(const std::string& commands) const {
        std::string output;
        EXPECT_TRUE(Try(commands, output)) << commands << "\n" << output;
        return output;
    }
    // For what only other programs do: some machines' openssl refuses old algorithms and curves.
    // The caller leaves the case out; the output names it.
    bool Can(const std::string& commands) const {
        std::string output;
        if (Try(commands, output)) return true;
        std::cout << "left out, because it is refused here: " << commands << std::endl;
        return false;
    }

    TBytes Read(const std::string& name) const {
        std::ifstream file(Path(name), std::ios::binary);
        EXPECT_TRUE(file.good()) << name;
        std::stringstream contents;
        contents << file.rdbuf();
        std::string text = std::move(contents).str();
        return TBytes(text.begin(), text.end());
    }
    void Write(const std::string& name, TByteView bytes) const {
        std::ofstream(Path(name), std::ios::binary) << AsText(bytes);
    }

    // What certificates.py makes of these lines.
    void Make(const std::string& lines) const {
        Write("lines", AsBytes(lines));
        Run("/usr/bin/python3 -W ignore " TEST_DATA "/certificates.py <lines");
    }
    TCertificateList Load(const std::string& names) const {
        TCertificateList result;
        std::istringstream words(names);
        for (std::string name; words >> name;) result.push_back(LoadCertificateFile(Path(name + ".pem"))[0]);
        return result;
    }

    static bool Has(const std::string& program) {
        return std::system(("command -v " + program + " >/dev/null").c_str()) == 0;
    }

private:
    bool Try(const std::string& commands, std::string& output) const {
        std::string line = "cd " + folder_ + " && { set -e; " + commands + "\n} 2>&1";
        FILE* pipe = ::popen(line.c_str(), "r");
        std::array<char, 4096> buffer;
        for (size_t count; (count = std::fread(buffer.data(), 1, buffer.size(), pipe)) > 0;)
            output.append(buffer.data(), count);
        return ::pclose(pipe) == 0;
    }

    std::string folder_;
};

// Runs the action on every beginning of the data and with each of its bytes changed. Errors are
// welcome; crashes and endless loops are what it finds.
template <class TAction>
void Damage(TByteView data, TAction action, size_t step = 1) {
    auto attempt = [&](const TBytes& damaged) {
        try {
            action(damaged);
        } catch (const EError&) {}
    };
    for (size_t size = 0; size < data.size(); size += step)
        attempt(TBytes(data.begin(), data.begin() + ptrdiff_t(size)));
    for (size_t i = 0; i < data.size(); i += step)
        for (uint8_t change : {0x01, 0x80, 0xFF}) {
            TBytes damaged(data.begin(), data.end());
            damaged[i] ^= change;
            attempt(damaged);
        }
}

}  // namespace lumaris
