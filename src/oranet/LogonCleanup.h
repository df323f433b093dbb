// What a logon has left on the server and nobody needs any more: cursors and temporary
// LOBs. The server is told ahead of the next call, which saves calls of their own.
//
// Statements share this with the service context, which they may outlive.
#pragma once

#include <vector>

#include "oranet/Connection.h"

namespace lumaris {

class TNetSvcCtx;

class TLogonCleanup {
public:
    explicit TLogonCleanup(TNetSvcCtx* svc) : svcCtx_(svc) {}

    // Null once the logon has ended, and with it all that it had on the server.
    TNetSvcCtx* SvcCtx() const { return svcCtx_; }
    void EndLogon() { svcCtx_ = nullptr; }

    void CloseCursor(int32_t id) { cursors_.push_back(id); }
    void FreeTempLob(TByteView locator);  // its first 2 + length bytes are copied

    // Writes the messages for all that waits.
    void Write(TTNSConnection& out, uint8_t level);
    // The request of this number was dropped: what was written into it waits again.
    void TakeBack(uint32_t requestNumber);

private:
    TNetSvcCtx* svcCtx_;
    std::vector<int32_t> cursors_, sentCursors_;
    std::vector<TBytes> tempLobs_, sentTempLobs_;
    uint32_t sentWith_ = 0;  // the number of the request that has the sent ones
};

}  // namespace lumaris
