/*
 * Carries out the client's side of a TLS handshake, from the choice of what to offer to the last
 * Finished message. PrepareHello fills hello_, SendHello writes it and ReadServerHello settles
 * protocol and suite, if need be after a second hello from AnswerRetry; then Finish13 or Finish12
 * checks the server and changes the keys. The order of the steps is strict, because signatures,
 * secrets and Finished messages depend on what transcript_ holds at that moment. When
 * state_.Established is already set, this is a renegotiation, which keeps to the present protocol
 * and suite. offered_ points to the session in options_, which has to live until the end.
 */
#include "tls/ClientHandshake.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "tls/Signatures.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

// In the order of preference. The curves come before the ffDHE groups in the enum's values too, as
// the comparisons with kex_ffDHE2048 below rely on.
constexpr THxKExNamedGroupType DefaultGroups[] = {kex_x25519,    kex_secp384r1, kex_secp256r1, kex_secp521r1,
                                                  kex_sect571r1, kex_sect571k1, kex_sect409r1, kex_sect409k1,
                                                  kex_sect283r1, kex_sect283k1, kex_secp256k1, kex_ffDHE2048,
                                                  kex_ffDHE3072, kex_ffDHE4096, kex_ffDHE6144, kex_ffDHE8192};

// SSL 3.0 knows no MAC over SHA-2.
bool SuitsSsl3(const TCipherDefinition& suite) { return suite.HashAlgorithm == haSHA1 || suite.HashAlgorithm == haMD5; }

}  // namespace

void TClientHandshake::Run() {
    PrepareHello();
    SendHello();
    ReadServerHello();
    if (Is13()) Finish13();
    else Finish12();

    // Reached only when both sides' Finished messages are through, since each failure before
    // throws.
    THxSSLSessionInfo& session = state_.Session;
    session.Protocol = context_.Protocol;
    session.CipherAlgorithm = context_.Suite->Algorithm;
    session.ExtendedMasterSecret = extendedMasterSecret_;
    session.HostName = options_.Peer.HostName;
    // A resumed handshake shows no certificate, so the verdict of the session's first handshake
    // still holds.
    session.Verified = resuming_ ? offered_->Verified : isPeerJudged_;
    state_.Established = true;
}

// The hellos

void TClientHandshake::PrepareHello() {
    if (options_.Compression != csNone) throw EHxError(heCompressionNotSupported);
    if (options_.Protocols.IsEmpty()) throw EHxError(heNormalConnectionIsNotSupported);
    THxSSLProtocols protocols = options_.Protocols;
    // A renegotiation offers only what is in use. A first hello goes out in records of the lowest
    // version offered, so that an old server can read it: with TLS 1.0 to 1.3 offered, that is TLS
    // 1.0.
    if (state_.Established) protocols = {state_.Protocol};
    else state_.Records.SetProtocol(protocols.Lowest());

    for (THxSSLCipherAlgorithm algorithm : options_.CipherSuites) {
        if (algorithm == caNone) continue;
        const TCipherDefinition& suite = CipherSuites::Get(algorithm);
        // Each suite has one row in the table, so comparing addresses is enough to keep a
        // renegotiation to its present suite. The limit on hashes matters only if SSL 3.0 is the
        // best that is offered.
        bool usable = suite.Protocols.Meets(protocols) && (!state_.Established || &suite == state_.Suite) &&
                      (protocols.Highest() > spSsl3 || SuitsSsl3(suite));
        // An anonymous server shows no certificate.
        if (usable && (suite.Exchange != kxAnonymous || options_.TrustServerCertificate)) suites_.push_back(&suite);
    }
    if (suites_.empty()) throw EHxError(heInvalidCipherAlgorithm);

    bool offers13 = protocols.Has(spTls13);
    // kxAny stands for the suites of TLS 1.3, which agree on their keys by a group as well.
    bool needsGroups =
        std::ranges::any_of(suites_, [](auto* suite) { return suite->IsECDHE() || suite->Exchange == kxAny; });
    // The client's random is 4 bytes of time and 28 random ones; the server's 32 bytes go behind
    // it later.
    StoreBE<uint32_t>(context_.Randoms, uint32_t(GetUtcUnixTime()));
    RandomBytes({context_.Randoms + 4, 28});
    // TLS 1.3 doesn't resume by this number, but the server must send it back, and the hello looks
    // familiar to devices in between.
    if (offers13) sessionId_ = RandomBytes(32);

    hello_.Types.Add(etClientHelloPadding);
    if (options_.UseExtendedMasterSecret) hello_.Types.Add(etExtendedMasterSecret);
    if (options_.UseSecureRenegotiation) hello_.Types.Add(etRenegotiationIndication);
    // The client's last Finished ties the new handshake to the connection it runs in.
    if (state_.Established) hello_.RenegotiatedConnection = state_.VerifyData[0];
    if (options_.UseSignatureAlgorithmsExtension && protocols.Highest() >= spTls12) {
        hello_.Types.Add(etSignatureAlgorithms);
        hello_.SignatureSchemes.assign(AllSignatureSchemes().begin(), AllSignatureSchemes().end());
    }
    if (!options_.ServerName.empty()) {
        hello_.Types.Add(etServerName);
        hello_.ServerNames = {options_.ServerName};
    }
    if (!options_.ApplicationProtocols.empty()) {
        hello_.Types.Add(etApplicationLayerProtocolNegotiation);
        hello_.ApplicationProtocols = options_.ApplicationProtocols;
    }
    if (needsGroups) {
        for (TTLSExtensionType type : {etGrease, etEllipticCurvePointFormats, etSupportedGroups})
            hello_.Types.Add(type);
        // Values without a meaning, which servers have to ignore. The group and the key share get
        // the same one, because a share must belong to a group that is offered.
        hello_.Grease = MakeGrease();
        hello_.GroupGrease = hello_.KeyShareGrease = MakeGrease();
        // The ffDHE groups are offered only together with TLS 1.3; before it, they aren't accepted
        // from the server either.
        for (THxKExNamedGroupType group : DefaultGroups)
            if (offers13 || group < kex_ffDHE2048) hello_.SupportedGroups.push_back(group);
    }
    if (offers13) {
        hello_.Types.Add(etSupportedVersions);
        hello_.SupportedVersions = protocols;
        hello_.Types.Add(etKeyShare);
        // Only one share is sent, for the first group of the list. A server that prefers another
        // group asks for it by a retry, at the cost of one more round trip.
        keyShare_.emplace(kex_x25519);
        hello_.KeyShares = {{kex_x25519, keyShare_->Public()}};
    }
    // An empty ticket extension asks for a ticket. TLS 1.3 sends tickets without it, so it is of
    // use only if an older protocol is offered.
    if (options_.UseSecureSessionResumption && protocols.Lowest() < spTls13) hello_.Types.Add(etSessionTicket);
    // Comes last, since it checks against suites_ and may replace the session number chosen above.
    if (!state_.Established) PrepareResumption();
}

void TClientHandshake::PrepareResumption() {
    const THxSSLSessionInfo* session = options_.SessionInfo.get();
    if (!session || !session->IsResumable() || !options_.Protocols.Has(session->Protocol)) return;
    auto isSame = [&](auto* suite) { return suite->Algorithm == session->CipherAlgorithm; };
    if (std::ranges::none_of(suites_, isSame)) return;
    // The certificate was judged for that host name, and a resumed handshake doesn't show it
    // again. For the same reason a session that wasn't verified needs TrustServerCertificate.
    if (session->HostName != options_.Peer.HostName) return;
    if (!session->Verified && !options_.TrustServerCertificate) return;

    if (session->Protocol < spTls13) {
        // The server repeats the session's number when it resumes; with a ticket any will do.
        if (!session->Tickets.empty()) {
            hello_.Types.Add(etSessionTicket);
            hello_.SessionTicket = session->Tickets.back().Ticket;
        }
        // ReadServerHello recognizes a resumption by the echo of this number, so it must not be
        // empty, even when only the ticket matters to the server.
        sessionId_ = session->SessionId.empty() ? RandomBytes(32) : session->SessionId;
        offered_ = session;
        return;
    }
    if (session->Tickets.empty()) return;
    const THxNewSessionTicket& ticket = session->Tickets.back();
    int64_t age = GetUtcUnixTime() - ticket.CreationTime;
    // A negative age means that the clock was set back. With a lifetime of 7200 seconds, a ticket
    // of age 7199 is still offered and one of 7200 isn't; the handshake is then a full one.
    if (age < 0 || age >= ticket.Lifetime) return;
    THxHashAlgorithm hash = CipherSuites::Get(session->CipherAlgorithm).PrfHash();
    keys13_.emplace(hash, DerivePreSharedKey(hash, session->MasterSecret, ticket.Nonce));
    hello_.Types.Add(etPskKeyExchangeModes);
    hello_.Types.Add(etPreSharedKey);
    // The old secret is mixed with a new key exchange, so the server must send a key share even
    // when it resumes.
    hello_.PskWithExchange = true;
    // The age goes in milliseconds, hidden by a number that is added modulo 2^32: 10 seconds and
    // 4294960000 give 2704. The binder starts as zeros in its full length, because the lengths in
    // the hello must be final before WriteBinder hashes it.
    hello_.PskIdentities = {
        {ticket.Ticket, uint32_t(age * 1000) + ticket.AgeAdd, TBytes(CipherFactory::GetHashSize(hash))}};
    offered_ = session;
}

void TClientHandshake::SendHello() {
    THxSSLProtocol highest = state_.Established ? state_.Protocol : options_.Protocols.Highest();
    TBytes hello = MakeMessage(htClientHello, [&](TMessageWriter& message) {
        message.U16(ProtocolToWire(highest));
        message.Put(TByteView(context_.Randoms, 32));
        message.List<1>(sessionId_);
        message.List<2>([&] {
            for (const TCipherDefinition* suite : suites_) message.U16(suite->Code);
        });
        message.List<1>([&] { message.U8(0); });  // no compression
        // A hello for SSL 3.0 alone has no extensions.
        if (highest > spSsl3) hello_.Write(message, ceClient);
    });
    // The binder needs the finished hello, but a transcript without it, so it is filled in between
    // making and sending.
    if (hello_.Has(etPreSharedKey)) WriteBinder(hello);
    SendRaw(hello);
}

// It proves all of the hello that stands before the binders themselves: a list of one, at the end.
void TClientHandshake::WriteBinder(TBytes& hello) {
    size_t size = hello_.PskIdentities[0].Binder.size();
    auto hash = CipherFactory::CreateHash(CipherSuites::Get(offered_->CipherAlgorithm).PrfHash());
    // After a retry the transcript already holds the hash of the first hello and the retry, which
    // the binder covers too.
    hash->Update(transcript_);
    // Leaves out the list's length of 2 bytes, the binder's length of 1 byte and the binder: 35
    // bytes with SHA-256, 51 with SHA-384. This needs the pre-shared key to be the last extension.
    hash->Update(TByteView(hello).first(hello.size() - 2 - 1 - size));
    std::ranges::copy(keys13_->MakeBinder(hash->Final()), hello.end() - ptrdiff_t(size));
}

void TClientHandshake::ReadServerHello() {
    THandshakeMessage message = Expect(htServerHello);
    TByteReader body = message.Body();
    uint16_t version = body.U16BE();
    if (version < 0x0300) Fail(adProtocolVersion, heNotAgreeOnProtocol);
    THxSSLProtocol protocol = WireToProtocol(version);
    TByteView random = body.Bytes(32), sessionId = ReadList<1>(body);
    if (sessionId.size() > 32) Fail(adDecodeError, heInvalidMessage);
    const TCipherDefinition* suite = CipherSuites::FindByCode(body.U16BE());
    // The suite must be one that was offered, and after a retry the one that the retry named.
    if (!suite || std::ranges::find(suites_, suite) == suites_.end() || (retried_ && suite != context_.Suite))
        Fail(adIllegalParameter, heVerifyEncAlgFailed);
    if (body.U8() != 0) Fail(adIllegalParameter, heVerifyCompressAlgFailed);

    // A retry is a server hello in form and is known only by this fixed random.
    bool isRetry = std::ranges::equal(random, RetryRandom);
    // The server may answer only extensions that were sent to it. The cookie is the exception, as
    // it starts with the server; the types removed below are for the client alone.
    TTLSExtensionTypes allowed = hello_.Types;
    if (isRetry) allowed.Add(etCookie);
    for (TTLSExtensionType type : {etSignatureAlgorithms, etClientHelloPadding, etPskKeyExchangeModes})
        allowed.Remove(type);
    TTLSHelloExtensions received;
    received.Read(body, ceServer, &allowed);
    CheckEnd(body);
    // TLS 1.3 is announced by the extension, while the version field stays at that of TLS 1.2.
    if (received.Has(etSupportedVersions)) {
        if (version != 0x0303) Fail(adIllegalParameter, heUnsupportedExtension, int(43));
        protocol = spTls13;
    }
    bool isKnown = state_.Established ? protocol == state_.Protocol : options_.Protocols.Has(protocol);
    if (!isKnown) Fail(adProtocolVersion, heNotAgreeOnProtocol);
    // Only TLS 1.3 has a retry, and after one the server can't go back to an older protocol.
    if ((isRetry || retried_) && protocol != spTls13) Fail(adIllegalParameter, heNotAgreeOnProtocol);
    if (!suite->Protocols.Has(protocol)) Fail(adIllegalParameter, heInvalidCipherAlgorithm);

    // Set before the key schedule below, which hashes by the chosen suite.
    context_.Protocol = state_.Protocol = protocol;
    context_.Suite = state_.Suite = suite;
    std::ranges::copy(random, context_.Randoms + 32);
    state_.Records.SetProtocol(protocol);

    if (protocol == spTls13) {
        if (received.Has(etRenegotiationIndication)) Fail(adUnsupportedExtension, heRenegotiationDenied);
        if (!std::ranges::equal(sessionId, sessionId_)) Fail(adIllegalParameter, heIllegalSessionIDParameter);
        // AnswerRetry reads the second server hello by calling this method again. It fails on a
        // second retry, so this happens at most once.
        if (isRetry) return AnswerRetry(received);
        // One identity was offered, so only index 0 can be chosen. The suite may differ from the
        // session's as long as the hash is the same: a session of AES_128_GCM_SHA256 may go on
        // with CHACHA20_POLY1305_SHA256.
        if (received.Has(etPreSharedKey) &&
            (received.SelectedIdentity != 0 ||
             CipherSuites::Get(offered_->CipherAlgorithm).PrfHash() != suite->PrfHash()))
            Fail(adIllegalParameter, heInvalidMessage);
        resuming_ = received.Has(etPreSharedKey);
        if (received.KeyShares.size() != 1 || received.KeyShares[0].Group != hello_.KeyShares[0].Group ||
            received.KeyShares[0].Key.empty())
            Fail(adIllegalParameter, heIllegalKeyShareParameters);
        // When resuming, keys13_ already holds the pre-shared key; otherwise it starts anew, which
        // also drops a key that the server didn't take.
        if (!resuming_) keys13_.emplace(suite->PrfHash());
        keys13_->DeriveHandshakeSecrets(keyShare_->SharedSecret(received.KeyShares[0].Key), Hash());
        return;
    }

    // A server that could do better says so here, out of reach for whoever changes the hellos.
    std::string_view mark = AsText(random.last(8));
    THxSSLProtocol highest = options_.Protocols.Highest();
    // If TLS 1.3 was offered and TLS 1.2 chosen, the mark for 1.2 stops the handshake. A client
    // whose best is TLS 1.2 ignores that mark, but stops at the one for 1.1 if an older protocol
    // was chosen.
    bool isDowngrade = mark == DowngradeTo11 || (mark == DowngradeTo12 && highest == spTls13);
    if (isDowngrade && !state_.Established && highest >= spTls12 && protocol < highest)
        Fail(adIllegalParameter, heIllegalRandomParameter);

    resuming_ =
        offered_ && offered_->Protocol < spTls13 && !sessionId.empty() && std::ranges::equal(sessionId, sessionId_);
    // The old master secret belongs to one protocol and one suite, so a resumption may change
    // neither.
    if (resuming_ && protocol != offered_->Protocol) Fail(adIllegalParameter, heNotAgreeOnProtocol);
    if (resuming_ && suite->Algorithm != offered_->CipherAlgorithm) Fail(adIllegalParameter, heVerifyEncAlgFailed);
    CheckExtensions12(received, resuming_);
    state_.Session.SessionId.assign(sessionId.begin(), sessionId.end());
}

void TClientHandshake::AnswerRetry(const TTLSHelloExtensions& received) {
    if (retried_) FailUnexpected();
    retried_ = true;
    bool asksForGroup = received.Has(etKeyShare);
    // A retry that asks for nothing new would only bring the same hello again.
    if (!asksForGroup && !received.Has(etCookie)) Fail(adIllegalParameter, heVerifyKeyExAlgFailed);
    if (asksForGroup) {
        bool isGroupOnly = received.KeyShares.size() == 1 && received.KeyShares[0].Key.empty();
        if (!isGroupOnly) Fail(adIllegalParameter, heVerifyKeyExAlgFailed);
        THxKExNamedGroupType group = received.KeyShares[0].Group;
        // The group must be one that was offered, but not the one whose share the server already
        // has.
        if (group == hello_.KeyShares[0].Group ||
            std::ranges::find(hello_.SupportedGroups, group) == hello_.SupportedGroups.end())
            Fail(adIllegalParameter, heVerifyKeyExAlgFailed);
        keyShare_.emplace(group);
        hello_.KeyShares = {{group, keyShare_->Public()}};
        hello_.KeyShareGrease = 0;
    }
    if (received.Has(etCookie)) {
        hello_.Types.Add(etCookie);
        hello_.Cookie = received.Cookie;
    }
    // A key of the earlier session is of no use with another hash.
    if (offered_ && CipherSuites::Get(offered_->CipherAlgorithm).PrfHash() != context_.Suite->PrfHash())
        hello_.Types.Remove(etPreSharedKey);

    // From here on the hash of the first hello stands for it.
    TBytes request(transcript_.begin() + ptrdiff_t(before_), transcript_.end());
    // The retry was copied out above, because transcript_ is replaced here. It becomes a message
    // with the first hello's hash, 4 + 32 bytes with SHA-256, followed by the retry.
    TBytes hash = TranscriptHash(context_, Before());
    transcript_ = MakeMessage(htMessageHash, [&](TMessageWriter& message) { message.Put(hash); });
    transcript_.insert(transcript_.end(), request.begin(), request.end());
    SendChangeCipherSpec();
    SendHello();
    ReadServerHello();
}

void TClientHandshake::CheckExtensions12(const TTLSHelloExtensions& received, bool isResumed) {
    extendedMasterSecret_ = received.Has(etExtendedMasterSecret);
    // Whether the master secret is extended must stay as it was in the session that is resumed or
    // renegotiated.
    bool mustBeExtended = isResumed ? offered_->ExtendedMasterSecret : state_.Session.ExtendedMasterSecret;
    if ((isResumed || state_.Established) && mustBeExtended != extendedMasterSecret_)
        Fail(adHandshakeFailure, heUnsupportedExtension, "TTLSExtendedMasterSecretExtension");

    if (received.Has(etRenegotiationIndication)) {
        // In a first handshake the server must send an empty value. In a renegotiation it repeats
        // the client's last Finished and then its own, 12 + 12 bytes in TLS 1.2.
        TBytes expected;
        if (state_.Established)
            for (const TBytes& data : state_.VerifyData) expected.insert(expected.end(), data.begin(), data.end());
        if (!SafeEqual(received.RenegotiatedConnection, expected)) Fail(adHandshakeFailure, heInvalidRenegotiationInfo);
        state_.SecureRenegotiation = true;
    } else if (state_.Established) {
        // Without the extension nothing ties the new handshake to the present connection.
        Fail(adHandshakeFailure, heRenegotiationDenied);
    }
    CheckApplicationProtocol(received);
}

void TClientHandshake::CheckApplicationProtocol(const TTLSHelloExtensions& received) {
    // No answer means that the server chose no application protocol, which isn't an error. An
    // answer must be a single name from the client's list.
    if (!received.Has(etApplicationLayerProtocolNegotiation)) return;
    const std::vector<std::string>& names = received.ApplicationProtocols;
    if (names.size() != 1 ||
        std::ranges::find(options_.ApplicationProtocols, names[0]) == options_.ApplicationProtocols.end())
        Fail(adIllegalParameter, heWrongExtensionData);
    state_.ApplicationProtocol = names[0];
}

// TLS 1.3

void TClientHandshake::Finish13() {
    state_.Records.AllowPlainChangeCipherSpec = true;
    state_.UseTrafficSecret(ceServer, keys13_->Handshake(ceServer), true);
    // This message goes out in the clear, so it comes before the client's handshake key is set.
    // After a retry it has been sent already.
    if (!retried_) SendChangeCipherSpec();
    state_.UseTrafficSecret(ceClient, keys13_->Handshake(ceClient), false);

    THandshakeMessage message = Expect(htEncryptedExtensions);
    // What belongs to the server hello or to the client alone has no place here.
    TTLSExtensionTypes allowed = hello_.Types;
    for (TTLSExtensionType type : {etKeyShare, etSupportedVersions, etPreSharedKey, etCookie, etSignatureAlgorithms,
                                   etPskKeyExchangeModes, etClientHelloPadding})
        allowed.Remove(type);
    TTLSHelloExtensions extensions;
    TByteReader body = message.Body();
    extensions.Read(body, ceServer, &allowed);
    CheckEnd(body);
    CheckApplicationProtocol(extensions);

    bool isRequested = false;
    TTLSHelloExtensions request;
    TBytes requestContext;
    // When resuming, the pre-shared key proves who the server is, and no certificate comes.
    if (!resuming_) {
        message = Next();
        if (message.Type == htCertificateRequest) {
            isRequested = true;
            body = message.Body();
            TByteView context = ReadList<1>(body);
            // Copied, because the message it lies in is replaced by the next one; the client's
            // certificate has to repeat it.
            requestContext.assign(context.begin(), context.end());
            request.Read(body, ceClient);
            CheckEnd(body);
            message = Next();
        }
        if (message.Type != htCertificate) FailUnexpected();
        ProcessCertificate(message);
        CheckCertificateVerify(Expect(htCertificateVerify), *state_.RemoteCertificate->GetKey());
    }
    CheckFinished(Expect(htFinished));
    // The application's secrets cover everything up to the server's Finished, so they are derived
    // before the client's own messages join the transcript.
    keys13_->DeriveApplicationSecrets(Hash());

    if (isRequested) {
        // A request is always answered, if need be by an empty chain; a signature follows only if
        // there is a key.
        TIdentity identity = ChooseCertificate(request.CertificateAuthorities);
        SendCertificate(identity.Chain, requestContext);
        if (identity.Key) SendCertificateVerify(*identity.Key, request.SignatureSchemes);
    }
    SendFinished();
    state_.Records.Flush();
    // The client's Finished still goes under the handshake key, so the keys change only after it.
    state_.UseTrafficSecret(ceClient, keys13_->Application(ceClient), false);
    state_.UseTrafficSecret(ceServer, keys13_->Application(ceServer), true);
    state_.Records.AllowPlainChangeCipherSpec = false;
    // This secret also covers the client's Finished. PrepareResumption later makes the pre-shared
    // key from it.
    state_.Session.MasterSecret = keys13_->DeriveResumptionSecret(Hash());
}

// Before TLS 1.3

void TClientHandshake::Finish12() {
    if (resuming_) {
        // The server finishes first when it resumes. The old tickets are taken over before that,
        // as ReadFinished12 may add a new one.
        masterSecret_ = offered_->MasterSecret;
        state_.Session.Tickets = offered_->Tickets;
        ReadFinished12();
        SendChangeCipherSpec();
        SendFinished();
        state_.Records.Flush();
        return;
    }
    THandshakeMessage message = Next();
    if (context_.Suite->Exchange != kxAnonymous) {
        if (message.Type != htCertificate) FailUnexpected();
        ProcessCertificate(message);
        message = Next();
    }
    // With plain RSA the client encrypts the secret with the certificate's key, so the server has
    // no parameters to send.
    if (context_.Suite->Exchange != kxRSA) {
        if (message.Type != htServerKeyExchange) FailUnexpected();
        ReadServerKeyExchange(message);
        message = Next();
    } else if (message.Type == htServerKeyExchange) {
        Fail(adUnexpectedMessage, heErrorServerKeyExchangeNonExportable);
    }
    // An anonymous server may not ask for a certificate; its request then fails below, where the
    // end of the server's hello is expected.
    bool isRequested = message.Type == htCertificateRequest && context_.Suite->Exchange != kxAnonymous;
    std::vector<THxSSLSignatureScheme> schemes;
    std::vector<THxDistinguishedName> authorities;
    if (isRequested) {
        TByteReader body = message.Body();
        ReadList<1>(body);  // kinds of keys: the schemes and the names say more
        // Older protocols send no list of schemes, so it stays empty. Unknown codes in the list
        // are passed over.
        if (context_.Protocol >= spTls12) {
            TByteReader list(ReadList<2>(body));
            while (!list.AtEnd())
                if (uint16_t code = list.U16BE(); IsKnownScheme(code)) schemes.push_back(THxSSLSignatureScheme(code));
        }
        if (!body.AtEnd()) {
            TByteReader list(ReadList<2>(body));
            while (!list.AtEnd()) authorities.push_back(THxDistinguishedName::Decode(ReadList<2>(list)));
        }
        CheckEnd(body);
        message = Next();
    }
    if (message.Type != htServerHelloDone) FailUnexpected();
    CheckEnd(message.Body());

    TIdentity identity;
    if (isRequested) {
        identity = ChooseCertificate(authorities);
        SendCertificate(identity.Chain);
    }
    // Comes between certificate and signature, because the signature covers this message too.
    SendKeyExchange();
    if (identity.Key) SendCertificateVerify(*identity.Key, schemes);
    SendChangeCipherSpec();
    SendFinished();
    // Up to TLS 1.0 the last block of a record is the IV of the next, so an empty record puts a
    // fresh block in front of the first data.
    if (context_.Suite->CipherMode == TCipherMode::cmCBC && !options_.DisableInsertEmptyFragment)
        state_.Records.Append(ctApplicationData, {});
    // A full handshake starts a new session, for which the earlier tickets don't count. They go
    // before ReadFinished12 can add the new one.
    state_.Session.Tickets.clear();
    ReadFinished12();
}

void TClientHandshake::ReadFinished12() {
    THandshakeMessage message = Next();
    if (message.Type == htNewSessionTicket) {
        if (!hello_.Has(etSessionTicket)) Fail(adUnexpectedMessage, heSessionTicketDenied);
        TByteReader body = message.Body();
        THxNewSessionTicket ticket{
            .CreationTime = GetUtcUnixTime(), .Lifetime = body.U32BE(), .Nonce = {}, .Ticket = {}};
        TByteView data = ReadList<2>(body);
        CheckEnd(body);
        ticket.Ticket.assign(data.begin(), data.end());
        // With an empty ticket the server gives none after all, and the tickets already there
        // stay.
        if (!data.empty()) state_.Session.AddTicket(std::move(ticket));
        message = Next();
    }
    if (message.Type != htChangeCipherSpec) FailUnexpected();
    // The server's next message is its Finished, the first one under the new keys, so the keys
    // must be set before it is read.
    state_.SetReadProtection(DeriveProtection(context_, masterSecret_, ceServer));
    CheckFinished(Expect(htFinished));
    state_.Session.MasterSecret = masterSecret_;
}

void TClientHandshake::ReadServerKeyExchange(const THandshakeMessage& message) {
    const TCipherDefinition& suite = *context_.Suite;
    TByteReader body = message.Body();
    if (suite.IsDHE()) {
        TBigInteger prime = TBigInteger::CreateFromBytes(ReadList<2>(body));
        TBigInteger generator = TBigInteger::CreateFromBytes(ReadList<2>(body));
        TByteView value = ReadList<2>(body);
        constexpr size_t longest = 8192;
        // The lower limit is the caller's; the upper one bounds the work that a server can cause.
        // A prime above 2 is odd.
        if (prime.BitCount() < size_t(options_.MinDHEKeyLength) || prime.BitCount() > longest || !prime.IsOdd())
            Fail(adHandshakeFailure, heErrorDiffieHelmanKeyLength);
        if (generator <= 1 || generator >= prime) Fail(adIllegalParameter, heErrorDiffieHelmanKeyLength);
        // Copied, as it is used only in SendKeyExchange, after further messages have been read.
        serverValue_.assign(value.begin(), value.end());
        keyShare_.emplace(std::move(prime), std::move(generator));
    } else {
        constexpr uint8_t namedCurve = 3;
        if (body.U8() != namedCurve) Fail(adIllegalParameter, heECurveDomainTypeNotSupported);
        auto group = THxKExNamedGroupType(body.U16BE());
        // The ffDHE groups may be in the offered list because of TLS 1.3, but they aren't curves
        // and can't be named here.
        if (group >= kex_ffDHE2048 || std::ranges::find(hello_.SupportedGroups, group) == hello_.SupportedGroups.end())
            Fail(adIllegalParameter, heInvalidEllipticCurveName);
        TByteView value = ReadList<1>(body);
        serverValue_.assign(value.begin(), value.end());
        keyShare_.emplace(group);
    }
    if (suite.Exchange == kxAnonymous) return CheckEnd(body);
    // The signature covers both randoms, 64 bytes, and the parameters exactly as they came. body
    // has read just past them, so its position is their length.
    TBytes content(context_.Randoms, context_.Randoms + 64);
    TByteView parameters = message.Body().Bytes(body.Position());
    content.insert(content.end(), parameters.begin(), parameters.end());
    CheckSignature(body, *state_.RemoteCertificate->GetKey(), content, true);
}

void TClientHandshake::SendKeyExchange() {
    TSecretBytes secret;
    Send(htClientKeyExchange, [&](TMessageWriter& message) {
        // A key share may exist even with plain RSA, left from the offer of TLS 1.3, so the suite
        // is asked as well.
        if (keyShare_ && context_.Suite->Exchange != kxRSA) {
            secret = keyShare_->SharedSecret(serverValue_);
            if (context_.Suite->IsECDHE()) return message.List<1>(keyShare_->Public());
            // Here, and only here, leading zeros are no part of the secret.
            secret.erase(secret.begin(), std::ranges::find_if(secret, [](uint8_t byte) { return byte != 0; }));
            return message.List<2>(keyShare_->Public());
        }
        secret.resize(48);
        RandomBytes(secret);
        // The first 2 of the 48 bytes name the best version that was offered, not the one agreed
        // on, so the server can notice if the hello was changed on its way.
        StoreBE<uint16_t>(secret.data(), ProtocolToWire(options_.Protocols.Highest()));
        TBytes encrypted = state_.RemoteCertificate->GetKey()->Encrypt(secret);
        // SSL 3.0 sends the encrypted secret without a length.
        if (context_.Protocol == spSsl3) message.Put(encrypted);
        else message.List<2>(encrypted);
    });
    // Runs after sending, because an extended master secret covers the handshake including this
    // message.
    MakeMaster(secret);
}

// Certificates

void TClientHandshake::ProcessCertificate(const THandshakeMessage& message) {
    TCertificateList certificates = ReadCertificates(message);
    if (certificates.empty()) Fail(adDecodeError, hePeerCertificateNotReceived);
    TakePeerCertificate(certificates);
    TKeyExchange exchange = context_.Suite->Exchange;
    bool isRsa = state_.RemoteCertificate->GetKey()->GetAlgorithm() == aaRSA;
    // Fails for an ECDSA suite with an RSA key and for an RSA suite with any other key. TLS 1.3
    // leaves the kind open.
    if (exchange != kxAny && (exchange == kxECDHE_ECDSA) == isRsa)
        Fail(adIllegalParameter, heCertificateNotCorrespondToRequiredSignatureAlgorithms);
    TPeerDemands demands = options_.Peer;
    // Here the server's key decrypts the secret, so its certificate must allow that use.
    if (exchange == kxRSA) demands.KeyUsage = kfKeyEncipherment;
    JudgePeer(certificates, demands);
}

// The own certificate without its root, or none. An empty list accepts any.
TIdentity TClientHandshake::ChooseCertificate(const std::vector<THxDistinguishedName>& authorities) const {
    const TIdentity& own = options_.Certificate;
    // Otherwise it is enough that any certificate of the chain was issued by one of the named
    // authorities.
    bool isAccepted = options_.CertificateIsNamed || authorities.empty();
    for (const TCertificateRef& certificate : own.Chain)
        for (const THxDistinguishedName& name : authorities)
            if (certificate->GetIssuerName().Equals(name)) isAccepted = true;
    // The empty result makes the callers send an empty certificate list and no signature.
    if (!own.Key || !isAccepted) return {};
    // A copy, so that the options keep the whole chain. Server certificate's issuer roots are
    // known to the other side anyway: leaf, intermediate and root become leaf and intermediate,
    // while a single self-signed certificate stays.
    TIdentity result = own;
    while (result.Chain.size() > 1 && result.Chain.back()->GetIsSelfSigned()) result.Chain.pop_back();
    return result;
}

}  // namespace lumaris
