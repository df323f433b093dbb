// TLS over any byte stream.
//
//   TTlsStream stream(std::make_unique<TQVVioTcp>(...), options);
//   stream.Connect();             // plain until now
//   stream.SetIsSecure(true);     // the whole handshake; before Connect it is part of that
//
// There is no thread and no queue: a read decrypts what it takes from the transport. One
// thread may read while another one writes, and any thread may close. Whatever the reading
// thread has to answer it sends between two writes.
#pragma once

#include "base/Process.h"
#include "tls/Handshake.h"

namespace lumaris {

class TTlsStream final : public TQVVio {
public:
    TTlsStream(std::unique_ptr<TQVVio> transport, THxSecurityOptions options);
    ~TTlsStream() override;

    TQVVio& Transport() { return *transport_; }
    int GetConnectionTimeout() const override { return transport_->GetConnectionTimeout(); }
    void SetConnectionTimeout(int seconds) override { transport_->SetConnectionTimeout(seconds); }
    int GetSendTimeout() const override { return transport_->GetSendTimeout(); }
    void SetSendTimeout(int seconds) override { transport_->SetSendTimeout(seconds); }
    int GetReceiveTimeout() const override { return transport_->GetReceiveTimeout(); }
    void SetReceiveTimeout(int seconds) override { transport_->SetReceiveTimeout(seconds); }

    // Connects the transport unless it is.
    void Connect() override;
    bool GetConnected() const override { return life_ <= TLife::Open && transport_->GetConnected(); }
    TQVVioTcp* GetTcp() override { return transport_->GetTcp(); }

    // Switched on it does the handshake within the connection's time limit, and raises what is
    // wrong with the server. Switched off, the transport goes on as it is: nothing is sent.
    // To switch it off and on again is a new start.
    void SetIsSecure(bool value);
    bool GetIsSecure() const { return isSecure_; }
    // New keys; before TLS 1.3 with a whole new handshake. REQUIRES: nobody reads meanwhile
    void Renegotiate();

    // What a later connection to the same server can begin with, as far as the server has told;
    // null without encryption. From any thread.
    std::shared_ptr<const THxSSLSessionInfo> GetSessionInfo() const;
    // Offers an earlier session to the server. heInvalidInputArgs without one, heClientOpened
    // when it is too late; heSourceConnectionNotSecure and heSourceSessionTicketAbsent when the
    // other connection has none to give.
    void SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session);
    void SetSessionInfoFrom(const TTlsStream& source);

    // As ReadNoWait and Write, but what ends the connection is raised. A passed time limit is a
    // SocketException with EAGAIN; the connection stays usable.
    size_t Receive(std::span<uint8_t> buffer);  // 0: the other end has closed
    void Send(TByteView bytes);

    size_t ReadNoWait(std::span<uint8_t> buffer) override;
    size_t WriteNoWait(TByteView bytes) override;
    size_t Write(TByteView bytes) override { return WriteNoWait(bytes); }
    bool WaitForData(int milliseconds) override;

    // Of the encrypted connection. REQUIRES: GetIsSecure()
    const TTlsState& State() const { return *state_; }

protected:
    void CloseSocket() override;

private:
    enum class TLife {
        Plain,   // the transport goes on as it is
        Open,    // encrypted, in both directions
        Silent,  // nothing may be sent any more; what has come can still be read
        Ended    // failure_ tells why; null: the other end said farewell
    };

    template <class F>
    auto Guarded(F action);
    void EndSending(THxAlertDescription lastWord);
    void StartTls(TDeadline limit);
    void StopTls();
    void Handshake(TDeadline limit, const THandshakeMessage* clientHello = nullptr);
    void PublishSession();
    bool ReadText();
    void ProcessMessage(const THandshakeMessage& message);
    void UpdateKeys(bool askForAnswer);
    void RenewTrafficSecret(THxSSLConnectionEnd sender, bool reading);
    TDeadline HandshakeLimit() const;

    std::unique_ptr<TQVVio> transport_;
    THxSecurityOptions options_;  // no handshake writes to them
    bool isSecure_ = false;       // what is wanted; Connect makes it so
    std::atomic<TLife> life_ = TLife::Plain;
    std::unique_ptr<TTlsState> state_;                  // null while it is plain
    TProcessMark owner_;                                // that made the handshake
    std::shared_ptr<const THxSSLSessionInfo> session_;  // guarded by lock_

    std::recursive_mutex sending_;  // a record and its number
    std::atomic<bool> keyUpdateAsked_ = false;

    // Of the reading thread.
    std::span<uint8_t> text_;  // decrypted, not yet read; lies in the record layer or here:
    TBytes earlyText_;
    std::exception_ptr failure_;
};

}  // namespace lumaris
