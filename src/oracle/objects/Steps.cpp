// The ways from a structured value to its attributes and elements.
//
// Direct instances hold their attributes where OCIObjectPtr says; objects that are elements are
// held by handle. With a client library the instance is the memory of its attributes, and so is
// an element.
#include "oracle/objects/Instance.h"
#include "oracle/objects/Place.h"

namespace lumaris {

namespace {

const TOraType* TypeOf(const TOraAttribute& attribute) { return static_cast<TOraType*>(attribute.ObjectType.Get()); }

void* IndicatorsOf(const TOCISvcCtx& svcCtx, void* instance) {
    void* indicators = nullptr;
    svcCtx.Check(svcCtx.API.OCIObjectGetInd(svcCtx.EnvHandle(), svcCtx.ErrorHandle(), instance, &indicators));
    return indicators;
}

}  // namespace

void ExtendCollection(const TOCISvcCtx& svcCtx, void* collection, const TOraType& type, int32_t count) {
    int32_t size = 0;
    svcCtx.Check(svcCtx.API.OCICollSize(svcCtx.EnvHandle(), svcCtx.ErrorHandle(), collection, &size));
    if (size >= count) return;
    // A client library wants to see a value and indicators, of which nothing stays.
    TBytes empty;
    std::vector<int16_t> indicators{-1};
    if (!IsDirect(svcCtx)) {
        const TOraType* element = TypeOf(type.Attribute(0));
        constexpr size_t plain = 24;
        empty.resize(element ? std::max(plain, size_t(element->DataSize)) : plain);
        indicators.assign(element ? size_t(element->IndicatorSize) / 2 : 1, -1);
    }
    for (; size < count; ++size)
        svcCtx.Check(svcCtx.API.OCICollAppend(svcCtx.EnvHandle(), svcCtx.ErrorHandle(),
                                              empty.empty() ? nullptr : empty.data(), indicators.data(), collection));
}

TOraPlace TOraPlace::OfInstance(const TOCISvcCtx& svcCtx, void** cell, const TOraType* type) {
    TOraPlace place;
    place.SvcCtx = &svcCtx;
    place.OwnType = type;
    if (!*cell) return place;
    place.Slot = reinterpret_cast<uint8_t*>(cell);
    place.Indicator = static_cast<int16_t*>(IndicatorsOf(svcCtx, *cell));
    place.IsNull = !place.Indicator || Load<int16_t>(place.Indicator) != 0;
    return place;
}

TOraPlace TOraPlace::Element(const TOraType& type, int32_t index, TAccess access) const {
    TOraPlace place;
    place.SvcCtx = SvcCtx;
    place.Attribute = &type.Attribute(0);
    void* collection = Handle();
    if (!collection || index < 0) return place;
    if (access != ToRead) ExtendCollection(*SvcCtx, collection, type, index + 1);
    int32_t exists = 0;
    void *element = nullptr, *indicators = nullptr;
    SvcCtx->Check(SvcCtx->API.OCICollGetElem(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), collection, index, &exists,
                                             &element, &indicators));
    if (!exists) return place;
    place.Slot = static_cast<uint8_t*>(element);
    place.Indicator = static_cast<int16_t*>(indicators);
    place.Collection = collection;
    place.Index = index;
    place.IsEmbedded = place.Attribute->DataType == fdtObject && !IsDirect(*SvcCtx);
    return place;
}

TOraPlace TOraPlace::AttributeOf(const TOraType& type, size_t index, TAccess access) const {
    TOraPlace place;
    place.SvcCtx = SvcCtx;
    place.Attribute = &type.Attribute(index);
    uint8_t* values = Slot;
    void* indicators = Indicator;
    if (!values) return place;
    if (!IsEmbedded) {
        void* instance = Handle();
        if (!instance) return place;
        indicators = IndicatorsOf(*SvcCtx, instance);
        if (access == ToSet) Store<int16_t>(indicators, 0);
        if (IsDirect(*SvcCtx))
            instance = SvcCtx->API.OCIObjectPtr(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), instance);
        values = static_cast<uint8_t*>(instance);
    }
    place.Slot = values + place.Attribute->Offset;
    place.Indicator = reinterpret_cast<int16_t*>(static_cast<uint8_t*>(indicators) + place.Attribute->IndicatorOffset);
    place.IsEmbedded = place.Attribute->IsEmbedded;
    return place;
}

void TOraPlace::MakeInstance(const TOraType& type) const {
    if (Slot && !IsEmbedded && !Handle()) Store<void*>(Slot, NewInstance(*SvcCtx, type));
}

TOraPlace TOraPlace::Part(const TOraType& type, int32_t index, TAccess access) const {
    if (access != ToRead) MakeInstance(type);
    TOraPlace place = type.IsCollection() ? Element(type, index, access) : AttributeOf(type, size_t(index), access);
    if (!place.Slot) return place;
    if (access == ToSet) place.SetNull(false);
    place.IsNull = IsNull || Load<int16_t>(place.Indicator) != 0;
    return place;
}

// Of an object or collection that has memory; null for others.
const TOraType* TOraPlace::Structure() const {
    const TOraType* type = Attribute ? TypeOf(*Attribute) : OwnType;
    if (!type || (!Handle() && !IsEmbedded)) return nullptr;
    const uint16_t kind = Attribute ? Attribute->DataType : type->DataType;
    return kind == fdtObject || kind == fdtArray || kind == fdtTable ? type : nullptr;
}

void TOraPlace::Empty(const TOraType& type) const {
    void* handle = Handle();
    if (type.IsCollection()) {
        int32_t size = 0;
        SvcCtx->Check(SvcCtx->API.OCICollSize(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), handle, &size));
        if (size) SvcCtx->Check(SvcCtx->API.OCICollTrim(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), size, handle));
    } else {
        auto* indicators = static_cast<uint8_t*>(IsEmbedded ? Indicator : IndicatorsOf(*SvcCtx, handle));
        if (!IsEmbedded && !type.IsFinal && type.Descriptor && IsDirect(*SvcCtx) && Load<int16_t>(indicators) == 0) {
            // What a subtype adds goes with the subtype.
            void* empty = NewInstance(*SvcCtx, type);
            const int32_t status =
                SvcCtx->API.OCIObjectCopy(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), SvcCtx->Handle(), empty, nullptr,
                                          handle, nullptr, type.Descriptor, DurationSession, 0);
            SvcCtx->API.OCIObjectFree(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), empty, 1);
            return SvcCtx->Check(status);
        }
        for (size_t i = 0; i < type.Attributes.size(); ++i) {
            const TOraAttribute& attribute = type.Attribute(i);
            uint8_t* indicator = indicators + attribute.IndicatorOffset;
            const bool isCollection = attribute.DataType == fdtArray || attribute.DataType == fdtTable;
            // An object that is NULL already is emptied when it no longer is.
            if (isCollection || (attribute.DataType == fdtObject && Load<int16_t>(indicator) == 0))
                AttributeOf(type, i, ToRead).SetNull(true);
            Store<int16_t>(indicator, -1);
        }
    }
}

// An object held by handle has a flag of its own besides that of the attribute.
void TOraPlace::SetNull(bool isNull) const {
    if (!Indicator) return;
    const bool hasFlag = Attribute && Attribute->DataType == fdtObject && Handle();
    void* own = hasFlag ? IndicatorsOf(*SvcCtx, Handle()) : Indicator;
    const TOraType* type = Structure();
    const bool wasNull = Load<int16_t>(Indicator) != 0 || Load<int16_t>(own) != 0;
    // A NULL collection may have got elements that are NULL too.
    if (type && (isNull || (wasNull && !type->IsCollection()))) Empty(*type);
    Store<int16_t>(Indicator, isNull ? -1 : 0);
    Store<int16_t>(own, isNull ? -1 : 0);
}

}  // namespace lumaris
