#include "transport/Socket.h"

#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <thread>

#include "base/Bytes.h"
#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

TDescriptor::~TDescriptor() {
    if (fd_ >= 0) close(fd_);
}

TWaker::TWaker() : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (event_.Fd() < 0) throw SocketException(Format("Cannot create an event: %s", ErrorText(errno)), errno);
}

void TWaker::Wake() const {
    uint64_t one = 1;
    while (write(Fd(), &one, sizeof one) < 0 && errno == EINTR) {}
}

TWaitResult WaitForSocket(int fd, short events, const TDeadline& deadline, const TWaker* waker) {
    pollfd files[] = {{fd, events, 0}, {waker ? waker->Fd() : -1, POLLIN, 0}};
    while (true) {
        int count = poll(files, 2, deadline.Left());
        if (count > 0) return files[1].revents ? TWaitResult::Woken : TWaitResult::Ready;
        if (count < 0 && errno != EINTR) return TWaitResult::Failed;
        if (count == 0 && deadline.Passed()) return TWaitResult::TimedOut;
    }
}

std::string_view ErrorText(int code) {
    const char* text = strerrordesc_np(code);
    return text ? text : "Unknown error";
}

int TSockAddr::Port() const {
    if (IsEmpty()) throw SocketException("Unknown socket error");
    // Both families keep it at the same place.
    return LoadBE<uint16_t>(reinterpret_cast<const char*>(&storage_) + offsetof(sockaddr_in, sin_port));
}

void TSockAddr::SetPort(int port) {
    StoreBE<uint16_t>(reinterpret_cast<char*>(&storage_) + offsetof(sockaddr_in, sin_port), uint16_t(port));
}

std::string_view TSockAddr::Bytes() const {
    auto* start = reinterpret_cast<const char*>(&storage_);
    if (Family() == AF_INET) return {start + offsetof(sockaddr_in, sin_addr), 4};
    if (Family() == AF_INET6) return {start + offsetof(sockaddr_in6, sin6_addr), 16};
    throw SocketException("Unknown socket error");
}

std::string TSockAddr::ToText() const {
    std::string_view bytes = Bytes();
    std::string text;
    if (bytes.size() == 4) {
        for (char byte : bytes) text += Format(text.empty() ? "%d" : ".%d", uint8_t(byte));
    } else {
        for (size_t i = 0; i < 16; i += 2) text += Format(i ? ":%.4X" : "%.4X", LoadBE<uint16_t>(&bytes[i]));
    }
    return text;
}

bool ParseIPv4(std::string_view text, TSockAddr& address) {
    uint8_t bytes[4];
    for (int i = 0; i < 4; ++i) {
        size_t end = i < 3 ? text.find('.') : text.size();
        if (end == text.npos || end < 1 || end > 3) return false;
        int value = 0;
        for (char c : text.substr(0, end)) {
            if (c < '0' || c > '9') return false;
            value = value * 10 + (c - '0');
        }
        if (value > 255) return false;
        bytes[i] = uint8_t(value);
        text.remove_prefix(i < 3 ? end + 1 : end);
    }
    sockaddr_in ip{};
    ip.sin_family = AF_INET;
    std::memcpy(&ip.sin_addr, bytes, 4);
    address = {};
    std::memcpy(address.Data(), &ip, sizeof ip);
    return true;
}

bool ResolveHost(const std::string& host, TIPVersion version, TSockAddr& address, int& errorCode) {
    errorCode = 0;
    if (host.find(':') != host.npos) version = ivIPv6;  // no name has one
    if (version != ivIPv6 && ParseIPv4(host, address)) return true;
    for (int family : {AF_INET6, AF_INET}) {
        if (version == (family == AF_INET ? ivIPv6 : ivIPv4)) continue;
        addrinfo hints{}, *found = nullptr;
        hints.ai_family = family;
        hints.ai_socktype = SOCK_STREAM;
        hints.ai_protocol = IPPROTO_TCP;
        int result = getaddrinfo(host.c_str(), nullptr, &hints, &found);
        if (result == EAI_SYSTEM) errorCode = errno;
        if (result != 0 || !found) continue;
        address = {};
        std::memcpy(address.Data(), found->ai_addr, found->ai_addrlen);
        freeaddrinfo(found);
        errorCode = 0;
        return true;
    }
    return false;
}

TWaitResult ResolveHost(const std::string& host, TIPVersion version, const TDeadline& deadline, const TWaker& waker,
                        TSockAddr& address, int& errorCode) {
    bool isAddress = host.find(':') != host.npos || ParseIPv4(host, address);
    if (isAddress || deadline.Never())
        return ResolveHost(host, version, address, errorCode) ? TWaitResult::Ready : TWaitResult::Failed;

    // getaddrinfo can't be interrupted. All that its thread touches is this.
    struct TLookup {
        std::string Host;
        TIPVersion Version;
        TWaker Done{};
        TSockAddr Address{};
        int ErrorCode = 0;
        std::atomic<bool> Found = false;  // written last, read first
    };
    std::shared_ptr<TLookup> lookup(new TLookup{host, version});
    // The interpreter's signal handlers belong to its own threads.
    sigset_t all, old;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &old);
    try {
        std::thread([lookup] {
            bool found = ResolveHost(lookup->Host, lookup->Version, lookup->Address, lookup->ErrorCode);
            lookup->Found = found;
            lookup->Done.Wake();
        }).detach();
    } catch (...) {
        pthread_sigmask(SIG_SETMASK, &old, nullptr);
        throw;
    }
    pthread_sigmask(SIG_SETMASK, &old, nullptr);

    TWaitResult result = WaitForSocket(lookup->Done.Fd(), POLLIN, deadline, &waker);
    if (result != TWaitResult::Ready) return result;
    bool found = lookup->Found;
    address = lookup->Address;
    errorCode = lookup->ErrorCode;
    return found ? TWaitResult::Ready : TWaitResult::Failed;
}

}  // namespace lumaris
