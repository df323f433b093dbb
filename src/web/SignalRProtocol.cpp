#include "web/SignalRProtocol.h"

#include <algorithm>
#include <initializer_list>
#include <map>
#include <typeinfo>

#include "base/Text.h"
#include "web/JsonReader.h"

namespace lumaris {

namespace {

constexpr uint8_t RecordSeparator = 0x1E;

enum TMessageType {
    mtInvocation = 1,
    mtStreamItem = 2,
    mtCompletion = 3,
    mtStreamInvocation = 4,
    mtCancelInvocation = 5,
    mtPing = 6,
    mtClose = 7,
};

std::string_view TokenName(TQVJSONTag tag) {
    static constexpr std::string_view names[] = {
        "jtNone",   "jtObject",   "jtObjectEnd", "jtPair",      "jtArray",         "jtArrayEnd",  "jtString",
        "jtNumber", "jtBoolean",  "jtNull",      "jtComma",     "jtColon",         "jtObjectId",  "jtInt32",
        "jtInt64",  "jtDateTime", "jtJavaCode",  "jtUndefined", "jtJavaScopeCode", "jtRegex",     "jtTimestamp",
        "jtBinary", "jtDouble",   "jtBytes",     "jtMinKey",    "jtMaxKey",        "jtDBPointer", "jtDecimal128",
    };
    return names[tag];
}

bool TakeRecord(THxReadOnlySequence& input, std::string& record) {
    auto end = input.PositionOf(RecordSeparator);
    if (!end) return false;
    record = AsText(input.Slice(input.Start(), *end).ToArray());
    input = input.Slice(input.GetPosition(1, *end));
    return true;
}

// The members of a record that its readers know, with the errors that they expect. Others are
// passed over unread.
class TRecord {
public:
    // `unexpected` is the error for what is no member: the token and the text fill it. Without
    // one such tokens are passed over.
    TRecord(std::string_view text, std::initializer_list<std::string_view> names, std::string_view unexpected = {}) {
        constexpr auto noMore = "Unexpected end when reading JSON";
        TJSONTextReader reader(text);
        TQVJSONTag tag = reader.ReadTag();
        if (tag == jtNone) throw InvalidDataException(noMore);
        if (tag != jtObject) {
            throw InvalidDataException(
                Format("Unexpected JSON token type '%s'. Expected a JSON Object", TokenName(tag)));
        }
        while ((tag = reader.ReadTag()) != jtObjectEnd) {
            if (reader.EndOfText()) throw JSONException(noMore);
            if (tag == jtString) {
                std::string name = reader.ReadName();
                if (!reader.ReadNameSeparator()) throw JSONException("Invalid value separator");
                if (std::ranges::find(names, name) == names.end()) {
                    reader.SkipValue();
                } else if (!(members_[name] = TJSONDeserializer::FromReader(reader))) {
                    throw JSONException(noMore);
                }
            } else if (tag != jtComma && !unexpected.empty()) {
                throw InvalidDataException(Format(unexpected, TokenName(tag), text));
            } else if (tag == jtNumber || tag == jtBoolean) {
                reader.ReadString();  // their tag alone takes nothing
            }
        }
    }

    // The last member of this name; the case of letters counts. Null without one.
    const TQVJSONValue* Find(std::string_view name) const {
        auto found = members_.find(name);
        return found == members_.end() ? nullptr : &*found->second;
    }
    template <class T>
    const T* Find(std::string_view name, TQVJSONTag tag) const {
        const TQVJSONValue* value = Find(name);
        if (value && value->Tag() != tag)
            throw InvalidDataException(Format("Expected '%s' to be of type %s", name, TokenName(tag)));
        return static_cast<const T*>(value);
    }
    std::string Text(std::string_view name) const {
        auto* value = Find<TQVJSONString>(name, jtString);
        return value ? value->Value : "";
    }
    int32_t Integer(std::string_view name, int32_t absent) const {
        auto* value = Find<TQVJSONNumber>(name, jtNumber);
        if (!value) return absent;
        int64_t number = ToInt64(value->Value);
        if (number != int32_t(number)) throw EConvertError(Format("'%s' is not a valid integer value", value->Value));
        return int32_t(number);
    }

private:
    std::map<std::string, TJSONValueRef, std::less<>> members_;
};

// A JSON object with its separators.
class TObjectText {
public:
    TObjectText() { writer_.WriteObjectBegin(); }

    TJSONTextWriter& Name(std::string_view name) {
        writer_.WriteValueSeparator();
        writer_.WriteName(name);
        writer_.WriteNameSeparator();
        return writer_;
    }
    void Text(std::string_view name, std::string_view value) {
        if (!value.empty()) Name(name).WriteString(value);
    }
    TBytes Finish() {
        writer_.WriteObjectEnd();
        text_ += char(RecordSeparator);
        return {text_.begin(), text_.end()};
    }

private:
    std::string text_;
    TJSONTextWriter writer_{text_};
};

void Require(bool present, std::string_view name) {
    if (!present) throw InvalidDataException(Format("Missing required property '%s'. ", name));
}

}  // namespace

std::string_view ToString(THxTransferFormat format) {
    return format == THxTransferFormat::tfBinary ? "Binary" : "Text";
}

void THxHandshakeProtocol::WriteRequestMessage(const THxHandshakeRequestMessage& request, THxPipeWriter& output) {
    TObjectText object;
    object.Name("protocol").WriteString(request.Protocol);
    object.Name("version").WriteInt32(request.Version);
    output.Append(object.Finish());
}

void THxHandshakeProtocol::WriteResponseMessage(const THxHandshakeResponseMessage& response, THxPipeWriter& output) {
    TObjectText object;
    object.Text("error", response.Error);
    object.Name("minorVersion").WriteInt32(response.MinorVersion);
    output.Append(object.Finish());
}

bool THxHandshakeProtocol::TryParseRequestMessage(THxReadOnlySequence& input,
                                                  std::unique_ptr<THxHandshakeRequestMessage>& request) {
    std::string text;
    if (!TakeRecord(input, text)) return false;
    TRecord record(text, {"protocol", "version"},
                   "Unexpected token '%s' when reading handshake request JSON. Message content: %s");
    std::string protocol = record.Text("protocol");
    int32_t version = record.Integer("version", -1);
    const char* missing = protocol.empty() ? "protocol" : version == -1 ? "version" : nullptr;
    if (missing)
        throw InvalidDataException(Format("Missing required property '%s'. Message content: %s", missing, text));
    request = std::make_unique<THxHandshakeRequestMessage>(std::move(protocol), version);
    return true;
}

bool THxHandshakeProtocol::TryParseResponseMessage(THxReadOnlySequence& input,
                                                   std::unique_ptr<THxHandshakeResponseMessage>& response) {
    std::string text;
    if (!TakeRecord(input, text)) return false;
    TRecord record(text, {"type", "error", "minorVersion"},
                   "Unexpected token '%s' when reading handshake response JSON");
    if (record.Find("type")) throw InvalidDataException("Expected a handshake response from the server");
    response = std::make_unique<THxHandshakeResponseMessage>(record.Integer("minorVersion", 0), record.Text("error"));
    return true;
}

namespace {

std::vector<TVariant> BindArguments(const TQVJSONArray& arguments, const std::vector<THxTypeDescriptor>& types,
                                    bool asArray) {
    if (arguments.Count() != (asArray ? 1 : types.size())) {
        throw InvalidDataException(Format("Invocation provides %d argument(s) but target expects %d", arguments.Count(),
                                          asArray ? 1 : types.size()));
    }
    constexpr auto mismatch =
        "Error binding arguments. Make sure that the types of the provided values match the types of the hub method "
        "being invoked";
    if (asArray && (arguments[0].Tag() != jtArray || types.empty())) throw InvalidDataException(mismatch);
    auto& values = asArray ? static_cast<const TQVJSONArray&>(arguments[0]) : arguments;
    std::vector<TVariant> bound;
    try {
        for (size_t i = 0; i < values.Count(); ++i) {
            auto& type = types[asArray ? 0 : i];
            bound.push_back(ValueToVariant(values[i], type.Type, type.Make));
        }
    } catch (const std::exception&) { throw InvalidDataException(mismatch); }
    return bound;
}

void CopyHeaders(const TRecord& record, THxHubInvocationMessage& message) {
    auto* headers = record.Find<TQVJSONObject>("headers", jtObject);
    for (size_t i = 0; headers && i < headers->Count(); ++i) {
        auto& header = (*headers)[i];
        if (header.Value().Tag() != jtString)
            throw InvalidDataException(Format("Expected header '%s' to be of type %s", header.Name, "jtString"));
        message.Headers.Add(header.Name, header.Value().GetAsString());
    }
}

std::unique_ptr<THxHubInvocationMessage> ReadInvocation(const TRecord& record, IHxInvocationBinder& binder,
                                                        bool isStream) {
    std::string id = record.Text("invocationId"), target = record.Text("target");
    std::vector<std::string> streamIds;
    if (auto* ids = record.Find<TQVJSONArray>("streamIds", jtArray)) {
        for (size_t i = 0; i < ids->Count(); ++i) streamIds.push_back((*ids)[i].GetAsString());
    }
    auto* arguments = record.Find<TQVJSONArray>("arguments", jtArray);
    std::vector<TVariant> bound;
    bool asArray = false;
    if (arguments) {
        try {
            std::vector<THxTypeDescriptor> types;
            if (binder.GetParameterTypes(target, types, asArray)) bound = BindArguments(*arguments, types, asArray);
        } catch (...) {
            return std::make_unique<THxInvocationBindingFailureMessage>(id, target, std::current_exception());
        }
    }
    if (isStream) Require(!id.empty(), "invocationId");
    Require(!target.empty(), "target");
    Require(arguments, "arguments");
    if (isStream) {
        return std::make_unique<THxStreamInvocationMessage>(std::move(id), std::move(target), std::move(bound),
                                                            std::move(streamIds));
    }
    return std::make_unique<THxInvocationMessage>(std::move(id), std::move(target), std::move(bound), asArray,
                                                  std::move(streamIds));
}

std::unique_ptr<THxHubMessage> ReadMessage(const TRecord& record, IHxInvocationBinder& binder) {
    int32_t type = record.Integer("type", -1);
    Require(type != -1, "type");
    std::string id = record.Text("invocationId");
    std::unique_ptr<THxHubInvocationMessage> message;
    switch (type) {
        case mtInvocation:
        case mtStreamInvocation: message = ReadInvocation(record, binder, type == mtStreamInvocation); break;
        case mtStreamItem: {
            auto* item = record.Find("item");
            TVariant value;
            try {
                if (item) {
                    THxTypeDescriptor itemType = binder.GetStreamItemType(id);
                    value = ValueToVariant(*item, itemType.Type, itemType.Make);
                }
            } catch (...) { return std::make_unique<THxStreamBindingFailureMessage>(id, std::current_exception()); }
            Require(!id.empty(), "invocationId");
            Require(item, "item");
            message = std::make_unique<THxStreamItemMessage>(id, std::move(value));
            break;
        }
        case mtCompletion: {
            auto* result = record.Find("result");
            std::string error = record.Text("error");
            TVariant value;
            if (result) {
                THxTypeDescriptor resultType = binder.GetReturnType(id);
                value = ValueToVariant(*result, resultType.Type, resultType.Make);
            }
            Require(!id.empty(), "invocationId");
            if (result && !error.empty())
                throw InvalidDataException("Expected either \"Error\" or \"Result\" to be provided, but not both");
            message = std::make_unique<THxCompletionMessage>(id, std::move(error), std::move(value), result != nullptr);
            break;
        }
        case mtCancelInvocation:
            Require(!id.empty(), "invocationId");
            message = std::make_unique<THxCancelInvocationMessage>(id);
            break;
        case mtPing: return std::make_unique<THxPingMessage>();
        case mtClose: return std::make_unique<THxCloseMessage>(record.Text("error"));
        default: return nullptr;
    }
    CopyHeaders(record, *message);
    return message;
}

void WriteInvocation(TObjectText& object, const THxHubMethodInvocationMessage& message) {
    object.Name("target").WriteString(message.Target);
    TJSONTextWriter& writer = object.Name("arguments");
    writer.WriteArrayBegin();
    if (message.ArgumentsAsArray) writer.WriteArrayBegin();
    for (const TVariant& argument : message.Arguments) {
        writer.WriteValueSeparator();
        WriteValue(writer, argument);
    }
    if (message.ArgumentsAsArray) writer.WriteArrayEnd();
    writer.WriteArrayEnd();
    if (message.StreamIds.empty()) return;
    object.Name("streamIds").WriteArrayBegin();
    for (const std::string& id : message.StreamIds) {
        writer.WriteValueSeparator();
        writer.WriteString(id);
    }
    writer.WriteArrayEnd();
}

template <class T>
bool Is(const THxHubMessage& message) {
    return dynamic_cast<const T*>(&message) != nullptr;
}

TMessageType TypeOf(const THxHubMessage& message) {
    if (Is<THxInvocationMessage>(message)) return mtInvocation;
    if (Is<THxStreamInvocationMessage>(message)) return mtStreamInvocation;
    if (Is<THxStreamItemMessage>(message)) return mtStreamItem;
    if (Is<THxCompletionMessage>(message)) return mtCompletion;
    if (Is<THxCancelInvocationMessage>(message)) return mtCancelInvocation;
    if (Is<THxPingMessage>(message)) return mtPing;
    if (Is<THxCloseMessage>(message)) return mtClose;
    throw InvalidOperationException(Format("Unsupported message type: %s", typeid(message).name()));
}

}  // namespace

bool THxJsonHubProtocol::TryParseMessage(THxReadOnlySequence& input, IHxInvocationBinder& binder,
                                         std::unique_ptr<THxHubMessage>& message) {
    message = nullptr;
    std::string text;
    if (!TakeRecord(input, text)) return false;
    try {
        message = ReadMessage(TRecord(text, {"type", "invocationId", "target", "error", "streamIds", "result", "item",
                                             "arguments", "headers"}),
                              binder);
    } catch (const JSONException& error) {
        throw InvalidDataException(Format("Error reading JSON: \r\n%s", error.what()));
    }
    return message != nullptr;
}

TBytes THxJsonHubProtocol::GetMessageBytes(const THxHubMessage& message) {
    TObjectText object;
    object.Name("type").WriteInt32(TypeOf(message));
    if (auto* close = dynamic_cast<const THxCloseMessage*>(&message)) object.Text("error", close->Error);
    if (auto* invocation = dynamic_cast<const THxHubInvocationMessage*>(&message)) {
        if (invocation->Headers.Count() > 0) {
            TJSONTextWriter& writer = object.Name("headers");
            writer.WriteObjectBegin();
            for (auto& [name, value] : invocation->Headers) {
                writer.WriteValueSeparator();
                writer.WriteName(name);
                writer.WriteNameSeparator();
                writer.WriteString(value);
            }
            writer.WriteObjectEnd();
        }
        object.Text("invocationId", invocation->InvocationId);
    }
    if (auto* call = dynamic_cast<const THxHubMethodInvocationMessage*>(&message)) WriteInvocation(object, *call);
    if (auto* item = dynamic_cast<const THxStreamItemMessage*>(&message)) WriteValue(object.Name("item"), item->Item);
    if (auto* completion = dynamic_cast<const THxCompletionMessage*>(&message)) {
        object.Text("error", completion->Error);
        if (completion->Error.empty() && completion->HasResult) WriteValue(object.Name("result"), completion->Result);
    }
    return object.Finish();
}

}  // namespace lumaris
