// What files encrypt with a password: the schemes of PKCS #5 and PKCS #12.
#pragma once

#include "base/HxTypes.h"
#include "crypto/Der.h"

namespace lumaris {

// A password in both forms that the schemes ask for.
struct TFilePassword {
    explicit TFilePassword(std::string_view text);

    TSecretBytes Utf8;
    TSecretBytes Utf16;  // big-endian, with two zero bytes at the end
};

// A password is tried so often that guessing it is slow; a file may not ask for hours.
constexpr int64_t MostIterations = 10'000'000;

// `algorithm`: the inside of an algorithm identifier. heBrokenKey for a wrong password and for
// damaged data alike, heUnsupportedKeyEncryption for other schemes.
TSecretBytes DecryptWithPassword(TDerReader algorithm, TByteView data, const TFilePassword& password);

// Removes the padding as well. heBrokenKey when there is none.
TSecretBytes DecryptCbc(THxSymmetricAlgorithm cipher, TByteView key, TByteView iv, TByteView data);

// Key material of PKCS #12: 1 makes keys, 2 initial values, 3 the keys of authentication codes.
TSecretBytes DerivePkcs12(THxHashAlgorithm hash, TByteView password, TByteView salt, int64_t iterations, uint8_t id,
                          size_t size);

}  // namespace lumaris
