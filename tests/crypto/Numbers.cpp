#include "Support.h"
#include "crypto/RsaPowers.h"

using namespace lumaris;

namespace {

TBigInteger Number(std::string_view text, int radix = 10) { return TBigInteger::CreateFromString(text, radix); }

}  // namespace

TEST(BigInteger, AgreesWithPython) {
    TCases cases;
    // Words of all ones and all zeros are where estimated quotients go wrong.
    auto number = [&](size_t longest) {
        TBytes bytes = cases.Bytes(1 + cases.Number(cases.Number(4) ? 40 : longest));
        for (size_t i = 0; i + 8 <= bytes.size(); i += 8)
            if (size_t kind = cases.Number(6); kind < 2) std::fill_n(&bytes[i], 8, kind ? 0xFF : 0);
        TBigInteger value = TBigInteger::CreateFromBytes(bytes);
        if (value.IsZero()) value = 1;
        return cases.Number(3) ? value : -value;
    };
    std::vector<std::string> operations = {"add", "sub", "mul", "div", "mod", "gcd", "pow", "inverse"}, questions,
                             results;
    for (int i = 0; i < 5000; ++i) {
        const std::string& operation = operations[size_t(i) % operations.size()];
        TBigInteger a = number(560), b = number(operation == "pow" ? 40 : 560), m = number(300), result;
        questions.push_back(operation + " " + a.ToString(16) + " " + b.ToString(16) + " " + m.ToString(16));
        if (operation == "add") result = a + b;
        else if (operation == "sub") result = a - b;
        else if (operation == "mul") result = a * b;
        else if (operation == "div") result = a / b;
        else if (operation == "mod") result = a % b;
        else if (operation == "gcd") result = a.GCD(b);
        else if (operation == "pow") result = a.Abs().ModPow(b.Abs(), m);
        else if (CodeOf([&] { result = a.Abs().ModInverse(b.Abs()); }) != heSuccess) result = 0;
        results.push_back(result.ToString(16));
    }
    std::vector<std::string> answers = AskPeer(questions);
    SKIP_WITHOUT_PEER(answers, questions);
    for (size_t i = 0; i < answers.size(); ++i) ASSERT_EQ(results[i], answers[i]) << questions[i];
}

TEST(BigInteger, Texts) {
    EXPECT_EQ(Number("  00ff  ", 16), 255);
    EXPECT_EQ(Number("Z", 36), 35);
    EXPECT_EQ(Number("000"), 0);
    EXPECT_EQ(TBigInteger(INT64_MIN).ToString(), "-9223372036854775808");
    EXPECT_EQ(TBigInteger(-255).ToString(16), "-FF");
    for (const char* text : {"-", "-000"}) EXPECT_EQ(CodeOf([&] { Number(text); }), heNegativeUnderflow) << text;
    for (const char* text : {"", "+5", "12 3", "--1"})
        EXPECT_EQ(CodeOf([&] { Number(text); }), heInvalidInputArgs) << text;
    EXPECT_EQ(CodeOf([] { Number("9", 8); }), heInvalidInputArgs);
    for (int radix : {1, 37}) EXPECT_EQ(CodeOf([&] { TBigInteger(5).ToString(radix); }), heInvalidBigIntegerRadix);
}

TEST(BigInteger, Bytes) {
    EXPECT_EQ(TBigInteger::CreateFromBytes(FromHex("000080")), 128);
    EXPECT_EQ(TBigInteger::CreateFromBytes({}), 0);
    EXPECT_EQ(TBigInteger::CreateFromBytesLE(FromHex("01020000")), 0x201);
    EXPECT_EQ(Hex(TBigInteger().GetBytes()), "00");
    EXPECT_EQ(Hex(TBigInteger(0x1234).GetBytes()), "1234");
    EXPECT_EQ(Hex(TBigInteger(0x1234).GetBytesLE()), "3412");
    EXPECT_EQ(Hex(TBigInteger(0x1234).GetBytesPadded(4)), "00001234");
    EXPECT_EQ(Hex(TBigInteger().GetBytesPadded(3)), "000000");
    for (size_t size : {0, 1}) EXPECT_EQ(CodeOf([&] { TBigInteger(0x1234).GetBytesPadded(size); }), heInvalidInputArgs);
    EXPECT_EQ(CodeOf([] { TBigInteger(-1).GetBytes(); }), heNegativeUnderflow);
}

TEST(BigInteger, BitsAndPackedDigits) {
    TBigInteger a = Number("F0F0000000000000000F", 16), b = Number("FF00FF", 16);
    EXPECT_EQ((a & b).ToString(16), "F");
    EXPECT_EQ((a | b).ToString(16), "F0F00000000000FF00FF");
    EXPECT_EQ((a ^ b).ToString(16), "F0F00000000000FF00F0");
    EXPECT_EQ(TBigInteger::CreateFromBcd(BcdFromText("-12345678901234567890123456789.05")).ToString(),
              "1234567890123456789012345678905");
}

TEST(BigInteger, SignsOfDivision) {
    EXPECT_EQ(TBigInteger(-7) / 2, -3);
    EXPECT_EQ(TBigInteger(7) / -2, -3);
    EXPECT_EQ(TBigInteger(-7) % 2, 1);
    EXPECT_EQ(TBigInteger(7) % -2, 1);
    EXPECT_EQ(TBigInteger(-6) % 2, 0);
}

TEST(BigInteger, ModularEdges) {
    EXPECT_EQ(TBigInteger(2).ModPow(10, 1000), 24);
    EXPECT_EQ(TBigInteger(2).ModPow(10, -1000), 24);
    EXPECT_EQ(TBigInteger(5).ModPow(0, 7), 1);
    EXPECT_EQ(TBigInteger(5).ModPow(3, 1), 0);
    EXPECT_EQ(TBigInteger(3).ModInverse(7), 5);
    for (auto [value, modulus] : {std::pair(2, 4), {0, 7}, {7, 7}})
        EXPECT_EQ(CodeOf([&] { TBigInteger(value).ModInverse(modulus); }), heValueHasNoInverse);
    for (auto [base, exponent] : {std::pair(-2, 3), {2, -3}})
        EXPECT_EQ(CodeOf([&] { TBigInteger(base).ModPow(exponent, 7); }), heNotPositiveExponents);
}

class RsaPowers : public TOnEveryProcessor {};

TEST_P(RsaPowers, AreWhatModPowGives) {
    for (size_t bits : {300u, 512u, 1000u, 1024u, 1038u, 1039u, 1536u, 2048u, 2100u}) {
        auto random = [](size_t length) { return TBigInteger::GenRandomBits(length); };
        const TBigInteger one = 1, allOnes = (one << bits) - 1, exponent = random(bits), shorter = random(bits / 2);
        struct {
            TBigInteger Base, Modulus;
        } const cases[] = {
            {random(2 * bits), random(bits) | one},
            {allOnes - 1, allOnes},
            {allOnes, allOnes},
            {0, random(bits) | one},
            {random(bits), (one << (bits - 1)) + 1},
            {random(bits), random(bits - 3) | one},
            {random(bits), random(bits - 1) << 1},
        };
        for (auto& first : cases) {
            const auto& second = cases[(&first - cases + 1) % std::size(cases)];
            auto [a, b] = ModPowPair({first.Base, exponent, first.Modulus}, {second.Base, shorter, second.Modulus});
            EXPECT_EQ(a, first.Base.ModPow(exponent, first.Modulus)) << bits << " " << &first - cases;
            EXPECT_EQ(ModPowPublic({first.Base, 65537, first.Modulus}), first.Base.ModPow(65537, first.Modulus));
            EXPECT_EQ(b, second.Base.ModPow(shorter, second.Modulus)) << bits << " " << &first - cases;
        }
    }
}
ON_EVERY_PROCESSOR(RsaPowers);

TEST(BigInteger, AZeroFromAPeerIsAnErrorNotACrash) {
    TBigInteger five = 5, zero;
    EXPECT_EQ(CodeOf([&] { five / zero; }), heInvalidInputArgs);
    EXPECT_EQ(CodeOf([&] { five % zero; }), heInvalidInputArgs);
    EXPECT_EQ(CodeOf([&] { five.ModPow(3, zero); }), heInvalidInputArgs);
    EXPECT_EQ(CodeOf([&] { five.ModInverse(zero); }), heInvalidInputArgs);
}

TEST(Primes, AreToldFromOtherNumbers) {
    for (int n = 0; n < 5000; ++n) {
        bool prime = n > 1;
        for (int divisor = 2; divisor * divisor <= n && prime; ++divisor) prime = n % divisor != 0;
        EXPECT_EQ(TBigInteger(n).IsProbablePrime(20), prime) << n;
    }
    EXPECT_TRUE(TBigInteger(-7).IsProbablePrime(20));
    TBigInteger mersenne = (TBigInteger(1) << 521) - 1;
    EXPECT_TRUE(mersenne.IsProbablePrime(20));
    EXPECT_FALSE((mersenne * mersenne).IsProbablePrime(20));
    // A Carmichael number without small factors: 1 under most bases, but by no way of -1.
    EXPECT_FALSE((TBigInteger(2557) * 5113 * 7669).IsProbablePrime(20));
}

TEST(Primes, HaveTheLengthAskedFor) {
    for (size_t bits : {2, 33, 64, 256, 500}) {
        TBigInteger prime = TBigInteger::GenPseudoPrime(bits, 20);
        EXPECT_EQ(prime.BitCount(), bits);
        EXPECT_TRUE(prime.IsOdd() && prime.IsProbablePrime(20));
        EXPECT_EQ(TBigInteger::GenRandomBits(bits).BitCount(), bits);
    }
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(TBigInteger::GenRandomBits(96).TestBit(94));
    EXPECT_EQ(TBigInteger::GenRandomBits(1), 1);
}
