/*
 * Negotiates the algorithms and agrees on keys with the server, for the first exchange and for
 * renewals. MakeKexInit writes the client's offer; a TKeyExchanger made from both KEXINIT messages
 * chooses the algorithms, and FirstMessage and ProcessPacket then step through a Diffie-Hellman
 * exchange on a curve, in a fixed group or in one the server picks. The reply yields the shared
 * secret and the exchange hash, which the server's host key must have signed. After that
 * CreateTransforms derives the ciphers and MACs of one direction. The session carries identifier,
 * host key and strict mode over to later exchanges.
 */
#include "ssh/KeyExchange.h"

#include <algorithm>

#include "crypto/ECCurves.h"
#include "crypto/Random.h"
#include "pki/SshData.h"
#include "ssh/Messages.h"
#include "transport/DhGroups.h"

namespace lumaris {

namespace {

// Marks, not algorithms: they never take part in the negotiation.
constexpr char ClientMarks[] = ",ext-info-c,kex-strict-c-v00@openssh.com";
// Expected among the server's key exchange methods. It turns on session_.Strict, under which the
// connection restarts its sequence numbers with new keys and refuses stray packets before the
// first ones.
constexpr char StrictServerMark[] = "kex-strict-s-v00@openssh.com";

// Bits of a prime that the server picks.
constexpr uint32_t GexMin = 1024, GexPreferred = 2048, GexMax = 8192;
constexpr size_t MaxHostKeyBits = 16384;

bool Contains(std::string_view names, std::string_view name) {
    // Whole names are compared, so "aes128" isn't found in "aes128-ctr".
    for (const std::string& item : SplitToStrings(names, ',', false))
        if (SameText(item, name)) return true;
    return false;
}

// The first of the client's names that the server has as well.
std::string ChooseAlgorithm(std::string_view client, std::string_view server, THxErrorCode error) {
    // The client's order decides: "a,b" here and "b,a" there give "a".
    for (std::string& name : SplitToStrings(client, ',', false))
        if (Contains(server, name)) return std::move(name);
    throw EHxError(error, Format("%s (%s <-> %s)", HxErrorText(error), client, server));
}

// A server with several keys shall show the one that is known.
std::string HostKeyNames(const TSshConnectionParameters& parameters) {
    std::string all = parameters.HostKeyAlgorithms.GetAsString();
    const THxKey* known = parameters.HostKey.get();
    if (!known) return all;
    const std::string type =
        CipherFactory::GetSSHKeyTypeName(known->GetAlgorithm(), known->EC() ? known->EC()->Name : THxECName::x25519);
    std::vector<std::string> names = SplitToStrings(all, ',', false);
    // An RSA key fits several names that differ in the hash, another key just the name of its
    // type. Fitting names move to the front and the order is kept otherwise: for a known RSA key
    // "ssh-ed25519,rsa-sha2-512,rsa-sha2-256" becomes "rsa-sha2-512,rsa-sha2-256,ssh-ed25519".
    // Nothing is dropped, so the server can still show another key.
    std::stable_partition(names.begin(), names.end(), [&](const std::string& name) {
        return known->GetAlgorithm() == aaRSA ? CipherFactory::SSHNameToPublicKeyAlgorithm(name) == aaRSA
                                              : SameText(name, type);
    });
    all.clear();
    for (const std::string& name : names) all += (all.empty() ? "" : ",") + name;
    return all;
}

// The lists of a KEXINIT in their order, and what it means when one can't be agreed on.
enum TNegotiated {
    // The values serve as indices into the offers and the chosen names while the message is read,
    // so their order can't be changed.
    KeyExchange,
    HostKey,
    CipherClient,
    CipherServer,
    MacClient,
    MacServer,
    CompressionClient,
    CompressionServer
};
struct TOffer {
    std::string Names;
    THxErrorCode Error;
};
// MakeKexInit sends these lists and the constructor chooses from them again, so both have to see
// the same parameters.
std::array<TOffer, 8> MakeOffers(const TSshConnectionParameters& parameters) {
    std::string macs = parameters.HMACAlgorithms.GetAsString();
    return {{{parameters.KeyExchangeAlgorithms.GetAsString(), heVerifyKeyExAlgFailed},
             {HostKeyNames(parameters), heVerifyHostKeyFailed},
             {parameters.CiphersClient.GetAsString(), heVerifyEncAlgFailed},
             {parameters.CiphersServer.GetAsString(), heVerifyEncAlgFailed},
             {macs, heVerifyMacAlgFailed},
             {macs, heVerifyMacAlgFailed},
             {"none", heVerifyCompressAlgFailed},
             {"none", heVerifyCompressAlgFailed}}};
}

// Such a cipher needs no MAC.
bool HasTag(THxSymmetricAlgorithm cipher) {
    return cipher == saAES256_gcm || cipher == saAES128_gcm || cipher == saChacha20Poly1305;
}

// The result serves for the exchange hash and for deriving the keys. The default takes in the
// SHA-256 methods, curve25519 and nistp256 among them.
THxHashAlgorithm ExchangeHash(THxKeyExchangeAlgorithm algorithm) {
    switch (algorithm) {
        case keECDHSha2Nistp521:
        case keDHGroup16Sha512:
        case keDHGroup18Sha512: return haSHA2_512;
        case keECDHSha2Nistp384: return haSHA2_384;
        case keDHGroup14Sha1:
        case keDHGroup1Sha1:
        case keDHExchSha1: return haSHA1;
        default: return haSHA2_256;
    }
}

int FixedGroupBits(THxKeyExchangeAlgorithm algorithm) {
    switch (algorithm) {
        case keDHGroup1Sha1: return 1024;
        case keDHGroup16Sha512: return 4096;
        case keDHGroup18Sha512: return 8192;
        // Asked only for methods with a fixed group; those not listed, such as group 14, have 2048
        // bits.
        default: return 2048;
    }
}

std::unique_ptr<THxCustomECCryptography> ExchangeCurve(THxKeyExchangeAlgorithm algorithm) {
    switch (algorithm) {
        case keCurve25519Sha256: return CreateCurve(THxECName::x25519);
        case keECDHSha2Nistp521: return CreateCurve(THxECName::secp521r1);
        case keECDHSha2Nistp384: return CreateCurve(THxECName::secp384r1);
        case keECDHSha2Nistp256: return CreateCurve(THxECName::secp256r1);
        // Tells FirstMessage that the method works with a prime.
        default: return nullptr;
    }
}

// Some points of a peer give the same secret whatever the own key is.
THxECPoint MulPoint(const THxCustomECCryptography& curve, const THxECPoint& point, const THxECPrivateKey& key) {
    try {
        return curve.MulPoint(point, key);
    } catch (const EHxError& error) {
        // The point at infinity as a product means that the server sent such a point, so the error
        // blames its key share.
        if (error.ErrorCode() == hePointInfinitive) throw EHxError(heIllegalKeyShareParameters);
        throw;
    }
}

bool IsGroupExchange(THxKeyExchangeAlgorithm algorithm) {
    return algorithm == keDHExchSha256 || algorithm == keDHExchSha1;
}

}  // namespace

TBytes MakeKexInit(const TSshConnectionParameters& parameters) {
    TBytes message;
    TSshWriter writer(message);
    writer.WriteByte(SSH_MSG_KEXINIT);
    // The cookie. It enters the exchange hash with the rest of the message, so the client adds
    // something fresh to each exchange.
    writer.WriteBytes(RandomBytes(16));
    bool first = true;
    for (const auto& [names, error] : MakeOffers(parameters)) {
        // Nothing could be agreed on with an empty list; the error tells which setting is at fault
        // before anything is sent.
        if (names.empty()) throw EHxError(error);
        // The marks belong to the first list, the key exchange methods. They begin with a comma
        // and so continue it.
        writer.WriteString(first ? names + ClientMarks : names);
        first = false;
    }
    writer.WriteString("");  // languages
    writer.WriteString("");
    writer.WriteBool(false);  // no guessed message follows
    writer.WriteUInt32(0);
    return message;
}

// ---------------------------------------------------------------- negotiation

TKeyExchanger::TKeyExchanger(const TSshConnectionParameters& parameters, TSshSession& session, TBytes clientInit,
                             TByteView serverInit)
    : parameters_(parameters),
      session_(session),
      clientInit_(std::move(clientInit)),
      serverInit_(serverInit.begin(), serverInit.end()) {
    TSshReader reader(serverInit);
    reader.ReadBytes(17);  // message number, cookie
    std::string chosen[8];
    std::array<TOffer, 8> offers = MakeOffers(parameters);
    bool strict = false;
    for (int i = KeyExchange; i <= CompressionServer; ++i) {
        std::string_view server = reader.ReadText();
        if (i == KeyExchange) strict = Contains(server, StrictServerMark);
        const bool isMac = i == MacClient || i == MacServer;
        // Such a cipher authenticates its packets itself, so the MAC lists needn't have a name in
        // common. The cipher is known by now because its lists come earlier, and the server's MAC
        // list has already been read, which keeps the reader in step.
        if (isMac && HasTag(CipherFactory::SSHNameToCipher(chosen[i == MacClient ? CipherClient : CipherServer])))
            continue;
        chosen[i] = ChooseAlgorithm(offers[i].Names, server,
                                    i == KeyExchange ? heInvalidKeyExchangeAlgorithm : offers[i].Error);
    }
    reader.ReadString();  // languages
    reader.ReadString();
    bool guessFollows = reader.ReadBool();
    reader.ReadUInt32();
    // A server that sends a guessed message ahead is turned away, so the next packet needn't be
    // checked for a wrong guess.
    if (guessFollows || !reader.AtEnd()) throw EHxError(heInvalidMessage);

    // The identifier is empty only until the first exchange is verified. The mark counts in that
    // one; renewals keep the decision.
    if (session_.Id.empty()) session_.Strict = strict;
    THxSSHConnectionInfo& info = session_.Info;
    info.KeyExchangeAlgorithm = algorithm_ = CipherFactory::SSHNameToKeyExchange(chosen[KeyExchange]);
    info.HostKeyAlgorithmName = chosen[HostKey];
    info.CipherClient = CipherFactory::SSHNameToCipher(chosen[CipherClient]);
    info.CipherServer = CipherFactory::SSHNameToCipher(chosen[CipherServer]);
    if (!chosen[MacClient].empty()) info.HMACClient = CipherFactory::SSHNameToHMAC(chosen[MacClient]);
    if (!chosen[MacServer].empty()) info.HMACServer = CipherFactory::SSHNameToHMAC(chosen[MacServer]);
    hash_ = ExchangeHash(algorithm_);
}

// ---------------------------------------------------------------- the methods

TBytes TKeyExchanger::FirstMessage() {
    TBytes message;
    TSshWriter writer(message);
    if (IsGroupExchange(algorithm_)) {
        // The group must be asked for first. curve_ stays null, by which ProcessReply later tells
        // a prime from a curve.
        state_ = WaitsForGroup;
        writer.WriteByte(SSH_MSG_KEX_DH_GEX_REQUEST);
        for (uint32_t bits : {GexMin, GexPreferred, GexMax}) writer.WriteUInt32(bits);
        return message;
    }
    // The assignment is meant: curve_ is needed again for the reply.
    if (!(curve_ = ExchangeCurve(algorithm_))) {
        prime_ = TBigInteger::CreateFromString(ModpPrime(FixedGroupBits(algorithm_)), 16);
        return MakePublic(SSH_MSG_KEXDH_INIT, 64);
    }
    pair_ = curve_->GenerateKeyPair();
    clientPublic_ = curve_->EncodePoint(pair_.PublicPoint);
    writer.WriteByte(SSH_MSG_KEXDH_INIT);
    writer.WriteString(clientPublic_);
    return message;
}

TBytes TKeyExchanger::MakePublic(uint8_t number, size_t exponentSize) {
    // The size of the exponent, more than that of the prime, sets the number of steps in ModPow:
    // 64 bytes are 512 bits, 128 bytes 1024.
    TSecretBytes random(exponentSize);
    RandomBytes(random);
    exponent_ = TBigInteger::CreateFromBytes(random);
    clientPublic_ = generator_.ModPow(exponent_, prime_).GetBytes();
    TBytes message;
    TSshWriter writer(message);
    writer.WriteByte(number);
    writer.WriteMPInt(clientPublic_);
    return message;
}

TBytes TKeyExchanger::ProcessPacket(TByteView packet) {
    // state_ is the index, so the entries must follow the order of its values. The last one stands
    // for a finished exchange: SSH has no message 0, so a further message is refused.
    constexpr uint8_t expected[] = {SSH_MSG_KEXDH_REPLY, SSH_MSG_KEX_DH_GEX_GROUP, SSH_MSG_KEX_DH_GEX_REPLY, 0};
    TSshReader reader(packet);
    if (reader.ReadByte() != expected[state_]) throw EHxError(heUnexpectedPacketType);
    if (state_ == WaitsForGroup) return ProcessGroup(reader);
    ProcessReply(reader);
    // Reached only when ProcessReply hasn't raised, which means that the signature was verified.
    // The empty result tells the caller that nothing is left to send but NEWKEYS.
    state_ = Done;
    return {};
}

// The numbers come before any signature is seen: they must not cost more than a real group.
TBytes TKeyExchanger::ProcessGroup(TSshReader& reader) {
    prime_ = reader.ReadMPInt();
    generator_ = reader.ReadMPInt();
    const size_t bits = prime_.BitCount();
    // A generator of 1 or of the prime less 1 would leave just one or two possible secrets. Zero
    // and negative numbers fail the same comparison.
    if (bits < GexMin || bits > GexMax || !prime_.IsOdd() || generator_ <= 1 || generator_ >= prime_ - 1 ||
        !reader.AtEnd())
        throw EHxError(heInvalidMessage);
    state_ = WaitsForGroupReply;
    // Primes of 1024 to 2047 bits get a 512-bit exponent, larger ones 1024 bits.
    return MakePublic(SSH_MSG_KEX_DH_GEX_INIT, bits < 2048 ? 64 : 128);
}

void TKeyExchanger::ProcessReply(TSshReader& reader) {
    TByteView hostKey = reader.ReadString();
    TBytes hashed;
    TSshWriter writer(hashed);
    // The server hashes the same fields in the same order, and one differing byte makes the
    // signature fail. Both KEXINIT messages are therefore used exactly as they were sent.
    writer.WriteString(session_.ClientVersion);
    writer.WriteString(session_.ServerVersion);
    writer.WriteString(clientInit_);
    writer.WriteString(serverInit_);
    writer.WriteString(hostKey);

    TSecretBytes secret;
    if (curve_) {
        TByteView serverPublic = reader.ReadString();
        writer.WriteString(clientPublic_);
        writer.WriteString(serverPublic);
        const THxECPoint shared = MulPoint(*curve_, curve_->DecodePoint(serverPublic), pair_.PrivateKey);
        // X25519 yields the secret as plain bytes; of a point on another curve only the x
        // coordinate is used.
        if (auto* point = std::get_if<THxECPointX25519>(&shared)) {
            secret.assign(point->Data.begin(), point->Data.end());
        } else {
            TBytes x = std::get<THxECPointBI>(shared).X.GetBytes();
            secret.assign(x.begin(), x.end());
            // GetBytes returns an ordinary buffer, so this copy is wiped by hand; secret holds the
            // bytes from here on.
            SecureZero(x);
        }
    } else {
        TBigInteger serverPublic = reader.ReadMPInt();
        if (serverPublic.IsZeroOrNegative() || serverPublic >= prime_) throw EHxError(heServerF_OutOfRange);
        // The request and the group are hashed too, so a group changed on its way makes the
        // signature fail. The sizes must be those that FirstMessage sent.
        if (IsGroupExchange(algorithm_)) {
            for (uint32_t bits : {GexMin, GexPreferred, GexMax}) writer.WriteUInt32(bits);
            writer.WriteMPInt(prime_.GetBytes());
            writer.WriteMPInt(generator_.GetBytes());
        }
        writer.WriteMPInt(clientPublic_);
        writer.WriteMPInt(serverPublic.GetBytes());
        TBytes shared = serverPublic.ModPow(exponent_, prime_).GetBytes();
        secret.assign(shared.begin(), shared.end());
        SecureZero(shared);
    }
    TByteView signature = reader.ReadString();
    if (!reader.AtEnd()) throw EHxError(heInvalidMessage);

    secret_.clear();
    // The hash and the keys take the secret in this form, with its length and a zero byte in front
    // when the top bit is set: 80 01 becomes 00 00 00 03 00 80 01.
    TSshWriter(secret_).WriteMPInt(secret);
    auto hash = CipherFactory::CreateHash(hash_);
    hash->Update(hashed);
    hash->Update(secret_);
    exchangeHash_ = hash->Final();
    CheckHostKey(hostKey, signature);
    // Set only after CheckHostKey has accepted the server. The first hash remains the identifier
    // for the whole connection, while exchangeHash_ changes with each renewal.
    if (session_.Id.empty()) session_.Id = exchangeHash_;
}

// ---------------------------------------------------------------- the server's key

void TKeyExchanger::CheckHostKey(TByteView blob, TByteView signatureBlob) {
    // A reference, so that a change below shows in session_.Info as well.
    std::string& negotiated = session_.Info.HostKeyAlgorithmName;
    const THxAsymmetricAlgorithm kind = CipherFactory::SSHNameToPublicKeyAlgorithm(negotiated);
    auto requireKind = [&](std::string_view name) {
        if (CipherFactory::SSHNameToPublicKeyAlgorithm(name) != kind) throw EHxError(heVerifyHostKeyFailed);
    };
    // The blob names the type of the key and the negotiated name the way of signing. For RSA these
    // differ, "ssh-rsa" and "rsa-sha2-512" for instance, so their kinds are compared.
    requireKind(TSshReader(blob).ReadText());

    // An RSA key signs with another hash than the one agreed on when that is offered, too.
    TSshReader reader(signatureBlob);
    std::string_view name = reader.ReadText();
    if (name != negotiated) {
        requireKind(name);
        // Used as a check: the signature's name must be among those offered. With "rsa-sha2-512"
        // agreed on, "rsa-sha2-256" passes if the client listed it; otherwise this raises.
        negotiated = ChooseAlgorithm(HostKeyNames(parameters_), name, heVerifyHostKeyFailed);
    }
    TByteView signature = reader.ReadString();
    if (!reader.AtEnd()) throw EHxError(heInvalidMessage);

    TKeyRef key = ImportSSHPublicKeyBlob(blob);
    // Limits the work that a server not yet verified can cause with a huge key.
    if (key->GetBitCount() > MaxHostKeyBits) throw EHxError(heVerifyHostKeyFailed);
    // Signing this hash proves that the server holds the private key and took part in this very
    // exchange.
    if (!key->Verify(exchangeHash_, signature,
                     {.Hash = CipherFactory::SSHNameToSignatureHash(negotiated), .SSHForm = true}))
        throw EHxError(heHostKeyNotVerifed);

    // In a renewal the key must be the same as at first, byte for byte, and nobody is asked again.
    // The first time a key known from the parameters is enough; otherwise OnServerKeyValidate
    // decides, and without it the key is refused.
    bool trusted;
    if (!session_.HostKey.empty()) trusted = std::ranges::equal(session_.HostKey, blob);
    else if (parameters_.HostKey && parameters_.HostKey->Equals(*key)) trusted = true;
    else trusted = parameters_.OnServerKeyValidate && parameters_.OnServerKeyValidate(key);
    if (!trusted) throw EHxError(heHostKeyNotVerifed);
    session_.HostKey.assign(blob.begin(), blob.end());
}

// ---------------------------------------------------------------- the keys

TSecretBytes TKeyExchanger::DeriveKey(char letter, size_t size) const {
    auto hash = CipherFactory::CreateHash(hash_);
    TSecretBytes key;
    do {
        hash->Update(secret_);
        hash->Update(exchangeHash_);
        // The first block is made from the letter and the session identifier, later ones from all
        // the key bytes so far. With SHA-256 a key of 64 bytes takes two blocks, and an IV of 12
        // bytes is cut from one.
        if (key.empty()) {
            hash->Update(AsBytes({&letter, 1}));
            hash->Update(session_.Id);
        } else {
            hash->Update(key);
        }
        // The old bytes have been hashed by now; growing the key any earlier would put the new,
        // still empty ones into the hash.
        size_t done = key.size();
        key.resize(done + hash->HashSize());
        hash->Final(std::span(key).subspan(done));
    } while (key.size() < size);
    key.resize(size);
    return key;
}

TSshTransforms TKeyExchanger::CreateTransforms(bool toServer) const {
    const THxSSHConnectionInfo& info = session_.Info;
    const THxSymmetricAlgorithm cipher = toServer ? info.CipherClient : info.CipherServer;
    // A letter of its own for each purpose and direction makes the keys differ although secret and
    // hash are the same.
    const char ivLetter = toServer ? 'A' : 'B', keyLetter = toServer ? 'C' : 'D', macLetter = toServer ? 'E' : 'F';
    TSshTransforms result;
    if (cipher == saChacha20Poly1305) {
        // Two keys in one: the first 32 bytes are for the packet, the last 32 for its length,
        // which is encrypted separately. No IV is derived.
        const TSecretBytes key = DeriveKey(keyLetter, 64);
        auto make = [](TByteView half) {
            auto chacha = std::make_unique<TCipher_Chacha20Poly1305>();
            chacha->SetMode(TCipherMode::cmCTR);
            chacha->SetPolyPadding(true);
            chacha->SetKey(half);
            return chacha;
        };
        result.Cipher = make(std::span(key).first(32));
        result.LengthCipher = make(std::span(key).last(32));
        return result;
    }
    result.Cipher = CipherFactory::CreateCipher(cipher, DeriveKey(keyLetter, CipherFactory::GetCipherKeySize(cipher)),
                                                DeriveKey(ivLetter, CipherFactory::GetCipherIVSize(cipher)));
    // The tag takes the place of a MAC, so Mac stays empty and the HMAC in info isn't looked at.
    if (HasTag(cipher)) return result;
    const THxHMACAlgorithm mac = toServer ? info.HMACClient : info.HMACServer;
    result.Mac = CipherFactory::CreateHMAC(mac, DeriveKey(macLetter, CipherFactory::GetHMACSize(mac)));
    // Relies on the order of the enumeration: whatever lies between these two SHA-2 values counts
    // as encrypt-then-MAC.
    result.EncryptThenMac = (mac >= hmacSHA2_256_etm && mac <= hmacSHA2_384_etm) || mac == hmacSHA1_etm;
    return result;
}

}  // namespace lumaris
