/*
 * Keeps the pointer to the object functions, not a copy, so the room must outlive its use; Variant
 * access raises EConvertError unless overridden.
 */
#include "oracle/ObjectValue.h"

namespace lumaris {

namespace {
const TObjectRoom* objectRoom = nullptr;
}

void SetObjectRoom(const TObjectRoom* room) { objectRoom = room; }
const TObjectRoom* ObjectRoom() { return objectRoom; }

TVariant TOraObjectValue::GetAsVariant() { throw EConvertError("Cannot convert type to Variant"); }
void TOraObjectValue::SetAsVariant(const TVariant&) { throw EConvertError("Cannot convert type"); }

}  // namespace lumaris
