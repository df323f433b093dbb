/*
 * Checks the SignalR hub protocol and its handshake, with records carried by a THxPipe in memory
 * and no network. Bytes are written to the pipe, taken out as one sequence and parsed. A parser
 * moves the start of that sequence behind the record it used, so several records can be read in
 * turn. Describe turns a parsed message into text that a table can compare, while TBinder tells
 * the parser which argument and result types to expect. Each record ends with the byte 0x1E, which
 * the tests add or take away where they handle records by themselves.
 */
#include <gtest/gtest.h>

#include "base/Text.h"
#include "web/SignalRProtocol.h"

using namespace lumaris;

namespace {

// The target's name selects the case: "Unknown" has no types, "Send" takes a number and a text,
// "Many" takes its numbers as one array, and other names take a single number.
struct TBinder : IHxInvocationBinder {
    bool GetParameterTypes(const std::string& target, std::vector<THxTypeDescriptor>& types, bool& asArray) override {
        if (target == "Unknown") return false;
        // With asArray the record carries one nested array, [[1,2]], which is spread into the
        // arguments 1 and 2. One type in the list is then enough for all its elements.
        asArray = target == "Many";
        types = {{TVariantType::Int32}};
        if (target == "Send") types.push_back({TVariantType::Text});
        return true;
    }
    THxTypeDescriptor GetReturnType(const std::string&) override { return {TVariantType::Int32}; }
    THxTypeDescriptor GetStreamItemType(const std::string&) override { return {TVariantType::Int32}; }
};

// Null stands for a record that was read but has no message for the caller, such as one with type
// 99.
std::string Describe(const THxHubMessage* message) {
    if (!message) return "nothing";
    // The common base covers plain and streaming invocations, and ToString tells them apart.
    if (auto* call = dynamic_cast<const THxHubMethodInvocationMessage*>(message)) return call->ToString();
    if (auto* completion = dynamic_cast<const THxCompletionMessage*>(message)) return completion->ToString();
    if (auto* item = dynamic_cast<const THxStreamItemMessage*>(message)) return item->ToString();
    if (auto* close = dynamic_cast<const THxCloseMessage*>(message)) return "close " + close->Error;
    if (auto* cancel = dynamic_cast<const THxCancelInvocationMessage*>(message))
        return "cancel " + cancel->InvocationId;
    if (dynamic_cast<const THxPingMessage*>(message)) return "ping";
    // What gets this far must be one of the two binding failures. A further message type needs its
    // own branch above, because rethrow_exception must not be given a null pointer.
    std::exception_ptr failure;
    if (auto* binding = dynamic_cast<const THxInvocationBindingFailureMessage*>(message))
        failure = binding->BindingFailure;
    if (auto* binding = dynamic_cast<const THxStreamBindingFailureMessage*>(message)) failure = binding->BindingFailure;
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) { return std::string("failure: ") + error.what(); }
}

// What the protocol makes of one record, that travels through a pipe.
std::string Parsed(std::string_view record) {
    THxPipe pipe;
    // The end mark is added here, so callers pass the record without it.
    pipe.Writer.Write(AsBytes(std::string(record) + "\x1E"));
    THxReadOnlySequence input = pipe.Reader.Read().Buffer;
    TBinder binder;
    std::unique_ptr<THxHubMessage> message;
    try {
        THxJsonHubProtocol().TryParseMessage(input, binder, message);
        // The parser has to use up the whole record with its end mark, or the next record would
        // begin in the middle of this one.
        EXPECT_TRUE(input.IsEmpty());
    } catch (const EError& error) { return std::string("! ") + error.what(); }
    return Describe(message.get());
}

}  // namespace

TEST(SignalR, UnderstandsRecords) {
    // Properties may come in any order, even the arguments before the target that decides their
    // types. Arguments or items that don't fit their types give a message that holds the failure,
    // so the caller can answer it; a record that breaks the protocol throws. A completion with
    // "result":null differs from one without a result.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"type":6})", "ping"},
        {R"({"other":{"type":[1]},"type":7,"error":"bye"})", "close bye"},
        {R"({"arguments":[1,"a"],"target":"Send","type":1})",
         R"(InvocationMessage { InvocationId: "", Target: "Send", Arguments: [ 1, a ], StreamIds: [  ] })"},
        {R"({"type":4,"invocationId":"7","target":"Many","arguments":[[1,2]],"streamIds":["s","t"]})",
         R"(StreamInvocation { InvocationId: "7", Target: "Many", Arguments: [ 1, 2 ], StreamIds: [ s, t ] })"},
        {R"({"type":1,"target":"Unknown","arguments":[1]})",
         R"(InvocationMessage { InvocationId: "", Target: "Unknown", Arguments: [  ], StreamIds: [  ] })"},
        {R"({"type":1,"target":"One","arguments":[1,2]})",
         "failure: Invocation provides 2 argument(s) but target expects 1"},
        {R"({"type":1,"target":"One","arguments":["x"]})",
         "failure: Error binding arguments. Make sure that the types of the provided values match the types of the hub "
         "method being invoked"},
        {R"({"type":1,"target":"One"})", "! Missing required property 'arguments'. "},
        {R"({"type":2,"invocationId":"1","item":5})", R"(StreamItem { InvocationId: "1", Item: 5 })"},
        {R"({"type":2,"invocationId":"1","item":"x"})",
         "failure: Unexpected JSON token type 'TQVJSONString'. Expected a TQVJSONInt32 type"},
        {R"({"type":3,"invocationId":"1"})", R"(Completion { InvocationId: "1", Error: <null> })"},
        {R"({"type":3,"invocationId":"1","result":null})",
         R"(Completion { InvocationId: "1", Error: <null>, Result: <null> })"},
        {R"({"type":3,"invocationId":"1","error":"x","result":1})",
         R"(! Expected either "Error" or "Result" to be provided, but not both)"},
        {R"({"type":5,"invocationId":"9"})", "cancel 9"},
        {R"({"type":99})", "nothing"},
        {R"({"invocationId":"1"})", "! Missing required property 'type'. "},
        {R"({"type":"1"})", "! Expected 'type' to be of type jtNumber"},
        {"[]", "! Unexpected JSON token type 'jtArray'. Expected a JSON Object"},
        {R"({"type":6)", "! Error reading JSON: \r\nUnexpected end when reading JSON"},
        {R"({5,true,"type":7,"error":"x"})", "close x"},
        // What nobody asked for isn't looked at.
        {R"({"x":{"$date":"2024-01-31T13:45:10Z"},"y":{"$ref":"#/x"},"type":1,"z":[{"":1},"]"],"target":"None"})",
         "! Missing required property 'arguments'. "},
    };
    for (auto& [record, expected] : cases) EXPECT_EQ(Parsed(record), expected) << record;
}

TEST(SignalR, WritesWhatItReads) {
    THxJsonHubProtocol protocol;
    // The flag writes the arguments as one nested array, the form that the binder's "Many"
    // expects.
    THxInvocationMessage call("1", "Many", {1, 2}, true, {});
    call.Headers.Add("a", "\"b\"");
    EXPECT_EQ(AsText(protocol.GetMessageBytes(call)),
              "{\"type\":1,\"headers\":{\"a\":\"\\\"b\\\"\"},\"invocationId\":\"1\",\"target\":\"Many\",\"arguments\":"
              "[[1,2]]}\x1E");
    // The error text contains 0x1E. Unless the writer escapes it, the record would end too early
    // and the comparison would fail.
    for (auto& message : {THxCompletionMessage::WithError("1", "a\"b\x1E"), THxCompletionMessage::WithResult("1", 5),
                          THxCompletionMessage::Empty("1")}) {
        TBytes bytes = protocol.GetMessageBytes(message);
        // Parsed adds an end mark of its own, so the written one has to go.
        bytes.pop_back();
        EXPECT_EQ(Parsed(AsText(bytes)), message.ToString());
    }
    // Handshake messages have their own class for writing and aren't hub messages to this
    // protocol.
    EXPECT_THROW(protocol.GetMessageBytes(THxHandshakeRequestMessage("json", 1)), InvalidOperationException);
}

TEST(SignalR, HoldsAConversation) {
    // Everything is written before the first Read, on the same thread. A writer that paused for
    // the reader would wait forever.
    THxPipe pipe({.MinimumSegmentSize = 1, .PauseWriterThreshold = 0});
    THxHandshakeProtocol::WriteRequestMessage({"json", 1}, pipe.Writer);
    // The request takes 32 bytes with its end mark, and 4063 blanks bring that to 4095. The
    // response therefore starts on the last byte of the first 4096. The blanks also show that
    // space before a record is accepted.
    pipe.Writer.Append(TBytes(4096 - 33, ' '));  // the next record lies in two segments
    THxHandshakeProtocol::WriteResponseMessage({2, "bad"}, pipe.Writer);
    THxJsonHubProtocol protocol;
    protocol.WriteMessage(THxStreamInvocationMessage("1", "Send", {5, "text"}), pipe.Writer);
    protocol.WriteMessage(THxStreamItemMessage("1", 6), pipe.Writer);
    protocol.WriteMessage(THxCompletionMessage::WithResult("1", 7), pipe.Writer);
    // The start of a record without its end. The loop below must stop here and leave these bytes
    // in the input for a later read.
    pipe.Writer.Write(AsBytes("{\"type\""));

    THxReadOnlySequence input = pipe.Reader.Read().Buffer;
    std::unique_ptr<THxHandshakeRequestMessage> request;
    // Each call moves input forward, so request, response and messages have to be parsed in the
    // order in which they were written.
    ASSERT_TRUE(THxHandshakeProtocol::TryParseRequestMessage(input, request));
    EXPECT_EQ(request->Protocol, "json");
    std::unique_ptr<THxHandshakeResponseMessage> response;
    ASSERT_TRUE(THxHandshakeProtocol::TryParseResponseMessage(input, response));
    EXPECT_EQ(response->Error, "bad");
    EXPECT_EQ(response->MinorVersion, 2);
    TBinder binder;
    std::unique_ptr<THxHubMessage> message;
    std::string all;
    while (protocol.TryParseMessage(input, binder, message)) all += Describe(message.get()) + "\n";
    EXPECT_EQ(all,
              "StreamInvocation { InvocationId: \"1\", Target: \"Send\", Arguments: [ 5, text ], StreamIds: [  ] }\n"
              "StreamItem { InvocationId: \"1\", Item: 6 }\n"
              "Completion { InvocationId: \"1\", Error: <null>, Result: 7 }\n");
    EXPECT_EQ(AsText(input.ToArray()), "{\"type\"");
}

TEST(SignalR, RefusesOtherHandshakes) {
    // Gives the message of the error, or an empty text when the handshake is accepted. The flag
    // selects the side, since requests and responses have different required properties.
    auto error = [](std::string_view record, bool isRequest) -> std::string {
        THxPipe pipe;
        pipe.Writer.Write(AsBytes(std::string(record) + "\x1E"));
        THxReadOnlySequence input = pipe.Reader.Read().Buffer;
        try {
            std::unique_ptr<THxHandshakeRequestMessage> request;
            std::unique_ptr<THxHandshakeResponseMessage> response;
            if (isRequest) THxHandshakeProtocol::TryParseRequestMessage(input, request);
            else THxHandshakeProtocol::TryParseResponseMessage(input, response);
        } catch (const EError& error) { return error.what(); }
        return "";
    };
    // A response with no properties at all is how a server agrees.
    EXPECT_EQ(error("{}", false), "");
    EXPECT_EQ(error(R"({"type":1})", false), "Expected a handshake response from the server");
    // Errors about a request quote the record they refer to; those about a response don't, as the
    // two "{5}" cases show side by side.
    EXPECT_EQ(error(R"({"protocol":"json"})", true),
              R"(Missing required property 'version'. Message content: {"protocol":"json"})");
    EXPECT_EQ(error("", true), "Unexpected end when reading JSON");
    EXPECT_EQ(error("{5}", false), "Unexpected token 'jtNumber' when reading handshake response JSON");
    EXPECT_EQ(error("{5}", true),
              "Unexpected token 'jtNumber' when reading handshake request JSON. Message content: {5}");
}
