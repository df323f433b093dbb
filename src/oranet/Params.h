// What a caller registered as bind or define of a statement, and what the server told
// about a column of the select list: three uses of one parameter handle.
#pragma once

#include <string>

#include "oranet/Handles.h"

namespace lumaris {

class TNetStmt;
class TNetObjectType;

// Callbacks of dynamic binds and defines. A piece is 0 (the only one), 1 (first), 2
// (next) or 3 (last). The answer plays no part.
using TInCallback = int32_t (*)(void* context, void* bind, uint32_t iteration, uint32_t index, void** buffer,
                                uint32_t* length, uint8_t* piece, void** indicator);
using TOutCallback = int32_t (*)(void* context, void* bind, uint32_t iteration, uint32_t index, void** buffer,
                                 uint32_t** length, uint8_t* piece, void** indicator, uint16_t** code);
using TDefineCallback = int32_t (*)(void* context, void* define, uint32_t iteration, void** buffer, uint32_t** length,
                                    uint8_t* piece, void** indicator, uint16_t** code);

// The caller's memory of a bind or define. All of it may be unaligned. The values of
// the rows stand `ValueSkip` bytes apart, their indicators (int16, -1 for NULL) and
// lengths (uint16) at steps of their own.
struct TNetBuffers {
    uint16_t DataType = 0;  // an OCI external type
    uint8_t* Value = nullptr;
    int32_t ValueSize = 0;
    uint8_t* Indicators = nullptr;
    uint8_t* Lengths = nullptr;
    uint32_t MaxArrayLength = 0;  // above 0: a PL/SQL array
    uint32_t* CurrentElements = nullptr;
    uint32_t ValueSkip = 0;
    uint32_t IndicatorSkip = 0;
    uint32_t LengthSkip = 0;

    // Of a text that is sent and never written to; an empty one is NULL.
    static TNetBuffers TextToSend(std::string_view text) {
        TNetBuffers buffers{.DataType = oci::TypeChar};
        if (text.empty()) return buffers;
        buffers.Value = reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
        buffers.ValueSize = int32_t(text.size());
        return buffers;
    }
};

class TNetParam : public TNetHandle {
public:
    // `statement` is the TNetStmt that the parameter belongs to.
    explicit TNetParam(TNetHandle* statement, std::string name = {}, bool isDefine = false)
        : TNetHandle(statement), Name(std::move(name)), IsDefine(isDefine) {}
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    bool HasOutCallback() const { return OutCallback != nullptr; }
    bool WantsLobPrefetch() const { return LobPrefetchLength || LobPrefetchSize; }

    std::string Name;
    const bool IsDefine;
    TNetBuffers Buffers;

    // The description: of a column as the server sent it, of a bind as it was announced.
    uint16_t DataType = 0;  // an OCI external type
    uint32_t DataSize = 0;
    uint32_t LongestText = 0;  // of a call's bind, in bytes as they travel; 0 when all are short
    uint16_t CharSize = 0;     // the length in characters
    uint16_t CharUsed = 0;     // 1: the length counts characters
    uint16_t Precision = 0;
    int8_t Scale = 0;
    uint16_t FsPrecision = 0;
    uint8_t Nullable = 0;

    uint16_t CharsetId = 0;   // of the caller's text: 0 UTF-8, or CharsetUtf16
    uint8_t CharsetForm = 0;  // oci::TCharsetForm, or 0
    uint16_t LobPrefetchLength = 0;
    uint32_t LobPrefetchSize = 0;

    void* InContext = nullptr;
    TInCallback InCallback = nullptr;
    void* OutContext = nullptr;
    void* OutCallback = nullptr;  // a TDefineCallback of a define, else a TOutCallback

    // Of an object, REF or collection. The type lives in its session's cache, which those that
    // aren't part of a type themselves keep: see SetObjectType.
    TBytes TypeOid;
    uint16_t TypeVersion = 0;
    TNetObjectType* ObjectType = nullptr;
    void SetObjectType(TNetObjectType* type);

private:
    std::shared_ptr<const void> typeOwner_;  // keeps ObjectType beyond the session
};

}  // namespace lumaris
