/*
 * Opens the private key files of OpenSSH and PuTTY, and gives back a key only when its private
 * numbers fit the public key stored beside them. Both readers go the same way: they split the file
 * into fields, derive cipher key and IV from the password if it is encrypted, decrypt the private
 * part, test that it came out right, and leave the last step to Join. OpenSSH's test is a number
 * written twice, PuTTY's is a MAC. Fields are views into the caller's data, while decrypted bytes
 * get buffers of their own.
 */
#include "pki/SshKeyFiles.h"

#include <algorithm>
#include <map>

#include "base/HxErrors.h"
#include "crypto/Argon2.h"
#include "crypto/Blowfish.h"
#include "crypto/CipherFactory.h"
#include "crypto/Hmac.h"
#include "pki/Pem.h"
#include "pki/SshData.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

// The pair of a public key and its private numbers, whose order is that of each program.
TKeyRef Join(const THxKey& publicKey, TSshReader& secret, bool putty) {
    // The public numbers are copied from publicKey, so `secret` must stand right at the first
    // private one. For RSA, OpenSSH has PrivateExponent, QInv, P, Q, and PuTTY has
    // PrivateExponent, P, Q, QInv. Whatever follows stays unread.
    TKeyRef key;
    if (auto* rsa = publicKey.Rsa()) {
        TRsaKey pair = *rsa;
        pair.PrivateExponent = secret.ReadMPInt();
        if (!putty) pair.QInv = secret.ReadMPInt();
        pair.P = secret.ReadMPInt();
        pair.Q = secret.ReadMPInt();
        if (putty) pair.QInv = secret.ReadMPInt();
        key = std::make_shared<THxKey>(std::move(pair));
    } else if (auto* dsa = publicKey.Dsa()) {
        TDsaKey pair = *dsa;
        pair.X = secret.ReadMPInt();
        key = std::make_shared<THxKey>(std::move(pair));
    } else if (THxECName curve = publicKey.EC()->Name; curve != THxECName::x25519) {
        // The pair gets the private number but no point from publicKey, so the comparison at the
        // end isn't one of a copy with its source.
        key = std::make_shared<THxKey>(THxECData{curve, nullptr, {}, secret.ReadMPInt()});
    } else {
        // The seed; behind it the public key in one form, without its last zeros in the other.
        TByteView bytes = secret.ReadString();
        T32BytesField seed;
        // Takes no more than the seed can hold: of a string of 64 bytes the first 32, and of one
        // of 31 all, with the last byte of the seed left as it was.
        std::copy_n(bytes.begin(), std::min(bytes.size(), seed.Data.size()), seed.Data.begin());
        key = std::make_shared<THxKey>(THxECData{curve, nullptr, {}, seed});
    }
    // Private numbers that belong to another public key are refused here, before a caller could
    // sign with them.
    if (!key->GetIsPrivate() || !key->Equals(publicKey)) throw EHxError(heBrokenKey);
    return key;
}

// ---------------------------------------------------------------- OpenSSH

constexpr uint32_t MostRounds = 10000;  // about a minute

// One block of bcrypt: a text encrypted with a key that took long to expand.
void BcryptHash(TByteView password, TByteView salt, std::span<uint8_t> result) {
    // `result` must have room for the 32 bytes of the text. Salt and password go in together once,
    // then take turns 64 times. The order matters, as each expansion goes on from the state that
    // the one before left.
    TCipher_BlowfishLE cipher;
    cipher.SetMode(TCipherMode::cmECB);
    cipher.ExpandState(password, salt);
    for (int i = 0; i < 64; ++i) {
        cipher.ExpandZeroState(salt);
        cipher.ExpandZeroState(password);
    }
    constexpr std::string_view text = "OxychromaticBlowfishSwatDynamite";
    // The letters are read as big-endian words but stored the way this little-endian Blowfish
    // takes them, so the block needs no swapping of bytes at the end.
    for (size_t i = 0; i < text.size(); i += 4) Store<uint32_t>(result.data() + i, LoadBE<uint32_t>(text.data() + i));
    for (int i = 0; i < 64; ++i) cipher.Encrypt(result);
}

// PBKDF2 with that block in place of HMAC. The bytes of each block are spread over the result.
TSecretBytes BcryptPbkdf(std::string_view password, TByteView salt, uint32_t rounds, size_t size) {
    constexpr size_t block = 32;
    auto sha512 = CipherFactory::CreateHash(haSHA2_512);
    TSecretBytes key(64), hashedSalt(64), result(size), last(block), sum(block);
    // The password is hashed once for all blocks. The one hash object is used again and again,
    // which relies on Final() to start it afresh.
    sha512->Update(AsBytes(password));
    sha512->Final(std::span(key));
    size_t count = (size + block - 1) / block;
    for (uint32_t number = 1; number <= count; ++number) {
        uint8_t counter[4];
        StoreBE<uint32_t>(counter, number);
        sha512->Update(salt);
        sha512->Update(counter);
        sha512->Final(std::span(hashedSalt));
        BcryptHash(key, hashedSalt, last);
        // The first round hashes the salt and the block's number, the later ones the output of the
        // round before. `sum` collects the XOR of all rounds, so `last` has to be kept apart from
        // it.
        sum = last;
        for (uint32_t i = 1; i < rounds; ++i) {
            sha512->Update(last);
            sha512->Final(std::span(hashedSalt));
            BcryptHash(key, hashedSalt, last);
            XorInto(sum.data(), last.data(), block);
        }
        // For 48 bytes there are two blocks: the first fills the places 0, 2, 4 and so on, the
        // second 1, 3, 5. Each gives 24 of its 32 bytes then, and the test of the index keeps the
        // others from being written past the end.
        for (size_t i = 0; i < block && i * count + number - 1 < size; ++i) result[i * count + number - 1] = sum[i];
    }
    return result;
}

// `tag`: what stands behind the encrypted part, for the ciphers that check it.
TSecretBytes DecryptOpenSSH(std::string_view cipherName, TByteView options, TByteView data, TByteView tag,
                            std::string_view password) {
    if (password.empty()) throw EHxError(hePasswordNotSpecified);
    TSshReader reader(options);
    TByteView salt = reader.ReadString();
    uint32_t rounds = reader.ReadUInt32();
    // The file itself says how many rounds it takes, so the limit is tested before the slow work
    // begins.
    if (salt.empty() || rounds == 0 || rounds > MostRounds) throw EHxError(heUnsupportedBCryptParameters);
    THxSymmetricAlgorithm algorithm = CipherFactory::SSHNameToCipher(cipherName);
    if (algorithm == saChacha20Poly1305) throw EHxError(heUnsupportedKeyEncryption);
    size_t keySize = CipherFactory::GetCipherKeySize(algorithm), ivSize = CipherFactory::GetCipherIVSize(algorithm);
    // Key and IV are cut from one run of bytes, the key first. They can't be derived one by one:
    // the blocks are spread over the whole size, so asking for 32 bytes doesn't give the first 32
    // of 48.
    TSecretBytes material = BcryptPbkdf(password, salt, rounds, keySize + ivSize);
    auto cipher = CipherFactory::CreateCipher(algorithm, TByteView(material).first(keySize),
                                              TByteView(material).subspan(keySize));
    // The tag must be set before Decrypt, which checks it for this mode.
    if (cipher->Mode() == TCipherMode::cmGCM) cipher->SetTag(tag);
    // Decrypt works in place and `data` is a view of the caller's file, hence the copy.
    TSecretBytes text(data.begin(), data.end());
    cipher->Decrypt(text);
    return text;
}

}  // namespace

// cipher, derivation and its options, count of keys, public keys, encrypted part. In there:
// twice the same number, type, public and private numbers, comment, 1 2 3 ...
TKeyRef ReadOpenSSHKey(TByteView data, std::string_view password) {
    // The length is given because the mark includes the zero byte at its end, where a plain
    // literal would stop: 14 characters and the zero make 15.
    constexpr std::string_view mark{"openssh-key-v1\0", 15};
    TSshReader reader(data);
    if (AsText(reader.ReadBytes(mark.size())) != mark) throw EHxError(heBrokenKey);
    std::string_view cipher = reader.ReadText(), derivation = reader.ReadText();
    TByteView options = reader.ReadString();
    // Files with several keys are refused, as there is one key to return.
    if (reader.ReadUInt32() != 1) throw EHxError(heBrokenKey);
    TKeyRef publicKey = ImportSSHPublicKeyBlob(reader.ReadString());
    TByteView secret = reader.ReadString();
    TSecretBytes text;
    if (cipher != "none") {
        if (derivation != "bcrypt") throw EHxError(heUnsupportedKeyEncryption);
        // `secret` becomes a view of `text`, so `text` is declared outside this block and has to
        // live until Join is done. What the reader has left behind the encrypted string is the
        // tag.
        secret = text = DecryptOpenSSH(cipher, options, secret, reader.Rest(), password);
    }
    TSshReader key(secret);
    // A wrong password yields noise, in which two equal numbers are very unlikely.
    if (key.ReadUInt32() != key.ReadUInt32()) throw EHxError(heBrokenKey);
    // The type and the public numbers again.
    int known = publicKey->Rsa() ? 3 : publicKey->Dsa() ? 5 : publicKey->EC()->Name == THxECName::x25519 ? 2 : 3;
    // RSA has type, modulus and exponent; DSA the type and four numbers; x25519 type and point;
    // the other curves type, curve name and point. With a wrong count Join would take public
    // numbers for private ones.
    for (int i = 0; i < known; ++i) key.ReadString();
    return Join(*publicKey, key, false);
}

// ---------------------------------------------------------------- PuTTY

namespace {

using TPuttyValues = std::map<std::string, std::string_view, std::less<>>;
// What decrypts the private part, and the key of the MAC. All three stay empty for a file of
// version 3 without encryption.
struct TPuttyKeys {
    TSecretBytes Cipher, IV, Mac;
};

// One SHA-1 gives 20 bytes, so two of them, told apart by the counter, make 40, of which the first
// 32 are the AES key. The MAC key depends on the password too, behind a fixed text.
TPuttyKeys PuttyKeys2(std::string_view password) {
    auto sha1 = CipherFactory::CreateHash(haSHA1);
    TPuttyKeys keys{TSecretBytes(40), TSecretBytes(16), TSecretBytes(20)};
    for (uint8_t i = 0; i < 2; ++i) {
        const uint8_t counter[4] = {0, 0, 0, i};
        sha1->Update(counter);
        sha1->Update(AsBytes(password));
        sha1->Final(std::span(keys.Cipher).subspan(20 * i, 20));
    }
    keys.Cipher.resize(32);
    sha1->Update(AsBytes("putty-private-key-file-mac-key"));
    sha1->Update(AsBytes(password));
    sha1->Final(std::span(keys.Mac));
    return keys;
}

// `values` isn't const because [] adds an empty entry for a missing name. That is then refused
// like a wrong kind or a number below 1.
TPuttyKeys PuttyKeys3(std::string_view password, TPuttyValues& values) {
    constexpr std::pair<std::string_view, TArgon2Kind> kinds[] = {
        {"Argon2id", TArgon2Kind::id}, {"Argon2i", TArgon2Kind::i}, {"Argon2d", TArgon2Kind::d}};
    auto kind = std::ranges::find(kinds, values["Key-Derivation"], &std::pair<std::string_view, TArgon2Kind>::first);
    // Up to a GB, and half a minute.
    auto number = [&](const char* name, int64_t highest) {
        int64_t value = 0;
        if (!TryToInt64(values[name], value) || value < 1 || value > highest)
            throw EHxError(heUnsupportedKeyEncryption);
        return uint32_t(value);
    };
    TArgon2Cost cost{number("Argon2-Memory", 1 << 20), number("Argon2-Passes", 1 << 21),
                     number("Argon2-Parallelism", 1 << 10)};
    // The limits above hold for each number alone, the product bounds the time: a Memory of 1 <<
    // 20 allows 16 passes, one of 1 << 13 allows 2048. It is reckoned in 64 bits, as 2^20 times
    // 2^21 doesn't fit in 32. Argon2 also wants at least 8 units of memory per lane.
    bool isBearable = uint64_t(cost.Memory) * cost.Passes <= 1 << 24 && cost.Memory / 8 >= cost.Lanes;
    if (kind == std::end(kinds) || !isBearable) throw EHxError(heUnsupportedKeyEncryption);
    TSecretBytes all = Argon2(kind->second, cost, AsBytes(password), HexToBytes(values["Argon2-Salt"]), 80);
    // `to` is exclusive. For the last part it is 80, one behind the last byte, so the end is
    // counted from the first byte instead of indexed.
    auto part = [&](size_t from, size_t to) { return TSecretBytes(&all[from], &all[0] + to); };
    return {part(0, 32), part(32, 48), part(48, 80)};
}

}  // namespace

// Lines of "name: value"; those that end in "-Lines" tell how many of base64 follow.
TKeyRef ReadPuttyKey(std::string_view text, std::string_view password) {
    TPuttyValues values;
    std::map<std::string, TSecretBytes, std::less<>> parts;
    std::string_view line, version, type;
    while (ReadLine(text, line)) {
        size_t colon = line.find(": ");
        if (colon == line.npos) throw EHxError(heBrokenKey);
        std::string_view name = line.substr(0, colon), value = line.substr(colon + 2);
        // The first line has the version as its name and the type of the key as its value.
        if (version.empty()) version = name, type = value;
        // When a name comes twice, the first value stays.
        values.emplace(name, value);
        int64_t count = 0;
        if (!name.ends_with("-Lines") || !TryToInt64(value, count)) continue;
        std::string_view lines = text;
        while (count-- > 0 && ReadLine(text, line)) {}
        // ReadLine moves `text` on, so what `lines` has more than `text` is the block just passed.
        // If the file ends too early, the block is shorter.
        parts.emplace(name, DecodeSecretBase64(lines.substr(0, lines.size() - text.size())));
    }
    TSecretBytes publicPart = parts["Public-Lines"], secret = parts["Private-Lines"];
    std::string_view encryption = values["Encryption"];
    if (encryption != "aes256-cbc" && encryption != "none") throw EHxError(heUnsupportedKeyEncryption);
    bool second = version == "PuTTY-User-Key-File-2", encrypted = encryption != "none";
    // A password given for a plain file has to be dropped: version 2 mixes it into the MAC key,
    // and the check below would fail.
    if (!encrypted) password = {};
    else if (password.empty()) throw EHxError(hePasswordNotSpecified);
    TPuttyKeys keys = second ? PuttyKeys2(password) : encrypted ? PuttyKeys3(password, values) : TPuttyKeys();
    if (encrypted) {
        // CBC works on whole blocks of 16 bytes. The padding stays in `secret` afterwards, as the
        // MAC covers it.
        if (secret.size() % 16 != 0) throw EHxError(heBrokenKey);
        CipherFactory::CreateCipher(saAES256_cbc, keys.Cipher, keys.IV)->Decrypt(secret);
    }
    // The MAC is over the decrypted private part, so it can be tested only now, and a wrong
    // password shows here as heBrokenKey. Each piece goes in with its length in front, in just
    // this order.
    TSecretBytes covered;
    TSshWriter writer(covered);
    for (std::string_view value : {type, encryption, values["Comment"]}) writer.WriteString(value);
    writer.WriteString(publicPart);
    writer.WriteString(secret);
    THMAC mac(CipherFactory::GetHashClass(second ? haSHA1 : haSHA2_256), keys.Mac);
    if (!SafeEqual(mac.ComputeHash(covered), HexToBytes(values["Private-MAC"]))) throw EHxError(heBrokenKey);
    TSshReader reader(secret);
    return Join(*ImportSSHPublicKeyBlob(publicPart), reader, true);
}

}  // namespace lumaris
