// Hears events that other sessions send through the server, and sends them.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <string>
#include <vector>

#include "access/Connection.h"

namespace lumaris {

class TQVAlerter {
public:
    virtual ~TQVAlerter() = default;

    std::vector<std::string> EventNames;
    std::function<void(const std::string& name, const std::string& message)> OnEvent;
    std::function<void(std::exception_ptr error)> OnError;  // listening has failed, and ended

    virtual void SetConnection(TQVConnection* connection) { connection_ = connection; }
    TQVConnection* GetConnection() const { return connection_; }
    virtual void SetProp(int code, const TVariant& value) = 0;
    virtual TVariant GetProp(int code) = 0;

    virtual void SendEvent(const std::string& name, const std::string& message) = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0;
    bool IsActive() const { return active_; }

protected:
    std::atomic<bool> active_ = false;

private:
    TQVConnection* connection_ = nullptr;
};

}  // namespace lumaris
