// Runs one GetResponse of a request: attempts, each with a connection, until an answer
// counts.
#pragma once

#include "http/Request.h"

namespace lumaris {

std::string_view MethodText(THxRequestMethod method);
inline bool SendsBody(THxRequestMethod method) { return method != rmGET && method != rmHEAD && method != rmCONNECT; }

class THttpEngine {
public:
    THttpEngine(TQVHttpWebRequest& request, std::shared_ptr<THttpExchange> exchange)
        : request_(request), exchange_(std::move(exchange)) {}

    std::unique_ptr<TQVHttpWebResponse> Run();

private:
    using TTarget = TQVHttpWebRequest::TTarget;

    void CheckSettings() const;
    void Attempt();
    void CheckIsWanted();
    void TakeConnection(const TTarget& target);
    bool OpenTunnel(const TTarget& target);
    void SendHead(const TTarget& target, THxRequestMethod method, bool toProxy);
    void SendBody();
    void SendChunks();
    void SendPiece(TByteView piece);

    // Raise for an answer that is a failure; true when the request is to be sent again.
    bool HandleStatus();
    void WaitForGateway();
    void FollowRedirect();
    void HandleError();
    void AskForCredentials();
    std::string ReadErrorText();

    TQVHttpWebRequest& request_;
    std::shared_ptr<THttpExchange> exchange_;
    std::shared_ptr<THxSecureConnection> connection_;
    std::unique_ptr<TQVHttpWebResponse> response_;
    int64_t sent_ = 0;
    int reconnections_ = 0;
    int redirections_ = 0;
    bool digestTried_ = false;
    bool sessionRefused_ = false;
    std::string errorText_;
    std::exception_ptr lostConnection_;  // a pooled one, which may just have been too old
};

}  // namespace lumaris
