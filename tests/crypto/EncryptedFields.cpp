/*
 * Encrypts values as database fields hold them and checks that they come back, in each combination
 * of algorithm, header and field type. The header decides what can be noticed on reading: its tag
 * tells an encrypted value from a plain one, and its digest reveals damage, which
 * InvalidHashAction turns into an exception, a result or an empty value. An encryptor needs its
 * password or key before the first value. Truncated and zeroed values are tried as well.
 */
#include "Support.h"
#include "crypto/Encryptor.h"
#include "crypto/Hash.h"

using namespace lumaris;
using enum TQVEncryptionAlgorithm;
using enum TQVDecryptedDataType;

namespace {

constexpr int Text = 1, WideText = 3, Bytes = 27, Blob = 31, Memo = 32, WideMemo = 33;

// The bytes of a field that holds this value.
TBytes FieldBytes(const TVariant& value) {
    // Wide strings are taken as raw memory, two bytes for each char16_t, since the encrypted bytes
    // needn't be valid text.
    if (auto* wide = value.Get<std::u16string>()) {
        auto* bytes = reinterpret_cast<const uint8_t*>(wide->data());
        return TBytes(bytes, bytes + 2 * wide->size());
    }
    return value.AsBytes();
}

}  // namespace

TEST(Encryptor, ValuesComeBackFromEveryForm) {
    for (int algorithm = 0; algorithm <= int(eaRC4); ++algorithm) {
        for (auto header : {TQVEncDataHeader::ehTagAndHash, TQVEncDataHeader::ehTag, TQVEncDataHeader::ehNone}) {
            TQVEncryptor encryptor;
            encryptor.SetEncryptionAlgorithm(TQVEncryptionAlgorithm(algorithm));
            encryptor.DataHeader = header;
            encryptor.SetPassword("sesame");
            for (int type : {Text, WideText, Bytes, Memo, WideMemo}) {
                for (size_t size : {0, 1, 7, 8, 31, 32, 100}) {
                    TBytes plain = TCases().Bytes(size), value = FieldBytes(encryptor.EncryptValue(plain, type));
                    EXPECT_EQ(encryptor.DecryptValue(value, type), ddtDecrypted);
                    EXPECT_EQ(value, plain) << algorithm << ' ' << type << ' ' << size;
                }
            }
        }
    }
}

TEST(Encryptor, KeepsItsStoredForm) {
    TQVEncryptor encryptor;
    encryptor.SetPassword("sesame");
    TBytes stored = encryptor.EncryptData({});
    // Empty data leaves the header alone: 16 fixed bytes, 20 that vary, and the 20 of the SHA-1
    // digest of nothing. The varying ones make two encryptions of the same data differ.
    EXPECT_EQ(stored.size(), 56u);
    EXPECT_EQ(Hex(TByteView(stored).first(16)), "c544e5292c9c42a5b94fe27912702901");
    EXPECT_EQ(Hex(TByteView(stored).last(20)), "da39a3ee5e6b4b0d3255bfef95601890afd80709");
    EXPECT_NE(encryptor.EncryptData({}), stored);

    // The key is made of the password's digests.
    TQVEncryptor byPassword, byKey;
    for (auto* one : {&byPassword, &byKey}) {
        one->DataHeader = TQVEncDataHeader::ehNone;
        one->SetEncryptionAlgorithm(eaAES128);
    }
    byPassword.SetPassword("ab");
    // These bytes are "ab" in UTF-16LE. SHA-1 gives 20 bytes, of which AES-128 takes the first 16.
    // Without a header the output depends on key and data alone, so the two can be compared.
    byKey.SetKey(TByteView(THash_SHA1().ComputeHash(FromHex("61006200"))).first(16));
    EXPECT_EQ(byPassword.EncryptData(TBytes(32)), byKey.EncryptData(TBytes(32)));
}

TEST(Encryptor, TellsPlainAndDamagedValues) {
    TQVEncryptor encryptor;
    EXPECT_THROW(encryptor.EncryptData({}), EError);
    encryptor.SetPassword("sesame");
    TBytes plain(20, 5), stored = encryptor.EncryptData(plain);
    for (int type : {Text, Bytes, Blob}) {
        TBytes value = plain;
        EXPECT_EQ(encryptor.DecryptValue(value, type), ddtNonEncrypted);
        EXPECT_EQ(value, plain);
    }
    TBytes padded = stored;
    padded.resize(100);  // as a field of fixed length returns it
    EXPECT_EQ(encryptor.DecryptValue(padded, Bytes), ddtDecrypted);
    EXPECT_EQ(padded, plain);

    TBytes damaged = stored;
    // The last byte belongs to the digest, so the data itself is intact and still decrypts to the
    // plain value when the error is ignored.
    damaged.at(damaged.size() - 1) ^= 1;
    TBytes value = damaged;
    EXPECT_THROW(encryptor.DecryptValue(value, Blob), EInvalidHash);
    encryptor.InvalidHashAction = TQVInvalidHashAction::ihIgnoreError;
    // Uses the value again after the exception, so a failed DecryptValue must leave it as it was.
    EXPECT_EQ(encryptor.DecryptValue(value, Blob), ddtDecrypted);
    EXPECT_EQ(value, plain);
    encryptor.InvalidHashAction = TQVInvalidHashAction::ihSkipData;
    value = damaged;
    EXPECT_EQ(encryptor.DecryptValue(value, Blob), ddtError);
    EXPECT_TRUE(value.empty());
    EXPECT_THROW(encryptor.EncryptValue(plain, 5), EError);
}

// Whatever stands in the column, nothing is read beyond its end.
TEST(Encryptor, SurvivesTruncatedValues) {
    TQVEncryptor encryptor;
    encryptor.SetPassword("sesame");
    encryptor.InvalidHashAction = TQVInvalidHashAction::ihIgnoreError;
    TBytes stored = encryptor.EncryptData(TBytes(40, 5)), zeros(stored.begin(), stored.begin() + 24);
    zeros.resize(56);
    for (int type : {Bytes, Blob}) {
        // Starts at 16 bytes, where the tag is complete. A result and an EError are both accepted,
        // but any other exception fails the test.
        for (size_t size = 16; size < stored.size(); ++size) {
            TBytes value(stored.begin(), stored.begin() + ptrdiff_t(size));
            try {
                encryptor.DecryptValue(value, type);
            } catch (const EError&) {}
        }
    }
    EXPECT_THROW(encryptor.DecryptValue(zeros, Bytes), EError);
}
