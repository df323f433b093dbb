// Sockets as values: descriptors that close themselves, addresses, name resolution and
// waiting. An interrupted system call never ends any of these.
#pragma once

#include <sys/socket.h>

#include <memory>
#include <string>
#include <string_view>

#include "base/Waiting.h"
#include "transport/Options.h"

namespace lumaris {

// Owns an open file descriptor. Whoever works on it holds a reference: so the number
// isn't given to another file while somebody still reads from it.
class TDescriptor {
public:
    explicit TDescriptor(int fd) : fd_(fd) {}
    ~TDescriptor();
    TDescriptor(const TDescriptor&) = delete;
    TDescriptor& operator=(const TDescriptor&) = delete;
    int Fd() const { return fd_; }

private:
    int fd_;
};
using TSocketRef = std::shared_ptr<const TDescriptor>;

// Ends a wait of another thread. Once called it stays called.
class TWaker {
public:
    TWaker();
    void Wake() const;
    int Fd() const { return event_.Fd(); }

private:
    TDescriptor event_;
};

enum class TWaitResult { Ready, TimedOut, Woken, Failed };

// Waits until the socket has one of the `events` of poll(), or until the waker is
// called. Failed leaves the reason in errno.
TWaitResult WaitForSocket(int fd, short events, const TDeadline& deadline, const TWaker* waker = nullptr);

// The system's text for an errno, always in English.
std::string_view ErrorText(int code);

// An IPv4 or IPv6 address with its port.
class TSockAddr {
public:
    TSockAddr() = default;
    int Family() const { return storage_.ss_family; }
    bool IsEmpty() const { return Family() == AF_UNSPEC; }
    socklen_t Length() const { return Family() == AF_INET6 ? 28 : 16; }
    const sockaddr* Data() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    sockaddr* Data() { return reinterpret_cast<sockaddr*>(&storage_); }

    int Port() const;
    void SetPort(int port);
    // 10.0.0.1, or eight groups of four upper-case digits for IPv6. Raises
    // SocketException "Unknown socket error" for an empty address.
    std::string ToText() const;
    std::string_view Bytes() const;  // the 4 or 16 bytes of the address, network order

private:
    sockaddr_storage storage_{};
};

// Four decimal numbers up to 255. False for anything else.
bool ParseIPv4(std::string_view text, TSockAddr& address);

// The first address of a host name or address text. The family follows the version, except
// for an address in IPv6 form; ivIPBoth takes an IPv4 one only when there is no IPv6 one. False when there is
// none: `errorCode` is then the system's code, often 0.
bool ResolveHost(const std::string& host, TIPVersion version, TSockAddr& address, int& errorCode);

// The same with a time limit and a way to give up. Names are looked up on a thread that
// is left to itself when the wait ends first.
TWaitResult ResolveHost(const std::string& host, TIPVersion version, const TDeadline& deadline, const TWaker& waker,
                        TSockAddr& address, int& errorCode);

}  // namespace lumaris
