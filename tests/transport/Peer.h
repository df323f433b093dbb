// The other end of a connection: a thread that serves callers one after the other with
// plain system calls, so that it shares no code with what is tested.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>
#include <thread>

class TPeer {
public:
    explicit TPeer(std::function<void(int fd)> serve, bool ipv6 = false) {
        listener_ = socket(ipv6 ? AF_INET6 : AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in6 address{};
        address.sin6_family = AF_INET6;
        address.sin6_addr = in6addr_loopback;
        if (!ipv6) {
            sockaddr_in ip{};
            ip.sin_family = AF_INET;
            ip.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
            std::memcpy(&address, &ip, sizeof ip);
        }
        socklen_t length = ipv6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
        if (bind(listener_, reinterpret_cast<sockaddr*>(&address), length) < 0 || listen(listener_, 64) < 0) return;
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
        Port = ntohs(address.sin6_port);
        thread_ = std::thread([this, serve = std::move(serve)] {
            for (int fd; (fd = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(fd)) serve(fd);
        });
    }
    ~TPeer() {
        Finish();
        close(listener_);
    }

    // Takes no more connections, and returns once those it has are served to their end.
    void Finish() {
        shutdown(listener_, SHUT_RDWR);
        if (thread_.joinable()) thread_.join();
    }

    int Port = 0;

    static void Send(int fd, std::string_view text) {
        while (!text.empty()) {
            ssize_t count = send(fd, text.data(), text.size(), MSG_NOSIGNAL);
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) return;
            text.remove_prefix(size_t(count));
        }
    }
    // Until the peer closes.
    static std::string ReadAll(int fd) {
        std::string result;
        char buffer[4096];
        for (ssize_t count; (count = recv(fd, buffer, sizeof buffer, 0)) > 0;) result.append(buffer, size_t(count));
        return result;
    }

private:
    int listener_;
    std::thread thread_;
};
