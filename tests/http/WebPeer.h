// A web server whose answers a test writes byte by byte.
#pragma once

#include <mutex>

#include "../transport/Peer.h"
#include "base/Text.h"

// Serves one connection after the other. Each request goes to `answer`; an empty answer
// ends the connection.
class TWebPeer {
public:
    explicit TWebPeer(std::function<std::string(const std::string& request)> answer, size_t piece = 0)
        : peer_([this, answer = std::move(answer), piece](int fd) {
              ++Connections;
              for (std::string request; !(request = ReadRequest(fd)).empty();) {
                  {
                      std::lock_guard guard(lock_);
                      requests_.push_back(request);
                  }
                  std::string text = answer(request);
                  if (text.empty()) return;
                  for (size_t i = 0; piece > 0 && i + piece < text.size(); i += piece) {
                      TPeer::Send(fd, text.substr(i, piece));
                      std::this_thread::sleep_for(std::chrono::microseconds(100));
                  }
                  TPeer::Send(fd, piece > 0 ? text.substr((text.size() - 1) / piece * piece) : text);
                  if (text.find("Connection: close") != text.npos) return;
              }
          }) {}

    std::string Url(std::string_view path = "/") const {
        return "http://127.0.0.1:" + std::to_string(peer_.Port) + std::string(path);
    }
    int Port() const { return peer_.Port; }
    std::vector<std::string> Requests() {
        std::lock_guard guard(lock_);
        return requests_;
    }
    std::atomic<int> Connections = 0;

private:
    // The head and as much of a body as it announces.
    static std::string ReadRequest(int fd) {
        std::string text;
        size_t wanted = 0;
        char buffer[4096];
        while (wanted == 0 || text.size() < wanted) {
            ssize_t count = recv(fd, buffer, wanted ? std::min(sizeof buffer, wanted - text.size()) : 1, 0);
            if (count <= 0) return {};
            text.append(buffer, size_t(count));
            if (wanted > 0 || !text.ends_with("\r\n\r\n")) continue;
            size_t length = text.find("Content-Length: ");
            wanted = text.size() + (length == text.npos ? 0 : size_t(std::atoi(text.c_str() + length + 16)));
        }
        return text;
    }

    std::mutex lock_;
    std::vector<std::string> requests_;
    TPeer peer_;  // last: its thread uses the others
};
