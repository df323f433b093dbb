#include "oranet/Verifiers.h"

#include <algorithm>

#include "base/Text.h"
#include "crypto/Aes.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Hash.h"
#include "crypto/Hmac.h"
#include "crypto/Random.h"
#include "oranet/NetErrors.h"

namespace lumaris {

namespace {
constexpr int TypeDES = 2361, TypeSHA1 = 6949, TypePBKDF2 = 18453;
constexpr size_t AesBlock = 16;

std::string HexEncode(TByteView bytes) { return ToHex(bytes.data(), bytes.size()); }

TBytes Concat(TByteView a, TByteView b) {
    TBytes result(a.begin(), a.end());
    result.insert(result.end(), b.begin(), b.end());
    return result;
}

TBytes AesEncrypt(TByteView key, TBytes data, bool padded) {
    if (padded) {
        size_t count = AesBlock - data.size() % AesBlock;
        data.insert(data.end(), count, uint8_t(count));
    }
    TCipher_Rijndael cipher;
    cipher.SetKey(key);
    cipher.Encrypt(data);
    return data;
}

// Empty when the data is no whole number of blocks or its padding is impossible.
TBytes AesDecrypt(TByteView key, TBytes data, bool padded) {
    if (data.empty() || data.size() % AesBlock != 0) return {};
    TCipher_Rijndael cipher;
    cipher.SetKey(key);
    cipher.Decrypt(data);
    if (padded) {
        uint8_t count = data.back();
        if (count == 0 || count > AesBlock) return {};
        data.resize(data.size() - count);
    }
    return data;
}

TBytes Sha1(TByteView data) { return THash_SHA1().ComputeHash(data); }
TBytes Md5(TByteView data) { return THash_MD5().ComputeHash(data); }
}  // namespace

TBytes HexDecode(std::string_view text) {
    auto digit = [](char c) {
        c = AsciiUpper(c);
        if (c >= '0' && c <= '9') return c - '0';
        if (c >= 'A' && c <= 'F') return c - 'A' + 10;
        throw EProtocolError();
    };
    TBytes bytes(text.size() / 2);
    for (size_t i = 0; i < bytes.size(); i++) bytes[i] = uint8_t(digit(text[2 * i]) << 4 | digit(text[2 * i + 1]));
    return bytes;
}

std::string_view StripQuotes(std::string_view text) {
    bool quoted = text.size() >= 2 && text.front() == '"' && text.back() == '"';
    return quoted ? text.substr(1, text.size() - 2) : text;
}

void MakeSessionKeys(TNetSessionKeys& keys, std::string_view user, std::string_view password,
                     TByteView clientSessionKey) {
    TBytes salt = HexDecode(keys.VerifierData), passwordKey;
    size_t defaultLength = 32, combinedLength = 0;
    bool padded = false;
    switch (keys.VerifierType) {
        case TypeDES:
            salt.clear();
            passwordKey = DESHash(user, password);
            passwordKey.resize(16);
            combinedLength = 16;
            break;
        case TypeSHA1:
            if (salt.empty()) salt.resize(10);
            passwordKey = Sha1(Concat(AsBytes(password), salt));
            passwordKey.resize(24);
            padded = !keys.UnpaddedKeys;
            defaultLength = padded ? 40 : 48;
            combinedLength = 24;
            break;
        case TypePBKDF2: {
            if (salt.empty()) salt.resize(16);
            keys.SpeedyKey = Pbkdf2(MakeHash<THash_SHA2_512>, AsBytes(password),
                                    Concat(salt, AsBytes("AUTH_PBKDF2_SPEEDY_KEY")), keys.VgenCount, 64, keys.Limit);
            passwordKey = THash_SHA2_512().ComputeHash(Concat(keys.SpeedyKey, salt));
            passwordKey.resize(32);
            combinedLength = 32;
            break;
        }
        default: throw EError("Invalid VerifierType");
    }

    TBytes sealedKey = HexDecode(keys.ServerSessionKey), serverKey = AesDecrypt(passwordKey, sealedKey, padded);
    // With a wrong password the padding is anything, and the key seems too short. The server
    // is to say so: it gets some key.
    bool cut = padded && serverKey.size() < defaultLength && sealedKey.size() >= defaultLength;
    if (serverKey.empty() || cut) serverKey.assign(defaultLength, 0);
    TBytes clientKey(clientSessionKey.begin(), clientSessionKey.end());
    if (clientKey.empty()) clientKey = RandomBytes(serverKey.size());
    keys.EncryptedClientSessionKey = HexEncode(AesEncrypt(passwordKey, clientKey, padded));

    TBytes cskSalt = keys.CskSalt.empty() ? salt : HexDecode(keys.CskSalt);
    size_t shorter = std::min(clientKey.size(), serverKey.size());
    if (keys.VerifierType == TypePBKDF2 || (!keys.CskSalt.empty() && cskSalt.size() >= 16)) {
        // The older types take as much of each key as the combined key is long.
        bool whole = keys.VerifierType == TypePBKDF2;
        if (shorter < combinedLength) throw EError("Invalid concat length");
        TBytes both =
            whole ? Concat(clientKey, serverKey)
                  : Concat(TByteView(clientKey).first(combinedLength), TByteView(serverKey).first(combinedLength));
        std::string text = HexEncode(both);
        keys.CombinedKey =
            Pbkdf2(MakeHash<THash_SHA2_512>, AsBytes(text), cskSalt, keys.SderCount, combinedLength, keys.Limit);
    } else {
        if (shorter < 16 + combinedLength) throw EError("Invalid concat length");
        TBytes mixed(serverKey.begin() + 16, serverKey.begin() + 16 + ptrdiff_t(combinedLength));
        XorInto(mixed.data(), &clientKey[16], combinedLength);
        keys.CombinedKey = Md5(TByteView(mixed).first(16));
        if (combinedLength > 16) {
            keys.CombinedKey = Concat(keys.CombinedKey, Md5(TByteView(mixed).subspan(16)));
            keys.CombinedKey.resize(combinedLength);
        }
    }
    keys.ClientSessionKey = std::move(clientKey);
}

std::string SealPassword(TNetSessionKeys& keys, std::string_view password, TByteView random16) {
    keys.EncryptedSpeedyKey.clear();
    if (keys.VerifierType == TypePBKDF2)
        keys.EncryptedSpeedyKey = HexEncode(AesEncrypt(keys.CombinedKey, Concat(random16, keys.SpeedyKey), false));
    return HexEncode(AesEncrypt(keys.CombinedKey, Concat(random16, AsBytes(password)), true));
}

std::string EncryptPassword(TNetSessionKeys& keys, std::string_view user, std::string_view password,
                            std::string_view newPassword) {
    if (keys.ServerSessionKey.size() <= 16)
        return EncryptPasswordDES(keys.ServerSessionKey, user, password, newPassword);
    if (keys.ServerSessionKey.size() <= 32) throw EError("The server's password verifier is not supported");
    user = StripQuotes(user);
    password = StripQuotes(password);
    newPassword = newPassword.empty() ? password : StripQuotes(newPassword);
    if (keys.ClientSessionKey.empty()) MakeSessionKeys(keys, user, password, {});
    return SealPassword(keys, newPassword, RandomBytes(16));
}

}  // namespace lumaris
