/*
 * Answers a caller's questions about one parameter, most of them straight from a field, and takes
 * the few settings that a caller may change. Names of an object type need a lookup: the first
 * question finds the type by its OID through the statement's session, and SetObjectType stores it
 * for the questions that follow. What isn't handled here goes on to TNetHandle.
 */
#include "oranet/Params.h"

#include "oranet/ObjectTypes.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

// Each number is written in the width given here, so value must have room for it: four bytes for
// DataSize, one signed byte for Scale. Only texts and what is passed on make use of size.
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
        case AttrSchemaName:
            // A column is described with the OID of its type.
            if (auto* statement = dynamic_cast<TNetStmt*>(Parent); statement && !ObjectType && !TypeOid.empty())
                SetObjectType(&statement->SvcCtx->Types().GetTypeByOid(TypeOid, error, TypeVersion));
            // Without a type, because there is no OID or the parent is no statement, the answer is
            // the status Error.
            return ObjectType ? ObjectType->GetAttribute(value, size, attribute, error) : int32_t(Error);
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
            // A size implies the length as well. A size of 0 leaves LobPrefetchLength alone, so
            // WantsLobPrefetch may still be true afterwards.
            if (LobPrefetchSize) LobPrefetchLength = 1;
            break;
        case AttrLobPrefetchLength: LobPrefetchLength = Load<uint16_t>(value); break;
        default: return TNetHandle::SetAttribute(value, size, attribute, error);
    }
    return Success;
}

void TNetParam::SetObjectType(TNetObjectType* type) {
    ObjectType = type;
    // Shares ownership of the whole cache, since the type lives inside it; ObjectType alone would
    // dangle once the cache is gone.
    typeOwner_ = type ? type->Cache.shared_from_this() : nullptr;
    TypeOid = type ? type->Oid : TBytes();
    TypeVersion = type ? uint16_t(type->Version) : 0;
}

}  // namespace lumaris
