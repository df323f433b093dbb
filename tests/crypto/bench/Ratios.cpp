// How fast the ciphers, hashes and key operations are beside `openssl speed` on the same
// machine at the same time. Each row is measured right before its counterpart.
#include <cstdio>
#include <ctime>
#include <functional>
#include <string>

#include "crypto/Aes.h"
#include "crypto/BigInteger.h"
#include "crypto/Chacha20Poly1305.h"
#include "crypto/Curve25519.h"
#include "crypto/ECCurves.h"
#include "crypto/Ed25519.h"
#include "crypto/Hash.h"
#include "crypto/Random.h"
#include "crypto/RsaPowers.h"

using namespace lumaris;

namespace {

constexpr size_t MessageSize = 16384;

double CpuTime() {
    timespec now;
    ::clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return double(now.tv_sec) + 1e-9 * double(now.tv_nsec);
}

double PerSecond(const std::function<void()>& action) {
    action();
    double start = CpuTime(), spent = 0;
    for (size_t count = 0, step = 1;; step *= 2) {
        for (size_t i = 0; i < step; ++i) action();
        count += step;
        spent = CpuTime() - start;
        if (spent > 0.5) return double(count) / spent;
    }
}

// The number in column `column` of the last line of `openssl speed -mr` that begins with "+F".
double OpenSslSpeed(const std::string& arguments, int column) {
    std::string command = "openssl speed -mr -seconds 1 " + arguments + " 2>/dev/null";
    double result = 0;
    if (FILE* pipe = ::popen(command.c_str(), "r")) {
        char line[500];
        while (std::fgets(line, sizeof line, pipe)) {
            std::string_view text = line;
            if (!text.starts_with("+F")) continue;
            for (int i = 0; i < column; ++i) text.remove_prefix(text.find(':') + 1);
            result = std::atof(std::string(text.substr(0, text.find(':'))).c_str());
        }
        ::pclose(pipe);
    }
    return result;
}

void Row(const char* name, const std::function<void()>& action, double scale, const char* unit,
         const std::string& openSsl, int column, double goal) {
    double ours = PerSecond(action) * scale, theirs = OpenSslSpeed(openSsl, column) * (scale < 1 ? 1e-6 : 1);
    std::printf("%-28s %10.0f %10.0f %-5s %6.2f  (%.2f)\n", name, ours, theirs, unit, theirs > 0 ? ours / theirs : 0,
                goal);
    std::fflush(stdout);
}

void Bulk(const char* name, const std::function<void()>& action, const std::string& openSsl) {
    Row(name, action, MessageSize * 1e-6, "MB/s", "-bytes " + std::to_string(MessageSize) + " -evp " + openSsl, 3, 0.5);
}

void Cipher(const char* name, TSymmetricAlgorithm& cipher, TCipherMode mode, size_t keySize, bool encrypt,
            const std::string& openSsl) {
    TBytes data(MessageSize);
    cipher.SetMode(mode);
    cipher.SetKey(RandomBytes(keySize));
    cipher.SetIV(RandomBytes(12));
    Bulk(
        name, [&] { encrypt ? cipher.Encrypt(data) : cipher.Decrypt(data); }, openSsl);
}

void Hash(const char* name, THashAlgorithm& hash, const std::string& openSsl) {
    TBytes data(MessageSize), digest(hash.HashSize());
    Bulk(
        name, [&] { hash.Update(data), hash.Final(std::span(digest)); }, openSsl);
}

}  // namespace

int main() {
    std::printf("%-28s %10s %10s %-5s %6s  (goal)\n", "", "here", "openssl", "", "ratio");
    TCipher_Rijndael aes;
    TCipher_Chacha20Poly1305 chacha;
    Cipher("AES-128-CBC decryption", aes, TCipherMode::cmCBC, 16, false, "aes-128-cbc -decrypt");
    Cipher("AES-256-CBC decryption", aes, TCipherMode::cmCBC, 32, false, "aes-256-cbc -decrypt");
    Cipher("AES-128-GCM", aes, TCipherMode::cmGCM, 16, true, "aes-128-gcm");
    Cipher("AES-256-GCM", aes, TCipherMode::cmGCM, 32, true, "aes-256-gcm");
    Cipher("ChaCha20-Poly1305", chacha, TCipherMode::cmGCM, 32, true, "chacha20-poly1305");

    THash_SHA1 sha1;
    THash_SHA2_256 sha256;
    THash_SHA2_512 sha512;
    Hash("SHA-1", sha1, "sha1");
    Hash("SHA-256", sha256, "sha256");
    Hash("SHA-512", sha512, "sha512");

    auto operation = [](const char* name, const std::function<void()>& action, const char* openSsl, int column) {
        Row(name, action, 1, "op/s", openSsl, column, 0.6);
    };
    T32Bytes seed{9}, point{9}, publicKey = Ed25519PublicKeyFromSeed(seed);
    TBytes digest(32, 1), signature = Ed25519Sign(digest, seed, publicKey);
    operation(
        "X25519", [&] { point = X25519ScalarMult(seed, point); }, "ecdhx25519", 3);
    operation(
        "Ed25519 signature", [&] { Ed25519Sign(digest, seed, publicKey); }, "ed25519", 4);
    operation(
        "Ed25519 verification", [&] { Ed25519Verify(digest, signature, publicKey); }, "ed25519", 5);

    auto curve = CreateCurve(THxECName::secp256r1);
    THxECKeyPair key = curve->GenerateKeyPair();
    signature = curve->Sign(digest, key.PrivateKey, key.PublicPoint);
    operation(
        "P-256 key agreement", [&] { curve->MulPoint(key.PublicPoint, key.PrivateKey); }, "ecdhp256", 3);
    operation(
        "P-256 signature", [&] { curve->Sign(digest, key.PrivateKey, key.PublicPoint); }, "ecdsap256", 3);
    operation(
        "P-256 verification", [&] { curve->Verify(digest, signature, key.PublicPoint); }, "ecdsap256", 4);

    // A private operation is one power for each of the two primes; the time is the same for
    // any odd numbers of 1024 bits.
    auto odd = [](size_t size) {
        TBytes bytes = RandomBytes(size);
        bytes[0] |= 0x80, bytes[size - 1] |= 1;
        return TBigInteger::CreateFromBytes(bytes);
    };
    TBigInteger p = odd(128), q = odd(128), dp = odd(128), dq = odd(128), n = odd(256), message = odd(255), f4 = 65537;
    operation(
        "RSA-2048 signature",
        [&] {
            ModPowPair({message, dp, p}, {message, dq, q});
        },
        "rsa2048", 3);
    operation(
        "RSA-2048 verification",
        [&] {
            ModPowPublic({message, f4, n});
        },
        "rsa2048", 4);
}
