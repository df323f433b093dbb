// Every cipher in every mode, against published examples and other implementations.
#include <map>
#include <memory>

#include "Support.h"
#include "crypto/Aes.h"
#include "crypto/Des.h"
#include "crypto/Rc4.h"

using namespace lumaris;

namespace {

using TCipherFactory = std::unique_ptr<TSymmetricAlgorithm> (*)();
template <class T>
std::unique_ptr<TSymmetricAlgorithm> Make() { return std::make_unique<T>(); }

const std::map<std::string, TCipherFactory> Ciphers = {
    {"AES", Make<TCipher_Rijndael>},
    {"DES", Make<TCipher_1DES>},
    {"3DES", Make<TCipher_3DES>},
    {"RC4", Make<TCipher_RC4>},
};
const std::map<std::string, TCipherMode> Modes = {
    {"ECB", TCipherMode::cmECB}, {"CBC", TCipherMode::cmCBC}, {"CTR", TCipherMode::cmCTR}};

std::unique_ptr<TSymmetricAlgorithm> MakeCipher(const std::string& name, const std::string& mode, TByteView key, TByteView iv) {
    auto cipher = Ciphers.at(name)();
    cipher->SetMode(Modes.at(mode));
    cipher->SetKey(key);
    cipher->SetIV(iv);
    return cipher;
}

}  // namespace

TEST(Ciphers, PublishedExamples) {
    for (auto& line : ReadVectors("ciphers.txt")) {
        TBytes key = FromHex(line[2]), iv = FromHex(line[3]), plain = FromHex(line[4]), data = plain;
        MakeCipher(line[0], line[1], key, iv)->Encrypt(data);
        EXPECT_EQ(Hex(data), line[5]) << line[0] << ' ' << line[1] << ' ' << line[2];
        MakeCipher(line[0], line[1], key, iv)->Decrypt(data);
        EXPECT_EQ(data, plain) << line[0] << ' ' << line[1] << ' ' << line[2];
    }
}

TEST(Ciphers, AgreeWithAnotherImplementation) {
    struct {
        const char *Name, *PeerName;
        size_t Block, Keys[3];
    } const kinds[] = {{"AES", "AES", 16, {16, 24, 32}}, {"3DES", "TripleDES", 8, {16, 24, 24}}};
    TCases cases;
    std::vector<std::string> questions, results;
    for (auto& kind : kinds) {
        for (std::string mode : {"ECB", "CBC", "CTR"}) {
            if (mode == "CTR" && kind.Block == 8) continue;  // the peer hasn't got it
            for (int i = 0; i < 60; ++i) {
                size_t size = cases.Number(300);
                if (mode != "CTR") size = size / kind.Block * kind.Block;
                TBytes key = cases.Bytes(kind.Keys[i % 3]), iv = cases.Bytes(kind.Block), data = cases.Bytes(size);
                questions.push_back(std::string("cipher :") + kind.PeerName + " :" + mode + " " + Hex(key) + " " + Hex(iv) + " " + Hex(data));
                // In two calls, cut between blocks.
                auto cipher = MakeCipher(kind.Name, mode, key, iv);
                size_t cut = cases.Number(size / kind.Block + 1) * kind.Block;
                cipher->Encrypt(std::span(data).first(cut));
                cipher->Encrypt(std::span(data).subspan(cut));
                results.push_back(Hex(data));
            }
        }
    }
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST(Ciphers, TailsOfChainedMessagesComeBack) {
    for (auto& [name, factory] : Ciphers) {
        TBytes plain = TCases().Bytes(100), data = plain;
        auto cipher = MakeCipher(name, "CBC", TBytes(name == "DES" ? 8 : 16, 5), {});
        cipher->Encrypt(std::span(data).first(64));
        cipher->Encrypt(std::span(data).subspan(64));
        EXPECT_NE(data, plain);
        cipher->Reset();
        cipher->Decrypt(data);
        EXPECT_EQ(data, plain) << name;
    }
}

TEST(Ciphers, ATailUsesUpACounter) {
    TBytes whole(20), pieces(20), shifted(20), key(16);
    MakeCipher("AES", "CTR", key, {})->Encrypt(whole);
    auto cipher = MakeCipher("AES", "CTR", key, {});
    cipher->Encrypt(std::span(pieces).first(16));
    cipher->Encrypt(std::span(pieces).subspan(16));
    EXPECT_EQ(pieces, whole);
    cipher = MakeCipher("AES", "CTR", key, {});
    cipher->Encrypt(std::span(shifted).first(4));
    cipher->Encrypt(std::span(shifted).subspan(4));
    EXPECT_NE(shifted, whole);
}

TEST(Ciphers, KeysAndInitialValues) {
    TBytes data(16);
    TCipher_Rijndael aes;
    auto message = [&](auto action) -> std::string {
        try {
            action();
        } catch (const EError& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(message([&] { aes.Encrypt(data); }), "TCipher_Rijndael is not initialized. Set Key first");
    aes.SetKey(TBytes(16));
    EXPECT_EQ(message([&] { aes.SetKey(TBytes(20)); }),
              "Length from Encryption key is invalid.\r\nKeysize for TCipher_Rijndael must be 16-32 bytes");
    EXPECT_EQ(message([&] { aes.Encrypt(data); }), "TCipher_Rijndael is not initialized. Set Key first");
    EXPECT_EQ(message([&] { aes.SetIV(TBytes(17)); }), "Invalid Initialization Vector");
    EXPECT_EQ(message([&] { aes.GetTag(); }), "GCM mode must be used");

    // A new key forgets the IV.
    TBytes expected(16);
    aes.SetKey(TBytes(16));
    aes.Encrypt(expected);
    aes.SetIV(TBytes(16, 9));
    aes.SetKey(TBytes(16));
    aes.Encrypt(data);
    EXPECT_EQ(data, expected);
}

TEST(Rc4, TheStreamGoesOnUntilReset) {
    auto cipher = MakeCipher("RC4", "ECB", TBytes(16, 1), {});
    TBytes whole(100), pieces(100);
    cipher->Encrypt(whole);
    cipher->Reset();
    size_t position = 0;
    for (size_t size : {1, 31, 32, 36}) {
        cipher->Encrypt(std::span(pieces).subspan(position, size));
        position += size;
    }
    EXPECT_EQ(pieces, whole);
    EXPECT_THROW(cipher->SetKey(TBytes(4)), EError);
}
