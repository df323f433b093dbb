// Ports for the servers that tests start.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

// A port of 127.0.0.1, or 0. It stays bound until the process ends, so that the kernel gives it to
// no test beside this one; a server that sets SO_REUSEADDR can listen on it all the same.
inline int FreePort() {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), length) == 0)
        getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    return ntohs(address.sin_port);
}
