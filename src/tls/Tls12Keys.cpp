/*
 * Derives the secrets of SSL 3.0 to TLS 1.2. The pre-master secret becomes the master secret, and
 * from that come the key block, which DeriveProtection cuts up for one sender, and the verify data
 * of the Finished messages. SSL 3.0 branches off to its own functions, while the later protocols
 * go through Prf. Nothing is kept between calls: the protocol, suite and randoms arrive in a
 * TKeyContext, whose Suite must be set except where SSL 3.0 returns early.
 */
#include "tls/Tls12Keys.h"

#include "crypto/CipherFactory.h"
#include "crypto/Hmac.h"
#include "tls/Ssl3Keys.h"

namespace lumaris {

namespace {

// P_hash: HMAC(A1, seed), HMAC(A2, seed), ... with A1 = HMAC(seed) and A2 = HMAC(A1). XORs
// its bytes onto the result.
void XorExpansion(THxHashAlgorithm hash, TByteView secret, TByteView seed, TSecretBytes& result) {
    THMAC mac(CipherFactory::GetHashClass(hash), secret);
    // The chain starts as the seed itself, so the first pass through the loop makes A1 and each
    // later one the next A.
    TSecretBytes chain(seed.begin(), seed.end()), block(mac.HashSize());
    for (size_t position = 0; position < result.size(); position += block.size()) {
        mac.Update(chain);
        // Only now may the chain change its size: on the first pass it still held the seed, which
        // Update had to read whole.
        chain.resize(mac.HashSize());
        mac.Final(chain);
        mac.Update(chain);
        mac.Update(seed);
        mac.Final(block);
        // The last block is cut to fit: 48 bytes from SHA-1 take 20, 20 and 8.
        XorInto(&result[position], block.data(), std::min(block.size(), result.size() - position));
    }
}

}  // namespace

TSecretBytes Prf(THxSSLProtocol protocol, THxHashAlgorithm hash, TByteView secret, std::string_view label,
                 TByteView seed, size_t size) {
    TBytes labelled(label.begin(), label.end());
    labelled.insert(labelled.end(), seed.begin(), seed.end());
    // Has to start as zeros, since the expansions are XORed onto it. Before TLS 1.2 there are two,
    // MD5 and SHA-1 over the same bytes.
    TSecretBytes result(size);
    if (protocol >= spTls12) {
        XorExpansion(hash, secret, labelled, result);
    } else {
        // Halves that share the middle byte when there is one.
        size_t half = (secret.size() + 1) / 2;
        // A secret of 48 bytes splits into 24 and 24; one of 5 gives bytes 0 to 2 and 2 to 4.
        XorExpansion(haMD5, secret.first(half), labelled, result);
        XorExpansion(haSHA1, secret.last(half), labelled, result);
    }
    return result;
}

TBytes Md5Sha1(TByteView data) {
    TBytes result = CipherFactory::CreateHash(haMD5)->ComputeHash(data);
    TBytes sha1 = CipherFactory::CreateHash(haSHA1)->ComputeHash(data);
    result.insert(result.end(), sha1.begin(), sha1.end());
    return result;
}

TBytes TranscriptHash(const TKeyContext& context, TByteView messages) {
    if (context.Protocol < spTls12) return Md5Sha1(messages);
    return CipherFactory::CreateHash(context.Suite->PrfHash())->ComputeHash(messages);
}

TSecretBytes MakeMasterSecret(const TKeyContext& context, TByteView preMasterSecret, TByteView extendedMessages) {
    constexpr size_t size = 48;
    if (context.Protocol == spSsl3) return Ssl3DeriveBytes(preMasterSecret, context.Randoms, size);
    THxHashAlgorithm hash = context.Suite->PrfHash();
    // Without messages the randoms are the seed; with them the hash of the handshake takes their
    // place, which ties the master secret to that handshake.
    if (extendedMessages.empty())
        return Prf(context.Protocol, hash, preMasterSecret, "master secret", context.Randoms, size);
    return Prf(context.Protocol, hash, preMasterSecret, "extended master secret",
               TranscriptHash(context, extendedMessages), size);
}

// The key block: MAC keys, keys and initial values, each time the client's first.
std::unique_ptr<TProtection> DeriveProtection(const TKeyContext& context, TByteView masterSecret,
                                              THxSSLConnectionEnd sender) {
    const TCipherDefinition& suite = *context.Suite;
    uint8_t seed[64];  // here the server's random comes first
    std::memcpy(seed, context.Randoms + 32, 32);
    std::memcpy(seed + 32, context.Randoms, 32);
    // An AEAD suite authenticates by itself and gets no MAC key, so its share of the block is 0.
    size_t sizes[] = {suite.IsAead() ? 0 : CipherFactory::GetHashSize(suite.HashAlgorithm), suite.KeySize,
                      suite.IVSize};
    size_t total = 2 * (sizes[0] + sizes[1] + sizes[2]);
    TSecretBytes block = context.Protocol == spSsl3
                             ? Ssl3DeriveBytes(masterSecret, seed, total)
                             : Prf(context.Protocol, suite.PrfHash(), masterSecret, "key expansion", seed, total);

    TRecordKeys keys;
    auto position = block.begin();
    // Each kind of key lies in the block twice, the client's and then the server's. With sizes 20,
    // 16 and 16 (104 bytes in all) the client's parts start at 0, 40 and 72, the server's at 20,
    // 56 and 88. The index may only move on in the last statement.
    for (size_t i = 0; TSecretBytes * part : {&keys.MacKey, &keys.Key, &keys.IV}) {
        auto own = position + (sender == ceServer ? ptrdiff_t(sizes[i]) : 0);
        part->assign(own, own + ptrdiff_t(sizes[i]));
        position += 2 * ptrdiff_t(sizes[i++]);
    }
    return MakeProtection(context.Protocol, suite, keys);
}

TBytes MakeVerifyData(const TKeyContext& context, TByteView masterSecret, TByteView messages,
                      THxSSLConnectionEnd sender) {
    // SSL 3.0 gives 36 bytes here, the later protocols 12. The sender goes into both, so the two
    // ends' proofs differ.
    if (context.Protocol == spSsl3)
        return Ssl3HandshakeMac(masterSecret, messages, sender == ceClient ? "CLNT" : "SRVR");
    TSecretBytes data =
        Prf(context.Protocol, context.Suite->PrfHash(), masterSecret,
            sender == ceClient ? "client finished" : "server finished", TranscriptHash(context, messages), 12);
    return {data.begin(), data.end()};
}

}  // namespace lumaris
