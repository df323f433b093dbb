/*
 * Recognizes the form of a key file by its contents and calls the reader for it. Read tries
 * PuTTY's header, then bare DER, then PEM blocks and at last one-line SSH keys; ReadBlock picks
 * the decoder for a PEM block and decrypts it first if its header asks for that. ImportKey wraps
 * all this and narrows the errors that callers see.
 */
#include "pki/KeyFiles.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "pki/Files.h"
#include "pki/KeyDer.h"
#include "pki/PasswordEncryption.h"
#include "pki/Pem.h"
#include "pki/SshData.h"
#include "pki/SshKeyFiles.h"

namespace lumaris {

namespace {

// The older way to encrypt PEM blocks: "AES-256-CBC,<iv>". Digests of the password and the
// iv's first 8 bytes make the key.
TSecretBytes DecryptTraditional(const TPemBlock& block, std::string_view password) {
    if (password.empty()) throw EHxError(hePasswordNotSpecified);
    // ExtractFirstWord cuts the name off the front, so `iv` is left with the digits behind the
    // comma.
    std::string_view iv = block.DekInfo, name = ExtractFirstWord(iv, ",");
    struct {
        const char* Name;
        THxSymmetricAlgorithm Cipher;
    } constexpr ciphers[] = {
        {"AES-128-CBC", saAES128_cbc},
        {"AES-192-CBC", saAES192_cbc},
        {"AES-256-CBC", saAES256_cbc},
        {"DES-EDE3-CBC", saTripleDES_cbc},
    };
    auto row = std::find_if(std::begin(ciphers), std::end(ciphers), [&](auto& c) { return SameText(c.Name, name); });
    if (row == std::end(ciphers)) throw EHxError(heUnsupportedKeyEncryption);
    TBytes start = HexToBytes(Trim(iv));
    // Besides fitting the cipher, this makes sure that the 8 bytes taken below exist.
    if (start.size() != CipherFactory::GetCipherIVSize(row->Cipher)) throw EHxError(heBrokenKey);
    TSecretBytes key, digest(16);
    auto md5 = CipherFactory::CreateHash(haMD5);
    // Each round hashes the digest before it (none in the first), the password and 8 bytes of the
    // iv, and adds 16 bytes. AES-192 needs 24: two rounds make 32, and the resize cuts off the
    // last 8.
    for (size_t size = CipherFactory::GetCipherKeySize(row->Cipher); key.size() < size;) {
        if (!key.empty()) md5->Update(digest);
        md5->Update(AsBytes(password));
        md5->Update(TByteView(start).first(8));
        md5->Final(std::span(digest));
        key.insert(key.end(), digest.begin(), digest.end());
        key.resize(std::min(key.size(), size));
    }
    return DecryptCbc(row->Cipher, key, start, block.Data);
}

TKeyRef ReadBlock(const TPemBlock& block, std::string_view password) {
    // Both SSH labels have to be caught here: their data is no DER, which is what DecodeKey
    // expects. Other labels don't matter, as DecodeKey goes by the contents.
    if (block.Label == "OPENSSH PRIVATE KEY") return ReadOpenSSHKey(block.Data, password);
    if (block.Label == "SSH2 PUBLIC KEY") return ImportSSHPublicKeyBlob(block.Data);
    if (block.DekInfo.empty()) return DecodeKey(block.Data, password);
    return DecodeKey(DecryptTraditional(block, password));
}

TKeyRef Read(TByteView contents, std::string_view password) {
    std::string_view text = TrimLeft(AsText(contents));
    if (text.starts_with("PuTTY-User-Key-File-")) return ReadPuttyKey(text, password);
    if (!contents.empty() && contents[0] == derSequence) return DecodeKey(contents, password);
    // A private key wins over the certificates beside it.
    std::vector<TPemBlock> blocks = ReadPem(text);
    // The kinds are the outer loop, so their order counts before that of the blocks. Comparing the
    // ends also finds "RSA PRIVATE KEY" or "ENCRYPTED PRIVATE KEY", while "EC PARAMETERS" is
    // passed over.
    for (const char* kind : {"PRIVATE KEY", "PUBLIC KEY", "CERTIFICATE"})
        for (const TPemBlock& block : blocks)
            if (block.Label.ends_with(kind)) return ReadBlock(block, password);
    // One line: type, blob, comment
    for (std::string_view line : SplitString(text, "\r\n")) {
        // The type has to be cut off before the blob. It only selects the line; the key is read
        // from the blob alone.
        std::string_view type = ExtractFirstWord(line), blob = ExtractFirstWord(line);
        if (type.starts_with("ssh-") || type.starts_with("ecdsa-"))
            return ImportSSHPublicKeyBlob(DecodeSecretBase64(blob));
    }
    throw EHxError(heBrokenKey);
}

}  // namespace

TKeyRef ImportKey(TByteView contents, std::string_view password) try {
    return Read(contents, password);
} catch (const EHxError& error) {
    // These codes tell the caller what to do or what isn't supported, so they pass unchanged. The
    // rest become one code, which keeps a wrong password and damaged data alike.
    switch (error.ErrorCode()) {
        case hePasswordNotSpecified:
        case heUnsupportedKeyEncryption:
        case heUnsupportedBCryptParameters:
        case heUnsupportedECParameters:
        case heUnknownEllipticCurveId:
        case heInvalidPublicKeyAlgorithm: throw;
        default: throw EHxError(heBrokenKey);
    }
}

TKeyRef LoadKeyFile(const std::string& path, std::string_view password) {
    // The file is read before ImportKey is entered, so its errors don't turn into heBrokenKey.
    return ImportKey(ReadWholeFile(path), password);
}

}  // namespace lumaris
