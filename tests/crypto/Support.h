// What the tests of this room share: hexadecimal texts, files of published vectors, and a
// peer in Python that answers the same questions with other code.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "../base/Raised.h"
#include "base/Bytes.h"
#include "base/Text.h"
#include "crypto/Cpu.h"

namespace lumaris {

inline std::string Hex(TByteView bytes) { return bytes.empty() ? "-" : BytesToHex(bytes); }
inline TBytes FromHex(std::string_view hex) { return hex == "-" ? TBytes() : HexToBytes(hex); }

// The lines of vectors/<name>, cut into fields. "#" begins a comment; a field of the form
// 61*1000 stands for repeated bytes.
std::vector<std::vector<std::string>> ReadVectors(const std::string& name);

// The answers of peer.py, one for each question. Empty when there is no such Python here:
// SKIP_WITHOUT_PEER leaves the test then.
std::vector<std::string> AskPeer(const std::vector<std::string>& questions);
#define SKIP_WITHOUT_PEER(answers, questions) \
    if (answers.size() != questions.size()) GTEST_SKIP() << "needs /usr/bin/python3 with the package cryptography"

// Runs tests with everything that this processor offers, then without its widest vectors, and
// then with the portable code.
class TOnEveryProcessor : public testing::TestWithParam<const char*> {
protected:
    TOnEveryProcessor() {
        if (GetParam() == std::string("Portable")) Cpu() = {};
        if (GetParam() == std::string("Narrow")) Cpu().Avx512 = Cpu().Ifma = false;
    }
    ~TOnEveryProcessor() override { Cpu() = cpu_; }

private:
    TCpu cpu_ = Cpu();
};
#define ON_EVERY_PROCESSOR(suite)                                                    \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::Values("Full", "Narrow", "Portable"), \
                             [](auto& info) { return info.param; })

// The same cases at every run.
class TCases {
public:
    size_t Number(size_t below) { return size_t(engine_() % below); }
    TBytes Bytes(size_t count) {
        TBytes bytes(count);
        for (uint8_t& byte : bytes) byte = uint8_t(engine_());
        return bytes;
    }

private:
    std::mt19937_64 engine_{20260101};
};

}  // namespace lumaris
