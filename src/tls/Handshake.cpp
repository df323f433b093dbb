/*
 * Turns records into whole handshake messages and carries out the steps that both ends share:
 * certificates, signatures, key changes and Finished. TTlsState keeps what outlasts one handshake,
 * such as buffered fragments, protection and traffic secrets, while THandshake keeps the running
 * transcript. Next pulls records, passes handshake data through AddFragment and TakeMessage, and
 * adds each message it returns to the transcript. Signatures and Finished are computed over that
 * transcript, so the order of reading, sending and computing matters throughout. The master secret
 * must exist before the change of cipher spec, and that comes before Finished.
 */
#include "tls/Handshake.h"

#include <algorithm>

#include "tls/Signatures.h"
#include "tls/Ssl3Keys.h"

namespace lumaris {

namespace {

// Counts the four header bytes too, so a body may have at most 262140 bytes.
constexpr size_t MaxMessageSize = 256 * 1024;
constexpr size_t MaxEarlyData = 16 * 1024 * 1024;
constexpr int MaxIgnored = 16;  // messages in a row that mean nothing

}  // namespace

// What the connection keeps

void TTlsState::AddFragment(TByteView data) {
    // Only a record that arrives while nothing is buffered puts a message at its start. If bytes
    // are left over, the next message began in an earlier record.
    if (fragments_.empty()) atRecordStart_ = true;
    fragments_.insert(fragments_.end(), data.begin(), data.end());
}

// Returns nothing until the whole message is buffered; the caller then adds another record and
// asks again. The returned data still has its header, because the transcript needs it.
std::optional<THandshakeMessage> TTlsState::TakeMessage() {
    if (fragments_.size() < 4) return std::nullopt;
    auto type = THxHandshakeType(fragments_[0]);
    // The length is three bytes, high byte first. With 00 01 02 it is 258, so the message takes
    // 262 bytes with its header.
    size_t size = 4 + (size_t(fragments_[1]) << 16 | LoadBE<uint16_t>(&fragments_[2]));
    // Tested on the header alone, so an oversized message fails before its body is collected.
    if (size > MaxMessageSize) Fail(adDecodeError, heInvalidMessageLength);
    // After these the keys may change, which happens between records.
    bool needsStart = type == htClientHello || type == htServerHello || type == htEndOfEarlyData || type == htKeyUpdate;
    if (needsStart && !atRecordStart_) Fail(adUnexpectedMessage, heUnexpectedPacketType);
    if (fragments_.size() < size) return std::nullopt;

    auto end = fragments_.begin() + ptrdiff_t(size);
    THandshakeMessage message{type, {fragments_.begin(), end}};
    fragments_.erase(fragments_.begin(), end);
    // Whatever is left in the buffer now lies behind this message in the same record, so a type
    // that needs a record's start is refused there.
    atRecordStart_ = false;
    // A complete message ends a run of warnings; ProcessAlert only limits those that come in a
    // row.
    warnings_ = 0;
    return message;
}

void TTlsState::SetReadProtection(std::unique_ptr<TProtection> protection) {
    // Leftover bytes came under the old keys. Were they kept, they would be joined with data read
    // under the new ones and pass as protected by them.
    if (!fragments_.empty()) Fail(adUnexpectedMessage, heUnexpectedPacketType);
    Records.SetReadProtection(std::move(protection));
}

// Suite must be set before this. The secret is moved into TrafficSecrets last, since the
// protection is derived from it first; index 0 is the client's and 1 the server's.
void TTlsState::UseTrafficSecret(THxSSLConnectionEnd sender, TSecretBytes secret, bool reading) {
    auto protection = DeriveProtection(*Suite, secret);
    if (reading) SetReadProtection(std::move(protection));
    else Records.SetWriteProtection(std::move(protection));
    TrafficSecrets[sender == ceServer] = std::move(secret);
}

void TTlsState::ProcessAlert(TByteView alert) {
    if (alert.size() != 2) Fail(adDecodeError, heInvalidMessage);
    constexpr uint8_t fatal = 2;
    auto description = THxAlertDescription(alert[1]);
    // Comes before the level is looked at, so a close counts as orderly at either level. Closed is
    // only set here, and the caller decides what it means: during a handshake Next makes it an
    // error.
    if (description == adCloseNotify) {
        Closed = true;
        return;
    }
    // Levels mean nothing in TLS 1.3.
    bool isWarning = description == adUserCanceled || Protocol != spTls13;
    if (alert[0] == fatal || !isWarning) throw HxError(heFailureAlert, int(description));
    if (description == adNoRenegotiation) throw EHxError(heRenegotiationDenied);
    // The 17th warning without a message between them ends the connection, so a peer can't keep
    // the reader busy with alerts alone.
    if (++warnings_ > MaxIgnored) Fail(adUnexpectedMessage, heUnexpectedPacketType);
}

void TTlsState::SendAlert(THxAlertDescription description) {
    // These go out with level 1 and all others with level 2 (fatal), so adCloseNotify becomes the
    // bytes 1, 0 and adDecodeError 2, 50.
    static constexpr THxAlertDescription warnings[] = {
        adCloseNotify,        adBadCertificate,     adUnsupportedCertificate, adCertificateRevoked,
        adCertificateExpired, adCertificateUnknown, adUserCanceled,           adNoRenegotiation};
    bool isWarning = std::ranges::find(warnings, description) != std::end(warnings);
    uint8_t alert[] = {uint8_t(isWarning ? 1 : 2), uint8_t(description)};
    Records.Write(ctAlert, alert);
}

// Never returns. The most telling cause goes first: the deadline, then an error of the transport,
// and only then a stream that ended without notice.
void TTlsState::RaiseReadFailure() {
    if (Records.Deadline.Passed()) throw SocketException("Connection timed out", ETIMEDOUT);
    transport_.RaiseReadError();
    // Cut off: the end of a stream is announced.
    if (Established) throw SocketException(std::string(HxErrorText(heConnectionClosed)), ECONNRESET);
    throw EHxError(heConnectionClosed);
}

// Messages

THandshakeMessage THandshake::Next() {
    // SendRaw and SendChangeCipherSpec only queue. Without this flush both ends could wait for
    // each other.
    state_.Records.Flush();
    while (true) {
        // Remembers where the transcript ended before the message. A proof or Finished covers only
        // what came before itself, yet it is already in the transcript when it is checked.
        before_ = transcript_.size();
        if (auto message = state_.TakeMessage()) {
            // Dropped before it reaches the transcript, since the peer leaves it out of its hashes
            // as well. The loop then tries the buffer again before it reads another record.
            if (message->Type == htHelloRequest && end_ == ceClient) {
                if (++ignored_ > MaxIgnored) FailUnexpected();
                continue;
            }
            transcript_.insert(transcript_.end(), message->Data.begin(), message->Data.end());
            return std::move(*message);
        }
        auto record = state_.Records.Read();
        if (!record) state_.RaiseReadFailure();
        switch (record->Type) {
            case ctHandshake: state_.AddFragment(record->Data); break;
            case ctAlert:
                state_.ProcessAlert(record->Data);
                if (state_.Closed) throw EHxError(heConnectionClosed);
                break;
            case ctChangeCipherSpec:
                if (record->Data.size() != 1 || record->Data[0] != 1) Fail(adDecodeError, heInvalidMessage);
                // Before TLS 1.3 it is passed on as if it were a message, without entering the
                // transcript, so that ExpectChangeCipherSpec can switch keys exactly here. In TLS
                // 1.3 it has no effect and is only counted.
                if (!Is13()) return {htChangeCipherSpec, {}};
                if (++ignored_ > MaxIgnored) FailUnexpected();
                break;
            default:
                // What was on its way before the other end heard of a renegotiation.
                if (!state_.Established || context_.Suite || state_.EarlyData.size() > MaxEarlyData)
                    Fail(adUnexpectedMessage, heErrorHandshakeProcedure);
                // Kept in order of arrival. This is only allowed until the new handshake has
                // chosen its suite; the limit is tested before adding, so the last record may go
                // beyond it.
                state_.EarlyData.insert(state_.EarlyData.end(), record->Data.begin(), record->Data.end());
        }
    }
}

THandshakeMessage THandshake::Expect(THxHandshakeType type) {
    THandshakeMessage message = Next();
    if (message.Type != type) FailUnexpected();
    return message;
}

// The transcript gets the message at once, though it is sent later. Anything computed over the
// messages before this one must therefore be ready by now.
void THandshake::SendRaw(const TBytes& message) {
    transcript_.insert(transcript_.end(), message.begin(), message.end());
    state_.Records.Append(ctHandshake, message);
}

// Certificates and signatures

void THandshake::SendCertificate(const TCertificateList& certificates, TByteView requestContext) {
    // An empty list is valid and gives a message without certificates. For one certificate of 500
    // bytes the body takes 3 + 3 + 500 = 506 bytes before TLS 1.3, and 1 + 3 + 3 + 500 + 2 = 509
    // in TLS 1.3 with an empty context.
    Send(htCertificate, [&](TMessageWriter& message) {
        if (Is13()) message.List<1>(requestContext);
        message.List<3>([&] {
            for (const TCertificateRef& certificate : certificates) {
                message.List<3>(certificate->GetRawData());
                if (Is13()) message.U16(0);  // without extensions
            }
        });
    });
}

// The result may be empty, if the peer sent no certificate. Callers must handle that before
// TakePeerCertificate or JudgePeer, which use the first element unchecked.
TCertificateList THandshake::ReadCertificates(const THandshakeMessage& message) {
    constexpr size_t maxCount = 32;
    TByteReader body = message.Body();
    if (Is13() && !ReadList<1>(body).empty()) Fail(adDecodeError, heInvalidMessage);
    TByteReader list(ReadList<3>(body));
    CheckEnd(body);
    TCertificateList certificates;
    while (!list.AtEnd()) {
        if (certificates.size() == maxCount) Fail(adDecodeError, heInvalidMessage);
        TByteView der = ReadList<3>(list);
        if (Is13()) ReadList<2>(list);
        try {
            certificates.push_back(THxCertificate::Decode(der));
        } catch (const EError&) {
            // The first certificate holds the peer's key, so failing to decode it ends the
            // handshake. Later ones that can't be decoded are skipped and don't count towards the
            // limit.
            if (certificates.empty()) throw;
        }  // the others only help to judge the first
    }
    return certificates;
}

// Needs a list that isn't empty. It looks only at the kind and size of the key; whether the
// certificate is trusted is left to JudgePeer.
void THandshake::TakePeerCertificate(const TCertificateList& certificates) {
    const THxKey& key = *certificates[0]->GetKey();
    if (key.GetAlgorithm() == aaDSA) Fail(adHandshakeFailure, heInvalidPublicKeyAlgorithm);
    if (key.Rsa() && key.GetBitCount() < 1024) Fail(adInsufficientSecurity, heErrorPublicKeyLength);
    state_.RemoteCertificate = certificates[0];
}

// Both early returns accept the peer but leave isPeerJudged_ as it was, so the flag tells a
// checked certificate from one that was merely let through. Waiting for revocation data may take
// at most half of the time left: with 10 seconds to the deadline, 5.
void THandshake::JudgePeer(const TCertificateList& certificates, TPeerDemands demands) {
    if (options_.TrustServerCertificate) return;
    if (options_.OnNeedCertificateVerification && !options_.OnNeedCertificateVerification()) return;
    // The rest of the handshake needs time too.
    if (const TDeadline& limit = state_.Records.Deadline; !limit.Never())
        demands.RevocationWait = std::min(demands.RevocationWait, limit.Left() / 2);
    THxCertificateStatusSet found = CheckPeerCertificate(certificates, demands);
    if (options_.OnCertificateValidation) options_.OnCertificateValidation(certificates, found);
    // The order decides which error is reported when several apply: a certificate that is expired
    // and has an invalid signature gives heCertSignatureNotValid. An option only mutes its own
    // rows, so the other findings still fail.
    struct {
        THxCertificateStatus Status;
        THxErrorCode Code;
        bool Ignored = false;
    } const rows[] = {
        {csInvalidSignature, heCertSignatureNotValid},
        {csUntrustedRoot, heCertNotTrusted},
        {csInvalidSubjectName, heInvalidSubjectName},
        {csIssuerNotEqualSubject, heIssuerNotEqualSubject},
        {csInvalidKeyUsage, heCertKeyUsageNotValid, options_.IgnoreServerCertificateConstraints},
        {csInvalidBasicConstraints, heCertCANotValid, options_.IgnoreServerCertificateConstraints},
        {csCertificateIsRevoked, heCertificateIsRevoked},
        {csCRLIsNotValid, heCRLIsNotValid},
        {csCRLNotFound, heCRLNotFound},
        {csUnknownCriticalExtension, heUnknownCriticalExtension},
        {csInvalidPolicies, heInvalidPolicies},
        {csForbiddenSignature, heForbiddenSignature},
        {csInsecureSignature, heInsecureSignature, options_.IgnoreServerCertificateInsecurity},
        {csExpired, heCertNotValidityPeriod, options_.IgnoreServerCertificateValidity},
        {csOtherError, heCertificateNotValid, options_.IgnoreServerCertificateValidity},
    };
    for (auto& row : rows)
        if (found.Has(row.Status) && !row.Ignored) Fail(adBadCertificate, row.Code);
    isPeerJudged_ = true;
}

// From TLS 1.2 on the signature is preceded by the code of its scheme. Older versions send no
// code, so the key alone decides: RSA signs the joined MD5 and SHA-1 digests, other keys use
// SHA-1. CheckSignature must mirror this.
void THandshake::WriteSignature(TMessageWriter& message, const THxKey& key, TByteView data,
                                const std::vector<THxSSLSignatureScheme>& accepted) {
    if (context_.Protocol >= spTls12) {
        THxSSLSignatureScheme scheme = ChooseScheme(accepted, key, context_.Protocol);
        message.U16(uint16_t(scheme));
        message.List<2>(key.Sign(data, KindOf(scheme)));
    } else if (key.Rsa()) {
        message.List<2>(key.Sign(Md5Sha1(data), {.Hash = haNone, .IsDigest = true}));
    } else {
        message.List<2>(key.Sign(data, {.Hash = haSHA1}));
    }
}

void THandshake::CheckSignature(TByteReader& message, const THxKey& key, TByteView data, bool allowSha1) {
    // Stays in force only for keys other than RSA before TLS 1.2; later versions replace it with
    // the kind of the scheme received.
    TSignatureKind kind{.Hash = haSHA1};
    if (context_.Protocol >= spTls12) {
        uint16_t code = message.U16BE();
        if (!IsKnownScheme(code)) Fail(adDecryptError, heInvalidSignatureSchemeAlgorithm);
        auto scheme = THxSSLSignatureScheme(code);
        if (IsSha1Scheme(scheme) && !allowSha1) Fail(adInsufficientSecurity, heInvalidHashAlgorithm);
        // The peer names the scheme itself, so it has to match both the key and the version before
        // it is used to verify.
        if (!SchemeFits(scheme, key, context_.Protocol))
            Fail(adIllegalParameter, heCertificateNotCorrespondToRequiredSignatureAlgorithms);
        kind = KindOf(scheme);
    }
    TByteView signature = ReadList<2>(message);
    if (signature.empty()) Fail(adDecodeError, heInvalidMessage);
    CheckEnd(message);
    bool isOldRsa = context_.Protocol < spTls12 && key.Rsa();
    if (isOldRsa ? !key.Verify(Md5Sha1(data), signature, {.Hash = haNone, .IsDigest = true})
                 : !key.Verify(data, signature, kind))
        Fail(adDecryptError, heHashVerificationNotCorrespond);
}

// The proof that one owns a certificate is a signature over the messages; in TLS 1.3 over their
// hash, with a text in front that no other protocol signs.
TBytes THandshake::SignedContent(THxSSLConnectionEnd signer, TByteView messages) const {
    // Older versions hash the messages as part of signing, so they are handed over as they are.
    if (!Is13()) return {messages.begin(), messages.end()};
    // With a hash of 32 bytes the content has 64 + 33 + 1 + 32 = 130 bytes. The differing text
    // keeps one end's signature from serving as the other's.
    TBytes content(64, ' ');
    std::string_view text =
        signer == ceServer ? "TLS 1.3, server CertificateVerify" : "TLS 1.3, client CertificateVerify";
    content.insert(content.end(), text.begin(), text.end());
    content.push_back(0);
    TBytes hash = TranscriptHash(context_, messages);
    content.insert(content.end(), hash.begin(), hash.end());
    return content;
}

void THandshake::SendCertificateVerify(const THxKey& key, const std::vector<THxSSLSignatureScheme>& accepted) {
    Send(htCertificateVerify, [&](TMessageWriter& message) {
        if (context_.Protocol == spSsl3) {
            // SSL 3.0 mixes the master secret into the digest, so MakeMaster has to run before
            // this, and before the matching check.
            TBytes digest = Ssl3HandshakeMac(masterSecret_, transcript_, {});
            message.List<2>(key.Sign(digest, {.Hash = haNone, .IsDigest = true}));
        } else {
            WriteSignature(message, key, SignedContent(end_, transcript_), accepted);
        }
    });
}

void THandshake::CheckCertificateVerify(const THandshakeMessage& message, const THxKey& key) {
    TByteReader body = message.Body();
    // Next has already added this message to the transcript, hence Before() and not the whole.
    // SHA-1 schemes are refused here.
    if (context_.Protocol > spSsl3) return CheckSignature(body, key, SignedContent(peer_, Before()), false);
    TBytes digest = Ssl3HandshakeMac(masterSecret_, Before(), {});
    if (!key.Verify(digest, ReadList<2>(body), {.Hash = haNone, .IsDigest = true}))
        Fail(adDecryptError, heHashVerificationNotCorrespond);
}

// Keys and the end

void THandshake::MakeMaster(TByteView preMasterSecret) {
    // With the extended master secret the result depends on every message so far. It must be
    // called once the client's key exchange is in the transcript and before anything follows, or
    // the two ends get different secrets.
    masterSecret_ =
        MakeMasterSecret(context_, preMasterSecret, extendedMasterSecret_ ? TByteView(transcript_) : TByteView());
}

void THandshake::SendChangeCipherSpec() {
    uint8_t one = 1;
    // Appended before the protection changes, because this record still belongs to the old keys
    // and the first one after it to the new. In TLS 1.3 no keys change here.
    state_.Records.Append(ctChangeCipherSpec, {&one, 1});
    if (!Is13()) state_.Records.SetWriteProtection(DeriveProtection(context_, masterSecret_, end_));
}

void THandshake::ExpectChangeCipherSpec() {
    if (Next().Type != htChangeCipherSpec) FailUnexpected();
    // Fails if part of a handshake message is still buffered, so no message can straddle the
    // change of keys.
    state_.SetReadProtection(DeriveProtection(context_, masterSecret_, peer_));
}

// Serves both directions: the sender picks the label or secret, so each end can work out what the
// other must send. In TLS 1.3 keys13_ has to be set up first.
TBytes THandshake::ExpectedVerifyData(THxSSLConnectionEnd sender, TByteView messages) const {
    if (!Is13()) return MakeVerifyData(context_, masterSecret_, messages, sender);
    return keys13_->MakeVerifyData(keys13_->Handshake(sender), TranscriptHash(context_, messages));
}

void THandshake::SendFinished() {
    // Computed before Send, which puts Finished itself into the transcript.
    TBytes data = ExpectedVerifyData(end_, transcript_);
    Send(htFinished, [&](TMessageWriter& message) { message.Put(data); });
    state_.VerifyData[end_ == ceServer] = std::move(data);
}

void THandshake::CheckFinished(const THandshakeMessage& message) {
    TBytes expected = ExpectedVerifyData(peer_, Before());
    TByteReader body = message.Body();
    // A wrong length is a malformed message and a wrong value a failed check, so they give
    // different alerts. Where 12 bytes are expected, 11 end in adDecodeError.
    if (body.Left() != expected.size()) Fail(adDecodeError, heInvalidMessage);
    if (!SafeEqual(ReadRest(body), expected)) Fail(adDecryptError, heHashVerificationNotCorrespond);
    // Stored only after the comparison succeeded, with the client's at index 0 and the server's at
    // 1, as in SendFinished.
    state_.VerifyData[peer_ == ceServer] = std::move(expected);
}

}  // namespace lumaris
