#include "Support.h"

#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>

namespace lumaris {

std::vector<std::vector<std::string>> ReadVectors(const std::string& name) {
    std::ifstream file(std::string(TEST_DATA) + "/vectors/" + name);
    EXPECT_TRUE(file.good()) << name;
    std::vector<std::vector<std::string>> lines;
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line.substr(0, line.find('#')));
        std::vector<std::string> fields;
        for (std::string word; words >> word;) {
            if (size_t star = word.find('*'); star != std::string::npos) {
                std::string unit = word.substr(0, star), whole;
                for (int i = std::stoi(word.substr(star + 1)); i > 0; --i) whole += unit;
                word = whole;
            }
            fields.push_back(word);
        }
        if (!fields.empty()) lines.push_back(fields);
    }
    EXPECT_FALSE(lines.empty()) << name;
    return lines;
}

std::vector<std::string> AskPeer(const std::vector<std::string>& questions) {
    std::string path = testing::TempDir() + "questions." + std::to_string(::getpid());
    std::ofstream file(path);
    for (const std::string& question : questions) file << question << '\n';
    file.close();
    std::vector<std::string> answers;
    std::string command = "/usr/bin/python3 " TEST_DATA "/peer.py <" + path + " 2>/dev/null", line;
    if (FILE* pipe = ::popen(command.c_str(), "r")) {
        for (int c; (c = std::fgetc(pipe)) != EOF;) {
            if (c != '\n') line += char(c);
            else answers.push_back(std::exchange(line, {}));
        }
        ::pclose(pipe);
    }
    std::remove(path.c_str());
    return answers;
}

}  // namespace lumaris
