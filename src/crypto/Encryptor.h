// Encrypts single field values for storage in a database, and recognises them when they come
// back: a column may hold encrypted and plain values side by side.
//
// Stored with a header:  tag (16) | IV (8) | marker (4) | length (4) | data | padding | hash
// from the marker on encrypted, but for the hash of the plain data. Without a header just the
// encrypted data, so equal values look equal.
#pragma once

#include <memory>
#include <string>

#include "base/HxTypes.h"
#include "base/Variant.h"
#include "crypto/CryptoUtil.h"
#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

enum class TQVEncryptionAlgorithm { eaTripleDES, eaBlowfish, eaAES128, eaAES192, eaAES256, eaCast128, eaRC4 };
enum class TQVEncDataHeader { ehTagAndHash, ehTag, ehNone };
enum class TQVInvalidHashAction { ihFail, ihSkipData, ihIgnoreError };
enum class TQVDecryptedDataType { ddtDecrypted, ddtNonEncrypted, ddtError };

class EInvalidEncData : public EError {
public:
    using EError::EError;
};
class EInvalidHash : public EError {
public:
    using EError::EError;
};

// For one thread at a time.
class TQVEncryptor {
public:
    TQVEncDataHeader DataHeader = TQVEncDataHeader::ehTagAndHash;
    THxHashAlgorithm HashAlgorithm = haSHA1;  // or haMD5, haSHA2_256, haSHA2_512
    // What happens to data whose hash is wrong: EInvalidHash, no data (ddtError), or nothing.
    TQVInvalidHashAction InvalidHashAction = TQVInvalidHashAction::ihFail;

    void SetEncryptionAlgorithm(TQVEncryptionAlgorithm algorithm);
    // Either gives the key. "Key is invalid. Set Key or Password first" for an empty password.
    void SetPassword(std::string_view password);
    void SetKey(TByteView key);

    TBytes EncryptData(TByteView data);
    // In the form that a field of this type holds: bytes, or hexadecimal text. Types are the
    // numbers of the record engine: 1 text, 3 wide text, 27 bytes, 32 memo, 33 wide memo.
    TVariant EncryptValue(TByteView data, int dataType);
    // Turns a stored value, also one of type 31 (blob), into the plain data; text is given as
    // its bytes. A value without the tag stays as it is (ddtNonEncrypted).
    TQVDecryptedDataType DecryptValue(TBytes& value, int dataType);

private:
    void PrepareCipher();
    bool HasHash() const { return DataHeader == TQVEncDataHeader::ehTagAndHash; }

    TQVEncryptionAlgorithm algorithm_ = TQVEncryptionAlgorithm::eaBlowfish;
    std::unique_ptr<TSymmetricAlgorithm> cipher_;
    TSecretBytes password_, key_;  // one of them is empty
};

}  // namespace lumaris
