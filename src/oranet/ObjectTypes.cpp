// The server describes a type in two ways: with a descriptor segment that lists the kinds
// of its attributes, and in its dictionary, which has the names.
//
// A descriptor segment (integers big-endian):
//
//   4 | 1 | V | 2 | N (2) | 1: FF of an opaque type
//   P: 1 | 2 | M (4) | entries
//   above V 2, at P + M + 2N + 2: a byte with NotFinal in bit 0, a byte that isn't 1 when
//   images need a prefix
//
// An entry is its kind and what belongs to it: see TEntry.
#include "oranet/ObjectTypes.h"

#include <algorithm>
#include <span>

#include "base/Text.h"
#include "oranet/NetErrors.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Queries.h"
#include "oranet/Statement.h"
#include "oravalues/CharsetIds.h"
#include "oravalues/Number.h"

namespace lumaris {

using namespace oci;

namespace {

constexpr int UnsupportedType = 3115;
// Bounds two recursions: embedded objects within one descriptor (TShapeReader) and types that are
// described while others are under way (TNetTypeCache::Describe). Both test with >, so level 100
// still passes and 101 raises instead of using up the stack.
constexpr int DeepestNesting = 100;

// Collects an output value of any length. Each piece goes behind the last one, which turns
// out to be as long as `Length` says.
struct TImage {
    // Usually longer than what came, since Take makes room for a whole piece ahead. Only View
    // knows where the data ends.
    TBytes Bytes;
    size_t Used = 0;
    uint32_t Length = 0;
    int16_t Indicator = -1;

    TByteView View() const { return {Bytes.data(), Used + Length}; }

    // Called before each piece, so it first closes the one before. With pieces of 32768, 32768 and
    // 100 bytes, Used goes 0, 32768, 65536 and Length ends at 100: View then has 65636 bytes. The
    // pointers handed out lead into the TImage itself, which therefore has to stay in place until
    // the call is over.
    static int32_t Take(void* context, void*, uint32_t, uint32_t, void** buffer, uint32_t** length, uint8_t* piece,
                        void** indicator, uint16_t**) {
        constexpr uint32_t pieceSize = 32768;
        auto& image = *static_cast<TImage*>(context);
        image.Used += image.Length;
        // May move the buffer, which is why its address is handed out anew for each piece.
        image.Bytes.resize(image.Used + pieceSize);
        // The room on the way in; the receiver overwrites it with the number of bytes that it
        // stored.
        image.Length = pieceSize;
        *buffer = &image.Bytes[image.Used];
        *length = &image.Length;
        *indicator = &image.Indicator;
        *piece = PieceNext;
        return ContinueCode;
    }
};

// ---------------------------------------------------------------- the descriptor segment

// The kinds of entries, and what follows each.
enum TEntry : uint8_t {
    EntryFixedText = 1,  // size (2), character set form, character set (2)
    EntryDate = 2,
    EntryNumber3 = 3,  // precision, scale; so for 4 and 6
    EntryNumber4 = 4,
    EntryFloat = 5,  // precision
    EntryNumber6 = 6,
    EntryText = 7,  // as for EntryFixedText
    EntryInteger = 8,
    EntryRef = 9,
    EntryRaw = 19,        // size (2)
    EntryTimeStamp = 21,  // precision; so for the other two
    EntryTimeStampTZ = 23,
    EntryInterval = 24,    // which, precision of the leading field, precision of the fraction
    EntryStructure = 27,   // a type that stands by itself: 4 bytes, which
    EntryCollection = 28,  // 4 bytes, element limit (4), which; the next entry is the element
    EntryClob = 29,
    EntryBlob = 30,
    EntryBFile = 31,
    EntryTimeStampLTZ = 33,
    EntryBinaryFloat = 37,
    EntryObject = 39,  // an embedded one: its own list
    EntryEnd40 = 40,   // 40 and 42 end a list, 43 and 44 mean nothing here
    EntryEnd42 = 42,
    EntrySkip43 = 43,
    EntrySkip44 = 44,  // a byte
    EntryBinaryDouble = 45,
};

// Turns a descriptor segment into the attributes of a type, in one pass from front to back.
// Attributes becomes a flat list in which an embedded object is followed directly by its own
// attributes; TopAttributes points at those of the outermost level only.
class TShapeReader {
public:
    using TList = std::vector<std::unique_ptr<TNetTypeAttribute>>;

    TShapeReader(TByteView segment, TNetObjectType& type, int charset) : in_(segment), type_(type), charset_(charset) {}

    // The order is fixed by the reader's position: the element of a collection stands behind the
    // list, so ReadSingle has to run before the rest is skipped. The header takes 11 bytes, so P
    // is 11; with M = 40 and N = 1 the two bytes at the end start at 11 + 40 + 2 + 2 = 55.
    void Read() {
        in_.Skip(5);
        uint8_t version = in_.U8();
        in_.Skip(2);
        auto methods = int16_t(in_.U16BE());
        if (in_.U8() == 255) type_.Flags |= TNetObjectType::OpaqueHeader;
        size_t body = in_.Position();
        in_.Skip(3);
        uint32_t size = in_.U32BE();
        ReadList(type_.Attributes, &type_.TopAttributes);
        type_.TypeCode = CodeObject;
        if (type_.TopAttributes.size() == 1) ReadSingle();
        if (version <= 2) return;

        int64_t end = int64_t(body) + size + 2 * methods + 2;
        // The subtraction below is unsigned: an end that lies before the position would turn into
        // a huge skip. The sum is made in 64 bits so that a large M can't wrap around and pass
        // this test.
        if (end < int64_t(in_.Position())) throw EError("Unexpected end of data");
        in_.Skip(size_t(end) - in_.Position());
        if (in_.U8() & 1) type_.Flags |= TNetObjectType::NotFinal;
        // Anything but 1 asks for the prefix, 0 included.
        if (in_.U8() != 1) type_.Flags |= TNetObjectType::PrefixNeeded;
    }

private:
    // Opaque types and collections stand in the list as its only entry.
    void ReadSingle() {
        TNetTypeAttribute& only = *type_.TopAttributes[0];
        // Both conditions are needed: an object type may have a single attribute that is opaque,
        // and it stays an object when the header doesn't have the mark.
        if (only.TypeCode == CodeOpaque && type_.Flags & TNetObjectType::OpaqueHeader) {
            type_.TypeCode = CodeOpaque;
        } else if (only.DataType == KindVArray || only.DataType == KindNestedTable) {
            type_.TypeCode = CodeCollection;
            TList element;
            // ReadList has consumed the end mark of the list, so this reads the entry behind it.
            // Another end mark here means that there is no element to describe.
            if (!ReadEntry(element, nullptr)) throw EDBError(UnsupportedType, "Unsupported data type");
            type_.Element = std::move(element[0]);
            // From here on the element's DataType tells which kind of collection it is in, while
            // its TypeCode still tells what the element is. AttrCollectionTypeCode and the limit
            // of a VARRAY are read from the element, as the entry of the collection goes away
            // below.
            type_.Element->DataType = only.DataType;
            type_.Element->ElementLimit = only.ElementLimit;
        } else {
            return;
        }
        // This list only points into Attributes, so the two have to be cleared together. `only` is
        // gone after that.
        type_.TopAttributes.clear();
        type_.Attributes.clear();
    }

    void ReadList(TList& list, std::vector<TNetTypeAttribute*>* top) {
        while (ReadEntry(list, top)) {}
    }

    // False at the end of the list.
    bool ReadEntry(TList& list, std::vector<TNetTypeAttribute*>* top) {
        // Marks without meaning may stand in front of an entry in any number; they are passed over
        // here so that the list gets real attributes only.
        uint8_t kind;
        for (;;) {
            kind = in_.U8();
            if (kind == EntryEnd40 || kind == EntryEnd42) return false;
            if (kind == EntrySkip44) in_.Skip(1);
            else if (kind != EntrySkip43) break;
        }
        // Entered before its content is read: this puts an embedded object in front of its own
        // attributes, which InnerCount and EmbedsWhole rely on.
        list.push_back(std::make_unique<TNetTypeAttribute>(&type_));
        // Refers to the object and not to its place in the vector, so it stays good while ReadList
        // below makes the same list grow.
        TNetTypeAttribute& a = *list.back();
        if (top) top->push_back(&a);
        // Sets both codes alike. Sizes of texts and RAW have to be written after this or stay
        // untouched by it; see SetTypeCode.
        auto set = [&](uint16_t code) { a.SetTypeCode(a.DataType = code); };
        auto setWithPrecision = [&](uint16_t code) {
            set(code);
            a.FsPrecision = in_.U8();
        };
        switch (kind) {
            case EntryFixedText: ReadText(a, TypeFixedChar, CodeNChar); break;
            case EntryDate: set(TypeDate); break;
            case EntryNumber3:
            case EntryNumber4:
            case EntryNumber6:
                set(CodeNumber);
                a.Precision = in_.U8();
                a.Scale = int8_t(in_.U8());
                break;
            case EntryFloat:
                set(TypeFloat);
                a.Precision = in_.U8();
                break;
            case EntryText: ReadText(a, TypeVarchar, CodeNVarchar); break;
            case EntryInteger: set(TypeInteger); break;
            case EntryRef: set(CodeRef); break;
            case EntryRaw:
                set(CodeRaw);
                a.DataSize = in_.U16BE();
                break;
            case EntryTimeStamp: setWithPrecision(TypeTimeStamp); break;
            case EntryTimeStampTZ: setWithPrecision(TypeTimeStampTZ); break;
            case EntryTimeStampLTZ: setWithPrecision(TypeTimeStampLTZ); break;
            case EntryInterval: {
                constexpr uint8_t yearToMonth = 7;
                uint8_t what = in_.U8();
                set(what == yearToMonth ? TypeIntervalYM : TypeIntervalDS);
                a.Precision = in_.U8();
                a.FsPrecision = in_.U8();
                break;
            }
            case EntryStructure: ReadReference(a); break;
            case EntryCollection: {
                constexpr uint8_t varray = 3;
                in_.Skip(4);
                a.ElementLimit = in_.U32BE();
                set(in_.U8() == varray ? KindVArray : KindNestedTable);
                break;
            }
            case EntryClob: set(TypeClob); break;
            case EntryBlob: set(TypeBlob); break;
            case EntryBFile: set(TypeBFile); break;
            case EntryBinaryFloat: set(TypeFloatColumn); break;
            case EntryObject: {
                set(CodeObject);
                // SetTypeCode has just chosen Instance, which is right for an object that stands
                // by itself. An embedded one has no slot: its attributes have theirs in the outer
                // object.
                a.Slot = TSlotKind::Embedded;
                if (++depth_ > DeepestNesting) throw EDBError(UnsupportedType, "Unsupported data type");
                // Counts everything below the object, deeper levels too. For a number, an object
                // of a text and a date, and a RAW, the list has five entries, the object at index
                // 1 has InnerCount 2, and there are three top attributes.
                size_t first = list.size();
                ReadList(list, nullptr);
                a.InnerCount = uint32_t(list.size() - first);
                --depth_;
                break;
            }
            case EntryBinaryDouble: set(TypeDoubleColumn); break;
            default: throw EDBError(UnsupportedType, "Unsupported data type");
        }
        return true;
    }

    // DataSize is in bytes, CharSize in characters: 40 bytes are 20 national characters, or 10 in
    // a character set of up to 4 bytes each. An entry without a character set uses that of the
    // database, and a width below 1 counts as 1 to keep the division valid.
    void ReadText(TNetTypeAttribute& a, uint16_t code, uint16_t nationalCode) {
        a.DataType = code;
        a.DataSize = in_.U16BE();
        a.CharsetForm = in_.U8() & 127;
        a.CharsetId = in_.U16BE();
        // Leaves the DataSize from above alone, since all codes that can come here have a String
        // slot.
        a.SetTypeCode(a.CharsetForm == FormNational ? nationalCode : code);
        a.CharUsed = a.CharsetForm == FormNational;
        int width = a.CharsetForm == FormNational ? 2 : GetMaxCharLength(a.CharsetId ? a.CharsetId : charset_);
        a.CharSize = uint16_t(a.DataSize / uint32_t(std::max(width, 1)));
    }

    // Types that stand by themselves. An object's slot has the handle of an instance.
    void ReadReference(TNetTypeAttribute& a) {
        in_.Skip(4);
        constexpr uint8_t opaque = 58, collection = 251;
        // The rest of the code goes by TypeCode. An object gets DataType CodeRef here but TypeCode
        // CodeObject, so DescribeChildTypes doesn't mistake it for a REF, whose TypeCode is
        // CodeRef.
        switch (in_.U8()) {
            case opaque:
                a.DataType = CodeOpaque;
                a.SetTypeCode(CodeOpaque);
                break;
            case collection:
                a.DataType = CodeObject;
                a.SetTypeCode(CodeCollection);
                break;
            default: a.DataType = CodeRef; a.SetTypeCode(CodeObject);
        }
    }

    TByteReader in_;
    TNetObjectType& type_;
    int charset_;
    int depth_ = 0;
};

// Decides how a value is kept in memory. A code that isn't listed gets None and so takes no room.
// Embedded never comes from here: the reader sets it afterwards.
TSlotKind SlotOf(uint16_t code) {
    switch (code) {
        case CodeNumber:
        case TypeInteger:
        case TypeFloat:
        case CodeDecimal:
        case CodeDouble: return TSlotKind::Number;
        case TypeDate: return TSlotKind::Date;
        case TypeFloatColumn: return TSlotKind::Float;
        case TypeDoubleColumn: return TSlotKind::Double;
        case TypeChar:
        case TypeVarchar:
        case TypeFixedChar:
        case CodeRaw:
        case CodeNChar:
        case CodeNVarchar: return TSlotKind::String;
        case TypeClob:
        case TypeBlob:
        case TypeBFile:
        case TypeCFile:
        case CodeNClob: return TSlotKind::Lob;
        case TypeTimeStamp:
        case TypeTimeStampTZ:
        case TypeTimeStampLTZ: return TSlotKind::DateTime;
        case TypeIntervalYM:
        case TypeIntervalDS: return TSlotKind::Interval;
        case CodeOpaque:
        case CodeObject:
        case CodeRef:
        case CodeCollection:
        case KindVArray:
        case KindNestedTable: return TSlotKind::Instance;
        default: return TSlotKind::None;
    }
}

}  // namespace

// ---------------------------------------------------------------- attributes

uint32_t TNetTypeAttribute::ValueSize() const {
    // The default covers doubles, dates and everything that is kept as a handle. Handles are
    // loaded from slots as void*, so a pointer has to fit into 8 bytes.
    switch (Slot) {
        case TSlotKind::Number: return sizeof(TOCINumberValue);
        case TSlotKind::Float: return 4;
        case TSlotKind::None:
        case TSlotKind::Embedded: return 0;
        default: return 8;
    }
}

uint16_t TNetTypeAttribute::LobType() const { return TypeCode == CodeNClob ? uint16_t(TypeClob) : TypeCode; }

// Means something only for attributes with a DateTime or Interval slot: any code that isn't named
// here comes out as a day to second interval.
int TNetTypeAttribute::DescriptorType() const {
    switch (TypeCode) {
        case TypeTimeStamp: return DescriptorTimeStamp;
        case TypeTimeStampTZ: return DescriptorTimeStampTZ;
        case TypeTimeStampLTZ: return DescriptorTimeStampLTZ;
        case TypeIntervalYM: return DescriptorIntervalYM;
        default: return DescriptorIntervalDS;
    }
}

void TNetTypeAttribute::SetTypeCode(uint16_t code) {
    TypeCode = code;
    // Has to be set before DataSize, because ValueSize goes by it. Texts and RAW keep the DataSize
    // that they had, which is their declared length and not that of the slot.
    Slot = SlotOf(code);
    if (Slot != TSlotKind::String) DataSize = ValueSize();
}

// A REF takes an object type, just as an object does. The default stands for collections, so this
// may only be asked of attributes that refer to a type.
bool TNetTypeAttribute::CanHold(const TNetObjectType& type) const {
    switch (TypeCode) {
        case CodeObject:
        case CodeRef: return type.TypeCode == CodeObject;
        case CodeOpaque: return type.TypeCode == CodeOpaque;
        default: return type.TypeCode == CodeCollection;
    }
}

int32_t TNetTypeAttribute::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrTypeCode: Store<uint16_t>(value, TypeCode); return Success;
        case AttrNumElems: Store<uint32_t>(value, ElementLimit); return Success;
        // Null for plain attributes, and for others until DescribeChildTypes or SetOpenTypes has
        // found their type.
        case AttrTypeDescriptor: Store<void*>(value, ObjectType ? ObjectType->GetHandle() : nullptr); return Success;
        default: return TNetParam::GetAttribute(value, size, attribute, error);
    }
}

int32_t TNetObjectType::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrName:
        case AttrTypeName: return ReturnText(Environment(), value, size, Name);
        case AttrSchemaName: return ReturnText(Environment(), value, size, Schema);
        case AttrSupertypeSchema: return ReturnText(Environment(), value, size, SupertypeSchema);
        case AttrSupertypeName: return ReturnText(Environment(), value, size, SupertypeName);
        case AttrTypeCode: Store<uint16_t>(value, TypeCode); break;
        case AttrCollectionTypeCode: Store<uint16_t>(value, Element ? Element->DataType : 0); break;
        case AttrCollectionElement: Store<void*>(value, Element ? Element->GetHandle() : nullptr); break;
        case AttrNumTypeAttrs: Store<uint16_t>(value, uint16_t(TopAttributes.size())); break;
        // The type serves as the list of its own attributes: ParamGet on this same handle returns
        // the single ones.
        case AttrListTypeAttrs: Store<void*>(value, GetHandle()); break;
        case AttrIsFinalType: Store<uint8_t>(value, Flags & NotFinal ? 0 : 1); break;
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
    return Success;
}

// Positions start at 1 and count top attributes. Position 0 and those past the end give a null
// handle and NoData, which lets a caller loop until then.
int32_t TNetObjectType::ParamGet(TNetErrorHandle*, void** param, uint32_t position) {
    bool exists = position > 0 && position <= TopAttributes.size();
    *param = exists ? TopAttributes[position - 1]->GetHandle() : nullptr;
    return exists ? Success : NoData;
}

// The index counts in the flat list, as Slot and Indicator of TNetADTInstance expect it. It
// differs from the position in TopAttributes for whatever comes after an embedded object. Names
// are compared exactly, case included.
int TNetObjectType::IndexOfAttribute(std::string_view name) const {
    for (size_t i = 0; i < Attributes.size(); ++i)
        if (Attributes[i]->Name == name) return int(i);
    return -1;
}

// True when the attributes of `other` are the first ones of `type`, which may have more. A pair
// that is already being compared counts as alike: that ends the recursion for types that lead back
// to themselves, and a real difference still shows in the comparison that is under way.
static bool BeginAlike(const TNetObjectType& type, const TNetObjectType& other,
                       std::vector<std::pair<const TNetObjectType*, const TNetObjectType*>>& seen) {
    const std::pair pair(&type, &other);
    if (&type == &other || std::ranges::find(seen, pair) != seen.end()) return true;
    seen.push_back(pair);  // types that were made anew may lead back here
    const auto isAlike = [&](const auto& a, const auto& b) {
        if (a->Name != b->Name || a->TypeCode != b->TypeCode || a->Slot != b->Slot || a->InnerCount != b->InnerCount)
            return false;
        // What a REF leads to isn't part of the value.
        return b->TypeCode == CodeRef || !b->ObjectType ||
               (a->ObjectType && BeginAlike(*a->ObjectType, *b->ObjectType, seen));
    };
    // The size is tested first because first() below may not ask for more attributes than there
    // are.
    if (type.TypeCode != other.TypeCode || type.Attributes.size() < other.Attributes.size()) return false;
    if (other.Element && !(type.Element && isAlike(type.Element, other.Element))) return false;
    // equal passes the attribute of `other` first, so the lambda swaps the two: isAlike isn't
    // symmetric and wants the one of `type` in front.
    return std::ranges::equal(other.Attributes, std::span(type.Attributes).first(other.Attributes.size()),
                              [&](const auto& b, const auto& a) { return isAlike(a, b); });
}

// Works in one direction: a type with attributes A, B, C begins like one with A, B, but not the
// other way round.
bool TNetObjectType::BeginsLike(const TNetObjectType& other) const {
    std::vector<std::pair<const TNetObjectType*, const TNetObjectType*>> seen;
    return BeginAlike(*this, other, seen);
}

// ---------------------------------------------------------------- describing

void TNetObjectType::ParseShape(TByteView segment, int databaseCharset) {
    TShapeReader(segment, *this, databaseCharset).Read();
    DataSize = 0;
    // Slots follow each other without padding. After a 4-byte float at 0, an embedded object gets
    // offset 4 and size 0, its first attribute, a date, also offset 4, and what follows that 12.
    // Slots may thus be unaligned, and the sum is the size of a whole value.
    for (auto& attribute : Attributes) {
        attribute->Offset = DataSize;
        DataSize += attribute->ValueSize();
    }
}

void TNetObjectType::ReadTypeShape(TNetSvcCtx& svc, TNetErrorHandle* error) {
    // Noted now, since ReadNames fills in Name. Callers set either Name or Oid; the server's
    // procedure wants a name, so an OID is looked up first.
    const bool byOid = Name.empty();
    if (byOid) ReadNames(svc, error);
    bool bindSchema = !Schema.empty() || svc.GetServerVersionNumber(error) > 9999;
    TNetStmt statement(svc.Env());
    statement.SvcCtx = &svc;
    // Names and bind calls go strictly in the order of the placeholders. When the schema isn't
    // bound, "2" is left out and all that follows moves up: the type's name is then bound at
    // position 2 instead of 3.
    std::vector<std::string> names{"1", "2", "3", "4", "5", "6", "7"};
    if (!bindSchema) names.erase(names.begin() + 1);
    statement.PrepareBlock(Format("begin :1 := sys.dbms_pickler.get_type_shape(%s,:3,:4,:5,:6,:7); end;",
                                  bindSchema ? ":2" : "SYS_CONTEXT('USERENV','CURRENT_SCHEMA')"),
                           names);

    int32_t result = 0;
    int16_t isNull[3] = {-1, -1, -1};  // what the call is to fill
    uint16_t oidLength = 0;
    // Now a buffer for the answer: the OID that a caller gave is overwritten, so ReadNames had to
    // use it before this. It may not be resized until Execute is done.
    Oid.assign(16, 0);
    uint32_t position = 0;
    auto bind = [&](TNetBuffers buffers) {
        TNetParam* param = nullptr;
        CheckNetStatus(statement.BindByPos(error, ++position, buffers, &param), error);
        return param;
    };
    auto out = [&](uint16_t type, void* value, int32_t size, int16_t& indicator) {
        return TNetBuffers{.DataType = type,
                           .Value = static_cast<uint8_t*>(value),
                           .ValueSize = size,
                           .Indicators = reinterpret_cast<uint8_t*>(&indicator)};
    };
    bind(out(TypeInteger, &result, sizeof result, isNull[0]));
    if (bindSchema) bind(TNetBuffers::TextToSend(Schema));
    bind(TNetBuffers::TextToSend(Name));
    TNetBuffers oid = out(TypeRaw, Oid.data(), int32_t(Oid.size()), isNull[1]);
    oid.Lengths = reinterpret_cast<uint8_t*>(&oidLength);
    bind(oid);
    bind(out(TypeInteger, &Version, sizeof Version, isNull[2]));
    TImage images[2];
    // The procedure has two long output parameters and both must be bound, though only the first,
    // the descriptor segment, is used.
    for (TImage& image : images) {
        TNetParam* param = bind({.DataType = TypeLongRaw, .ValueSize = 0x7FFFFFFF});
        param->OutContext = &image;
        param->OutCallback = reinterpret_cast<void*>(&TImage::Take);
    }
    CheckNetStatus(statement.Execute(error, 1), error);
    // A type that can't be found shows in the result or in an OID that wasn't filled, not
    // necessarily as an error of Execute.
    if (result != 0 || oidLength != Oid.size())
        throw EDBError(ErrorObjectNotFound, Format("Object %s.%s does not exist.", Schema, Name));
    ParseShape(images[0].View(), svc.Agreed().ServerCharsetId);
    // The names as the dictionary has them: those asked for may be a synonym's.
    if (!byOid) ReadNames(svc, error);
}

// REQUIRES Oid. Overwrites Schema and Name, so GetTypeByName makes its key from what was asked
// before it calls this.
void TNetObjectType::ReadNames(TNetSvcCtx& svc, TNetErrorHandle* error) {
    TNetBuffers oid{.DataType = TypeRaw, .Value = Oid.data(), .ValueSize = int32_t(Oid.size())};
    auto rows = QueryTexts(svc, error,
                           "SELECT OWNER, TYPE_NAME, SUPERTYPE_OWNER, SUPERTYPE_NAME FROM SYS.ALL_TYPES WHERE "
                           "TYPE_OID = :1",
                           {oid}, 4);
    if (rows.empty()) RaiseNoDataFound();
    Schema = rows[0][0];
    Name = rows[0][1];
    SupertypeSchema = rows[0][2];
    SupertypeName = rows[0][3];
}

template <class F>
void TNetObjectType::SetReferencedType(TNetErrorHandle* error, TNetTypeAttribute& attribute, const std::string& schema,
                                       const std::string& name, const std::string& oid, F&& fits) {
    // When a type was altered since it was described, so may those be that it is made of.
    const bool isAltered = std::ranges::any_of(
        Cache.types_, [this](const auto& other) { return other.get() != this && other->Oid == Oid; });
    // The first round takes the type from the cache if it is there, the second has it described
    // again. A cached type passes only when its OID is the one that the dictionary gave, or none
    // was given, and it fits; after the second round only the fit counts.
    for (bool anew : {false, true}) {
        TNetObjectType& type = Cache.GetTypeByName(schema, name, error, anew);
        // Set before fits() is asked, because the callers' lambdas look at attribute.ObjectType.
        attribute.ObjectType = &type;
        attribute.TypeOid = type.Oid;
        // One that was made anew has another OID.
        const bool isLatest = anew || (!isAltered && (oid.empty() || oid == ToHex(type.Oid.data(), type.Oid.size())));
        if (isLatest && fits()) return;
    }
    throw EError(
        Format("Type %s.%s doesn't fit attribute %s of type %s.%s", schema, name, attribute.Name, Schema, Name));
}

// A column for a query of attributes or elements: the OID that their type has now, or NULL. MAX makes
// sure that it is one value.
static std::string TypeOidOf(std::string_view kind) {
    // For "ATTR" this compares with A.ATTR_TYPE_OWNER and A.ATTR_TYPE_NAME. A is the table of the
    // outer query, so whoever uses this has to give it that alias.
    return Format(
        "(SELECT MAX(RAWTOHEX(T.TYPE_OID)) FROM SYS.ALL_TYPES T WHERE T.OWNER = A.%s_TYPE_OWNER AND "
        "T.TYPE_NAME = A.%s_TYPE_NAME)",
        kind, kind);
}

// Whether an embedded object has the attributes here that its own type lists.
bool TNetObjectType::EmbedsWhole(size_t attribute) const {
    // REQUIRES the attribute's ObjectType. Compares the InnerCount entries behind the object with
    // the flat list of its type, number included. They differ when the two were described at
    // different times; SetReferencedType then describes the type again.
    const TNetTypeAttribute& object = *Attributes[attribute];
    return std::ranges::equal(
        std::span(Attributes).subspan(attribute + 1, object.InnerCount), object.ObjectType->Attributes,
        [](const auto& a, const auto& b) { return a->Slot == b->Slot && a->InnerCount == b->InnerCount; });
}

// REQUIRES the names from ReadTypeShape, and that the type is entered in the cache: an attribute
// may lead back to it, and would otherwise have it described without end. May describe further
// types, which come here in turn.
void TNetObjectType::DescribeChildTypes(TNetSvcCtx& svc, TNetErrorHandle* error) {
    auto isStructured = [](const TNetTypeAttribute& attribute) {
        return attribute.Slot == TSlotKind::Instance || attribute.Slot == TSlotKind::Embedded;
    };
    if (TypeCode == CodeObject && !TopAttributes.empty()) {
        auto rows =
            QueryTexts(svc, error,
                       "SELECT ATTR_NAME, ATTR_TYPE_OWNER, ATTR_TYPE_NAME, CHARACTER_SET_NAME, " + TypeOidOf("ATTR") +
                           " FROM SYS.ALL_TYPE_ATTRS A WHERE OWNER = :1 AND TYPE_NAME = :2 ORDER BY ATTR_NO",
                       {TNetBuffers::TextToSend(Schema), TNetBuffers::TextToSend(Name)}, 5);
        if (rows.size() < TopAttributes.size()) RaiseNoDataFound();
        // `i` counts top attributes, as the dictionary does, and `place` is the same attribute in
        // the flat list. With three of them, the second embedding two others, `place` is 0, 1, 4.
        for (size_t i = 0, place = 0; i < TopAttributes.size(); place += 1 + TopAttributes[i++]->InnerCount) {
            TNetTypeAttribute& attribute = *TopAttributes[i];
            attribute.Name = rows[i][0];
            // REFs wait until the outermost type is done. Types may refer to each other in
            // circles, and this way a REF adds no nesting.
            if (attribute.TypeCode == CodeRef) {
                Cache.openRefs_.push_back({this, &attribute, rows[i][1], rows[i][2], rows[i][4]});
            } else if (isStructured(attribute)) {
                const bool isEmbedded = attribute.Slot == TSlotKind::Embedded;
                SetReferencedType(error, attribute, rows[i][1], rows[i][2], rows[i][4], [&] {
                    return attribute.CanHold(*attribute.ObjectType) && (!isEmbedded || EmbedsWhole(place));
                });
                // The dictionary's rows don't cover inner attributes, so each is paired with the
                // same one in the object's own type. Copying waits for SetOpenTypes, since a REF
                // among them has no type yet.
                for (uint32_t inner = 0; isEmbedded && inner < attribute.InnerCount; ++inner)
                    Cache.innerAttributes_.push_back(
                        {Attributes[place + 1 + inner].get(), attribute.ObjectType->Attributes[inner].get()});
            }
            // The entry of a CLOB in the descriptor has no character set form; only the dictionary
            // tells an NCLOB from a CLOB.
            if (attribute.TypeCode == TypeClob && rows[i][3] == "NCHAR_CS") attribute.CharsetForm = FormNational;
        }
    } else if (Element && isStructured(*Element)) {
        auto rows = QueryTexts(svc, error,
                               "SELECT ELEM_TYPE_OWNER, ELEM_TYPE_NAME, " + TypeOidOf("ELEM") +
                                   " FROM SYS.ALL_COLL_TYPES A WHERE OWNER = :1 AND TYPE_NAME = :2",
                               {TNetBuffers::TextToSend(Schema), TNetBuffers::TextToSend(Name)}, 3);
        if (rows.empty()) RaiseNoDataFound();
        if (Element->TypeCode == CodeRef) {
            Cache.openRefs_.push_back({this, Element.get(), rows[0][0], rows[0][1], rows[0][2]});
            return;
        }
        // Any type will do, because the element takes over its TypeCode right after.
        SetReferencedType(error, *Element, rows[0][0], rows[0][1], rows[0][2], [] { return true; });
        // An object in a collection always has an instance of its own.
        Element->SetTypeCode(Element->ObjectType->TypeCode);
    }
}

// ---------------------------------------------------------------- the cache

TNetTypeCache& TNetSvcCtx::Types() {
    // Shared because each instance holds the cache, too, and may outlive the session.
    if (!types_) types_ = std::make_shared<TNetTypeCache>(*this);
    return *types_;
}

void TNetSvcCtx::ForgetTypes() {
    // Comes before the reset: instances may keep the cache alive, and it can't be reached from
    // here afterwards.
    if (types_) types_->EndSession();
    types_.reset();
}

TNetSvcCtx& TNetTypeCache::Svc() const {
    // Types that are already known can still be found by name without a session; describing
    // another one ends here.
    if (!svc_) RaiseNotConnected();
    return *svc_;
}

// A type that was described again stays in the list next to the older one, which instances and
// other types may still point to.
TNetObjectType* TNetTypeCache::FindByOid(TByteView oid) const {
    // The latest first: it replaces the ones before.
    for (auto type = types_.rbegin(); type != types_.rend(); ++type)
        if (std::ranges::equal((*type)->Oid, oid)) return type->get();
    return nullptr;
}

// Types under construction are entered at once, for types that refer to themselves. When
// one fails, all that were begun with it go: they may refer to it.
template <class F>
TNetObjectType& TNetTypeCache::Describe(TNetErrorHandle* error, F&& body) {
    const size_t known = types_.size();
    // Only the outermost call can undo, so only it pays for a copy of the map.
    auto names = depth_ == 0 ? names_ : std::map<std::string, TNetObjectType*>();
    // Lives inside the try block, so it has counted down before the handler runs. That is how the
    // outermost call sees 0 there.
    struct TDepth {
        int& Value;
        explicit TDepth(int& value) : Value(value) { ++Value; }
        ~TDepth() { --Value; }
    };
    try {
        TDepth depth(depth_);
        if (depth_ > DeepestNesting) throw EDBError(UnsupportedType, "Unsupported data type");
        types_.push_back(std::make_unique<TNetObjectType>(*this, Svc().Env()));
        TNetObjectType& type = body(*types_.back());
        // depth_ is still 1 here, so types that the REFs bring in are described at depth 2. They
        // don't come here themselves but add their REFs to the list that SetOpenTypes is working
        // on.
        if (depth_ == 1) SetOpenTypes(error);
        return type;
    } catch (...) {
        // Inner calls only pass the error on. The outermost drops the open work, which points into
        // the new types, and then the types, so that no name leads to one that is gone.
        if (depth_ == 0) {
            openRefs_.clear();
            innerAttributes_.clear();
            names_ = std::move(names);
            types_.resize(known);
        }
        throw;
    }
}

void TNetTypeCache::SetOpenTypes(TNetErrorHandle* error) {
    while (!openRefs_.empty()) {  // each may bring others
        // Taken out of the list first: SetReferencedType may add to it and move its entries.
        const TOpenRef open = std::move(openRefs_.back());
        openRefs_.pop_back();
        open.Owner->SetReferencedType(error, *open.Ref, open.Schema, open.Name, open.Oid,
                                      [&] { return open.Ref->CanHold(*open.Ref->ObjectType); });
    }
    // Comes after the REFs, whose types are copied here, and goes from front to back. When A
    // embeds B and B embeds C, the pairs of B were entered before those of A, so an attribute of C
    // reaches B's list before A copies it from there.
    for (auto& [inner, own] : innerAttributes_) {
        inner->ObjectType = own->ObjectType;
        inner->TypeOid = own->TypeOid;
        inner->CharsetForm = own->CharsetForm;
    }
    innerAttributes_.clear();
}

// Under its name, and where the one stood that it replaces.
void TNetTypeCache::Enter(TNetObjectType& type) {
    // Reaches synonyms as well: each key that led to the replaced type now leads to the new one.
    for (auto& [name, known] : names_)
        if (known->Schema == type.Schema && known->Name == type.Name) known = &type;
    names_[type.Schema + "." + type.Name] = &type;
}

TNetObjectType& TNetTypeCache::GetTypeByName(const std::string& schema, const std::string& name, TNetErrorHandle* error,
                                             bool anew) {
    // Attributes lead back to this method while the lock is held, so mutex_ has to allow the same
    // thread to take it again.
    std::lock_guard lock(mutex_);
    auto keyOf = [](const std::string& owner, const std::string& type) {
        return owner.empty() ? type : owner + "." + type;
    };
    const std::string key = keyOf(schema, name);
    // The key is what was asked for, with or without a schema. One type may therefore be found
    // under several keys.
    if (auto found = names_.find(key); found != names_.end() && !anew) return *found->second;
    return Describe(error, [&](TNetObjectType& type) -> TNetObjectType& {
        type.Schema = schema;
        type.Name = name;
        type.ReadTypeShape(Svc(), error);
        // Also happens when `anew` asks for a type that hasn't changed: the known one is returned,
        // and pointers to it stay the same.
        for (auto& other : types_)  // the name was a synonym
            if (other.get() != &type && other->Oid == type.Oid && other->Version >= type.Version) {
                TNetObjectType* known = names_[key] = other.get();
                // Still the last one, since its attributes' types haven't been described yet.
                types_.pop_back();  // `type`, which FindByOid would find first
                return *known;
            }
        // Before DescribeChildTypes, so that a type that contains itself by way of a collection
        // finds this entry.
        Enter(type);
        names_[key] = &type;
        type.DescribeChildTypes(Svc(), error);
        return type;
    });
}

TNetObjectType& TNetTypeCache::GetTypeByOid(TByteView oid, TNetErrorHandle* error, int32_t version) {
    std::lock_guard lock(mutex_);
    TNetObjectType* known = FindByOid(oid);
    // An image may ask for a later version than the one known; the type is then described again.
    if (known && known->Version >= version) return *known;
    return Describe(error, [&](TNetObjectType& type) -> TNetObjectType& {
        type.Oid.assign(oid.begin(), oid.end());
        type.ReadTypeShape(Svc(), error);
        // When an image asks for version 3 and the server reports 2, 3 is kept. Otherwise each
        // further image like it would have the type described again.
        type.Version = std::max(type.Version, version);
        Enter(type);
        type.DescribeChildTypes(Svc(), error);
        return type;
    });
}

TNetObjectType& TNetTypeCache::GetOwn(TNetObjectType& other) {
    // Types belong to the cache of one session. One from another session is looked up here by
    // name, and has to have the same attributes in the same order, because values are found by
    // their place in that list.
    if (&other.Cache == this) return other;
    TNetErrorHandle error(Svc().Env());
    TNetObjectType& own = GetTypeByName(other.Schema, other.Name, &error);
    const auto isAlike = [](const auto& a, const auto& b) { return a->Name == b->Name && a->TypeCode == b->TypeCode; };
    if (own.TypeCode != other.TypeCode || !std::ranges::equal(own.Attributes, other.Attributes, isAlike))
        throw EError(Format("Type %s.%s is another one in this session", other.Schema, other.Name));
    return own;
}

}  // namespace lumaris
