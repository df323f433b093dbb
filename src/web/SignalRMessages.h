// The messages of the SignalR hub protocol. ToString is for logs.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/NamedList.h"
#include "base/Variant.h"

namespace lumaris {

// An error that a hub reported.
class HubException : public EError {
public:
    using EError::EError;
};

struct THxHubMessage {
    virtual ~THxHubMessage() = default;
};

struct THxPingMessage : THxHubMessage {
    static const THxPingMessage& Instance();
};

struct THxCloseMessage : THxHubMessage {
    explicit THxCloseMessage(std::string error = {}) : Error(std::move(error)) {}
    std::string Error;
};

struct THxHandshakeRequestMessage : THxHubMessage {
    THxHandshakeRequestMessage(std::string protocol, int32_t version)
        : Protocol(std::move(protocol)), Version(version) {}
    std::string Protocol;
    int32_t Version;
};

struct THxHandshakeResponseMessage : THxHubMessage {
    THxHandshakeResponseMessage(int32_t minorVersion, std::string error)
        : Error(std::move(error)), MinorVersion(minorVersion) {}
    std::string Error;
    int32_t MinorVersion;
};

// What belongs to one call of a hub's method.
struct THxHubInvocationMessage : THxHubMessage {
    explicit THxHubInvocationMessage(std::string invocationId) : InvocationId(std::move(invocationId)) {}
    TNamedList<std::string> Headers;
    std::string InvocationId;
};

// ArgumentsAsArray: the arguments travel as one argument, an array.
struct THxHubMethodInvocationMessage : THxHubInvocationMessage {
    // ArgumentException "Target" without a target.
    THxHubMethodInvocationMessage(std::string invocationId, std::string target, std::vector<TVariant> arguments,
                                  bool argumentsAsArray, std::vector<std::string> streamIds);
    std::string Target;
    std::vector<TVariant> Arguments;
    bool ArgumentsAsArray;
    std::vector<std::string> StreamIds;

    std::string ToString() const;

protected:
    virtual std::string_view Label() const = 0;
};

struct THxInvocationMessage : THxHubMethodInvocationMessage {
    using THxHubMethodInvocationMessage::THxHubMethodInvocationMessage;
    THxInvocationMessage(std::string target, std::vector<TVariant> arguments, bool argumentsAsArray = false)
        : THxInvocationMessage({}, std::move(target), std::move(arguments), argumentsAsArray, {}) {}

protected:
    std::string_view Label() const override { return "InvocationMessage"; }
};

struct THxStreamInvocationMessage : THxHubMethodInvocationMessage {
    THxStreamInvocationMessage(std::string invocationId, std::string target, std::vector<TVariant> arguments,
                               std::vector<std::string> streamIds = {})
        : THxHubMethodInvocationMessage(std::move(invocationId), std::move(target), std::move(arguments), false,
                                        std::move(streamIds)) {}

protected:
    std::string_view Label() const override { return "StreamInvocation"; }
};

struct THxCancelInvocationMessage : THxHubInvocationMessage {
    using THxHubInvocationMessage::THxHubInvocationMessage;
};

struct THxCompletionMessage : THxHubInvocationMessage {
    // ArgumentException for an error with a result.
    THxCompletionMessage(std::string invocationId, std::string error, TVariant result, bool hasResult);
    static THxCompletionMessage WithError(std::string invocationId, std::string error) {
        return {std::move(invocationId), std::move(error), {}, false};
    }
    static THxCompletionMessage WithResult(std::string invocationId, TVariant result) {
        return {std::move(invocationId), {}, std::move(result), true};
    }
    static THxCompletionMessage Empty(std::string invocationId) { return {std::move(invocationId), {}, {}, false}; }

    std::string Error;
    bool HasResult;
    TVariant Result;

    std::string ToString() const;
};

struct THxStreamItemMessage : THxHubInvocationMessage {
    THxStreamItemMessage(std::string invocationId, TVariant item)
        : THxHubInvocationMessage(std::move(invocationId)), Item(std::move(item)) {}
    TVariant Item;

    std::string ToString() const;
};

// The values of a message don't fit the method, or the stream, that it is for.
struct THxInvocationBindingFailureMessage : THxHubInvocationMessage {
    THxInvocationBindingFailureMessage(std::string invocationId, std::string target, std::exception_ptr failure)
        : THxHubInvocationMessage(std::move(invocationId)), BindingFailure(failure), Target(std::move(target)) {}
    std::exception_ptr BindingFailure;
    std::string Target;
};
struct THxStreamBindingFailureMessage : THxHubMessage {
    THxStreamBindingFailureMessage(std::string id, std::exception_ptr failure)
        : BindingFailure(failure), Id(std::move(id)) {}
    std::exception_ptr BindingFailure;
    std::string Id;
};

// For a hub client: passes what a call brings on to its handlers. What they raise is dropped.
class THxInvocationCaller {
public:
    std::function<void(const TVariant& item)> OnWriteItem;
    std::function<void(const TVariant& item)> OnComplete;
    std::function<void(std::exception_ptr error)> OnFail;

    void DoWriteItem(const TVariant& item) const { Call(OnWriteItem, item); }
    void DoComplete(const TVariant& item) const { Call(OnComplete, item); }
    void DoFail(std::exception_ptr error) const { Call(OnFail, error); }

private:
    template <class F, class T>
    static void Call(const F& handler, const T& value) {
        try {
            if (handler) handler(value);
        } catch (...) {}
    }
};

}  // namespace lumaris
