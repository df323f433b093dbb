// The SignalR hub protocol in its JSON form: records of JSON text, each ended by the byte 0x1E.
//
// A connection begins with a handshake request and its response; hub messages follow. The
// parsers take the next whole record out of their input, before they look into it; without one
// they return false and leave the input as it is.
//
// No other room calls this: it is for clients of a hub, which bring their connection along.
#pragma once

#include "transport/Pipe.h"
#include "web/Objects.h"
#include "web/SignalRMessages.h"

namespace lumaris {

enum class THxTransferFormat { tfBinary, tfText };
std::string_view ToString(THxTransferFormat format);  // "Binary", "Text"

namespace THxHandshakeProtocol {
void WriteRequestMessage(const THxHandshakeRequestMessage& request, THxPipeWriter& output);
void WriteResponseMessage(const THxHandshakeResponseMessage& response, THxPipeWriter& output);
bool TryParseRequestMessage(THxReadOnlySequence& input, std::unique_ptr<THxHandshakeRequestMessage>& request);
bool TryParseResponseMessage(THxReadOnlySequence& input, std::unique_ptr<THxHandshakeResponseMessage>& response);
}  // namespace THxHandshakeProtocol

// A type that a value is converted to; Make creates the object of a SharedObject.
struct THxTypeDescriptor {
    TVariantType Type = TVariantType::Text;
    TSerializedMaker Make = nullptr;
};

// What the program knows of the hub's methods.
class IHxInvocationBinder {
public:
    virtual ~IHxInvocationBinder() = default;
    // False when there is no such method. `asArray`: it takes one array, whose elements all have
    // the first type.
    virtual bool GetParameterTypes(const std::string& target, std::vector<THxTypeDescriptor>& types, bool& asArray) = 0;
    virtual THxTypeDescriptor GetReturnType(const std::string& invocationId) = 0;
    virtual THxTypeDescriptor GetStreamItemType(const std::string& invocationId) = 0;
};

class THxHubProtocol {
public:
    virtual ~THxHubProtocol() = default;
    virtual std::string_view Name() const = 0;
    virtual int32_t Version() const = 0;
    virtual THxTransferFormat TransferFormat() const = 0;
    bool IsVersionSupported(int32_t version) const { return version == Version(); }

    // Also false, with the record taken, for a message of an unknown type.
    virtual bool TryParseMessage(THxReadOnlySequence& input, IHxInvocationBinder& binder,
                                 std::unique_ptr<THxHubMessage>& message) = 0;
    virtual TBytes GetMessageBytes(const THxHubMessage& message) = 0;
    void WriteMessage(const THxHubMessage& message, THxPipeWriter& output) { output.Append(GetMessageBytes(message)); }
};

// InvalidDataException for records that are no message. Values that don't fit a method or a
// stream give a message of their own.
class THxJsonHubProtocol final : public THxHubProtocol {
public:
    std::string_view Name() const override { return "json"; }
    int32_t Version() const override { return 1; }
    THxTransferFormat TransferFormat() const override { return THxTransferFormat::tfText; }
    bool TryParseMessage(THxReadOnlySequence& input, IHxInvocationBinder& binder,
                         std::unique_ptr<THxHubMessage>& message) override;
    TBytes GetMessageBytes(const THxHubMessage& message) override;
};

}  // namespace lumaris
