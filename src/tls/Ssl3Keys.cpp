/*
 * Computes the key material, handshake hashes and record MACs of SSL 3.0, which came before HMAC.
 * The two kinds of MAC share an outer step that hashes the secret, a pad and the inner digest,
 * while key material comes from MD5 over SHA-1 with growing labels.
 */
#include "tls/Ssl3Keys.h"

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"

namespace lumaris {

namespace {

// 48 bytes for MD5, 40 for SHA-1.
TBytes Pad(const THashAlgorithm& hash, uint8_t value) { return TBytes(hash.HashSize() == 16 ? 48 : 40, value); }

// hash(secret, 0x5C..., what `inner` has digested)
void FinishOuter(THashAlgorithm& inner, TByteView secret, std::span<uint8_t> digest) {
    // The same object computes the outer hash, so its inner state is lost afterwards.
    TBytes value = inner.Final();
    inner.Update(secret);
    inner.Update(Pad(inner, 0x5C));
    inner.Update(value);
    inner.Final(digest);
}

}  // namespace

TSecretBytes Ssl3DeriveBytes(TByteView secret, TByteView randoms, size_t size) {
    auto md5 = CipherFactory::CreateHash(haMD5), sha1 = CipherFactory::CreateHash(haSHA1);
    TSecretBytes result;
    for (size_t number = 1; result.size() < size; ++number) {
        // The labels end with 26 times "Z", which limits the output to 26 * 16 = 416 bytes. A size
        // of 104 takes 7 rounds, and the last 8 of the 112 bytes are cut off.
        if (number > 26) throw EHxError(heSsl3PseudoRandomError);
        sha1->Update(TBytes(number, uint8_t('A' + number - 1)));  // "A", "BB", "CCC"
        sha1->Update(secret);
        sha1->Update(randoms);
        md5->Update(secret);
        md5->Update(sha1->Final());
        TBytes block = md5->Final();
        result.insert(result.end(), block.begin(), block.end());
        SecureZero(block);
    }
    result.resize(size);
    return result;
}

TBytes Ssl3HandshakeMac(TByteView masterSecret, TByteView messages, std::string_view sender) {
    // 16 bytes of MD5 followed by 20 of SHA-1.
    TBytes result(36);
    size_t position = 0;
    for (THxHashAlgorithm algorithm : {haMD5, haSHA1}) {
        auto hash = CipherFactory::CreateHash(algorithm);
        hash->Update(messages);
        hash->Update(AsBytes(sender));
        hash->Update(masterSecret);
        hash->Update(Pad(*hash, 0x36));
        FinishOuter(*hash, masterSecret, std::span(result).subspan(position, hash->HashSize()));
        position += hash->HashSize();
    }
    return result;
}

TSsl3RecordMAC::TSsl3RecordMAC(THxHashAlgorithm hash, TByteView secret)
    : hash_(hash), secret_(secret.begin(), secret.end()) {
    if (hash != haMD5 && hash != haSHA1)
        throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", "TSsl3RecordMAC.Create", "HashAlg", int(hash)));
    if (secret.empty()) throw EHxError(heInvalidInputArgs);
    inner_ = CipherFactory::CreateHash(hash);
    Initialize();
}

// Digests the secret and the inner pad in advance, so the data of a record can follow directly.
void TSsl3RecordMAC::Initialize() {
    inner_->Initialize();
    inner_->Update(secret_);
    inner_->Update(Pad(*inner_, 0x36));
}

void TSsl3RecordMAC::Final(std::span<uint8_t> digest) {
    FinishOuter(*inner_, secret_, digest);
    // FinishOuter has used up the inner state, so the prefix is laid again for the next record.
    Initialize();
}

std::unique_ptr<THashAlgorithm> TSsl3RecordMAC::Clone() const {
    auto copy = std::make_unique<TSsl3RecordMAC>(hash_, secret_);
    // The constructor has digested only the prefix; this brings over the data seen so far.
    copy->inner_->CopyFrom(*inner_);
    return copy;
}

void TSsl3RecordMAC::CopyFrom(const THashAlgorithm& other) {
    // Another type of hash throws std::bad_cast here, before anything has changed.
    auto& source = dynamic_cast<const TSsl3RecordMAC&>(other);
    hash_ = source.hash_;
    secret_ = source.secret_;
    inner_ = source.inner_->Clone();
}

}  // namespace lumaris
