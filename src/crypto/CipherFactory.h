// Between the enumerations of algorithms, working objects, and the names and object
// identifiers that travel in SSH, keys and certificates. Mappings go both ways, also where this
// system reads or writes only one of them.
//
// Anything else raises EHxError with the code given. Names may be in letters of either case.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/HxTypes.h"
#include "crypto/HashAlgorithm.h"
#include "crypto/SymmetricAlgorithm.h"

namespace lumaris::CipherFactory {

// Ciphers: heInvalidCipherAlgorithm. A key of the wrong length is the cipher's own error.
std::unique_ptr<TSymmetricAlgorithm> CreateCipher(THxSymmetricAlgorithm cipher, TByteView key, TByteView iv);
// Without a key yet.
std::unique_ptr<TSymmetricAlgorithm> CreateCipherEx(THxSymmetricAlgorithmEx cipher, TCipherMode mode);
size_t GetCipherKeySize(THxSymmetricAlgorithm cipher);
size_t GetCipherBlockSize(THxSymmetricAlgorithm cipher);
size_t GetCipherIVSize(THxSymmetricAlgorithm cipher);
std::string CipherToSSHName(THxSymmetricAlgorithm cipher);
THxSymmetricAlgorithm SSHNameToCipher(std::string_view name);
// Only CBC ciphers of AES and triple DES have one: heCipherNotSupported.
std::string CipherToOid(THxSymmetricAlgorithm cipher);
THxSymmetricAlgorithm OidToCipher(std::string_view oid);

// Hashes: heInvalidHashAlgorithm, also for haNone but in GetHashSize (0) and the names ("NONE").
std::unique_ptr<THashAlgorithm> CreateHash(THxHashAlgorithm hash);
THashFactory GetHashClass(THxHashAlgorithm hash);
size_t GetHashSize(THxHashAlgorithm hash);
std::string HashAlgorithmToName(THxHashAlgorithm hash);
THxHashAlgorithm NameToHashAlgorithm(std::string_view name);
// heUnknownHashAlgorithm. The empty text stands for haNone, but haNone for no text.
std::string HashAlgorithmToOid(THxHashAlgorithm hash);
THxHashAlgorithm OidToHashAlgorithm(std::string_view oid);

// SSH's message authentication codes: heInvalidHashAlgorithm.
std::unique_ptr<THashAlgorithm> CreateHMAC(THxHMACAlgorithm mac, TByteView key);
size_t GetHMACSize(THxHMACAlgorithm mac);
std::string HMACToSSHName(THxHMACAlgorithm mac);
THxHMACAlgorithm SSHNameToHMAC(std::string_view name);

// heInvalidKeyExchangeAlgorithm. keCurve25519Sha256 has two names, given with a comma between.
std::string KeyExchangeToSSHName(THxKeyExchangeAlgorithm algorithm);
THxKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name);
// heInvalidCompressionAlgorithm
std::string CompressionToSSHName(THxCompressionAlgorithm algorithm);
THxCompressionAlgorithm SSHNameToCompression(std::string_view name);

// Kinds of keys: heInvalidPublicKeyAlgorithm.
std::string PublicKeyAlgorithmToName(THxAsymmetricAlgorithm algorithm);  // "DSA", "RSA", "EC"
THxAsymmetricAlgorithm NameToPublicKeyAlgorithm(std::string_view name);
std::string PublicKeyAlgorithmToSSHName(THxAsymmetricAlgorithm algorithm);  // "ssh-dss", "ssh-rsa", "ecdsa"
// All names that are offered for such keys, with commas between.
std::string HostKeyAlgorithmToSSHNames(THxAsymmetricAlgorithm algorithm);
THxAsymmetricAlgorithm SSHNameToPublicKeyAlgorithm(std::string_view name);
std::string GetSSHKeyTypeName(THxAsymmetricAlgorithm algorithm, THxECName curve);
THxHashAlgorithm GetDefaultSignatureHash(THxAsymmetricAlgorithm algorithm, THxECName curve);
// haSHA1 for every name that isn't known: check the name first.
THxHashAlgorithm SSHNameToSignatureHash(std::string_view name);

// heUnknownSignatureAlgorithm. The EC values have identifiers only in the direction from text,
// and no hash here.
std::string SignatureAlgorithmToOid(THxSignatureAlgorithm algorithm);
THxSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid);
THxHashAlgorithm SignatureAlgorithmToHash(THxSignatureAlgorithm algorithm);

}  // namespace lumaris::CipherFactory
