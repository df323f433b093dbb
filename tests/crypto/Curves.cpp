// Curves against the laws of their groups, published examples and another implementation.
#include <algorithm>

#include "Support.h"
#include "crypto/BinaryField.h"
#include "crypto/ECCryptographyBI.h"
#include "crypto/ECCryptographyX25519.h"
#include "crypto/ECCurves.h"
#include "crypto/EcdsaSignature.h"
#include "crypto/Ed25519.h"

using namespace lumaris;

namespace {

using enum THxECName;

// Goes by the numbers of the enumeration, so a curve placed between secp160r1 and sect571k1 joins
// the suite by itself. It must then be one that THxECCryptographyBI serves, because the fixture
// casts to that type.
std::vector<THxECName> AllBigIntegerCurves() {
    std::vector<THxECName> names;
    for (int i = int(secp160r1); i <= int(sect571k1); ++i) names.push_back(THxECName(i));
    return names;
}

class TBigIntegerCurve : public testing::TestWithParam<THxECName> {
protected:
    // Members are initialised in the order of their declaration: the owner has to come first,
    // since the three references below lead into the object it holds. The cast throws
    // std::bad_cast for a curve of another class.
    std::unique_ptr<THxCustomECCryptography> owner_ = CreateCurve(GetParam());
    const THxECCryptographyBI& curve_ = dynamic_cast<const THxECCryptographyBI&>(*owner_);
    const THxECPointBI& g_ = curve_.G();
    const TBigInteger& n_ = curve_.Parameters().N;
};
INSTANTIATE_TEST_SUITE_P(, TBigIntegerCurve, testing::ValuesIn(AllBigIntegerCurves()),
                         [](auto& info) { return "Row" + std::to_string(int(info.param)); });

T32Bytes Bytes32(const std::string& hex) { return T32BytesField(FromHex(hex)).Data; }

// The curves that the peer knows too.
const std::pair<THxECName, const char*> SharedCurves[] = {
    {secp192r1, "secp192r1"}, {secp224r1, "secp224r1"}, {secp256r1, "secp256r1"}, {secp256k1, "secp256k1"},
    {secp384r1, "secp384r1"}, {secp521r1, "secp521r1"}, {sect163k1, "sect163k1"}, {sect233r1, "sect233r1"},
    {sect409k1, "sect409k1"}, {sect571r1, "sect571r1"}};

}  // namespace

// Takes the laws that hold for every curve, so that no table of expected points is needed: n times
// G is infinity, and scalars that differ by n give the same point.
TEST_P(TBigIntegerCurve, IsAGroupOfOrderN) {
    EXPECT_EQ(curve_.Size(), CurveSize(GetParam()));
    EXPECT_TRUE(curve_.Multiply(g_, n_).IsInfinity);
    EXPECT_TRUE(curve_.Multiply(g_, 0).IsInfinity);
    EXPECT_EQ(curve_.Multiply(g_, 1), g_);
    EXPECT_EQ(curve_.Multiply(g_, n_ + 1), g_);
    // (n - 1)G is -G, which shares its X with G on prime and binary curves alike. Their sum is the
    // case in which the slope of the usual addition would divide by zero, and so is the sum of G
    // and itself, which needs the doubling formula.
    THxECPointBI negative = curve_.Multiply(g_, n_ - 1);
    EXPECT_EQ(negative.X, g_.X);
    EXPECT_TRUE(curve_.AddPoints(g_, negative).IsInfinity);
    EXPECT_EQ(curve_.AddPoints(g_, g_), curve_.Multiply(g_, 2));
    EXPECT_EQ(curve_.AddPoints(curve_.Multiply(g_, 1000), curve_.Multiply(g_, 17)), curve_.Multiply(g_, 1017));
    // MultiplyBase has to agree with the general Multiply at both ends of the range and within it.
    // The last scalar is about 4n/7 and ends in two zero bits.
    for (const TBigInteger& scalar : {TBigInteger(0), TBigInteger(1), n_ - 1, n_ / 3, (n_ / 7) << 2})
        EXPECT_EQ(curve_.MultiplyBase(scalar), curve_.Multiply(g_, scalar));
    // The first scalar belongs to G and the second to the given point: 5G + 3(-G) = 2G. With the
    // two exchanged the result would be -2G.
    EXPECT_EQ(curve_.MultiplySum(5, negative, 3), curve_.Multiply(g_, 2));
    THxECPointBI wrong = g_;
    // One X has at most two values of Y on the curve, so a neighbouring Y falls off it.
    wrong.Y = wrong.Y ^ 1;
    EXPECT_FALSE(curve_.IsPointOnCurve(wrong));
}

TEST_P(TBigIntegerCurve, SignsAndVerifies) {
    THxECKeyPair key = owner_->GenerateKeyPair();
    // 64 bytes are more than the order of the shorter curves can hold, so signing and verifying
    // must cut the digest down in the same way.
    TBytes digest = TCases().Bytes(64);
    for (bool ssh : {false, true}) {
        owner_->UseSSHSignatureFormat = ssh;
        TBytes signature = owner_->Sign(digest, key.PrivateKey, key.PublicPoint);
        // Each ECDSA signature needs a nonce of its own. Equal signatures of one digest would mean
        // that a nonce was repeated.
        EXPECT_NE(signature, owner_->Sign(digest, key.PrivateKey, key.PublicPoint));
        EXPECT_TRUE(owner_->Verify(digest, signature, key.PublicPoint));
        // The last byte belongs to s in both formats. Changing it leaves the lengths intact, so
        // that Verify gets as far as the arithmetic and answers false instead of throwing. The
        // second flip restores the signature for the next check.
        signature.back() ^= 1;
        EXPECT_FALSE(owner_->Verify(digest, signature, key.PublicPoint));
        signature.back() ^= 1;
        TBytes other = digest;
        // ECDSA keeps the leftmost bits of a long digest. A change at its far end would go
        // unnoticed on a short curve, hence the top bit of the first byte.
        other[0] ^= 0x80;
        EXPECT_FALSE(owner_->Verify(other, signature, key.PublicPoint));
    }
}

TEST(Curves, PointsComeEncoded) {
    auto curve = CreateCurve(secp256r1);
    THxECPoint infinity = curve->DecodePoint(FromHex("00"));
    EXPECT_TRUE(std::get<THxECPointBI>(infinity).IsInfinity);
    EXPECT_EQ(Hex(curve->EncodePoint(infinity)), "00");
    THxECKeyPair pair = curve->GenerateKeyPair();
    TBytes encoded = curve->EncodePoint(pair.PublicPoint), damaged = encoded;
    // One byte for the form, then X and Y of 32 bytes each.
    EXPECT_EQ(encoded.size(), 65u);
    EXPECT_EQ(curve->DecodePoint(encoded), pair.PublicPoint);
    damaged[64] ^= 1;
    // The compressed form is a prefix and X alone, 1 + 32 bytes, and is not accepted. The zeros
    // have the right prefix and length, but (0, 0) does not satisfy the equation of the curve.
    TBytes compressed(encoded.begin(), encoded.begin() + 33), zeros(65);
    compressed[0] = 2;
    zeros[0] = 4;
    for (const TBytes& bytes : {damaged, compressed, zeros, TBytes()})
        EXPECT_EQ(CodeOf([&] { curve->DecodePoint(bytes); }), heWrongECPointFormat) << Hex(bytes);
    // MulPoint throws where Multiply would return a point with IsInfinity set. Infinity as input
    // and a scalar of the wrong alternative, 32 raw bytes instead of a TBigInteger, have another
    // code.
    EXPECT_EQ(CodeOf([&] { curve->MulPoint(pair.PublicPoint, TBigInteger(0)); }), hePointInfinitive);
    EXPECT_EQ(CodeOf([&] { curve->MulPoint(infinity, TBigInteger(2)); }), heInvalidInputArgs);
    EXPECT_EQ(CodeOf([&] { curve->MulPoint(pair.PublicPoint, T32BytesField()); }), heInvalidInputArgs);
}

TEST(Curves, AgreeWithAnotherImplementation) {
    TCases cases;
    std::vector<std::string> questions;
    struct TCase {
        const char* Kind;
        std::unique_ptr<THxCustomECCryptography> Curve;
        TBytes Expected, Digest;
    };
    // Runs parallel to the questions: entry i tells how to judge answer i, so each question needs
    // exactly one push here, in the same order.
    std::vector<TCase> expected;
    for (auto& [name, peerName] : SharedCurves) {
        auto curve = CreateCurve(name);
        THxECKeyPair own = curve->GenerateKeyPair(), other = curve->GenerateKeyPair();
        auto secret = Hex(std::get<TBigInteger>(own.PrivateKey).GetBytes());
        TBytes digest = cases.Bytes(64), signature = curve->Sign(digest, own.PrivateKey, own.PublicPoint);
        std::string prefix = std::string(" :") + peerName + " ";
        questions.push_back("ecdsa_verify" + prefix + Hex(curve->EncodePoint(own.PublicPoint)) + " " + Hex(digest) +
                            " " + Hex(signature));
        // The peer answers a good signature with the single byte 1.
        expected.push_back({"verify", nullptr, {1}, {}});
        questions.push_back("ecdh" + prefix + secret + " " + Hex(curve->EncodePoint(other.PublicPoint)));
        // The shared secret is X alone, which follows the prefix byte: bytes 1 to 32 of the 65 for
        // secp256r1.
        TBytes shared = curve->EncodePoint(curve->MulPoint(other.PublicPoint, own.PrivateKey));
        expected.push_back(
            {"shared", nullptr, TBytes(shared.begin() + 1, shared.begin() + 1 + ptrdiff_t(curve->Size())), {}});
        questions.push_back("ecdsa_sign" + prefix + secret + " " + Hex(digest));
        // Has to be encoded before the push. Initialisers in braces are evaluated from left to
        // right, so the curve would already have moved into the entry when Expected is filled.
        TBytes point = curve->EncodePoint(own.PublicPoint);
        expected.push_back({"sign", std::move(curve), point, digest});
    }
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) {
        TBytes answer = FromHex(answers[i]);
        const TCase& test = expected[i];
        // Only the signing entries carry a curve. Their answers can't be foretold, because the
        // peer picks the nonce, so they are verified instead of compared.
        if (!test.Curve) {
            EXPECT_EQ(answer, test.Expected) << questions[i];
            continue;
        }
        // The answer is the public point, then the signature. The point shows that the peer
        // derived the same public key from the secret.
        auto cut = answer.begin() + ptrdiff_t(test.Expected.size());
        EXPECT_EQ(TBytes(answer.begin(), cut), test.Expected);
        EXPECT_TRUE(test.Curve->Verify(test.Digest, TBytes(cut, answer.end()), test.Curve->DecodePoint(test.Expected)))
            << questions[i];
    }
}

TEST(Curves, BinaryFieldsDoWithoutSpecialInstructions) {
    auto curve = CreateCurve(sect283k1);
    const auto& group = dynamic_cast<const THxECCryptographyBI&>(*curve);
    THxECPointBI expected = group.Multiply(group.G(), 123456789);
    // Clears all processor features for the one multiplication. The record is shared by the whole
    // program, so it is put back before the comparison, and later tests see the real processor
    // again.
    TCpu cpu = std::exchange(Cpu(), {});
    THxECPointBI product = group.Multiply(group.G(), 123456789);
    Cpu() = cpu;
    EXPECT_EQ(product, expected);
}

// Nonces that lean to one side give a key away.
TEST(Curves, SecretsFillTheWholeRange) {
    // The order of secp521r1 lies just under 2^521, one bit more than 65 whole bytes hold. A
    // secret made of 65 bytes would stay below 2^520 and never reach the upper half.
    for (THxECName name : {secp521r1, sect233k1}) {
        auto curve = CreateCurve(name);
        TBigInteger n = dynamic_cast<THxECCryptographyBI&>(*curve).Parameters().N;
        int upper = 0, count = 300;
        for (int i = 0; i < count; ++i) {
            TBigInteger secret = std::get<TBigInteger>(curve->GenerateKeyPair().PrivateKey);
            EXPECT_TRUE(secret > 0 && secret < n);
            // Doubling the secret tells the upper half without dividing n.
            upper += secret + secret > n;
        }
        // An even generator gives about 150 of 300 with a standard deviation near 9. The limits,
        // 90 and 210, are some seven deviations away, so chance alone will hardly ever fail the
        // test.
        EXPECT_GT(upper, count * 3 / 10);
        EXPECT_LT(upper, count * 7 / 10);
    }
}

TEST(Ecdsa, RefusesImpossibleSignatures) {
    auto curve = CreateCurve(secp256r1);
    THxECKeyPair key = curve->GenerateKeyPair();
    TBytes digest(32, 1);
    TBigInteger n = dynamic_cast<THxECCryptographyBI&>(*curve).Parameters().N;
    // Both numbers must lie between 1 and n - 1. Here each in turn is 0 or n, the nearest values
    // outside, and the answer is false, not an exception, because the encoding itself is sound.
    for (auto [r, s] : {std::pair<TBigInteger, TBigInteger>{0, 1}, {1, 0}, {n, 1}, {1, n}})
        EXPECT_FALSE(curve->Verify(digest, TEcdsaSignature{r, s}.ToDer(), key.PublicPoint));
    TBytes good = curve->Sign(digest, key.PrivateKey, key.PublicPoint);
    // Every shorter beginning, the empty one included, contradicts the lengths written in the DER
    // and is an error of format.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_EQ(CodeOf([&] { curve->Verify(digest, TByteView(good).first(size), key.PublicPoint); }),
                  heWrongDataFormat)
            << size;
    // Among these are a negative r (ff), an outer length of 7 with 6 bytes behind it, a byte left
    // over after the sequence, and the indefinite length 80, which BER allows and DER forbids.
    for (const char* bytes :
         {"300602020001020101", "30060201ff020101", "3007020101020101", "300602010102010100", "30800201010201010000"})
        EXPECT_EQ(CodeOf([&] { TEcdsaSignature::FromDer(FromHex(bytes)); }), heWrongDataFormat) << bytes;
    // The second number announces 2 bytes and only one follows.
    EXPECT_EQ(CodeOf([] { TEcdsaSignature::FromSsh(FromHex("000000010100000002aa")); }), heUnexpectedEOP);
    // Both formats hold signed numbers: 0x80 has its top bit set and gets a zero byte in front,
    // while 0x7F stays a single byte.
    TEcdsaSignature topBits{0x80, 0x7F};
    EXPECT_EQ(Hex(topBits.ToDer()), "30070202008002017f");
    EXPECT_EQ(Hex(topBits.ToSsh()), "000000020080000000017f");
}

TEST(Curves, NamesAndIdentifiers) {
    EXPECT_EQ(OidToECName("1.2.840.10045.3.1.7"), secp256r1);
    EXPECT_EQ(OidToECName("1.3.101.110"), x25519);
    EXPECT_EQ(SSHCurveNameToECName("NISTP384"), secp384r1);
    // A curve without a NIST name goes by its identifier in SSH.
    EXPECT_EQ(SSHCurveNameToECName("1.3.132.0.10"), secp256k1);
    EXPECT_STREQ(ECNameToSSHCurveName(x25519), "ssh-ed25519");
    EXPECT_STREQ(ECNameToOid(sect571k1), "1.3.132.0.38");
    EXPECT_EQ(CodeOf([] { OidToECName("1.3.101.112"); }), heUnknownEllipticCurveId);
}

TEST(Curves, ImpossibleParametersAreRefused) {
    THxECParameters good = dynamic_cast<THxECCryptographyBI&>(*CreateCurve(secp256r1)).Parameters();
    // Every change is made to a fresh copy, so the changes don't add up. The empty change shows
    // that the set is accepted as it stands, and thus that each refusal below comes from its
    // change.
    auto code = [&](auto change) {
        THxECParameters parameters = good;
        change(parameters);
        return CodeOf([&] { CreateCurve(std::move(parameters)); });
    };
    EXPECT_EQ(code([](auto&) {}), heSuccess);
    EXPECT_EQ(code([](auto& p) { p.P = 0; }), heECCryptographyNotInitialized);
    EXPECT_EQ(code([](auto& p) { p.P = p.P << 4096; }), heWrongEllipticCurvesParameters);
    EXPECT_EQ(code([](auto& p) { p.N = p.N - 1; }), heWrongEllipticCurvesParameters);
    EXPECT_EQ(code([](auto& p) { p.G.back() ^= 1; }), heWrongECPointFormat);
    EXPECT_EQ(code([](auto& p) { p.G = {0}; }), heWrongEllipticCurvesParameters);
    // The coordinates of G satisfy the equation modulo P, not modulo P - 2, so it is the point
    // that gets reported.
    EXPECT_EQ(code([](auto& p) { p.P = p.P - 2; }), heWrongECPointFormat);
}

// A peer may send the point whose double is infinity.
TEST(Curves, APointOfOrderTwo) {
    auto owner = CreateCurve(sect233k1);
    auto& curve = dynamic_cast<THxECCryptographyBI&>(*owner);
    // On y^2 + xy = x^3 + ax^2 + 1 the point with X = 0 is its own negative. Doubling would divide
    // by X, so this case must lead to infinity: three times the point is infinity plus the point,
    // and twice the point is refused by MulPoint.
    const THxECPointBI point{0, 1};
    EXPECT_TRUE(curve.IsPointOnCurve(point));
    EXPECT_EQ(curve.Multiply(point, 3), point);
    EXPECT_EQ(CodeOf([&] { curve.MulPoint(point, TBigInteger(2)); }), hePointInfinitive);
}

// x^4 + x + 1 makes a field of 16 elements, in which 2 goes through all but 0. x^4 + x^2 + 1
// is a square.
TEST(BinaryField, SmallFields) {
    using TElement = TBinaryField::TElement;
    TBinaryField field(0b10011);
    uint64_t power = 1;
    for (int expected : {2, 4, 8, 3, 6, 12, 11, 5, 10, 7, 14, 15, 13, 9, 1}) {
        TElement inverse = field.Inverse({power});
        EXPECT_EQ(field.Multiply({power}, inverse), TElement{1});
        // Multiplying by 2 shifts by one bit and reduces: 8 becomes 0b10000, and 0b10011 taken
        // from it leaves 3. The 15 steps return to 1, so each non-zero element has had its inverse
        // checked.
        power = field.Multiply({power}, {2})[0];
        EXPECT_EQ(power, uint64_t(expected));
    }
    EXPECT_EQ(CodeOf([&] { field.Inverse({}); }), heInvalidInputArgs);
    // 0b111 squared is 0b10101. The element divides the modulus and can have no inverse, though it
    // isn't zero.
    EXPECT_EQ(CodeOf([] { TBinaryField(0b10101).Inverse({0b111}); }), heInvalidInputArgs);
    // One, two and four terms are refused, and so are three without the constant 1, which x
    // divides.
    for (int terms : {0b1, 0b11, 0b1111, 0b1110}) EXPECT_EQ(CodeOf([&] { TBinaryField{terms}; }), heInvalidInputArgs);
}

TEST(X25519, PublishedExamples) {
    for (auto& line : ReadVectors("x25519.txt"))
        EXPECT_EQ(Hex(X25519ScalarMult(Bytes32(line[0]), Bytes32(line[1]))), line[2]);
    // Points of small order give nothing but zeros, whatever the scalar.
    for (const char* point : {"e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800",
                              "5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157",
                              "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"})
        EXPECT_EQ(X25519ScalarMult({77}, Bytes32(point)), T32Bytes{}) << point;
    // A thousand rounds: each takes the last result as the scalar, the last scalar as the point.
    T32Bytes k{9}, u{9};
    for (int i = 0; i < 1000; ++i) {
        T32Bytes result = X25519ScalarMult(k, u);
        u = std::exchange(k, result);
    }
    EXPECT_EQ(Hex(k), "684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51");
}

TEST(Curve25519, AgreesWithAnotherImplementation) {
    TCases cases;
    std::vector<std::string> questions, results;
    for (int i = 0; i < 300; ++i) {
        T32Bytes secret = T32BytesField(cases.Bytes(32)).Data, point = T32BytesField(cases.Bytes(32)).Data;
        TBytes message = cases.Bytes(cases.Number(100));
        questions.push_back("x25519 " + Hex(secret) + " " + Hex(point));
        results.push_back(Hex(X25519ScalarMult(secret, point)));
        // Ed25519 derives its nonce from the seed and the message, so the signature is the same in
        // every implementation and can be compared byte by byte, unlike those of ECDSA above.
        T32Bytes publicKey = Ed25519PublicKeyFromSeed(secret);
        TBytes signature = Ed25519Sign(message, secret, publicKey);
        EXPECT_TRUE(Ed25519Verify(message, signature, publicKey));
        questions.push_back("ed25519 " + Hex(secret) + " " + Hex(message));
        results.push_back(Hex(signature));
    }
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST(Curve25519, NumbersAboveThePrimeAreReduced) {
    T32Bytes bytes;
    bytes.fill(0xFF);
    // Little-endian, with the highest bit ignored: 2^256 - 18 less 2^255 is 2^255 - 18, one above
    // the prime. Were that bit counted, the result would be 20 instead of 1.
    bytes[0] = 0xEE;  // the prime and one
    EXPECT_EQ(TField25519::FromBytes(bytes.data()).ToBytes(), T32Bytes{1});
    // Zero must come out as zero, not as the prime, which stands for the same element.
    EXPECT_EQ((TField25519(3) - TField25519(3)).ToBytes(), T32Bytes{});
}

TEST(Ed25519, PublishedExamples) {
    for (auto& line : ReadVectors("ed25519.txt")) {
        T32Bytes seed = Bytes32(line[0]), key = Ed25519PublicKeyFromSeed(seed);
        EXPECT_EQ(Hex(key), line[1]);
        TBytes message = FromHex(line[2]), signature = Ed25519Sign(message, seed, key);
        EXPECT_EQ(Hex(signature), line[3]);
        EXPECT_TRUE(Ed25519Verify(message, signature, key));
        // Steps of 7 touch both halves of the signature: 0 to 28 in the point, 35 to 63 in the
        // number.
        for (size_t i = 0; i < 64; i += 7) {
            TBytes damaged = signature;
            damaged[i] ^= 4;
            EXPECT_FALSE(Ed25519Verify(message, damaged, key)) << i;
        }
        message.push_back(1);
        EXPECT_FALSE(Ed25519Verify(message, signature, key));
    }
}

TEST(Ed25519, ASignatureHasOneForm) {
    T32Bytes seed{7}, key = Ed25519PublicKeyFromSeed(seed);
    TBytes signature = Ed25519Sign({}, seed, key);
    TBigInteger order =
        TBigInteger::CreateFromString("1000000000000000000000000000000014DEF9DEA2F79CD65812631A5CF5D3ED", 16);
    // Adding the order of the base point to S leaves the equation true, so only a check that S is
    // below the order can refuse this signature. The sum stays under 2^253 and fits in 32 bytes;
    // resize restores any zeros at the top.
    TBytes larger = (TBigInteger::CreateFromBytesLE(TByteView(signature).subspan(32)) + order).GetBytesLE();
    larger.resize(32);
    std::copy(larger.begin(), larger.end(), signature.begin() + 32);
    EXPECT_FALSE(Ed25519Verify({}, signature, key));
    signature.push_back(0);
    EXPECT_FALSE(Ed25519Verify({}, signature, key));
}

TEST(X25519, BehindTheInterfaceOfAllCurves) {
    auto curve = CreateCurve(x25519);
    THxECKeyPair a = curve->GenerateKeyPair(), b = curve->GenerateKeyPair();
    EXPECT_EQ(curve->MulPoint(a.PublicPoint, b.PrivateKey), curve->MulPoint(b.PublicPoint, a.PrivateKey));
    EXPECT_EQ(CodeOf([&] { curve->DecodePoint(TBytes(31)); }), heWrongECPointFormat);
    EXPECT_EQ(CodeOf([&] { curve->MulPoint(a.PublicPoint, TBigInteger(5)); }), heInvalidInputArgs);
    THxECPoint smallOrder =
        curve->DecodePoint(FromHex("e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800"));
    // The product is all zeros here, which the interface reports as an error, while
    // X25519ScalarMult simply returns it.
    EXPECT_EQ(CodeOf([&] { curve->MulPoint(smallOrder, a.PrivateKey); }), hePointInfinitive);

    auto& signer = dynamic_cast<THxECCryptographyX25519&>(*curve);
    // The same object now makes signing keys. The pair has to be generated anew, since the public
    // key is computed differently for signatures.
    signer.CurveKind = THxECCryptographyX25519::Signatures;
    a = signer.GenerateKeyPair();
    TBytes message(10, 1);
    EXPECT_TRUE(signer.Verify(message, signer.Sign(message, a.PrivateKey, a.PublicPoint), a.PublicPoint));
    signer.CurveKind = 2;
    EXPECT_EQ(CodeOf([&] { signer.GenerateKeyPair(); }), hePreHashTypeNotSupported);
}
