/*
 * Turns the type descriptors of a session into TOraType objects that tell where each attribute
 * stands in an instance and which field shows it. Get takes the session's lock and has Read look
 * through the session's list by descriptor; for a new type a TTypeReader goes through its
 * description. Types an attribute is made of are read at once, since their size is needed for the
 * layout, while targets of REFs are put aside until Get works them off. For each attribute,
 * SetAttributeType chooses data type and sizes, and Place then gives the offset. ClearTypes ends
 * this by taking the session's list away.
 */
#include "oracle/objects/ObjectTypes.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/Text.h"
#include "oracle/OraSQLInfo.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"

namespace lumaris {

using namespace oci;

namespace {

constexpr std::string_view UnknownDataType = "Unknown data type";
// Any nine digits fit in an int32_t, while ten need not: 9999999999 is too large.
constexpr int32_t Int32Digits = 9;
constexpr int32_t Utf8CharSize = 4;
constexpr int32_t LongestField = 65534;  // lengths are 16-bit

// Sessions are told apart by address alone, so the entry of one has to be gone, by way of
// ClearTypes, before another comes to stand at the same address.
struct TSessionTypes {
    std::mutex Mutex;
    std::map<const TOCISvcCtx*, std::vector<TRef<TOraType>>> Sessions;

    // The list of a session, which only the threads that hold the session's lock touch.
    std::vector<TRef<TOraType>>& Of(const TOCISvcCtx& svcCtx) {
        // Guards the map, not the lists in it. The reference returned stays valid without the
        // lock, as a std::map doesn't move its elements when other sessions are added or erased.
        std::lock_guard lock(Mutex);
        return Sessions[&svcCtx];
    }
};

TSessionTypes& SessionTypes() {
    static auto* types = new TSessionTypes;  // never destroyed: values may outlive static objects
    return *types;
}

void CheckSvcCtx(const TSvcCtxRef& svcCtx) {
    if (!svcCtx || !svcCtx->Handle()) throw EError("OCISvcCtx is not defined");
}

// The call wants schema and type apart and without quotes, so SCOTT."My Type" is asked for as
// SCOTT and My Type. A failure raises through Check, and nothing is returned then.
void* FindDescriptor(const TOCISvcCtx& svcCtx, const std::string& normalized) {
    const TSQLInfo& info = TOCISQLInfo::Instance();
    TSQLObjectInfo name = info.SplitObjectName(normalized);
    const bool unicode = svcCtx.Environment->Unicode;
    const std::string schema = info.UnQuote(name.Schema), type = info.UnQuote(name.Name);
    TOCIText schemaText(schema, unicode), typeText(type, unicode);
    void* descriptor = nullptr;
    svcCtx.Check(svcCtx.API.OCITypeByName(svcCtx.EnvHandle(), svcCtx.ErrorHandle(), svcCtx.Handle(), schemaText.Data(),
                                          schemaText.Size(), typeText.Data(), typeText.Size(), nullptr, 0,
                                          DurationSession, 0, &descriptor));
    return descriptor;
}

}  // namespace

// Reads one type through the attributes of its description.
class TTypeReader {
public:
    // describe_ has to live as long as the reader, because type_ belongs to the description that
    // this handle holds. The reader also keeps references to the session and to `refs`, and must
    // not outlive either.
    TTypeReader(const TSvcCtxRef& svcCtx, void* descriptor, std::vector<TOraType::TOpenRef>& refs)
        : svcCtx_(svcCtx), refs_(refs), describe_(svcCtx->Environment->AllocHandle(HandleDescribe)) {
        constexpr uint8_t byPointer = 3;
        svcCtx->Check(svcCtx->API.OCIDescribeAny(svcCtx->Handle(), svcCtx->ErrorHandle(), descriptor, 0, byPointer, 0,
                                                 KindType, describe_.Get()));
        type_ = svcCtx->GetHandleAttr(describe_.Get(), HandleDescribe, AttrParam);
    }

    std::string Name() const { return FullName(type_, AttrSchemaName, AttrName); }

    // Expects type.Name to be set already, as XMLTYPE and ANYDATA are told from other opaque types
    // by name. With a client before 9.2 they become plain fdtObject. A type code that is neither
    // object, opaque nor collection raises, and Get then drops what was begun.
    void Read(TOraType& type) const {
        type.TypeCode = uint16_t(Get(type_, AttrTypeCode));
        type.IsFinal = !isRelease9_ || Get(type_, AttrIsFinalType);
        if (type.TypeCode == tcObject || type.TypeCode == tcOpaque) {
            const bool isKnown = type.TypeCode == tcOpaque && svcCtx_->Home.Has(9200);
            auto isNamed = [&](const char* name) {
                return isKnown &&
                       (type.Name == std::string("SYS.") + name || type.Name == std::string("PUBLIC.") + name);
            };
            type.DataType = isNamed("XMLTYPE")   ? uint16_t(fdtXML)
                            : isNamed("ANYDATA") ? uint16_t(fdtAnyData)
                                                 : uint16_t(fdtObject);
            type.Supertype = Supertype();
            ReadAttributes(type);
        } else if (type.TypeCode == tcCollection) {
            constexpr uint32_t varray = 247;
            type.DataType = Get(type_, AttrCollectionTypeCode) == varray ? fdtArray : fdtTable;
            // A collection gets exactly one attribute, which describes its elements and goes the
            // same way as those of an object. There are no supertypes to consider here, so what
            // comes back in `aligned` isn't used.
            void* element = svcCtx_->GetHandleAttr(type_, DescriptorParam, AttrCollectionElement);
            type.Size = int32_t(Get(element, AttrNumElems));
            bool aligned = false;
            ReadAttribute(type, element, false, aligned);
        } else {
            throw EAssertionFailed(std::string(UnknownDataType));
        }
    }

private:
    uint32_t Get(void* param, oci::TAttribute attribute) const {
        return svcCtx_->GetAttr(param, DescriptorParam, attribute);
    }
    // Clients before 8.1 don't tell how long a text is: it ends with a zero.
    std::string GetText(void* param, oci::TAttribute attribute) const {
        if (svcCtx_->Home.Has(8100)) return svcCtx_->GetTextAttr(param, DescriptorParam, attribute);
        auto text = static_cast<const char*>(svcCtx_->GetHandleAttr(param, DescriptorParam, attribute));
        return text ? text : "";
    }
    // Quotes are added only where a name needs them, so the result can be compared with names such
    // as SYS.XMLTYPE and looked up again by Get.
    std::string FullName(void* param, oci::TAttribute schema, oci::TAttribute name) const {
        const TSQLInfo& info = TOCISQLInfo::Instance();
        std::string owner = GetText(param, schema);
        std::string own = info.QuoteIfNeed(GetText(param, name));
        return owner.empty() ? own : info.QuoteIfNeed(owner) + "." + own;
    }

    std::string Supertype() const {
        if (!isRelease9_ || GetText(type_, AttrSupertypeName).empty()) return {};
        return FullName(type_, AttrSupertypeSchema, AttrSupertypeName);
    }

    // How many attributes each type above has: where they end, a client library begins anew.
    std::vector<uint32_t> SupertypeCounts() const {
        // Goes up to the topmost type first, so the counts come from the top down. Each includes
        // inherited attributes: if the top type has 2 and the one below it 5, a third level gets
        // {2, 5}, and its attributes at index 2 and 5 begin a level. Direct sessions need none of
        // this, as Place adds no padding for them.
        const std::string name = Supertype();
        if (IsDirect(*svcCtx_) || name.empty()) return {};
        TTypeReader parent(svcCtx_, FindDescriptor(*svcCtx_, name), refs_);
        std::vector<uint32_t> counts = parent.SupertypeCounts();
        counts.push_back(parent.Get(parent.type_, AttrNumTypeAttrs));
        return counts;
    }

    void ReadAttributes(TOraType& type) const {
        const uint32_t count = Get(type_, AttrNumTypeAttrs);
        if (count == 0) return;
        const std::vector<uint32_t> levels = SupertypeCounts();
        void* list = svcCtx_->GetHandleAttr(type_, DescriptorParam, AttrListTypeAttrs);
        bool anyAligned = false;
        for (uint32_t i = 0; i < count; ++i) {
            const auto item = svcCtx_->GetItem(list, DescriptorParam, i + 1);
            const bool startsLevel = std::ranges::find(levels, i) != levels.end();
            bool aligned = false;
            // A new level matters only if something before it was aligned. Take a string and a
            // number from the supertype and a number of its own: the string takes 0 to 8, the
            // first number 8 to 30, and the second begins at 32 instead of 30.
            ReadAttribute(type, item.get(), startsLevel && anyAligned, aligned);
            anyAligned |= aligned;
        }
    }

    // Direct sessions give the very type that they lay the value out by.
    void* DescriptorOf(void* param) const {
        if (IsDirect(*svcCtx_)) return svcCtx_->GetHandleAttr(param, DescriptorParam, AttrTypeDescriptor);
        return FindDescriptor(*svcCtx_,
                              TOCISQLInfo::Instance().NormalizeName(FullName(param, AttrSchemaName, AttrTypeName)));
    }

    // Has to be called in the order of the attributes, since Place puts each one behind those
    // before it. The attribute is held by pointer, so its address, which refs_ may keep, stays the
    // same while the list grows.
    void ReadAttribute(TOraType& type, void* param, bool startsLevel, bool& aligned) const {
        auto attribute = std::make_unique<TOraAttribute>();
        TOraAttribute& a = *attribute;
        a.Owner = &type;
        a.AttributeNo = uint16_t(type.Attributes.size() + 1);
        type.Attributes.push_back(std::move(attribute));
        a.Name = GetText(param, AttrName);
        if (a.Name.empty()) a.Name = "ELEMENT";

        const auto code = uint16_t(Get(param, AttrTypeCode));
        auto size = int32_t(Get(param, AttrDataSize));
        int32_t characters = 0;
        int32_t precision = 0, scale = 0;
        bool isNational = false;
        TRef<TOraType> own;
        switch (code) {
            case tcString:
            case tcVarchar:
            case tcFixedString:
            case tcNationalFixedString:
            case tcNationalString: characters = isRelease9_ ? int32_t(Get(param, AttrCharSize)) : 0; [[fallthrough]];
            case TypeClob:
            case tcNationalClob: isNational = isRelease9_ && Get(param, AttrCharsetForm) == FormNational; break;
            case tcNumber:
            case tcDecimal:
                precision = int32_t(Get(param, AttrPrecision));
                // The scale is a signed byte in an unsigned result: 254 means -2.
                scale = int8_t(Get(param, AttrScale));
                break;
            // Not read here, because the target may be the very type being read, or one that
            // contains it. Get fills in ObjectType later.
            case tcReference: refs_.push_back({&a, DescriptorOf(param)}); break;
            case tcOpaque:
            case tcObject:
            case tcCollection:
            case tcArray:
            case tcTable:
                // Place needs the size of an embedded object, so this type has to be finished
                // first. Getting one back that isn't complete means that it is still being read
                // further up the call chain, and so is part of itself.
                own = TOraType::Read(svcCtx_, DescriptorOf(param), refs_);
                if (!own->isComplete_) throw EError(Format("Type %s contains itself", own->Name));
                break;
            default: break;
        }
        // Whether a text was declared in bytes or in characters isn't told: it may hold a character
        // for each byte. National ones always count characters.
        const int32_t longest = isNational && characters ? characters : std::max(size, characters);
        // A national text of 20 characters in 40 bytes gives 20 as `longest`, another text of 20
        // characters in 80 bytes gives 80. This call must come before the lines below: it sets
        // Fixed, and ObjectType takes over `own`, which is empty afterwards.
        TOraType::SetAttributeType(svcCtx_, a, code, isNational, longest, precision, scale, std::move(own));
        if (a.Fixed) a.Characters = uint16_t(characters ? characters : size);
        // Direct sessions tell which objects are held by handle; a library has those that may
        // be of a subtype so.
        if (code == tcObject) {
            a.IsEmbedded = IsDirect(*svcCtx_) ? type.TypeCode == tcObject && Get(param, AttrDataType) != tcReference
                                              : static_cast<TOraType&>(*a.ObjectType).IsFinal;
        }
        // Comes last, as it relies on DataType, DataSize and IsEmbedded.
        type.Place(a, startsLevel, aligned);
    }

    // Must stay ahead of isRelease9_, which is initialized from it; members are initialized in the
    // order they are declared.
    const TSvcCtxRef& svcCtx_;
    std::vector<TOraType::TOpenRef>& refs_;
    TOCIHandle describe_;
    void* type_;
    const bool isRelease9_ = svcCtx_->Home.Has(9000);  // clients before that know fewer attributes
};

TOraType::TOraType() = default;
TOraType::~TOraType() = default;

// The name only serves to find the descriptor, by which the list is searched, so different
// spellings of one type lead to the same object. The lock is taken again in the other Get, and has
// to allow that on the same thread.
TRef<TOraType> TOraType::Get(const TSvcCtxRef& svcCtx, std::string_view name) {
    CheckSvcCtx(svcCtx);
    auto lock = svcCtx->Lock();
    std::string normalized = TOCISQLInfo::Instance().NormalizeName(name);
    return Get(svcCtx, FindDescriptor(*svcCtx, normalized));
}

// Either the type and all it leads to are added to the session's list, or the list is left as it
// was.
TRef<TOraType> TOraType::Get(const TSvcCtxRef& svcCtx, void* descriptor) {
    CheckSvcCtx(svcCtx);
    auto lock = svcCtx->Lock();
    std::vector<TRef<TOraType>>& known = SessionTypes().Of(*svcCtx);
    const size_t count = known.size();
    std::vector<TOpenRef> refs;
    try {
        TRef<TOraType> type = Read(svcCtx, descriptor, refs);
        // They may lead back to a type that has to be complete by then.
        while (!refs.empty()) {
            // Copied and removed before the call, because Read may add to `refs`, which would move
            // or replace the element. A type with a REF to itself is simply found in the list
            // here, complete by now.
            const TOpenRef open = refs.back();
            refs.pop_back();
            open.Ref->ObjectType = Read(svcCtx, open.Descriptor, refs);
        }
        return type;
    } catch (...) {
        // With one that can't be read go all that were begun with it.
        for (size_t i = count; i < known.size(); ++i) known[i]->Attributes.clear();
        // The attributes were cleared first because types that refer to each other would otherwise
        // keep one another alive after leaving the list.
        known.resize(count);
        throw;
    }
}

// The caller holds the session's lock. What comes back may be incomplete if the type is still
// being read; ReadAttribute checks for that.
TRef<TOraType> TOraType::Read(const TSvcCtxRef& svcCtx, void* descriptor, std::vector<TOpenRef>& refs) {
    std::vector<TRef<TOraType>>& known = SessionTypes().Of(*svcCtx);
    for (auto& type : known)
        if (type->Descriptor == descriptor) return type;
    TTypeReader reader(svcCtx, descriptor, refs);
    auto type = MakeRef<TOraType>();
    type->Name = reader.Name();
    type->Descriptor = descriptor;
    type->svcCtx_ = svcCtx;
    known.push_back(type);  // to be found by those that it is made of
    reader.Read(*type);
    type->isComplete_ = true;
    return type;
}

// Compares names, not objects, so types of different sessions can match, and a type counts as its
// own subtype. Each step up looks the supertype up in the session; a type that has lost its
// session matches only its own name. `above` keeps the type alive that `type` points to, and the
// limit ends a chain that never would.
bool TOraType::IsA(const TOraType& other) const {
    constexpr int deepest = 100;
    TRef<TOraType> above;
    const TOraType* type = this;
    for (int i = 0; i < deepest && type->Name != other.Name; ++i) {
        if (type->Supertype.empty() || !type->svcCtx_) return false;
        above = Get(type->svcCtx_, type->Supertype);
        type = above.Get();
    }
    return type->Name == other.Name;
}

// Name outlasts ClearTypes, so a type kept by a value can be found again in another session. The
// result may then differ in layout, and offsets of the old one don't apply to it.
TRef<TOraType> TOraType::Reattach(const TSvcCtxRef& svcCtx, TRef<TOraType> type) {
    return type->SvcCtx() == svcCtx.get() ? type : Get(svcCtx, type->Name);
}

// Values may still hold these types, so they are untied rather than destroyed: Name stays, and
// with `keep` the attributes too. The list is moved out first, so that the mutex is held only
// while the map changes.
void TOraType::ClearTypes(const TOCISvcCtx& svcCtx, bool keep) {
    std::vector<TRef<TOraType>> types;
    {
        std::lock_guard lock(SessionTypes().Mutex);
        auto session = SessionTypes().Sessions.find(&svcCtx);
        if (session == SessionTypes().Sessions.end()) return;
        types = std::move(session->second);
        SessionTypes().Sessions.erase(session);
    }
    for (auto& type : types) {
        type->Descriptor = nullptr;
        if (!keep) type->Attributes.clear();  // types that refer to each other part
        type->svcCtx_.reset();
    }
}

// Size is the room a field takes in a record, DataSize what the attribute takes in the instance. A
// string takes 8 bytes there, for its address, and a number 22, however few digits it has.
void TOraType::SetAttributeType(const TSvcCtxRef& svcCtx, TOraAttribute& a, uint16_t typeCode, bool isNational,
                                int32_t size, int32_t precision, int32_t scale, TRef<TOraType> type) {
    const bool wide = svcCtx->Environment->Unicode;
    a.TypeCode = typeCode;
    a.ObjectType = type;
    auto set = [&](uint16_t dataType, int32_t recordSize, uint16_t dataSize, uint16_t subType = 0) {
        a.DataType = dataType;
        a.Size = recordSize;
        a.DataSize = dataSize;
        a.SubDataType = subType;
    };
    auto setRelease9 = [&](uint16_t dataType, int32_t recordSize) {
        if (!svcCtx->Home.Has(9000)) throw EError("Data type is not supported");
        set(dataType, recordSize, 8);
    };
    switch (typeCode) {
        case tcString:
        case tcVarchar:
        case tcFixedString:
        case tcNationalFixedString:
        case tcNationalString: {
            a.Fixed = typeCode == tcFixedString || typeCode == tcNationalFixedString;
            isNational |= typeCode == tcNationalFixedString || typeCode == tcNationalString;
            // The same room that the fields of plain columns have for so many characters.
            const int32_t width = !wide ? Utf8CharSize : isNational ? 1 : 2;
            // For a size of 10, Length is 40 without Unicode, 20 with it, and 10 for a national
            // text with it. A size of 20000 without Unicode would give 80000 and is cut to 65534.
            a.Length = uint16_t(std::clamp(size * width, 0, LongestField));
            const uint16_t dataType = wide ? fdtWideString : fdtString;
            const uint16_t nationalType = wide ? fdtWideNString : fdtNString;
            // Room for the closing zero is added, which takes two bytes in UTF-16: a Length of 20
            // gives a Size of 42 there, a Length of 40 otherwise 41.
            return set(dataType, wide ? 2 * a.Length + 2 : a.Length + 1, 8, isNational ? nationalType : dataType);
        }
        case tcRaw:
            // RAW(16) becomes 32 digits, with a Size of 33, or 66 in UTF-16.
            size *= 2;  // as text it is hexadecimal
            a.Length = uint16_t(size);
            return set(wide ? fdtWideString : fdtString, wide ? 2 * size + 2 : size + 1, 8, fdtVarBytes);
        case tcInteger: return set(fdtInt64, 8, 22);
        case tcNumber:
        case tcDecimal:
            a.Length = uint16_t(precision);
            a.Scale = uint16_t(std::abs(scale));
            // NUMBER(9) becomes an integer, NUMBER(10) and NUMBER(5,2) floats. So does a NUMBER
            // declared without precision, which comes with 0.
            if (precision > 0 && precision <= Int32Digits && scale == 0) return set(fdtInt32, 4, 22);
            return set(fdtFloat, 8, 22);
        case tcFloat:
        case tcDouble: return set(fdtFloat, 8, 22);
        case tcDate: return set(fdtDateTime, 8, 8);
        // Shown as an 8-byte double, though only 4 bytes in the instance. Place knows by the
        // subtype that it must be aligned.
        case tcBinaryFloat: return set(fdtFloat, 8, 4, fdtBinaryFloat);
        case tcBinaryDouble: return set(fdtFloat, 8, 8, fdtBinaryDouble);
        case TypeClob:
        case tcNationalClob:
            return set(svcCtx->UseUnicode ? fdtWideOraClob : fdtOraClob, 8, 8,
                       isNational || typeCode == tcNationalClob ? uint16_t(fdtNClob) : uint16_t(fdtOraClob));
        case TypeBlob: return set(fdtOraBlob, 8, 8);
        case TypeBFile: return set(fdtBFile, 8, 8);
        case TypeCFile: return set(fdtCFile, 8, 8);
        case TypeTimeStamp: return setRelease9(fdtTimeStamp, 2 + OraTimeStampSize);
        case TypeTimeStampTZ: return setRelease9(fdtTimeStampTZ, 2 + OraTimeStampTZSize);
        case TypeTimeStampLTZ: return setRelease9(fdtTimeStampLTZ, 2 + OraTimeStampSize);
        case TypeIntervalYM: return setRelease9(fdtIntervalYM, IntervalYMSize);
        case TypeIntervalDS: return setRelease9(fdtIntervalDS, IntervalDSSize);
        case tcObject: return set(fdtObject, 8, 8);
        case tcReference: return set(fdtReference, 8, 8);
        case tcOpaque:
        case tcCollection:
        case tcArray:
        case tcTable:
            // The nested type has been read by now and knows whether it is a table, an array, XML
            // or ANYDATA. Without it the code can't be mapped, and raises like an unknown one.
            if (type) return set(type->DataType, 8, 8);
            [[fallthrough]];
        default: throw EAssertionFailed(std::string(UnknownDataType));
    }
}

// Attributes of direct instances stand one behind the other. In those of a client library,
// whatever is an address or a float begins at a multiple of 8.
void TOraType::Place(TOraAttribute& a, bool startsLevel, bool& aligned) {
    int32_t indicators = 2, size = a.DataSize;
    auto* own = static_cast<TOraType*>(a.ObjectType.Get());
    const bool isDirect = IsDirect(*svcCtx_);
    if (a.IsEmbedded) {
        // In a client library, an embedded object with aligned parts is rounded up to a multiple
        // of 4: 30 bytes take 32.
        size = own->isAligned_ && !isDirect ? (own->DataSize + 3) & ~3 : own->DataSize;
        // An embedded object brings the indicators of all its attributes, in place of the two
        // bytes of a single value.
        indicators = own->IndicatorSize;
    }
    if (!isDirect) {
        const uint16_t t = a.DataType;
        const bool isAddress = t == fdtString || t == fdtWideString || t == fdtReference || t == fdtArray ||
                               t == fdtTable || (t >= fdtOraBlob && t <= fdtCFile) ||
                               (t >= fdtTimeStamp && t <= fdtIntervalDS);
        aligned = startsLevel || isAddress || a.SubDataType == fdtBinaryFloat || a.SubDataType == fdtBinaryDouble;
        int32_t step = aligned ? 8 : 1;
        // The offsets within an embedded object were counted from zero, so it must itself begin at
        // a multiple of 8 if any of its parts were padded. One held by handle begins at a multiple
        // of 4.
        if (t == fdtObject) step = std::max(step, a.IsEmbedded ? (own->isAligned_ ? 8 : 1) : 4);
        // Remembered for the whole type, so that types which embed this one align it in turn.
        isAligned_ |= step > 1;
        // Rounds up to the next multiple: 30 with a step of 8 becomes 32, and a step of 1 changes
        // nothing.
        DataSize = (DataSize + step - 1) / step * step;
    }
    // Taken after the padding and before the sizes grow; DataSize and IndicatorSize are at the
    // same time the totals so far and the place of the next attribute.
    a.Offset = DataSize;
    a.IndicatorOffset = IndicatorSize;
    DataSize += size;
    IndicatorSize += indicators;
}

}  // namespace lumaris
