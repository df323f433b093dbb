/*
 * Runs the server's half of a handshake, be it the first on a connection or a renegotiation.
 * Reading the client's hello settles protocol, suite and any session to resume, and gathers in
 * answer_ the extensions to send back. Control then passes to one flow for TLS 1.3 and another for
 * the older protocols, which exchange the remaining messages and switch the keys. The choices live
 * in context_ for this handshake and in state_ for the connection. The order of sending, reading
 * and hashing matters, because secrets and proofs are taken from the transcript as it stands at
 * that moment.
 */
#include "tls/ServerHandshake.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "tls/Signatures.h"
#include "tls/Tickets.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

// Says in the list of suites what the extension renegotiation_info says.
constexpr uint16_t RenegotiationSuite = 0x00FF;

template <class T>
bool Contains(const std::vector<T>& list, T value) {
    return std::ranges::find(list, value) != list.end();
}

}  // namespace

// The hello of a renegotiation was read before this object saw it, so its bytes become the
// transcript here.
void TServerHandshake::Run(const THandshakeMessage* hello) {
    if (!options_.Certificate.Key) throw EHxError(heServerCertificateNotSpecified);
    if (hello) transcript_ = hello->Data;
    ProcessHello(hello ? *hello : Expect(htClientHello));
    state_.Session.Protocol = context_.Protocol;
    state_.Session.CipherAlgorithm = context_.Suite->Algorithm;
    state_.Session.ExtendedMasterSecret = extendedMasterSecret_;
    // Resumption asks for no certificate, so the judgement comes from the old session. Otherwise
    // this starts false, and ReadCertificate sets it.
    state_.Session.Verified = resumed_ && resumed_->Verified;
    bool fail = false;
    // The callback sees what was chosen before any answer to the hello goes out, so it can still
    // refuse.
    if (options_.Server.OnNegotiate) options_.Server.OnNegotiate(state_.Session, fail);
    if (fail) Fail(adHandshakeFailure, heSSLNegotiationCommandFailed);
    if (Is13()) Finish13();
    else Finish12();
    // Set last: until here the flag tells the other methods whether this is a first handshake or a
    // renegotiation.
    state_.Established = true;
}

// The hello

void TServerHandshake::ProcessHello(const THandshakeMessage& message) {
    TByteReader body = message.Body();
    uint16_t version = body.U16BE();
    if (version < 0x0300) Fail(adProtocolVersion, heNotAgreeOnProtocol);
    // The client's random fills the first 32 bytes of Randoms, and SendHello fills the 32 after
    // them.
    std::ranges::copy(body.Bytes(32), context_.Randoms);
    TByteView sessionId = ReadList<1>(body), suites = ReadList<2>(body), compressions = ReadList<1>(body);
    // Suite codes take two bytes each, so an odd size can't be a list of them.
    if (sessionId.size() > 32 || suites.empty() || suites.size() % 2 != 0) Fail(adDecodeError, heInvalidMessage);
    // SendHello always answers with compression 0, so the client has to offer it.
    if (std::ranges::find(compressions, 0) == compressions.end()) Fail(adHandshakeFailure, heVerifyCompressAlgFailed);
    sessionId_.assign(sessionId.begin(), sessionId.end());
    // In TLS 1.3 a second hello can come after a retry, so whatever the first one left is
    // replaced.
    suites_.clear();
    for (TByteReader list(suites); !list.AtEnd();) suites_.push_back(list.U16BE());
    hello_ = {};
    hello_.Read(body, ceClient);
    CheckEnd(body);

    ChooseProtocol(WireToProtocol(version));
    answer_ = {};
    resumed_.reset();
    if (Is13()) {
        // All three are demanded even beside a pre-shared key: Finish13 always makes a key
        // exchange, and falls back to a certificate when no ticket is taken.
        for (TTLSExtensionType type : {etSignatureAlgorithms, etSupportedGroups, etKeyShare})
            if (!hello_.Has(type)) Fail(adMissingExtension, heMissingExtension);
        // The suite comes first here, because a ticket counts only if its hash is that of the
        // suite. Before TLS 1.3 the order is reversed: there the resumed session dictates the
        // suite.
        ChooseSuite();
        if (FindPreSharedKey()) answer_.Types.Add(etPreSharedKey);
    } else {
        THxExtendedMasterSecretMode mode = options_.Server.ExtendedMasterSecretMode;
        // Has to be settled before FindTicket, which compares it with the setting the old session
        // was made under.
        extendedMasterSecret_ = hello_.Has(etExtendedMasterSecret) && mode != emsmDisable && context_.Protocol > spSsl3;
        if (mode == emsmRequire && !extendedMasterSecret_ && context_.Protocol > spSsl3)
            Fail(adHandshakeFailure, heExtendedMasterSecretModeRequired);
        if (extendedMasterSecret_) answer_.Types.Add(etExtendedMasterSecret);
        CheckRenegotiation();
        FindTicket();
        ChooseSuite();
    }
    AnswerFragmentLength();
}

void TServerHandshake::ChooseProtocol(THxSSLProtocol legacyVersion) {
    std::optional<THxSSLProtocol> protocol;
    // ReadKeyExchange needs the version the client named, which can differ from the one chosen
    // below.
    clientVersion_ = legacyVersion;
    if (hello_.Has(etSupportedVersions)) {
        // The versions ascend and the last match stays, so the highest common one wins: with TLS
        // 1.1 to 1.3 from the client and 1.1 and 1.2 in the options, it is 1.2. The version field
        // of the hello has no say here.
        for (THxSSLProtocol version : {spTls1, spTls11, spTls12, spTls13}) {
            if (!hello_.SupportedVersions.Has(version)) continue;
            if (options_.Protocols.Has(version)) protocol = version;
        }
    } else {
        protocol = options_.Protocols.Common(legacyVersion);
    }
    // A renegotiation has to stay with the protocol that the connection already uses.
    if (!protocol || (state_.Established && *protocol != state_.Protocol))
        Fail(adProtocolVersion, heNotAgreeOnProtocol);
    context_.Protocol = state_.Protocol = *protocol;
    state_.Records.SetProtocol(*protocol);
}

// Follows the client's order of preference and takes the first usable suite. A session to resume
// admits its own suite alone; if the client doesn't offer that one, the session is dropped and the
// search runs once more for a full handshake. The second run can't repeat itself, since resumed_
// is empty by then.
void TServerHandshake::ChooseSuite() {
    bool isRsa = options_.Certificate.Key->GetAlgorithm() == aaRSA;
    auto isUsable = [&](const TCipherDefinition* suite) {
        if (!suite || !suite->Protocols.Has(context_.Protocol) || !Contains(options_.CipherSuites, suite->Algorithm))
            return false;
        // Resuming before TLS 1.3 needs neither certificate nor key exchange, so key type and
        // groups don't matter.
        if (resumed_) return suite->Algorithm == resumed_->CipherAlgorithm;
        if (suite->IsECDHE() && !hello_.Has(etSupportedGroups)) return false;
        // The key has to match the exchange. With an RSA key, kxECDHE_ECDSA gives false == true
        // and is refused, while kxRSA gives true == true. With another key it is the other way
        // round.
        return suite->Exchange == kxAny || suite->Exchange == kxAnonymous ||
               (suite->Exchange != kxECDHE_ECDSA) == isRsa;
    };
    for (uint16_t code : suites_) {
        const TCipherDefinition* suite = CipherSuites::FindByCode(code);
        if (!isUsable(suite)) continue;
        context_.Suite = state_.Suite = suite;
        return;
    }
    if (!resumed_) Fail(adHandshakeFailure, heVerifyEncAlgFailed);
    resumed_.reset();
    ChooseSuite();
}

void TServerHandshake::CheckRenegotiation() {
    // The suite code can stand for the extension only in a first handshake; a renegotiation has to
    // bring the extension itself.
    bool isSaid =
        hello_.Has(etRenegotiationIndication) || (!state_.Established && Contains(suites_, RenegotiationSuite));
    if (!isSaid) {
        if (state_.Established) Fail(adHandshakeFailure, heRenegotiationDenied);
        return;
    }
    // Ties a renegotiation to the handshake before it: the client repeats its own last verify
    // data, and the answer holds the client's followed by the server's. In a first handshake both
    // are empty.
    TBytes expected = state_.Established ? state_.VerifyData[0] : TBytes();
    if (!SafeEqual(hello_.RenegotiatedConnection, expected)) Fail(adHandshakeFailure, heInvalidRenegotiationInfo);
    if (state_.Established) expected.insert(expected.end(), state_.VerifyData[1].begin(), state_.VerifyData[1].end());
    answer_.Types.Add(etRenegotiationIndication);
    answer_.RenegotiatedConnection = std::move(expected);
    state_.SecureRenegotiation = true;
}

void TServerHandshake::AnswerFragmentLength() {
    size_t& length = state_.Records.MaxFragmentLength;
    // Starts from the full size each time, so that a limit from an earlier hello doesn't linger.
    length = 16384;
    if (hello_.Has(etRecordSizeLimit)) {
        // In TLS 1.3 the client's limit includes the byte for the content type: 1001 leaves 1000
        // bytes of data there, but 1001 in TLS 1.2.
        length = std::min<size_t>(hello_.RecordSizeLimit - Is13(), length);
        // The client's limit holds even if the server names none of its own.
        if (options_.Server.RecordSizeLimit == 0) return;
        answer_.Types.Add(etRecordSizeLimit);
        answer_.RecordSizeLimit = uint16_t(options_.Server.RecordSizeLimit);
    } else if (hello_.Has(etMaxFragmentLength)) {
        // Each code doubles the size: 1 means 512 bytes, 4 means 4096.
        length = size_t(256) << hello_.MaxFragmentLength;
        answer_.Types.Add(etMaxFragmentLength);
        answer_.MaxFragmentLength = hello_.MaxFragmentLength;
    }
}

std::optional<THxSSLSessionInfo> TServerHandshake::OpenTicket(TByteView ticket) const {
    // The qualified name reaches the free function, which the member of the same name hides.
    auto session = lumaris::OpenTicket(options_.Server, ticket, GetUtcUnixTime());
    // Nobody gets past the demand for a certificate with what was given to him without one.
    if (session && options_.Server.RequestClientCertificate && !session->Verified) session.reset();
    return session;
}

// Before TLS 1.3: the session in the client's ticket.
void TServerHandshake::FindTicket() {
    if (!hello_.Has(etSessionTicket) || state_.Established) return;
    // Promised whether or not the client's ticket opens, since a full handshake can end with a new
    // one too.
    if (options_.Server.SessionTicketCount > 0) answer_.Types.Add(etSessionTicket);
    resumed_ = OpenTicket(hello_.SessionTicket);
    // A session made under other terms is no error: it is dropped, and a full handshake follows.
    if (resumed_ &&
        (resumed_->Protocol != context_.Protocol || resumed_->ExtendedMasterSecret != extendedMasterSecret_))
        resumed_.reset();
}

// The first ticket that opens, and whose secret the client proves to know.
bool TServerHandshake::FindPreSharedKey() {
    if (!hello_.Has(etPreSharedKey) || !hello_.PskWithExchange) return false;
    // A binder can't cover itself, so the list of binders at the end of the hello is cut off: two
    // bytes for its length, then a length byte and the binder for each identity. Two binders of 32
    // bytes make 2 + 33 + 33 = 68.
    size_t bindersSize = 2;
    for (auto& identity : hello_.PskIdentities) bindersSize += 1 + identity.Binder.size();
    for (size_t i = 0; i < hello_.PskIdentities.size(); ++i) {
        auto& identity = hello_.PskIdentities[i];
        auto session = OpenTicket(identity.Ticket);
        if (!session || session->Protocol != spTls13) continue;
        const THxNewSessionTicket& ticket = session->Tickets[0];
        // The client added AgeAdd modulo 2^32, and the unsigned subtraction undoes that even
        // across the wrap: 0x10 - 0xFFFFFFF0 gives 32.
        uint32_t age = identity.ObfuscatedAge - ticket.AgeAdd;  // milliseconds
        THxHashAlgorithm hash = CipherSuites::Get(session->CipherAlgorithm).PrfHash();
        // TLS 1.3 lets a session continue under another suite as long as the hash is the same.
        if (hash != context_.Suite->PrfHash() || age / 1000 > ticket.Lifetime) continue;
        TTls13Keys keys(hash, DerivePreSharedKey(hash, session->MasterSecret, ticket.Nonce));
        // After a retry this also covers the messages that came before the second hello.
        TByteView proven = TByteView(transcript_).first(transcript_.size() - bindersSize);
        // A ticket that doesn't suit is passed over, but a wrong binder ends the handshake.
        if (!SafeEqual(keys.MakeBinder(TranscriptHash(context_, proven)), identity.Binder))
            Fail(adDecryptError, heHashVerificationNotCorrespond);
        // These keys already hold the pre-shared key, so Finish13 goes on with them instead of
        // starting new ones.
        keys13_ = std::move(keys);
        answer_.SelectedIdentity = uint16_t(i);
        resumed_ = std::move(session);
        return true;
    }
    return false;
}

void TServerHandshake::SendHello(TTLSHelloExtensions extensions, bool isRetry) {
    uint8_t* random = context_.Randoms + 32;
    if (isRetry) {
        // This fixed value is what tells the client that the ServerHello is a request to retry.
        std::ranges::copy(RetryRandom, random);
    } else {
        StoreBE<uint32_t>(random, uint32_t(GetUtcUnixTime()));
        RandomBytes({random + 4, 28});
        THxSSLProtocol highest = options_.Protocols.Highest();
        // Tells a newer client, under the protection of the handshake, that the server could have
        // done better. If the options allow TLS 1.3, agreeing on 1.2 writes DowngradeTo12, and
        // anything lower DowngradeTo11.
        if (highest >= spTls12 && context_.Protocol < highest)
            std::ranges::copy(context_.Protocol == spTls12 ? DowngradeTo12 : DowngradeTo11, random + 24);
    }
    Send(htServerHello, [&](TMessageWriter& message) {
        message.U16(ProtocolToWire(context_.Protocol));
        message.Put({random, 32});
        // TLS 1.3 echoes the client's session ID in any case. Before that, the echo is the sign
        // that the ticket was accepted, and an empty ID announces a full handshake.
        message.List<1>(Is13() || resumed_ ? sessionId_ : TBytes());
        message.U16(context_.Suite->Code);
        message.U8(0);
        extensions.Write(message, ceServer);
    });
}

// TLS 1.3

void TServerHandshake::Finish13() {
    const auto& groups = options_.Server.SupportedGroups;
    auto isServed = [&](auto& entry) { return Contains(groups, entry.Group); };
    auto share = std::ranges::find_if(hello_.KeyShares, isServed);
    // Only what the key exchange needs goes into the plain ServerHello; the rest waits in answer_
    // for the encrypted message.
    TTLSHelloExtensions extensions;
    extensions.Types.Add(etSupportedVersions);
    extensions.Types.Add(etKeyShare);
    if (share == hello_.KeyShares.end()) {
        auto group = std::ranges::find_if(hello_.SupportedGroups, [&](auto group) { return Contains(groups, group); });
        if (group == hello_.SupportedGroups.end()) Fail(adIllegalParameter, heVerifyKeyExAlgFailed);
        // A retry names the group that the client should use, without a key.
        extensions.KeyShares = {{*group, {}}};
        // Taken before the transcript is overwritten: after a retry, a message holding this hash
        // stands in for the first hello.
        TBytes hash = Hash();
        transcript_ = MakeMessage(htMessageHash, [&](TMessageWriter& message) { message.Put(hash); });
        SendHello(extensions, true);
        SendChangeCipherSpec();
        // The retry has already told the client this suite, so the second hello must lead to the
        // same one.
        const TCipherDefinition* suite = context_.Suite;
        ProcessHello(Expect(htClientHello));
        // ProcessHello has replaced hello_, so the earlier iterator is no longer valid and the
        // search is repeated.
        share = std::ranges::find_if(hello_.KeyShares, isServed);
        if (share == hello_.KeyShares.end() || suite != context_.Suite)
            Fail(adIllegalParameter, heVerifyKeyExAlgFailed);
    }
    TKeyShare own(share->Group);
    extensions.KeyShares = {{share->Group, own.Public()}};
    if (resumed_) extensions.Types.Add(etPreSharedKey);
    extensions.SelectedIdentity = answer_.SelectedIdentity;
    SendHello(extensions);
    SendChangeCipherSpec();
    if (!resumed_) keys13_.emplace(context_.Suite->PrfHash());
    // The hash has to include the ServerHello, so this can't move ahead of SendHello.
    keys13_->DeriveHandshakeSecrets(own.SharedSecret(share->Key), Hash());
    // The client may send an unencrypted ChangeCipherSpec until its Finished, though records are
    // encrypted by now.
    state_.Records.AllowPlainChangeCipherSpec = true;
    state_.UseTrafficSecret(ceClient, keys13_->Handshake(ceClient), true);
    state_.UseTrafficSecret(ceServer, keys13_->Handshake(ceServer), false);

    // The chosen identity was already named in the ServerHello and must not be repeated here.
    answer_.Types.Remove(etPreSharedKey);
    Send(htEncryptedExtensions, [&](TMessageWriter& message) {
        TMessageWriter list;
        answer_.Write(list, ceServer);
        // Without extensions the message still needs the two-byte length of its list.
        if (list.Bytes.empty()) message.U16(0);
        else message.Put(list.Bytes);
    });
    bool isRequested = options_.Server.RequestClientCertificate && !resumed_;
    if (isRequested)
        Send(htCertificateRequest, [&](TMessageWriter& message) {
            TTLSHelloExtensions request;
            request.Types.Add(etSignatureAlgorithms);
            request.SignatureSchemes.assign(AllSignatureSchemes().begin(), AllSignatureSchemes().end());
            request.CertificateAuthorities = options_.Server.CertificateAuthorities;
            if (!request.CertificateAuthorities.empty()) request.Types.Add(etCertificateAuthorities);
            message.List<1>(TBytes());
            request.Write(message, ceClient);
        });
    if (!resumed_) {
        SendCertificate(options_.Certificate.Chain);
        SendCertificateVerify(*options_.Certificate.Key, hello_.SignatureSchemes);
    }
    SendFinished();
    state_.Records.Flush();
    // These secrets cover the transcript up to the server's Finished, so they are derived before
    // anything more is read from the client. From here the server writes with the new keys but
    // still reads with those of the handshake.
    keys13_->DeriveApplicationSecrets(Hash());
    state_.UseTrafficSecret(ceServer, keys13_->Application(ceServer), false);

    if (isRequested) {
        ReadCertificate(Expect(htCertificate));
        // A client that sent an empty list has no key to prove, so no CertificateVerify is
        // expected.
        if (state_.RemoteCertificate)
            CheckCertificateVerify(Expect(htCertificateVerify), *state_.RemoteCertificate->GetKey());
    }
    CheckFinished(Expect(htFinished));
    state_.UseTrafficSecret(ceClient, keys13_->Application(ceClient), true);
    state_.Records.AllowPlainChangeCipherSpec = false;
    // Covers the client's Finished as well, and has to be stored before SendTicket seals the
    // session.
    state_.Session.MasterSecret = keys13_->DeriveResumptionSecret(Hash());
    for (int i = 0; i < options_.Server.SessionTicketCount; ++i) SendTicket();
    state_.Records.Flush();
}

// Seals state_.Session as it is now, so the master secret must already be in it. Both forms of the
// message are written here: TLS 1.3 adds the age offset, the nonce and an empty list of
// extensions.
void TServerHandshake::SendTicket() {
    const THxNewSessionTicket& ticket = SealTicket(options_.Server, state_.Session, GetUtcUnixTime());
    Send(htNewSessionTicket, [&](TMessageWriter& message) {
        message.U32(ticket.Lifetime);
        if (Is13()) message.U32(ticket.AgeAdd);
        if (Is13()) message.List<1>(ticket.Nonce);
        message.List<2>(ticket.Ticket);
        if (Is13()) message.U16(0);
    });
}

// Before TLS 1.3

void TServerHandshake::Finish12() {
    SendHello(context_.Protocol > spSsl3 ? answer_ : TTLSHelloExtensions());
    bool givesTicket = answer_.Has(etSessionTicket);
    // The short handshake: both ends know the master secret already, so certificate and key
    // exchange fall away and the server sends its Finished first.
    if (resumed_) {
        masterSecret_ = state_.Session.MasterSecret = resumed_->MasterSecret;
        if (givesTicket) SendTicket();
        SendChangeCipherSpec();
        SendFinished();
        ExpectChangeCipherSpec();
        CheckFinished(Expect(htFinished));
        return;
    }
    const TCipherDefinition& suite = *context_.Suite;
    bool isAnonymous = suite.Exchange == kxAnonymous;
    if (!isAnonymous) SendCertificate(options_.Certificate.Chain);

    std::optional<TKeyShare> share;
    // With kxRSA the client encrypts the secret to the certificate's key. The share then stays
    // empty, by which ReadKeyExchange recognises this case.
    if (suite.Exchange != kxRSA) {
        auto isWanted = [&](THxKExNamedGroupType group) {
            // Groups from kex_ffDHE2048 upwards are for DHE, those below for ECDHE, so each kind
            // of suite skips the other's groups.
            return (group >= kex_ffDHE2048) == suite.IsDHE() && Contains(options_.Server.SupportedGroups, group);
        };
        auto found = std::ranges::find_if(hello_.SupportedGroups, isWanted);
        // A client of a DHE suite may name no such group and gets kex_ffDHE2048; for ECDHE there
        // is no such fallback.
        if (found == hello_.SupportedGroups.end() && suite.IsECDHE()) Fail(adHandshakeFailure, heVerifyKeyExAlgFailed);
        THxKExNamedGroupType group = found == hello_.SupportedGroups.end() ? kex_ffDHE2048 : *found;
        share.emplace(group);
        Send(htServerKeyExchange, [&](TMessageWriter& message) {
            TMessageWriter parameters;
            if (suite.IsDHE()) {
                parameters.List<2>(share->Prime().GetBytes());
                parameters.List<2>(share->Generator().GetBytes());
                parameters.List<2>(share->Public());
            } else {
                parameters.U8(3);  // a named curve
                parameters.U16(uint16_t(group));
                parameters.List<1>(share->Public());
            }
            message.Put(parameters.Bytes);
            if (isAnonymous) return;
            // Signing both randoms along with the parameters binds them to this handshake, so they
            // can't be reused in another.
            TBytes content(context_.Randoms, context_.Randoms + 64);
            content.insert(content.end(), parameters.Bytes.begin(), parameters.Bytes.end());
            std::vector<THxSSLSignatureScheme> accepted = hello_.SignatureSchemes;
            // A client that didn't say what it accepts gets one scheme for each type of key.
            if (!hello_.Has(etSignatureAlgorithms)) accepted = {ssRSA_PKCS1_SHA256, ssECDSA_SECP256r1_SHA256};
            WriteSignature(message, *options_.Certificate.Key, content, accepted);
        });
    }
    bool isRequested = options_.Server.RequestClientCertificate && !isAnonymous;
    if (isRequested)
        Send(htCertificateRequest, [&](TMessageWriter& message) {
            message.List<1>(TBytes{1, 64});  // RSA and ECDSA keys
            if (context_.Protocol == spTls12)
                message.List<2>([&] {
                    for (THxSSLSignatureScheme scheme : AllSignatureSchemes())
                        if (!IsSha1Scheme(scheme)) message.U16(uint16_t(scheme));
                });
            message.List<2>([&] {
                for (auto& name : options_.Server.CertificateAuthorities) message.List<2>(name.Encoded());
            });
        });
    Send(htServerHelloDone, [](TMessageWriter&) {});

    if (isRequested) ReadCertificate(Expect(htCertificate));
    // An extended master secret depends on the transcript up to this message, so it is made before
    // CertificateVerify is read.
    MakeMaster(ReadKeyExchange(Expect(htClientKeyExchange), share));
    if (isRequested && state_.RemoteCertificate)
        CheckCertificateVerify(Expect(htCertificateVerify), *state_.RemoteCertificate->GetKey());
    ExpectChangeCipherSpec();
    CheckFinished(Expect(htFinished));
    state_.Session.MasterSecret = masterSecret_;
    // Goes out before ChangeCipherSpec, so the server's Finished covers the ticket too.
    if (givesTicket) SendTicket();
    SendChangeCipherSpec();
    SendFinished();
    state_.Records.Flush();
}

TSecretBytes TServerHandshake::ReadKeyExchange(const THandshakeMessage& message,
                                               const std::optional<TKeyShare>& share) {
    TByteReader body = message.Body();
    if (!share) {
        // A client that guesses at the padding learns nothing before the end of the handshake.
        TByteView encrypted = context_.Protocol == spSsl3 ? ReadRest(body) : ReadList<2>(body);
        CheckEnd(body);
        TSecretBytes secret = options_.Certificate.Key->Decrypt(encrypted, 48);
        uint8_t version[2];
        // The decrypted secret has to begin with the version from the hello, 03 03 for TLS 1.2. If
        // it doesn't, random bytes take its place and no alert is sent; the keys then differ, and
        // the handshake fails at Finished.
        StoreBE<uint16_t>(version, ProtocolToWire(clientVersion_));
        if (!SafeEqual(TByteView(secret).first(2), version)) RandomBytes(secret);
        return secret;
    }
    TByteView value = context_.Suite->IsECDHE() ? ReadList<1>(body) : ReadList<2>(body);
    CheckEnd(body);
    TSecretBytes secret = share->SharedSecret(value);
    // Up to TLS 1.2 a DHE secret loses its leading zero bytes, so 00 1F 22 becomes 1F 22. An ECDHE
    // secret keeps its full length.
    if (context_.Suite->IsDHE())
        secret.erase(secret.begin(), std::ranges::find_if(secret, [](uint8_t byte) { return byte != 0; }));
    return secret;
}

void TServerHandshake::ReadCertificate(const THandshakeMessage& message) {
    TCertificateList certificates = ReadCertificates(message);
    // Cleared first, so that an empty list in a renegotiation doesn't leave the earlier
    // certificate in place.
    state_.RemoteCertificate = nullptr;
    if (!certificates.empty()) TakePeerCertificate(certificates);
    // The callback replaces the built-in judgement, and also sees an empty list, which it can
    // refuse by throwing. Without a callback an empty list is let through.
    if (options_.Server.OnCertificateValidation) {
        try {
            options_.Server.OnCertificateValidation(certificates);
        } catch (const EHxError& error) { throw EHxAlertError(adBadCertificate, error); }
        isPeerJudged_ = !certificates.empty();
    } else if (!certificates.empty()) {
        TPeerDemands demands = options_.Peer;
        demands.IsClient = true;
        JudgePeer(certificates, demands);
    }
    // Sealed into the tickets, where OpenTicket looks at it when certificates are demanded.
    state_.Session.Verified = isPeerJudged_;
}

}  // namespace lumaris
