/*
 * Carries a stream of bytes over a transport, in the clear or as TLS records. Receive hands out
 * text from the current record and lets ReadText fetch more, which also deals with alerts and
 * later handshake messages; Send writes records and renews keys. life_ goes from Plain to Open,
 * then to Silent when nothing more may be sent, or Ended when reading is over too. Whatever writes
 * records holds sending_, and the same thread takes it again in nested calls, so it must allow
 * that. text_ is only a view, into a record or into earlyText_.
 */
#include "tls/TlsStream.h"

#include <algorithm>
#include <cerrno>

#include "tls/ClientHandshake.h"
#include "tls/ServerHandshake.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

// So many records may be protected with the same keys.
constexpr uint64_t MaxRecords = 1 << 24;
constexpr int MaxIdleMessages = 64;  // in a row, without any text

// For what can't be taken up again where a time limit cut it off.
template <class F>
void WithoutPause(F action) {
    // EAGAIN means that the caller may try again, and Guarded lets it pass without ending the
    // stream. Half a handshake or key update can't be repeated, so the error becomes ETIMEDOUT,
    // which Guarded treats as final.
    try {
        action();
    } catch (const SocketException& error) {
        if (error.ErrorCode() != EAGAIN) throw;
        throw SocketException("Connection timed out", ETIMEDOUT);
    }
}

}  // namespace

TTlsStream::TTlsStream(std::unique_ptr<TQVVio> transport, THxSecurityOptions options)
    : transport_(std::move(transport)), options_(std::move(options)) {}

TTlsStream::~TTlsStream() { CloseForGood(); }

void TTlsStream::Connect() {
    Reset();
    StopTls();
    TDeadline limit = HandshakeLimit();  // for both
    if (!transport_->GetConnected()) transport_->Connect();
    if (!isSecure_) return;
    try {
        StartTls(limit);
    } catch (...) {
        // A failed handshake must not leave a connected transport behind that looks usable.
        transport_->Close();
        throw;
    }
}

void TTlsStream::CloseSocket() {
    EndSending(adCloseNotify);
    transport_->Close();
}

// The last word is said once, and only if it costs nothing: a forked child has none to say, and
// neither has who finds somebody else at work.
void TTlsStream::EndSending(THxAlertDescription lastWord) {
    std::unique_lock lock(sending_, std::try_to_lock);
    TLife open = TLife::Open;
    // The exchange comes first in the condition on purpose: the stream falls silent even if the
    // lock is taken or the process is a forked child. Only who finds it Open goes on to speak,
    // which is why a second call says nothing.
    if (!life_.compare_exchange_strong(open, TLife::Silent) || !lock || !owner_.IsCurrent()) return;
    int limit = transport_->GetSendTimeout();
    try {
        transport_->SetSendTimeout(1);
        state_->SendAlert(lastWord);
    } catch (const std::exception&) {}
    transport_->SetSendTimeout(limit);
}

// Tells the other end what it did wrong, and raises it. Nothing can be read after that.
template <class F>
auto TTlsStream::Guarded(F action) {
    std::optional<THxAlertDescription> alert;
    try {
        return action();
    } catch (const SocketException& error) {
        // A time limit while reading is no failure: nothing is stored, and the next read goes on.
        if (error.ErrorCode() == EAGAIN) throw;
        failure_ = std::current_exception();
    } catch (const EHxAlertError& error) {
        failure_ = std::current_exception();
        alert = error.Alert();
    } catch (const EHxError& error) {
        failure_ = std::current_exception();
        THxErrorCode code = error.ErrorCode();
        // When the other end sent the failure alert or the connection is gone, there is nobody to
        // tell. The checks below override this choice, the last one that matches winning.
        if (code != heFailureAlert && code != heConnectionClosed) alert = adIllegalParameter;
        if (state_->Closed) alert = adCloseNotify;
        if (code == heWrongDataFormat) {
            failure_ = std::make_exception_ptr(EHxError(heInvalidMessage));
            alert = adDecodeError;
        }
    } catch (const EError&) {  // a message that ends too early
        failure_ = std::make_exception_ptr(EHxError(heInvalidMessage));
        alert = adDecodeError;
    } catch (...) { failure_ = std::current_exception(); }
    // Must come before life_ changes, because EndSending speaks only while the stream is Open. The
    // stored failure is raised again by each later Receive until StopTls clears it.
    if (alert) EndSending(*alert);
    life_ = TLife::Ended;
    std::rethrow_exception(failure_);
}

// Handshakes

TDeadline TTlsStream::HandshakeLimit() const {
    int seconds = GetConnectionTimeout();
    // Widened before the multiplication: 3,000,000 seconds would overflow a 32-bit int as
    // milliseconds.
    return TDeadline::After(seconds > 0 ? seconds * int64_t(1000) : -1);
}

void TTlsStream::SetIsSecure(bool value) {
    if (value == isSecure_) return;
    if (!value) StopTls();
    else if (transport_->GetConnected()) StartTls(HandshakeLimit());
    // Set last, so that a handshake that throws leaves the old value. Without a connection this is
    // all that happens, and Connect does the handshake later.
    isSecure_ = value;
}

void TTlsStream::StartTls(TDeadline limit) {
    std::unique_lock lock(sending_);
    StopTls();
    state_ = std::make_unique<TTlsState>(*transport_);
    owner_ = {};
    // Open already before the handshake, or Guarded couldn't send an alert when it fails. Another
    // thread's Send still waits, since sending_ is held until the end.
    life_ = TLife::Open;
    Handshake(limit);
}

void TTlsStream::StopTls() {
    std::unique_lock lock(sending_);
    // The view goes before the state that owns the record it may point into.
    text_ = {};
    failure_ = nullptr;
    state_ = nullptr;
    life_ = TLife::Plain;
    std::lock_guard guard(lock_);
    session_ = nullptr;
}

void TTlsStream::Handshake(TDeadline limit, const THandshakeMessage* clientHello) {
    std::unique_lock lock(sending_);
    // A renegotiation can begin in the middle of a read that has its own deadline, which is put
    // back afterwards.
    TDeadline before = std::exchange(state_->Records.Deadline, limit);
    Guarded([&] {
        WithoutPause([&] {
            if (options_.Entity == ceClient) TClientHandshake(*state_, options_).Run();
            else TServerHandshake(*state_, options_).Run(clientHello);
        });
    });
    state_->Records.Deadline = before;
    PublishSession();
    // Text that came in during the handshake is kept here and read first. This replaces text_, so
    // a caller with unread text has to save it, as Renegotiate does.
    earlyText_ = std::move(state_->EarlyData);
    state_->EarlyData.clear();
    text_ = earlyText_;
}

void TTlsStream::PublishSession() {
    auto session = std::make_shared<const THxSSLSessionInfo>(state_->Session);
    {
        std::lock_guard guard(lock_);
        session_ = session;
    }
    // Called without lock_, so the callback may ask for the session info. It gets an unchangeable
    // copy that outlives StopTls.
    if (session->IsResumable() && options_.OnNewSession) options_.OnNewSession(std::move(session));
}

std::shared_ptr<const THxSSLSessionInfo> TTlsStream::GetSessionInfo() const {
    std::lock_guard guard(lock_);
    return session_;
}

void TTlsStream::SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session) {
    if (!session) throw EHxError(heInvalidInputArgs);
    if (life_ != TLife::Plain) throw EHxError(heClientOpened);
    options_.SessionInfo = std::move(session);
}

void TTlsStream::SetSessionInfoFrom(const TTlsStream& source) {
    auto session = source.GetSessionInfo();
    if (!session) throw EHxError(heSourceConnectionNotSecure);
    if (!session->IsResumable()) throw EHxError(heSourceSessionTicketAbsent);
    SetSessionInfo(std::move(session));
}

void TTlsStream::Renegotiate() {
    if (!state_) throw EHxError(heConnectionNotSecure);
    // TLS 1.3 has no renegotiation; new keys for both directions are the nearest thing.
    if (state_->Protocol == spTls13) return UpdateKeys(true);
    if (!state_->SecureRenegotiation) throw EHxError(heRenegotiationDenied);
    // A server can only ask. The handshake itself starts in ProcessMessage, when the client's
    // hello arrives.
    if (options_.Entity == ceServer) {
        std::unique_lock lock(sending_);
        return state_->Records.Write(ctHandshake, MakeMessage(htHelloRequest, [](TMessageWriter&) {}));
    }
    // What is decrypted must outlive the record that it lies in.
    TBytes waiting(text_.begin(), text_.end());
    Handshake(HandshakeLimit());
    // The saved text is older than what came during the handshake, so it goes in front.
    earlyText_.insert(earlyText_.begin(), waiting.begin(), waiting.end());
    text_ = earlyText_;
}

void TTlsStream::RenewTrafficSecret(THxSSLConnectionEnd sender, bool reading) {
    const TSecretBytes& current = state_->TrafficSecrets[sender == ceServer];
    state_->UseTrafficSecret(sender, NextTrafficSecret(*state_->Suite, current), reading);
}

void TTlsStream::UpdateKeys(bool askForAnswer) {
    std::unique_lock lock(sending_);
    WithoutPause([&] {
        state_->Records.Write(ctHandshake,
                              MakeMessage(htKeyUpdate, [&](TMessageWriter& message) { message.U8(askForAnswer); }));
    });
    // The message itself still goes out under the old keys, and the lock keeps another thread's
    // record from slipping in before the change.
    RenewTrafficSecret(options_.Entity, false);
    if (askForAnswer) keyUpdateAsked_ = true;
}

// After the handshake only these may come.
void TTlsStream::ProcessMessage(const THandshakeMessage& message) {
    TByteReader body = message.Body();
    bool is13 = state_->Protocol == spTls13, isServer = options_.Entity == ceServer;
    if (is13 && !isServer && message.Type == htNewSessionTicket) {
        THxNewSessionTicket ticket;
        ticket.CreationTime = GetUtcUnixTime();
        ticket.Lifetime = body.U32BE();
        ticket.AgeAdd = body.U32BE();
        // The order of the two matters, as each read moves the body forward. Both are views into
        // the message and are copied below.
        TByteView nonce = ReadList<1>(body), data = ReadList<2>(body);
        ticket.Nonce.assign(nonce.begin(), nonce.end());
        ticket.Ticket.assign(data.begin(), data.end());
        ReadList<2>(body);  // extensions
        CheckEnd(body);
        state_->Session.AddTicket(std::move(ticket));
        // In TLS 1.3 tickets arrive only after the handshake, so the session is published again
        // with each.
        PublishSession();
    } else if (is13 && message.Type == htKeyUpdate) {
        uint8_t isAsked = body.U8();
        CheckEnd(body);
        if (isAsked > 1) Fail(adIllegalParameter, heInvalidMessage);
        RenewTrafficSecret(isServer ? ceClient : ceServer, true);
        keyUpdateAsked_ = false;
        // The answer doesn't ask in turn, or the two ends would go on answering each other.
        if (isAsked) UpdateKeys(false);
    } else if (!is13 && isServer && message.Type == htClientHello) {
        // The hello has been read already, so it is handed to the new handshake. Where
        // renegotiation isn't allowed, the client gets an alert and the connection goes on.
        if (options_.Server.AllowRenegotiation) return Handshake(HandshakeLimit(), &message);
        std::unique_lock lock(sending_);
        state_->SendAlert(adNoRenegotiation);
    } else if (!is13 && !isServer && message.Type == htHelloRequest) {
        CheckEnd(body);
        if (!state_->SecureRenegotiation) Fail(adNoRenegotiation, heRenegotiationDenied);
        Handshake(HandshakeLimit());
    } else {
        Fail(adUnexpectedMessage, heUnexpectedPacketType);
    }
}

// Reading

// Takes records until there is text. False at the end of the stream, and when the transport
// has nothing.
bool TTlsStream::ReadText() {
    // Only the sender can renew its keys, so the other end is asked. Until its KeyUpdate arrives,
    // keyUpdateAsked_ prevents asking again with each read.
    if (state_->Records.ReadCount() > MaxRecords && !keyUpdateAsked_) {
        if (state_->Protocol == spTls13) UpdateKeys(true);
        else if (options_.UseClientInitiatedRenegotiation && state_->SecureRenegotiation) Handshake(HandshakeLimit());
    }
    // ProcessMessage can fill text_ as well, through a handshake that brought text along. The next
    // record is read only when text_ is empty, since it may overwrite the one that text_ lies in.
    for (int idle = 0; text_.empty();) {
        auto record = state_->Records.Read();
        if (!record) return false;
        if (record->Type != ctApplicationData && ++idle > MaxIdleMessages)
            Fail(adUnexpectedMessage, heUnexpectedPacketType);
        switch (record->Type) {
            case ctApplicationData: text_ = record->Data; break;
            case ctAlert:
                state_->ProcessAlert(record->Data);
                if (!state_->Closed) break;
                EndSending(adCloseNotify);
                life_ = TLife::Ended;
                return false;
            case ctHandshake:
                // A message may span several records, and one record may hold several messages.
                state_->AddFragment(record->Data);
                while (auto message = state_->TakeMessage()) ProcessMessage(*message);
                break;
            default: Fail(adUnexpectedMessage, heUnexpectedPacketType);
        }
    }
    return true;
}

size_t TTlsStream::Receive(std::span<uint8_t> buffer) {
    if (buffer.empty()) return 0;
    if (!state_) {
        size_t count = transport_->ReadNoWait(buffer);
        if (count == 0) transport_->RaiseReadError();
        return count;
    }
    if (failure_) std::rethrow_exception(failure_);
    if (life_ == TLife::Ended) return 0;
    return Guarded([&]() -> size_t {
        if (text_.empty() && !ReadText()) {
            // No text without a proper end means a time limit or a broken transport, which has to
            // raise an error rather than look like the end of the stream.
            if (life_ != TLife::Ended) state_->RaiseReadFailure();
            return 0;
        }
        size_t count = std::min(buffer.size(), text_.size());
        std::memcpy(buffer.data(), text_.data(), count);
        text_ = text_.subspan(count);
        return count;
    });
}

size_t TTlsStream::ReadNoWait(std::span<uint8_t> buffer) {
    ClearError(Receiving);
    try {
        return Receive(buffer);
    } catch (const SocketException& error) {
        SetError(Receiving, error.ErrorCode(), error.what());
    } catch (const std::exception& error) { SetError(Receiving, 0, error.what()); }
    return 0;
}

bool TTlsStream::WaitForData(int milliseconds) {
    // An ended stream counts as ready, because a read returns or raises at once.
    if (HasBufferedData() || !text_.empty() || life_ == TLife::Ended) return true;
    if (!state_) return transport_->WaitForData(milliseconds);
    state_->Records.Deadline = TDeadline::After(milliseconds);
    bool isReady = true;
    try {
        // If no text came but time is left, the transport has failed or closed, and a read will
        // report that without waiting.
        isReady = Guarded([&] { return ReadText() || life_ == TLife::Ended || !state_->Records.Deadline.Passed(); });
    } catch (const std::exception&) {}  // the next read raises it
    state_->Records.Deadline = {};
    return isReady;
}

// Writing

void TTlsStream::Send(TByteView bytes) {
    std::unique_lock lock(sending_);
    if (life_ == TLife::Plain) {
        if (transport_->Write(bytes) == bytes.size()) return;
        if (transport_->GetLastErrorMessage().empty()) throw EHxError(heCannotWriteSocketData);
        transport_->RaiseLastError();
    }
    if (life_ != TLife::Open) throw EHxError(heConnectionClosed);
    if (bytes.empty()) return;
    try {
        state_->Records.Write(ctApplicationData, bytes);
    } catch (...) {
        TLife open = TLife::Open;  // half a record may be gone
        // Changes only Open, so a stream that has Ended stays so. Once Silent, no alert follows
        // the broken record either.
        life_.compare_exchange_strong(open, TLife::Silent);
        throw;
    }
    // Renewing its own keys needs nothing from the other end, so no answer is asked for.
    if (state_->Protocol == spTls13 && state_->Records.WriteCount() > MaxRecords) UpdateKeys(false);
}

// Reports all bytes or 0, not a part; after 0 the stored error tells why, with code 0 where the
// exception carries none.
size_t TTlsStream::WriteNoWait(TByteView bytes) {
    ClearError(Sending);
    try {
        Send(bytes);
        return bytes.size();
    } catch (const SocketException& error) {
        SetError(Sending, error.ErrorCode(), error.what());
    } catch (const EHxError& error) {  // the stream has ended, and nobody said why
        SetError(Sending, EPIPE, error.what());
    } catch (const std::exception& error) { SetError(Sending, 0, error.what()); }
    return 0;
}

}  // namespace lumaris
