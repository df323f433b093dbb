// Ciphers and hashes against published vectors.
#include <gtest/gtest.h>

#include "base/Text.h"
#include "crypto/Aes.h"
#include "crypto/Hmac.h"
#include "crypto/Random.h"

using namespace lumaris;

namespace {

TBytes FromHex(std::string_view hex) {
    TBytes bytes;
    // Reads two digits at a time. Adding 1 to i rather than taking 1 from the size keeps an empty
    // string from wrapping round, and an odd last digit is left out. A pair that yields no number
    // makes stoi throw.
    for (size_t i = 0; i + 1 < hex.size(); i += 2) bytes.push_back(uint8_t(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
    return bytes;
}
// The expected strings are in lower case, so the digits are brought to it as well.
std::string Hex(const TBytes& bytes) { return AsciiLower(ToHex(bytes.data(), bytes.size())); }

}  // namespace

TEST(Hash, PublishedDigests) {
    struct {
        THashFactory Hash;
        const char *Empty, *Abc;
    } cases[] = {
        {MakeHash<THash_MD5>, "d41d8cd98f00b204e9800998ecf8427e", "900150983cd24fb0d6963f7d28e17f72"},
        {MakeHash<THash_SHA1>, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {MakeHash<THash_SHA2_224>, "d14a028c2a3a2bc9476102bb288234c415a2b01f828ea62ac5b3e42f", "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"},
        {MakeHash<THash_SHA2_256>, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
         "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {MakeHash<THash_SHA2_384>, "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b",
         "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed8086072ba1e7cc2358baeca134c825a7"},
        {MakeHash<THash_SHA2_512>,
         "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e",
         "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
    };
    for (auto& test : cases) {
        // One object computes all the digests of its row, so ComputeHash and Final must each leave
        // it ready for a new message.
        auto hash = test.Hash();
        EXPECT_EQ(Hex(hash->ComputeHash({})), test.Empty);
        EXPECT_EQ(Hex(hash->ComputeHash(AsBytes("abc"))), test.Abc);
        // Pieces of any size give the digest of the whole.
        TBytes message(400, 'x');
        TBytes whole = hash->ComputeHash(message);
        // The cuts lie around the edges of a block. With 64-byte blocks, 55 bytes are the most
        // that still fit with the padding byte and the 8-byte length; with 128-byte blocks and a
        // 16-byte length it is 111.
        for (size_t cut : {1, 55, 56, 63, 64, 65, 111, 112, 127, 128, 129, 300}) {
            hash->Update(TByteView(message).first(cut));
            hash->Update(TByteView(message).subspan(cut));
            EXPECT_EQ(hash->Final(), whole) << cut;
        }
    }
}

TEST(Hmac, PublishedVectors) {
    THMAC mac(MakeHash<THash_SHA2_512>, AsBytes("Jefe"));
    const char* expected =
        "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea2505549758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737";
    EXPECT_EQ(Hex(mac.ComputeHash(AsBytes("what do ya want for nothing?"))), expected);
    // The second run must give the same value, so the first has to bring the object back to its
    // keyed state.
    EXPECT_EQ(Hex(mac.ComputeHash(AsBytes("what do ya want for nothing?"))), expected);
    // 25 bytes are more than the 20 of one SHA-1 digest, so a second block is derived and cut to 5
    // bytes.
    EXPECT_EQ(Hex(Pbkdf2(MakeHash<THash_SHA1>, AsBytes("passwordPASSWORDpassword"), AsBytes("saltSALTsaltSALTsaltSALTsaltSALTsalt"), 4096, 25)),
              "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038");
}

TEST(Aes, PublishedVectorsInBothDirections) {
    TBytes plain = FromHex("00112233445566778899aabbccddeeff");
    const char* cases[][2] = {
        {"000102030405060708090a0b0c0d0e0f", "69c4e0d86a7b0430d8cdb78070b4c55a"},
        {"000102030405060708090a0b0c0d0e0f1011121314151617", "dda97ca4864cdfe06eaf70a0ec0d7191"},
        {"000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f", "8ea2b7ca516745bfeafc49904b496089"}};
    for (auto& [key, cipherText] : cases) {
        TCipher_Rijndael aes;
        aes.SetKey(FromHex(key));
        TBytes data = plain;
        aes.Encrypt(data);
        EXPECT_EQ(Hex(data), cipherText);
        // Encrypt has moved the chaining state on. Decrypt must start from the same state as
        // Encrypt did.
        aes.Reset();
        aes.Decrypt(data);
        EXPECT_EQ(data, plain);
    }
}

TEST(Aes, ChainingGoesOnBetweenCallsAndTailsComeBack) {
    TCipher_Rijndael aes;
    EXPECT_THROW(aes.SetKey(TBytes(20)), EError);
    TBytes data(100, 7), whole = data;
    // Without a key the call must throw and leave data untouched, since the same bytes are
    // encrypted below and compared with whole.
    EXPECT_THROW(aes.Encrypt(data), EError);
    aes.SetKey(FromHex("2b7e151628aed2a6abf7158809cf4f3c"));
    aes.SetIV(FromHex("000102030405060708090a0b0c0d0e0f"));
    aes.Encrypt(whole);
    aes.Reset();
    // 48 bytes are three whole blocks, so the chain can go on in the next call. The other 52 end
    // in a tail of 4, which only a last call may have.
    aes.Encrypt(std::span(data).first(48));
    aes.Encrypt(std::span(data).subspan(48));
    EXPECT_EQ(data, whole);
    aes.Reset();
    aes.Decrypt(data);
    EXPECT_EQ(data, TBytes(100, 7));
}

// Two equal draws of 16 random bytes would be a chance of 1 in 2^128.
TEST(Random, TwoDrawsDiffer) { EXPECT_NE(RandomBytes(16), RandomBytes(16)); }
