// The oldest verifier: eight bytes that DES makes of user name and password.
#include <algorithm>

#include "base/Text.h"
#include "crypto/Des.h"
#include "oranet/NetErrors.h"
#include "oranet/Verifiers.h"

namespace lumaris {

namespace {

constexpr uint8_t FirstKey[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
constexpr size_t Block = 8, KeyDigits = 16;

// The codes that stand for letters above 127 in the hashed text, as far as they are known.
struct TCode {
    char16_t Character;
    uint16_t Code;
};
constexpr TCode Codes[] = {{0xA0, 155}, {0xA1, 130}, {0xC0, 300}, {0xC4, 304}, {0xDF, 492}, {0x391, 500}, {0x410, 700}};

char16_t Upper(char16_t c) {
    if (c < 128) return char16_t(uint8_t(AsciiUpper(char(c))));
    bool lower =
        (c >= 0xE0 && c <= 0xFE && c != 0xF7) || (c >= 0x3B1 && c <= 0x3C9 && c != 0x3C2) || (c >= 0x430 && c <= 0x44F);
    return lower ? char16_t(c - 32) : c;
}

uint16_t HashedCode(char16_t c) {
    constexpr char16_t Last = 1999;  // what lies beyond counts as one character
    if (c > Last) return '?';
    c = Upper(c);
    if (c < 128) return c;
    for (const TCode& row : Codes)
        if (row.Character == c) return row.Code;
    // A wrong hash would look like a wrong password.
    throw EError("The server's old password verifier doesn't allow letters beyond ASCII in user name and password");
}

TBytes DesCbc(TByteView key, TBytes data, bool encrypt) {
    TCipher_1DES cipher;
    cipher.SetKey(key);
    if (encrypt) cipher.Encrypt(data);
    else cipher.Decrypt(data);
    return data;
}

}  // namespace

TBytes DESHash(std::string_view user, std::string_view password) {
    TBytes text;
    for (std::string_view part : {user, password})
        for (char16_t c : Utf8ToUtf16(part)) {
            uint16_t code = HashedCode(c);
            text.insert(text.end(), {uint8_t(code >> 8), uint8_t(code)});
        }
    while (text.empty() || text.size() % Block != 0) text.push_back(0);
    TBytes first = DesCbc(FirstKey, text, true);
    TBytes second = DesCbc(TByteView(first).last(Block), text, true);
    return TBytes(second.end() - Block, second.end());
}

std::string EncryptPasswordDES(const std::string& serverSessionKey, std::string_view user, std::string_view password,
                               std::string_view newPassword) {
    if (serverSessionKey.size() != KeyDigits) throw ENetError(106);
    user = StripQuotes(user);
    password = StripQuotes(password);
    newPassword = newPassword.empty() ? password : StripQuotes(newPassword);
    TBytes key = DesCbc(DESHash(user, password), HexDecode(serverSessionKey), false);
    TBytes text(newPassword.begin(), newPassword.end());
    size_t padding = (Block - text.size() % Block) % Block;
    text.insert(text.end(), padding, 0);
    text = DesCbc(key, std::move(text), true);
    return ToHex(text.data(), text.size()) + char('0' + padding);
}

}  // namespace lumaris
