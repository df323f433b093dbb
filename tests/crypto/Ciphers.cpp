// Every cipher in every mode, against published examples and other implementations.
#include <algorithm>
#include <map>
#include <memory>

#include "Support.h"
#include "crypto/Aes.h"
#include "crypto/Blowfish.h"
#include "crypto/Cast128.h"
#include "crypto/Chacha20Poly1305.h"
#include "crypto/Des.h"
#include "crypto/Rc2.h"
#include "crypto/Rc4.h"

using namespace lumaris;

namespace {

using TCipherFactory = std::unique_ptr<TSymmetricAlgorithm> (*)();
// Gives each cipher class a maker with the same signature, so that plain function pointers can
// stand in one table.
template <class T>
std::unique_ptr<TSymmetricAlgorithm> Make() {
    return std::make_unique<T>();
}

// The first field of a vector line is looked up here and the second in Modes. Both lookups use
// at(), so an unknown name throws instead of adding an empty entry.
const std::map<std::string, TCipherFactory> Kinds = {
    {"AES", Make<TCipher_Rijndael>},      {"DES", Make<TCipher_1DES>},
    {"3DES", Make<TCipher_3DES>},         {"RC4", Make<TCipher_RC4>},
    {"RC2", Make<TCipher_RC2>},           {"CAST", Make<TCipher_Cast128>},
    {"Blowfish", Make<TCipher_Blowfish>}, {"BlowfishLE", Make<TCipher_BlowfishLE>},
};
const std::map<std::string, TCipherMode> Modes = {
    {"ECB", TCipherMode::cmECB}, {"CBC", TCipherMode::cmCBC}, {"CTR", TCipherMode::cmCTR}};

// The IV has to come after the key, because setting a key forgets the IV. An empty iv is accepted
// and stands for none.
std::unique_ptr<TSymmetricAlgorithm> MakeCipher(const std::string& name, const std::string& mode, TByteView key,
                                                TByteView iv) {
    auto cipher = Kinds.at(name)();
    cipher->SetMode(Modes.at(mode));
    cipher->SetKey(key);
    cipher->SetIV(iv);
    return cipher;
}

// Tests declared with TEST_P on this class run once for each of its parameters; those under
// CipherModes and the like run once.
class Ciphers : public TOnEveryProcessor {};
ON_EVERY_PROCESSOR(Ciphers);

std::unique_ptr<TSymmetricAlgorithm> MakeAead(const std::string& name, TByteView key, TByteView nonce, TByteView aad) {
    std::unique_ptr<TSymmetricAlgorithm> cipher;
    if (name == "AESGCM") cipher = std::make_unique<TCipher_Rijndael>();
    else cipher = std::make_unique<TCipher_Chacha20Poly1305>();
    // cmGCM selects the authenticated mode for ChaCha20-Poly1305 too, not only for AES. As in
    // MakeCipher, the key comes before the nonce.
    cipher->SetMode(TCipherMode::cmGCM);
    cipher->SetKey(key);
    cipher->SetIV(nonce);
    cipher->SetAAD(aad);
    return cipher;
}

}  // namespace

TEST_P(Ciphers, PublishedExamples) {
    for (auto& line : ReadVectors("ciphers.txt")) {
        TBytes key = FromHex(line[2]), iv = FromHex(line[3]), plain = FromHex(line[4]), data = plain;
        // Each direction gets a cipher of its own, so no chaining state is left over from the
        // other. The fields after the name and mode are key, IV, plain text and expected result.
        MakeCipher(line[0], line[1], key, iv)->Encrypt(data);
        EXPECT_EQ(Hex(data), line[5]) << line[0] << ' ' << line[1] << ' ' << line[2];
        MakeCipher(line[0], line[1], key, iv)->Decrypt(data);
        EXPECT_EQ(data, plain) << line[0] << ' ' << line[1] << ' ' << line[2];
    }
}

TEST_P(Ciphers, AgreeWithAnotherImplementation) {
    struct {
        const char *Name, *PeerName;
        size_t Block, Keys[3];
    } const kinds[] = {{"AES", "AES", 16, {16, 24, 32}},
                       {"3DES", "TripleDES", 8, {16, 24, 24}},
                       {"Blowfish", "Blowfish", 8, {4, 16, 56}},
                       {"CAST", "CAST5", 8, {5, 10, 16}}};
    TCases cases;
    std::vector<std::string> questions, results;
    for (auto& kind : kinds) {
        for (std::string mode : {"ECB", "CBC", "CTR"}) {
            if (mode == "CTR" && kind.Block == 8) continue;  // the peer hasn't got it
            for (int i = 0; i < 60; ++i) {
                size_t size = cases.Number(300);
                // ECB and CBC are compared on whole blocks only: with blocks of 8, a size of 299
                // becomes 296. CTR keeps any size.
                if (mode != "CTR") size = size / kind.Block * kind.Block;
                TBytes key = cases.Bytes(kind.Keys[i % 3]), iv = cases.Bytes(kind.Block), data = cases.Bytes(size);
                // The question must be written before the encryption, which overwrites data in
                // place.
                questions.push_back(std::string("cipher :") + kind.PeerName + " :" + mode + " " + Hex(key) + " " +
                                    Hex(iv) + " " + Hex(data));
                // In two calls, cut between blocks.
                auto cipher = MakeCipher(kind.Name, mode, key, iv);
                // The cut is a whole number of blocks from none to all, so either call may get an
                // empty span.
                size_t cut = cases.Number(size / kind.Block + 1) * kind.Block;
                cipher->Encrypt(std::span(data).first(cut));
                cipher->Encrypt(std::span(data).subspan(cut));
                results.push_back(Hex(data));
            }
        }
    }
    // All questions go to the peer in one go, and the answers are matched to the results by index.
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST_P(Ciphers, TailsOfChainedMessagesComeBack) {
    for (auto& [name, factory] : Kinds) {
        TBytes plain = TCases().Bytes(100), data = plain;
        // DES takes 8 bytes of key, while the other kinds here all accept 16.
        auto cipher = MakeCipher(name, "CBC", TBytes(name == "DES" ? 8 : 16, 5), {});
        // 64 is a whole number of blocks for sizes 8 and 16 alike. The other 36 bytes leave a tail
        // of 4 with either size. Decrypt then takes all 100 at once and must still find the same
        // chain.
        cipher->Encrypt(std::span(data).first(64));
        cipher->Encrypt(std::span(data).subspan(64));
        EXPECT_NE(data, plain);
        cipher->Reset();
        cipher->Decrypt(data);
        EXPECT_EQ(data, plain) << name;
    }
}

TEST(CipherModes, ATailUsesUpACounter) {
    // The buffers hold zeros, so what comes out is the key stream itself and the three can be
    // compared directly.
    TBytes whole(20), pieces(20), shifted(20), key(16);
    MakeCipher("AES", "CTR", key, {})->Encrypt(whole);
    auto cipher = MakeCipher("AES", "CTR", key, {});
    cipher->Encrypt(std::span(pieces).first(16));
    cipher->Encrypt(std::span(pieces).subspan(16));
    EXPECT_EQ(pieces, whole);
    cipher = MakeCipher("AES", "CTR", key, {});
    // The first 4 bytes use up the first counter, and the rest of that block's stream is thrown
    // away. The next call starts with the second counter, so from byte 4 on the result differs
    // from whole.
    cipher->Encrypt(std::span(shifted).first(4));
    cipher->Encrypt(std::span(shifted).subspan(4));
    EXPECT_NE(shifted, whole);
}

TEST(CipherModes, KeysAndInitialValues) {
    TBytes data(16);
    TCipher_Rijndael aes;
    auto message = [&](auto action) -> std::string {
        try {
            action();
        } catch (const EError& error) { return error.what(); }
        return "";
    };
    EXPECT_EQ(message([&] { aes.Encrypt(data); }), "TCipher_Rijndael is not initialized. Set Key first");
    aes.SetKey(TBytes(16));
    // A refused key also takes away the one set before, which is why the next Encrypt says that no
    // key is set.
    EXPECT_EQ(message([&] { aes.SetKey(TBytes(20)); }),
              "Length from Encryption key is invalid.\r\nKeysize for TCipher_Rijndael must be 16-32 bytes");
    EXPECT_EQ(message([&] { aes.Encrypt(data); }), "TCipher_Rijndael is not initialized. Set Key first");
    EXPECT_EQ(message([&] { aes.SetIV(TBytes(17)); }), "Invalid Initialization Vector");
    EXPECT_EQ(message([&] { aes.GetTag(); }), "GCM mode must be used");

    EXPECT_EQ(message([&] { TCipher_1DES().IncrementIV(); }), "Invalid Initialization Vector");

    // A new key forgets the IV.
    TBytes expected(16);
    aes.SetKey(TBytes(16));
    aes.Encrypt(expected);
    aes.SetIV(TBytes(16, 9));
    aes.SetKey(TBytes(16));
    aes.Encrypt(data);
    EXPECT_EQ(data, expected);

    // Random keys and IVs differ each time.
    aes.GenerateKey();
    aes.Encrypt(data);
    // Decrypt must begin where Encrypt began, so the chain is put back first.
    aes.Reset();
    aes.Decrypt(data);
    EXPECT_EQ(data, expected);
    // The copy is made while data is plain text again. Both encryptions then start from equal
    // bytes under the same key, and only the new IV can make them differ.
    TBytes other = data;
    aes.Reset();
    aes.Encrypt(data);
    aes.GenerateIV();
    aes.Encrypt(other);
    EXPECT_NE(data, other);
}

TEST(Rc4, TheStreamGoesOnUntilReset) {
    // RC4 is a stream cipher and carries its state on between calls even though the mode is called
    // ECB.
    auto cipher = MakeCipher("RC4", "ECB", TBytes(16, 1), {});
    TBytes whole(100), pieces(100);
    cipher->Encrypt(whole);
    cipher->Reset();
    size_t position = 0;
    // The pieces add up to 100, and none but the last ends on the boundary that the one-call run
    // had.
    for (size_t size : {1, 31, 32, 36}) {
        cipher->Encrypt(std::span(pieces).subspan(position, size));
        position += size;
    }
    EXPECT_EQ(pieces, whole);
    EXPECT_THROW(cipher->SetKey(TBytes(4)), EError);
}

TEST_P(Ciphers, PublishedAuthenticatedExamples) {
    for (auto& line : ReadVectors("aead.txt")) {
        TBytes key = FromHex(line[1]), nonce = FromHex(line[2]), aad = FromHex(line[3]), plain = FromHex(line[4]),
               data = plain;
        auto cipher = MakeAead(line[0], key, nonce, aad);
        cipher->Encrypt(data);
        EXPECT_EQ(Hex(data), line[5]) << line[2];
        EXPECT_EQ(Hex(cipher->GetTag()), line[6]) << line[2];
        // The same object now reads what it has sealed. SetIV starts a new message, and the tag
        // must be given before Decrypt, which checks it. The AAD is not given again, so it has to
        // outlast SetIV.
        cipher->SetIV(nonce);
        cipher->SetTag(FromHex(line[6]));
        cipher->Decrypt(data);
        EXPECT_EQ(data, plain) << line[2];
    }
}

TEST_P(Ciphers, AuthenticatedModesAgreeWithAnotherImplementation) {
    TCases cases;
    std::vector<std::string> questions, results;
    for (std::string name : {"AESGCM", "ChaCha20Poly1305"}) {
        // Sizes begin at 0 and grow by small random steps, so empty messages, partial blocks and
        // long runs all occur. For AES the key below is 16, 24 or 32 bytes.
        for (size_t size = 0; size < 1400; size += 1 + cases.Number(30)) {
            TBytes key = cases.Bytes(name == "AESGCM" ? 16 + 8 * cases.Number(3) : 32), nonce = cases.Bytes(12);
            TBytes aad = cases.Bytes(cases.Number(50)), data = cases.Bytes(size);
            questions.push_back("aead :" + name + " " + Hex(key) + " " + Hex(nonce) + " " + Hex(aad) + " " + Hex(data));
            auto cipher = MakeAead(name, key, nonce, aad);
            cipher->Encrypt(data);
            auto tag = cipher->GetTag();
            // The peer's answer is the sealed text with the tag behind it, so the result is put
            // together in the same way.
            data.insert(data.end(), tag.begin(), tag.end());
            results.push_back(Hex(data));
        }
    }
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST(CipherModes, DamagedOrUntaggedMessagesAreRefused) {
    for (std::string name : {"AESGCM", "ChaCha20Poly1305"}) {
        TBytes key(32, 1), nonce(12, 2), aad(13, 3), message(50, 4);
        auto cipher = MakeAead(name, key, nonce, aad);
        cipher->Encrypt(message);
        auto tag = cipher->GetTag();
        // Tries one combination of text, tag and AAD. It works on a copy and with a new cipher, so
        // a refused attempt leaves nothing behind for the next. A refusal must carry
        // heInvalidEncData; an error of another type goes through and fails the test.
        auto opens = [&](const TBytes& text, TByteView expected, const TBytes& data) {
            TBytes copy = text;
            auto reader = MakeAead(name, key, nonce, data);
            reader->SetTag(expected);
            try {
                reader->Decrypt(copy);
                return true;
            } catch (const EHxError& error) {
                EXPECT_EQ(error.ErrorCode(), heInvalidEncData);
                return false;
            }
        };
        EXPECT_TRUE(opens(message, tag, aad));
        EXPECT_FALSE(opens(message, {}, aad));
        // The 12 bytes are a correct beginning of the tag, yet a shortened tag must not pass.
        EXPECT_FALSE(opens(message, TByteView(tag).first(12), aad));
        EXPECT_FALSE(opens(message, tag, TBytes(12, 3)));
        // One flipped bit in the last byte of the message. This comes last because the earlier
        // attempts need the message whole.
        message[49] ^= 1;
        EXPECT_FALSE(opens(message, tag, aad));
    }
}

// SSH makes each packet's nonce from the one before.
TEST(CipherModes, ThePacketCounterStepsEightBytes) {
    // The nonce is a fixed part of 4 bytes and a counter of 8. The counter is at its highest
    // value, so the step wraps it to zero, and no carry may reach the 7 in front.
    TBytes key(16, 1), nonce = FromHex("00000007ffffffffffffffff"), data(20), expected(20);
    auto cipher = MakeAead("AESGCM", key, nonce, {});
    cipher->Encrypt(data);
    cipher->IncrementIV();
    // The first message was encrypted in place, so the buffer is cleared to give the second one
    // the same plain text as expected.
    data.assign(20, 0);
    cipher->Encrypt(data);
    MakeAead("AESGCM", key, FromHex("000000070000000000000000"), {})->Encrypt(expected);
    EXPECT_EQ(data, expected);
}

TEST(CipherModes, NoTwoSealedMessagesShareANonce) {
    const struct {
        const char* Cipher;
        size_t Size;
        bool Allowed;
    } cases[] = {{"AESGCM", 0, false},           {"AESGCM", 12, true},           {"AESGCM", 16, true},
                 {"AESGCM", 17, false},          {"ChaCha20Poly1305", 0, false}, {"ChaCha20Poly1305", 11, false},
                 {"ChaCha20Poly1305", 12, true}, {"ChaCha20Poly1305", 13, false}};
    for (auto& [name, size, allowed] : cases) {
        // The cipher starts with a valid nonce of 12 bytes, so a refusal below can only come from
        // the size of the new one.
        auto cipher = MakeAead(name, TBytes(32, 1), TBytes(12, 1), {});
        if (allowed) EXPECT_NO_THROW(cipher->SetIV(TBytes(size, 2))) << name << size;
        else EXPECT_THROW(cipher->SetIV(TBytes(size, 2)), EError) << name << size;
        // Also runs after a refused SetIV, which must leave the cipher able to take a nonce of its
        // own making.
        EXPECT_NO_THROW(cipher->GenerateIV()) << name;
    }
}

TEST(CipherModes, GcmWantsLargeBlocks) {
    // GCM is defined for blocks of 16 bytes. 3DES has blocks of 8, and RC4 has none at all.
    EXPECT_THROW(TCipher_3DES().SetMode(TCipherMode::cmGCM), EError);
    EXPECT_THROW(TCipher_RC4().SetMode(TCipherMode::cmGCM), EError);
}

// The tag stands for the bytes alone, and the text begins at the block after the tag's key.
TEST(Chacha20Poly1305, SealsPacketsForSsh) {
    // ChaCha20 makes its stream in blocks of 64 bytes. The first one supplies the Poly1305 key, so
    // the stream for 70 bytes of text has to be 64 + 70 long.
    TBytes key = TCases().Bytes(32), nonce(12, 6), packet(70, 7), stream(64 + 70);
    TCipher_Chacha20Poly1305 plain, sealed;
    for (auto* cipher : {&plain, &sealed}) {
        cipher->SetMode(TCipherMode::cmCTR);
        cipher->SetKey(key);
        cipher->SetIV(nonce);
        cipher->SetPolyPadding(true);
    }
    // The buffer holds zeros, so it becomes the bare key stream, starting at the first block.
    plain.Encrypt(stream);
    TPoly1305 poly;
    poly.SetKey(stream.data());
    poly.Update(packet, false);
    TSymmetricAlgorithm::TTag expected;
    poly.Finish(expected.data());
    // ComputeTag comes before Encrypt: it uses up the first block for the tag's key, and the text
    // below then starts at byte 64 of the stream.
    EXPECT_EQ(sealed.ComputeTag(packet), expected);
    TBytes text(70);
    sealed.Encrypt(text);
    EXPECT_EQ(text, TBytes(stream.begin() + 64, stream.end()));
}

TEST(Poly1305, PublishedExamples) {
    for (auto& line : ReadVectors("poly1305.txt")) {
        TPoly1305 poly;
        // The bytes behind this pointer live only until the end of the statement, so SetKey has to
        // take what it needs before it returns.
        poly.SetKey(FromHex(line[0]).data());
        poly.Update(FromHex(line[1]), false);
        TBytes tag(16);
        poly.Finish(tag.data());
        EXPECT_EQ(Hex(tag), line[2]);
    }
}

// The published hash $2a$05$CCCCCCCCCCCCCCCCCCCCC.E5YPO9kmyuRGyh0XouQYb4YMJKvyOeW of "U*U".
TEST(Blowfish, ExpandsKeysAsBcryptDoes) {
    TCipher_BlowfishLE cipher;
    // The zero that ends the password is part of the key in bcrypt's $2a$ form, so it is listed as
    // a fourth byte.
    TBytes password{'U', '*', 'U', 0}, salt = FromHex("10410410410410410410410410410410"), text(24);
    EXPECT_THROW(cipher.ExpandState(password, TBytes(6)), EError);
    EXPECT_THROW(cipher.ExpandState(password, {}), EError);
    cipher.SetMode(TCipherMode::cmECB);
    // Setting the mode isn't enough: until a state has been expanded there is no key, and Encrypt
    // must refuse. The two refused salts above must not count as one.
    EXPECT_THROW(cipher.Encrypt(text), EError);
    cipher.ExpandState(password, salt);
    // The 05 in the hash is the cost, and 2^5 gives 32 rounds. In each, the password comes before
    // the salt; the other order would give another state.
    for (int i = 0; i < 32; ++i) {
        cipher.ExpandZeroState(password);
        cipher.ExpandZeroState(salt);
    }
    // bcrypt reads its text as big-endian words, while this cipher takes them little-endian.
    // Turning round each group of four bytes, "Orph" to "hprO", before and after the encryption
    // makes up for it.
    auto swapWords = [&] {
        for (size_t i = 0; i < text.size(); i += 4) std::reverse(&text[i], &text[i] + 4);
    };
    std::memcpy(text.data(), "OrpheanBeholderScryDoubt", 24);
    swapWords();
    // Each of the 64 passes encrypts the result of the one before. In ECB mode the three 8-byte
    // blocks don't affect each other.
    for (int i = 0; i < 64; ++i) cipher.Encrypt(text);
    swapWords();
    // bcrypt leaves out the last of the 24 bytes, so only 23 can be compared with the published
    // hash.
    EXPECT_EQ(Hex(TByteView(text).first(23)), "1bb69143f9a8d304c8d23d99ab049a77a68e2ccc744206");
}
