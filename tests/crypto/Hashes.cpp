// Hashes and what is built on them, against published examples and Python's hashlib.
#include <map>

#include "Support.h"
#include "crypto/Argon2.h"
#include "crypto/Blake2b.h"
#include "crypto/Hash.h"
#include "crypto/Hmac.h"
#include "crypto/Md2.h"

using namespace lumaris;

namespace {

// The names serve twice: they go to the peer as they stand, and the files of published examples
// look their hash up by them.
const std::map<std::string, THashFactory> Kinds = {
    {"md5", MakeHash<THash_MD5>},         {"sha1", MakeHash<THash_SHA1>},
    {"sha224", MakeHash<THash_SHA2_224>}, {"sha256", MakeHash<THash_SHA2_256>},
    {"sha384", MakeHash<THash_SHA2_384>}, {"sha512", MakeHash<THash_SHA2_512>},
    {"blake2b", MakeHash<THash_Blake2b>}, {"md4", MakeHash<THash_MD4>},
    {"md2", MakeHash<THash_MD2>},         {"sha512_256", MakeHash<THash_SHA2_512_256>},
};

class Hashes : public TOnEveryProcessor {};
ON_EVERY_PROCESSOR(Hashes);

// Feeds the message in pieces of random sizes.
TBytes InPieces(THashAlgorithm& hash, TByteView message, TCases& cases) {
    while (!message.empty()) {
        // Sizes run past 128 bytes, the longest block here, so a piece may end inside a block,
        // complete one or span several. An empty piece does no harm: the loop goes round again.
        size_t size = std::min(message.size(), cases.Number(150));
        hash.Update(message.first(size));
        message = message.subspan(size);
    }
    return hash.Final();
}

}  // namespace

TEST_P(Hashes, AgreeWithPython) {
    TCases cases;
    std::vector<std::string> questions, results;
    // Keeps question and result at the same index, which the comparison at the end relies on.
    auto ask = [&](const std::string& question, const TBytes& result) {
        questions.push_back(question);
        results.push_back(Hex(result));
    };
    for (auto& [name, factory] : Kinds) {
        if (name == "md2" || name == "md4") continue;  // the peer hasn't got them
        auto hash = factory();
        // Up to 300 bytes every length around one and two blocks occurs, for blocks of 64 and of
        // 128 bytes, and with them each position of the padding. The same object serves all
        // messages, so finishing one must leave it ready for the next.
        for (size_t size = 0; size <= 300; ++size) {
            TBytes message = cases.Bytes(size), digest = hash->ComputeHash(message);
            ask("hash :" + name + " " + Hex(message), digest);
            ASSERT_EQ(InPieces(*hash, message, cases), digest) << name << ' ' << size;
        }
        // HMAC hashes a key longer than the block and pads a shorter one with zeros. The sizes
        // surround both limits: 65 bytes are hashed first for SHA-256 but not for SHA-512.
        for (size_t size : {0, 1, 20, 63, 64, 65, 127, 128, 129, 200}) {
            TBytes key = cases.Bytes(size), message = cases.Bytes(cases.Number(300));
            THMAC mac(factory, key);
            TBytes code = mac.ComputeHash(message);
            ask("hmac :" + name + " " + Hex(key) + " " + Hex(message), code);
            ASSERT_EQ(InPieces(mac, message, cases), code) << name << ' ' << size;
        }
        // The sizes make PBKDF2 cut and join blocks: 100 bytes are five whole blocks of SHA-1, but
        // three of SHA-256 and 4 bytes of a fourth.
        for (auto [count, size] : {std::pair(1, 20), {3, 100}, {4096, 64}}) {
            TBytes password = cases.Bytes(12), salt = cases.Bytes(16);
            ask("pbkdf2 :" + name + " " + Hex(password) + " " + Hex(salt) + " :" + std::to_string(count) + " :" +
                    std::to_string(size),
                Pbkdf2(factory, password, salt, uint32_t(count), size_t(size)));
        }
    }
    // All questions go to the peer in one call, after the checks that can do without it.
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST_P(Hashes, PublishedExamples) {
    for (auto& line : ReadVectors("hashes.txt"))
        EXPECT_EQ(Hex(Kinds.at(line[0])()->ComputeHash(FromHex(line[1]))), line[2]) << line[0];
}

TEST(Hmac, PublishedExamples) {
    for (auto& line : ReadVectors("hmac.txt")) {
        TBytes code = THMAC(Kinds.at(line[0]), FromHex(line[1])).ComputeHash(FromHex(line[2]));
        EXPECT_EQ(Hex(code), line[3]) << line[0];
    }
}

TEST(Blake2b, SizesAndKeys) {
    TCases cases;
    std::vector<std::string> questions, results;
    THash_Blake2b hash;
    for (size_t size : {1, 32, 63, 64}) {
        for (size_t length : {0, 1, 127, 128, 129, 255, 256, 257}) {
            // Keys may have up to 64 bytes; one of 65 is refused below. An empty key means no key.
            TBytes key = cases.Bytes(cases.Number(65)), message = cases.Bytes(length);
            hash.SetDigestSize(size);
            hash.SetKey(key);
            questions.push_back("blake2b :" + std::to_string(size) + " " + Hex(key) + " " + Hex(message));
            results.push_back(Hex(hash.ComputeHash(message)));
            // The key served that one message.
            questions.push_back("blake2b :" + std::to_string(size) + " - " + Hex(message));
            // The digest size outlasts the computation, though the key doesn't, so this is the
            // plain hash of the same size.
            results.push_back(Hex(hash.ComputeHash(message)));
        }
    }
    EXPECT_EQ(hash.HashSize(), 64u);  // whatever the digest's size
    EXPECT_THROW(hash.SetKey(TBytes(65)), EError);
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

// RFC 9106, 5: the same question to all three.
TEST(Argon2, GivesThePublishedTags) {
    const std::pair<TArgon2Kind, const char*> tags[] = {
        {TArgon2Kind::d, "512b391b6f1162975371d30919734294f868e3be3984f3c1a13a4db9fabe4acb"},
        {TArgon2Kind::i, "c814d9d1dc7f37aa13f0d77f2494bda1c8de6b016dd388d29952a4c4672b6ce8"},
        {TArgon2Kind::id, "0d640df58d78766c08c037a34a8b53c9d01ef0452d75b65eb52520e96b01e659"}};
    for (auto& [kind, tag] : tags) {
        // After the password and the salt come the length of the tag, the secret and the
        // associated data. The last two enter the hash as well, so the tags hold only with all
        // four inputs.
        TSecretBytes result = Argon2(kind, {.Memory = 32, .Passes = 3, .Lanes = 4}, TBytes(32, 1), TBytes(16, 2), 32,
                                     TBytes(8, 3), TBytes(12, 4));
        EXPECT_EQ(Hex(TBytes(result.begin(), result.end())), tag);
    }
    // Argon2 needs at least 8 blocks of memory for each lane, so 7 are too few even for one.
    EXPECT_THROW(Argon2(TArgon2Kind::id, {.Memory = 7}, {}, {}, 32), EError);
}
