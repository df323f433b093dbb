// The exceptions of the direct protocol. They never cross the table of entry points:
// TNetSvcCtx::StoreException turns them into a status and the error handle's text.
#pragma once

#include <string>
#include <string_view>

#include "base/Errors.h"

namespace lumaris {

// A failure of the packet layer or of the network services, with a code of this
// system's own. Code 0 stands for a lost writer.
class ENetError : public EError {
public:
    // "Net error %d", with the cause behind a colon if there is one
    explicit ENetError(int code, std::string_view cause = {});
    int Code() const { return code_; }

private:
    int code_;
};

// A failure with an Oracle error number, or 0. Texts that begin with "ORA-" end with
// a line feed, as the server's own do.
class EDBError : public EError {
public:
    EDBError(int code, const std::string& message) : EError(message), code_(code) {}
    int Code() const { return code_; }
    // As it goes into an error handle: a code of this system's own has a minus sign there.
    virtual int CodeForCaller() const { return code_; }

private:
    int code_;
};

// The peer sent something that the protocol doesn't allow here ("Unknown error %d").
// Where the next message starts is unknown, so StoreException closes the connection.
class EProtocolError : public EDBError {
public:
    explicit EProtocolError(int code = 1);
    int CodeForCaller() const override { return -Code(); }
};

// A break was answered with a server error. Its error block is still unread, behind
// the message type; StoreException reads it.
class ENetBreak : public EError {
public:
    ENetBreak() : EError("") {}
};

[[noreturn]] void RaiseNoDataFound();   // ORA-01403
[[noreturn]] void RaiseEndOfFile();     // ORA-03113
[[noreturn]] void RaiseNotConnected();  // ORA-03114
[[noreturn]] void RaiseNoConnection();  // ORA-12571
[[noreturn]] void RaiseNotSupported();  // "Function is not supported"

}  // namespace lumaris
