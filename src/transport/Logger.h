// Hands messages to whoever wants to see them. Nothing is installed by default, and the
// system itself logs nothing.
#pragma once

#include <exception>
#include <functional>
#include <mutex>
#include <string_view>

namespace lumaris {

class THxLogger {
public:
    using THandler = std::function<void(std::string_view text)>;

    static THxLogger& Instance();  // for those who have none of their own

    // The handlers are called one at a time, on the thread that logs. Install them before
    // others log.
    THandler OnLog1, OnLog2, OnLog3;  // three channels
    std::function<void(std::string_view text, std::exception_ptr error)> OnLogException;

    void Log1(std::string_view text) { Call(OnLog1, text); }
    void Log2(std::string_view text) { Call(OnLog2, text); }
    void Log3(std::string_view text) { Call(OnLog3, text); }
    // The error's message follows the text on a line of its own.
    void LogException(std::string_view text, std::exception_ptr error);

private:
    template <class F, class... Args>
    void Call(const F& handler, const Args&... args) {
        std::lock_guard guard(lock_);
        if (handler) handler(args...);
    }

    std::mutex lock_;
};

// For hunting a fault without a handler: appends the time and the text to log.log in the current folder.
void WriteToLogFile(std::string_view text);

}  // namespace lumaris
