#include "oranet/Params.h"

namespace lumaris {

using namespace oci;

int32_t TNetParam::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    constexpr uint32_t AttrCharUsed = 285;
    switch (attribute) {
        case AttrDataSize: Store<uint32_t>(value, DataSize); break;
        case AttrDataType: Store<uint16_t>(value, DataType); break;
        case AttrPrecision: Store<uint16_t>(value, Precision); break;
        case AttrScale: Store<int8_t>(value, Scale); break;
        case AttrIsNull: Store<uint8_t>(value, Nullable); break;
        case AttrFractionPrecision: Store<uint16_t>(value, FsPrecision); break;
        case AttrCharsetForm: Store<uint8_t>(value, CharsetForm); break;
        case AttrCharUsed: Store<uint16_t>(value, CharUsed); break;
        case AttrCharSize: Store<uint16_t>(value, CharSize); break;
        case AttrName: return ReturnText(Environment(), value, size, Name);
        case AttrTypeName:
        case AttrSchemaName: return ObjectType ? ObjectType->GetAttribute(value, size, attribute, error) : Error;
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
    return Success;
}

int32_t TNetParam::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrCharsetId: CharsetId = Load<uint16_t>(value); break;
        case AttrCharsetForm: CharsetForm = Load<uint8_t>(value); break;
        case AttrLobPrefetchSize:
            LobPrefetchSize = Load<uint32_t>(value);
            if (LobPrefetchSize) LobPrefetchLength = 1;
            break;
        case AttrLobPrefetchLength: LobPrefetchLength = Load<uint16_t>(value); break;
        default: return TNetHandle::SetAttribute(value, size, attribute, error);
    }
    return Success;
}

}  // namespace lumaris
