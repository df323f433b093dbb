// The stored form is as it is because values in databases have it: the hash of the plain data
// lies open, a password is hashed once and without salt, and the marker is never looked at.
#include "crypto/Encryptor.h"

#include <algorithm>

#include "base/Text.h"
#include "crypto/CipherFactory.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {

constexpr uint8_t Tag[16] = {0xC5, 0x44, 0xE5, 0x29, 0x2C, 0x9C, 0x42, 0xA5,
                             0xB9, 0x4F, 0xE2, 0x79, 0x12, 0x70, 0x29, 0x01};
constexpr uint32_t Marker = 0xBAADF00D;
// The tag and the IV stay readable in front; the marker and the length, 8 bytes together, are the
// first that get encrypted.
constexpr size_t TagSize = 16, IVSize = 8, OpenSize = TagSize + IVSize, LengthsSize = 8;

enum TDataType { Text = 1, WideText = 3, Bytes = 27, Blob = 31, Memo = 32, WideMemo = 33 };
bool IsNarrow(int type) { return type == Text || type == Memo; }
bool IsWide(int type) { return type == WideText || type == WideMemo; }
[[noreturn]] void RaiseDataType(int type) { throw EError(Format("Data type can't be encrypted: %s", type)); }

// Block is also the unit to which EncryptData pads, so RC4, a stream cipher, has one here too.
struct TKind {
    THxSymmetricAlgorithmEx Cipher;
    size_t Block, Key;  // the key's length when it comes from a password
};
// The rows must stand in the order of TQVEncryptionAlgorithm, whose value is the index.
const TKind& KindOf(TQVEncryptionAlgorithm algorithm) {
    static constexpr TKind kinds[] = {{sa_TripleDES, 8, 24}, {sa_Blowfish, 8, 32}, {sa_AES128, 16, 16},
                                      {sa_AES192, 16, 24},   {sa_AES256, 16, 32},  {sa_Cast128, 8, 16},
                                      {sa_RC4, 32, 32}};
    return kinds[size_t(algorithm)];
}

// The bytes of a hexadecimal text, up to the first character that is no digit.
TBytes FromHexText(TByteView text, int type) {
    // Wide text has two bytes for each character, the low one first, and a digit's high byte must
    // be zero. A single digit left at the end is dropped.
    size_t width = IsWide(type) ? 2 : 1;
    TBytes result;
    for (size_t i = 0; i + 2 * width <= text.size(); i += 2 * width) {
        int value = 0;
        for (size_t digit = i; digit < i + 2 * width; digit += width) {
            char c = AsciiUpper(char(text[digit]));
            bool narrow = width == 1 || text[digit + 1] == 0;
            if (narrow && c >= '0' && c <= '9') value = value << 4 | (c - '0');
            else if (narrow && c >= 'A' && c <= 'F') value = value << 4 | (c - 'A' + 10);
            else return result;
        }
        result.push_back(uint8_t(value));
    }
    return result;
}

}  // namespace

// The key or password stays, and the next PrepareCipher builds the new cipher from it.
void TQVEncryptor::SetEncryptionAlgorithm(TQVEncryptionAlgorithm algorithm) {
    if (algorithm != algorithm_) cipher_.reset();
    algorithm_ = algorithm;
}

void TQVEncryptor::SetPassword(std::string_view password) {
    // The same password again keeps the cipher and saves hashing. SetKey empties password_, so a
    // password given after it is taken as new.
    if (password == AsText(password_)) return;
    password_.assign(password.begin(), password.end());
    key_.clear();
    cipher_.reset();
    PrepareCipher();
}

// An empty key ends in the exception of PrepareCipher, because the password has been cleared as
// well.
void TQVEncryptor::SetKey(TByteView key) {
    key_.assign(key.begin(), key.end());
    password_.clear();
    cipher_.reset();
    PrepareCipher();
}

// Leaves the cipher at the beginning, with an IV of zeros.
void TQVEncryptor::PrepareCipher() {
    if (!cipher_) {
        const TKind& kind = KindOf(algorithm_);
        TSecretBytes key = key_;
        if (key.empty()) {
            if (password_.empty()) throw EError("Key is invalid. Set Key or Password first");
            std::u16string text = Utf8ToUtf16(AsText(password_));
            TByteView bytes(reinterpret_cast<const uint8_t*>(text.data()), 2 * text.size());
            // SHA-1 gives 20 bytes and MD5 another 16, enough for the longest key of 32. The order
            // is part of the stored form: a 24-byte key is all of SHA-1 and the first 4 bytes of
            // MD5.
            for (THxHashAlgorithm hash : {haSHA1, haMD5}) {
                TBytes digest = CipherFactory::CreateHash(hash)->ComputeHash(bytes);
                key.insert(key.end(), digest.begin(), digest.end());
                SecureZero(digest);
            }
            SecureZero(text.data(), bytes.size());
            key.resize(kind.Key);
        }
        auto cipher = CipherFactory::CreateCipherEx(kind.Cipher, TCipherMode::cmCBC);
        cipher->SetKey(key);
        // Kept only once the key is set, so an exception above leaves no cipher without a key
        // behind.
        cipher_ = std::move(cipher);
    }
    cipher_->ClearIV();
    cipher_->Reset();
}

TBytes TQVEncryptor::EncryptData(TByteView data) {
    PrepareCipher();
    if (DataHeader == TQVEncDataHeader::ehNone) {
        TBytes result(data.begin(), data.end());
        cipher_->Encrypt(result);
        return result;
    }
    size_t block = KindOf(algorithm_).Block, hashSize = HasHash() ? CipherFactory::GetHashSize(HashAlgorithm) : 0;
    // There is always at least one byte of padding. With Blowfish and SHA-1, 11 bytes of data make
    // 11 + 8 + 20 = 39, rounded up to 40; 12 bytes make 40 and take a whole block more, 48.
    size_t sealed = block * ((data.size() + LengthsSize + hashSize) / block + 1);
    TBytes result = RandomBytes(OpenSize + sealed);  // what isn't overwritten is IV and padding
    std::copy(std::begin(Tag), std::end(Tag), result.begin());
    Store<uint32_t>(&result[OpenSize], Marker);
    Store<uint32_t>(&result[OpenSize + 4], uint32_t(data.size()));
    std::copy(data.begin(), data.end(), result.begin() + OpenSize + LengthsSize);
    if (HasHash()) {
        TBytes hash = CipherFactory::CreateHash(HashAlgorithm)->ComputeHash(data);
        // The hash fills the very end, so the random padding lies between it and the data.
        std::copy(hash.begin(), hash.end(), result.end() - ptrdiff_t(hashSize));
    }
    cipher_->SetIV(TByteView(result).subspan(TagSize, IVSize));
    // Stops before the hash, which DecryptValue reads without decrypting.
    cipher_->Encrypt(std::span(result).subspan(OpenSize, sealed - hashSize));
    return result;
}

TVariant TQVEncryptor::EncryptValue(TByteView data, int dataType) {
    if (dataType != Bytes && !IsNarrow(dataType) && !IsWide(dataType)) RaiseDataType(dataType);
    TBytes stored = EncryptData(data);
    if (dataType == Bytes) return stored;
    std::string hex = ToHex(stored.data(), stored.size());
    std::u16string wide(hex.begin(), hex.end());
    switch (dataType) {
        case Text: return hex;
        case WideText: return wide;
        case Memo: return TBytes(hex.begin(), hex.end());
        // Only WideMemo gets here, as other types were refused or handled above. Its characters
        // are given as raw bytes, two for each.
        default: {
            auto* bytes = reinterpret_cast<const uint8_t*>(wide.data());
            return TBytes(bytes, bytes + 2 * wide.size());
        }
    }
}

TQVDecryptedDataType TQVEncryptor::DecryptValue(TBytes& value, int dataType) {
    using enum TQVDecryptedDataType;
    // Comes before the look at the tag, so without key or password even a plain value raises an
    // exception.
    PrepareCipher();
    bool text = IsNarrow(dataType) || IsWide(dataType);
    // Without a header nothing tells encrypted values from plain ones: whatever comes is
    // decrypted.
    if (DataHeader == TQVEncDataHeader::ehNone) {
        if (text) value = FromHexText(value, dataType);
        cipher_->Decrypt(value);
        return ddtDecrypted;
    }
    if (!text && dataType != Bytes && dataType != Blob) RaiseDataType(dataType);

    TBytes stored = text ? FromHexText(value, dataType) : value;
    // The work is done on a copy, so a value without the tag goes back untouched. Ordinary text
    // mostly ends up here because FromHexText stops at its first character that is no digit.
    if (stored.size() < TagSize || !std::equal(std::begin(Tag), std::end(Tag), stored.begin())) return ddtNonEncrypted;
    size_t block = KindOf(algorithm_).Block, hashSize = HasHash() ? CipherFactory::GetHashSize(HashAlgorithm) : 0;
    auto check = [](bool good) {
        if (!good) throw EError("Invalid encrypted data size");
    };
    // Must come before the IV is read and the open part erased, which both need these bytes to be
    // there.
    check(stored.size() >= OpenSize + LengthsSize + hashSize);
    cipher_->SetIV(TByteView(stored).subspan(TagSize, IVSize));
    stored.erase(stored.begin(), stored.begin() + OpenSize);
    if (dataType == Bytes) {
        // A field of fixed length has added zeros; some may belong to the last block.
        while (stored.size() > block && stored.back() == 0) stored.pop_back();
        // Gives back the zeros that belonged to the data. With blocks of 8, 40 bytes that end in
        // one zero of their own shrink to 39 and grow to 40 again.
        stored.resize((stored.size() + block - 1) / block * block);
    }
    // Checked anew because the size has changed; the subtractions below would wrap around if it
    // were too small.
    check(stored.size() % block == 0 && stored.size() >= LengthsSize + hashSize);

    std::span<uint8_t> sealed = std::span(stored).first(stored.size() - hashSize);
    cipher_->Decrypt(sealed);
    size_t length = Load<uint32_t>(&sealed[4]);
    // A wrong key mostly shows here, as the length then comes out as a random number.
    if (length > sealed.size() - LengthsSize) throw EInvalidEncData("Encrypted data is corrupt");
    TByteView plain = sealed.subspan(LengthsSize, length);
    bool good = !HasHash() || SafeEqual(CipherFactory::CreateHash(HashAlgorithm)->ComputeHash(plain),
                                        TByteView(stored).last(hashSize));
    // With ihIgnoreError neither this nor the skipping applies: the data is returned despite its
    // hash, as ddtDecrypted.
    if (!good && InvalidHashAction == TQVInvalidHashAction::ihFail)
        throw EInvalidHash("Encrypted data is corrupt - Invalid hash");
    bool skipped = !good && InvalidHashAction == TQVInvalidHashAction::ihSkipData;
    // The plain bytes lie in the copy, not in value, so assigning is possible. Until here value is
    // unchanged, also when an exception was raised; skipped data leaves it empty.
    value.assign(plain.begin(), skipped ? plain.begin() : plain.end());
    return skipped ? ddtError : ddtDecrypted;
}

}  // namespace lumaris
