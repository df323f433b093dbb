#include "web/SignalRMessages.h"

#include "base/Text.h"
#include "web/Objects.h"

namespace lumaris {

namespace {

std::string TextOf(const TVariant& value) {
    if (!value.HasValue()) return "<null>";
    if (value.Type() != TVariantType::SharedObject) return value.AsText();
    std::string text;
    TJSONTextWriter writer(text);
    WriteValue(writer, value);
    return text;
}

template <class T, class F>
std::string ListOf(const std::vector<T>& items, F toText) {
    std::string text = "[ ";
    for (size_t i = 0; i < items.size(); ++i) text += (i > 0 ? ", " : "") + toText(items[i]);
    return text + " ]";
}

}  // namespace

const THxPingMessage& THxPingMessage::Instance() {
    static const THxPingMessage instance;
    return instance;
}

THxHubMethodInvocationMessage::THxHubMethodInvocationMessage(std::string invocationId, std::string target,
                                                             std::vector<TVariant> arguments, bool argumentsAsArray,
                                                             std::vector<std::string> streamIds)
    : THxHubInvocationMessage(std::move(invocationId)),
      Target(std::move(target)),
      Arguments(std::move(arguments)),
      ArgumentsAsArray(argumentsAsArray),
      StreamIds(std::move(streamIds)) {
    if (Target.empty()) throw ArgumentException("Target");
}

std::string THxHubMethodInvocationMessage::ToString() const {
    return Format(R"(%s { InvocationId: "%s", Target: "%s", Arguments: %s, StreamIds: %s })", Label(), InvocationId,
                  Target, ListOf(Arguments, TextOf), ListOf(StreamIds, [](const std::string& id) { return id; }));
}

THxCompletionMessage::THxCompletionMessage(std::string invocationId, std::string error, TVariant result, bool hasResult)
    : THxHubInvocationMessage(std::move(invocationId)),
      Error(std::move(error)),
      HasResult(hasResult),
      Result(std::move(result)) {
    if (!Error.empty() && HasResult)
        throw ArgumentException("Expected either \"Error\" or \"Result\" to be provided, but not both");
}

std::string THxCompletionMessage::ToString() const {
    return Format("Completion { InvocationId: \"%s\", Error: %s%s }", InvocationId,
                  Error.empty() ? "<null>" : "\"" + Error + "\"", HasResult ? ", Result: " + TextOf(Result) : "");
}

std::string THxStreamItemMessage::ToString() const {
    return Format("StreamItem { InvocationId: \"%s\", Item: %s }", InvocationId, TextOf(Item));
}

}  // namespace lumaris
