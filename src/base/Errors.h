// The exceptions of every room. Each carries a message; most add a code.
#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string>

namespace lumaris {

// The root of all exceptions that this system raises on purpose.
class EError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// A value that can't be converted: text that is no number, an impossible date.
class EConvertError : public EError {
public:
    using EError::EError;
};

// A variant of a kind that can't serve as the one asked for.
class EVariantError : public EError {
public:
    using EError::EError;
};

// A broken promise between two pieces of this code. Raised, never aborted: the
// process belongs to somebody else's interpreter.
class EAssertionFailed : public EError {
public:
    using EError::EError;
};

// Failures of HTTP, JSON, TLS and whoever else takes texts and data from outside.
class ArgumentException : public EError {
public:
    using EError::EError;
};
class EArgumentOutOfRangeException : public ArgumentException {
public:
    using ArgumentException::ArgumentException;
};
class NotSupportedException : public EError {
public:
    using EError::EError;
};
class InvalidDataException : public EError {
public:
    using EError::EError;
};
class InvalidOperationException : public EError {
public:
    using EError::EError;
};
class JSONException : public EError {
public:
    using EError::EError;
};
class OperationCanceledException : public EError {
public:
    using EError::EError;
};

// Runs steps that must all be done, whatever fails:
//
//     TAllSteps steps;
//     steps.Run([&] { ... });
//     steps.Run([&] { ... });
//     steps.RaiseFirst();
class TAllSteps {
public:
    template <class TStep>
    void Run(TStep step) noexcept {
        try {
            step();
        } catch (...) {
            if (!first_) first_ = std::current_exception();
        }
    }
    void RaiseFirst() const {
        if (first_) std::rethrow_exception(first_);
    }

private:
    std::exception_ptr first_;
};

// A failure of the data-access side, with a numeric code.
class EQVError : public EError {
public:
    EQVError(int code, const std::string& message) : EError(message), code_(code) {}
    int ErrorCode() const { return code_; }

private:
    int code_;
};

// An Oracle error: the number behind "ORA-" and its text.
class EOraError : public EQVError {
public:
    using EQVError::EQVError;
};

// A socket failure with the errno that caused it, or 0 when there was none.
class SocketException : public EError {
public:
    explicit SocketException(const std::string& message, int code = 0) : EError(message), code_(code) {}
    int ErrorCode() const { return code_; }

private:
    int code_;
};

// Codes and texts of the secure rooms: base/HxErrors.h.
enum class THxErrorCode : int;

class EHxError : public EError {
public:
    explicit EHxError(THxErrorCode code);  // with the code's own text
    EHxError(THxErrorCode code, const std::string& message) : EError(message), code_(code) {}
    THxErrorCode ErrorCode() const { return code_; }

private:
    THxErrorCode code_;
};

}  // namespace lumaris
