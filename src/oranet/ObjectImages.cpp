// An image is a flag byte, 1, its whole length, and what the kind of value asks for. All
// integers are big-endian. A length up to 245 is one byte, a larger one FE and 4 bytes; FF
// stands for NULL.
//
//   object      prefix segment unless NoPrefix, the attributes in order
//   collection  1, 1, a flag byte, the number of elements, the elements
//   opaque      the value's own bytes
//
// A plain value is a length and its bytes; a structured one a length and its image. An
// embedded object is just its attributes, or FD for NULL. FC and a byte may introduce it, so that one
// that begins with a NULL object doesn't look like NULL. What the byte says isn't known: such a value
// is read, but not written.
#include "oranet/ObjectImages.h"

#include <algorithm>

#include "base/Text.h"
#include "oranet/BinaryFloat.h"
#include "oranet/Descriptors.h"
#include "oranet/NetErrors.h"
#include "oranet/NetString.h"
#include "oranet/NetText.h"
#include "oranet/ObjectInstances.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

using namespace oci;

namespace {

// The first byte of an image. The writers here set Version81 in each image, so an object begins
// with 128 when it has a prefix segment and with 132 when it has none.
enum TFlag : uint8_t { Opaque = 1, NoPrefix = 4, Collection = 8, Degenerate = 16, Version81 = 128 };
// All of these lie above LongestShort, so a first byte tells a marker from a short length without
// looking further.
enum TMarker : uint8_t { EmbeddedStart = 252, EmbeddedNull = 253, LongLength = 254, NullValue = 255 };
// Kept as positive numbers; RaiseFault negates them for the exception, and the text shows them as
// they stand here.
enum TFault { EndOfData = 99, BadValue = 17000, NoCollection = 17001, TooManyElements = 17002 };

// 245 is written as the single byte F5, 246 as FE 00 00 00 F6.
constexpr uint32_t LongestShort = 245;
constexpr size_t OidSize = 16;
constexpr int UnsupportedType = 3115;

// BadValue, for example, becomes an EDBError with code -17000 and the text "Net error 17000: ...".
// Since it doesn't return, callers need no value or branch after it.
[[noreturn]] void RaiseFault(TFault code) {
    throw EDBError(-code, Format("Net error %d: the image of an object is damaged", int(code)));
}

// ---------------------------------------------------------------- bytes

class TNetPickleReader {
public:
    // The reader copies nothing: it narrows a view from the front. What Bytes gives out points
    // into the caller's buffer and must not outlive it.
    explicit TNetPickleReader(TByteView data) : data_(data) {}

    size_t Left() const { return data_.size(); }
    // The check comes before the view is touched, so a wrong length from the image can't reach
    // past the end. Fields of fixed size report EndOfData, while a length that promises too much
    // reports BadValue by default.
    TByteView Bytes(size_t count, TFault fault = BadValue) {
        if (count > data_.size()) RaiseFault(fault);
        TByteView result = data_.first(count);
        data_ = data_.subspan(count);
        return result;
    }
    uint8_t Byte() { return Bytes(1, EndOfData)[0]; }
    // Leaves the byte unread. The comma expression gives both branches of the conditional a
    // uint8_t, though RaiseFault doesn't come back.
    uint8_t Peek() const { return data_.empty() ? RaiseFault(EndOfData), uint8_t() : data_[0]; }
    uint16_t UInt16() { return LoadBE<uint16_t>(Bytes(2, EndOfData).data()); }
    uint32_t UInt32() { return LoadBE<uint32_t>(Bytes(4, EndOfData).data()); }
    // False for NULL.
    bool Length(uint32_t& length) {
        // After a NULL, `length` holds the marker 255 and not a size, so it means something only
        // when the result is true.
        length = Byte();
        if (length == NullValue) return false;
        // FE 00 00 01 00 gives 256: the first byte is replaced by the four that follow it.
        if (length > LongestShort) length = UInt32();
        return true;
    }
    // For NULL `bytes` stays as it was. A length of 0 is no NULL here and gives an empty view;
    // ReadValue is what treats both alike.
    bool ByteString(TByteView& bytes) {
        uint32_t length;
        if (!Length(length)) return false;
        bytes = Bytes(length);
        return true;
    }

private:
    TByteView data_;
};

// Appends to a buffer that belongs to the caller. A nested instance gets a writer of its own on
// the same buffer, so positions are offsets in the whole buffer and not in one image.
class TNetPickleWriter {
public:
    explicit TNetPickleWriter(TBytes& target, int depth = 0) : Depth(depth), out_(target) {}

    // How deep the image is nested. WriteValue hands on one more for each structured value inside,
    // and AppendImage refuses to go too deep.
    const int Depth;

    size_t Position() const { return out_.size(); }
    void Byte(uint8_t value) { out_.push_back(value); }
    void UInt16(uint16_t value) { Byte(uint8_t(value >> 8)), Byte(uint8_t(value)); }
    void UInt32(uint32_t value) { UInt16(uint16_t(value >> 16)), UInt16(uint16_t(value)); }
    void Bytes(TByteView bytes) { out_.insert(out_.end(), bytes.begin(), bytes.end()); }
    void Length(size_t value) {
        if (value <= LongestShort) return Byte(uint8_t(value));
        Byte(LongLength);
        UInt32(uint32_t(value));
    }
    // A length that is known later: Patch fills it in.
    size_t Placeholder() {
        // The long form is taken whatever the length turns out to be, because its size must be
        // fixed before the value is written. The position returned is that of the four bytes
        // behind FE.
        Byte(LongLength);
        UInt32(0);
        return Position() - 4;
    }
    // `place` is an offset and not a pointer, since the buffer may have moved while the value was
    // appended.
    void Patch(size_t place, size_t value) { StoreBE<uint32_t>(&out_[place], uint32_t(value)); }
    TBytes& Target() { return out_; }

private:
    TBytes& out_;
};

// ---------------------------------------------------------------- objects and collections

void WriteValue(TNetSvcCtx& svc, TNetPickleWriter& out, const TNetTypeAttribute& attribute, const uint8_t* slot,
                TBytes& scratch) {
    // A plain value without content comes back as an empty view and is written as length 0, which
    // ReadValue takes for NULL.
    if (attribute.Slot != TSlotKind::Instance) {
        TByteView bytes = ScalarToImage(svc, attribute, slot, scratch);
        out.Length(bytes.size());
        return out.Bytes(bytes);
    }
    auto* instance = TNetSlots::Object<TNetObjectInstance>(slot);
    if (!instance) return out.Byte(NullValue);
    // A REF has no image header of its own: its bytes travel like those of a plain value. It must
    // be picked out here, as AppendImage has no branch for it.
    if (auto* ref = dynamic_cast<TNetRefInstance*>(instance)) {
        out.Length(ref->Image.size());
        return out.Bytes(ref->Image);
    }
    size_t place = out.Placeholder();
    instance->AppendImage(out.Target(), out.Depth + 1);
    // This length counts the nested image alone, without its own five bytes. With FE at 10,
    // `place` is 11; an image of 20 bytes ends at 35, and 35 - 11 - 4 gives 20.
    out.Patch(place, out.Position() - place - 4);
}

// An embedded object whose first attribute is a NULL object would look like NULL itself.
void CheckNullObject(const TNetObjectType& type, size_t attribute) {
    // Attributes are kept flat, the inner ones right behind the embedded object they belong to. So
    // the entry just before a NULL object is the object around it exactly when that NULL object is
    // its first attribute. Its FD would then stand where the reader looks for the marker of the
    // outer one.
    const TNetTypeAttribute* before = attribute > 0 ? type.Attributes[attribute - 1].get() : nullptr;
    if (!before || before->Slot != TSlotKind::Embedded || before->InnerCount == 0) return;
    const TNetObjectType& around = *before->ObjectType;
    throw EDBError(UnsupportedType,
                   Format("An object %s.%s can't be sent inside a %s.%s while its first attribute, %s, is NULL",
                          around.Schema, around.Name, type.Schema, type.Name, around.Attributes[0]->Name));
}

// A nested instance can be NULL in two ways besides the indicator passed in: there is no object in
// the slot, or the object itself says so. Any indicator other than 0 counts as NULL.
bool IsNull(const TNetTypeAttribute& attribute, int16_t indicator, const uint8_t* slot) {
    if (indicator != 0) return true;
    if (attribute.Slot != TSlotKind::Instance) return false;
    auto* instance = TNetSlots::Object<TNetObjectInstance>(slot);
    return !instance || instance->IsNull();
}

// Writes the header, the prefix segment if one is needed, and the attributes in their flat order.
// The length at `place` is filled in last and, unlike that of a nested value in WriteValue,
// includes the header from the flag byte on.
void WriteObject(TNetSvcCtx& svc, TNetPickleWriter& out, TNetADTInstance& instance) {
    const TNetObjectType& type = *instance.Type;
    const size_t start = out.Position();
    // A subtype's value may stand where one of the type above is expected.
    const bool prefix = type.Flags & TNetObjectType::PrefixNeeded || !(type.Flags & TNetObjectType::NotFinal) ||
                        type.Version > 1 || !type.SupertypeName.empty();
    // The prefix tells the reader the exact type by its OID. It is left out just for a type that
    // may have subtypes but has no supertype, is still at version 1 and doesn't ask for a prefix.
    out.Byte(prefix ? Version81 : Version81 | NoPrefix);
    out.Byte(1);
    size_t place = out.Placeholder();
    if (prefix) {
        constexpr uint8_t hasOid = 5, hasVersion = 16;
        TBytes version;
        // The version goes into a buffer of its own because the size of the segment stands before
        // it. Version 2 takes one byte, so the segment is 1 + 16 + 1 = 18 bytes long; without a
        // version it is 17.
        if (type.Version > 1) TNetPickleWriter(version).Length(uint32_t(type.Version));
        out.Length(1 + OidSize + version.size());
        out.Byte(type.Version > 1 ? hasOid | hasVersion : hasOid);
        out.Bytes(type.Oid);
        out.Bytes(version);
    }
    // One buffer for all attributes; each converted value is appended to the image before the next
    // one overwrites it.
    TBytes scratch;
    for (size_t i = 0; i < type.Attributes.size(); ++i) {
        const TNetTypeAttribute& attribute = *type.Attributes[i];
        const bool embedded = attribute.Slot == TSlotKind::Embedded;
        // An embedded object that isn't NULL writes nothing itself: the next turns of the loop
        // write its attributes, which follow it in the list.
        if (IsNull(attribute, *instance.Indicator(i), instance.Slot(i))) {
            if (embedded) CheckNullObject(type, i);
            out.Byte(embedded ? EmbeddedNull : NullValue);
            // The inner attributes of a NULL object have no bytes in the image, so they are passed
            // over. With InnerCount 2 at index 3 the loop goes on at 6.
            i += attribute.InnerCount;
        } else if (!embedded) {
            WriteValue(svc, out, attribute, instance.Slot(i), scratch);
        }
    }
    // An object without prefix whose single plain attribute is NULL reads 84 01 FE 00 00 00 08 FF:
    // eight bytes, counted from the flag byte.
    out.Patch(place, out.Position() - start);
}

// Built like an object, but the elements come one after another with no embedded form: a NULL one
// is FF whatever its kind.
void WriteCollection(TNetSvcCtx& svc, TNetPickleWriter& out, TNetCollectionInstance& instance) {
    const size_t start = out.Position();
    out.Byte(Version81 | Collection);
    out.Byte(1);
    size_t place = out.Placeholder();
    // A prefix segment of length 1 with the byte 1 in it, then the flag byte. An empty collection
    // is therefore 88 01 FE 00 00 00 0B 01 01 00 00, eleven bytes.
    for (uint8_t byte : {1, 1, 0}) out.Byte(byte);
    out.Length(instance.GetCount());
    TBytes scratch;
    for (size_t i = 0; i < instance.GetCount(); ++i) {
        if (IsNull(instance.Element(), *instance.Indicator(i), instance.Slot(i))) out.Byte(NullValue);
        else WriteValue(svc, out, instance.Element(), instance.Slot(i), scratch);
    }
    out.Patch(place, out.Position() - start);
}

// Reads one attribute or element that isn't embedded and sets its indicator. A nested object or
// collection is not parsed here: SetImage keeps the bytes until they are unpacked.
void ReadValue(TNetSvcCtx& svc, TNetPickleReader& in, const TNetTypeAttribute& attribute, uint8_t* slot,
               int16_t& indicator) {
    TByteView bytes;
    const bool isNull = !in.ByteString(bytes) || bytes.empty();
    indicator = isNull ? -1 : 0;
    if (attribute.Slot != TSlotKind::Instance) {
        // A NULL leaves the slot of a plain value as it is; the indicator alone says that it
        // doesn't count.
        if (!isNull) ScalarFromImage(svc, attribute, bytes, slot);
        return;
    }
    auto* instance = TNetSlots::Object<TNetObjectInstance>(slot);
    // The bytes have been taken from the reader by now, so what follows is still found at the
    // right place when the slot has no object to receive them.
    if (!instance) return;
    if (isNull) instance->SetIndicator(-1);
    else if (auto* ref = dynamic_cast<TNetRefInstance*>(instance)) ref->SetRef(bytes);
    else instance->SetImage(bytes);
}

// Settles the type first and reads the attributes after that, since the list of attributes depends
// on the type.
void ReadObject(TNetSvcCtx& svc, TNetPickleReader& in, TNetADTInstance& instance, uint8_t flags) {
    if (!(flags & NoPrefix)) {
        constexpr uint8_t kindMask = 12, hasOid = 4;
        uint32_t size = 0;
        in.Length(size);
        // A reader of its own for the segment: whatever it holds behind the OID, such as a
        // version, is skipped, because `in` already stands at the first attribute.
        TNetPickleReader prefix(in.Bytes(size));
        // The bytes that WriteObject puts here, 5 and 21, both give 4 under the mask 12, so the
        // OID is read in either case.
        if ((prefix.Byte() & kindMask) == hasOid) {
            TByteView oid = prefix.Bytes(OidSize);
            // The value may be of another type than the declared one, such as a subtype. It is
            // accepted only if it begins like the expected type; ChangeType then frees the old
            // slots and makes those of the new type, so it must come before any attribute is read.
            if (!std::ranges::equal(oid, instance.Type->Oid)) {
                TNetErrorHandle error(svc.Env());
                TNetObjectType& type = instance.Type->Cache.GetTypeByOid(oid, &error);
                if (!type.BeginsLike(*instance.Type)) RaiseFault(BadValue);
                instance.ChangeType(type);
            }
        }
    }
    const auto& attributes = instance.Type->Attributes;
    for (size_t i = 0; i < attributes.size(); ++i) {
        const TNetTypeAttribute& attribute = *attributes[i];
        if (attribute.Slot != TSlotKind::Embedded) {
            ReadValue(svc, in, attribute, instance.Slot(i), *instance.Indicator(i));
            continue;
        }
        // The byte is only looked at: unless it is a marker, it already belongs to the first inner
        // attribute, which the next turn of the loop reads.
        const uint8_t marker = attribute.InnerCount ? in.Peek() : 0;
        *instance.Indicator(i) = marker == EmbeddedNull ? -1 : 0;
        // FC and the byte behind it are dropped, and the attributes follow. An FD after them then
        // belongs to the first inner object, not to this one.
        if (marker == EmbeddedStart) in.Bytes(2);
        if (marker != EmbeddedNull) continue;
        in.Byte();
        // Nothing in the image stands for the attributes inside a NULL object, so they are marked
        // NULL here and `i` moves past them, as in WriteObject.
        for (uint32_t inner = attribute.InnerCount; inner > 0; --inner) *instance.Indicator(++i) = -1;
    }
}

void ReadCollection(TNetSvcCtx& svc, TNetPickleReader& in, TNetCollectionInstance& instance, uint8_t flags) {
    // One of the two bits must be set. With Degenerate the reading ends after the prefix segment,
    // and the collection stays empty.
    if (!(flags & (Collection | Degenerate))) RaiseFault(NoCollection);
    uint32_t size = 0, count = 0;
    in.Length(size);
    in.Bytes(size);
    if (flags & Degenerate) return;
    in.Byte();
    in.Length(count);
    if (count > in.Left()) RaiseFault(BadValue);  // each takes a byte at least
    // The count comes from the image, so it is compared with the bytes left before any memory is
    // set aside for it.
    instance.Reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
        // AppendElement refuses when a VARRAY is full, so an image with more elements than the
        // type allows ends in error 17002.
        if (!instance.AppendElement()) RaiseFault(TooManyElements);
        // The value is read into a local indicator first. For a nested instance Indicator unpacks
        // the image just stored and returns a pointer into the instance's own list, which
        // unpacking may move; fetched earlier, that pointer could dangle.
        int16_t indicator = -1;
        ReadValue(svc, in, instance.Element(), instance.Slot(i), indicator);
        *instance.Indicator(i) = indicator;
    }
}

// ---------------------------------------------------------------- opaque values

void WriteOpaque(TNetPickleWriter& out, TByteView image) {
    // Writes the flag byte 133, a 1, the whole length and the bytes.
    out.Byte(Version81 | NoPrefix | Opaque);
    out.Byte(1);
    constexpr size_t shortHeader = 3;
    const size_t size = image.size() + shortHeader;
    // The length counts itself, so its form changes its value. An image of 242 bytes gives 245 and
    // fits one byte; one of 243 would give 246, needs the long form and is written as 250, with a
    // header of 7 bytes.
    out.Length(size <= LongestShort ? size : size + 4);
    out.Bytes(image);
}

// The image is kept as it came, except for the extra bytes, which are cut out so that the value
// can be sent back.
void ReadXml(TNetSvcCtx& svc, TNetPickleReader& in, TNetOpaqueInstance& instance) {
    TByteView image = in.Bytes(in.Left());
    instance.Image.assign(image.begin(), image.end());
    // Newer servers put 34 bytes in that they don't take back.
    constexpr size_t flagAt = 3, extraAt = 5, extraSize = 34;
    constexpr uint8_t hasExtra = 16;
    // An image too short to have the flag byte passes unchanged, as does one whose flag isn't set.
    if (svc.Agreed().TTCLevel < 15 || image.size() <= flagAt || !(image[flagAt] & hasExtra)) return;
    if (image.size() < extraAt + extraSize) RaiseFault(BadValue);
    // The flag goes together with the bytes it announces. Bytes 5 to 38 are erased, so an image of
    // 50 bytes keeps 16.
    instance.Image[flagAt] = 0;
    instance.Image.erase(instance.Image.begin() + extraAt, instance.Image.begin() + extraAt + extraSize);
}

// 1 | 1 | flags (2) | type code (2) | OID (16) and 1 (2) of a structured type | 0, length (4), image
enum TAnyDataFlag : uint16_t { WithMore = 1, Predefined = 2, WithOid = 4, Unsupported = 32, Always = 512 };

// The inner image is built in a buffer of its own, because WriteOpaque must know its size to
// choose the form of the length in front.
void WriteAnyData(TNetPickleWriter& out, TNetAnyDataInstance& instance) {
    TBytes inner;
    TNetPickleWriter writer(inner);
    const TNetTypeAttribute* value = instance.ValueType();
    const uint16_t code = value ? value->TypeCode : 0;
    const bool structured = code == CodeObject || code == CodeCollection || code == CodeOpaque;
    const bool hasOid = value && !value->TypeOid.empty();
    writer.Byte(1);
    writer.Byte(1);
    // A plain type gives 0x0202, an object type with an OID 0x0204. A REF keeps the flags of a
    // plain type although its OID follows; ReadAnyData therefore asks for the type code as well.
    writer.UInt16(uint16_t(Always | (structured ? 0 : Predefined) | (hasOid && code != CodeRef ? WithOid : 0)));
    writer.UInt16(code);
    if (hasOid) {
        writer.Bytes(value->TypeOid);
        writer.UInt16(1);
    }
    // FF ends the image when there is no value; otherwise a 0 comes first, then a length of four
    // bytes even for a short value.
    writer.Byte(instance.Image.empty() ? NullValue : 0);
    if (!instance.Image.empty()) {
        writer.UInt32(uint32_t(instance.Image.size()));
        writer.Bytes(instance.Image);
    }
    WriteOpaque(out, inner);
}

void ReadAnyData(TNetPickleReader& in, TNetAnyDataInstance& instance) {
    constexpr uint8_t longForm = 2;
    // A first byte of 2 means that four more bytes stand before the rest of the header.
    if (in.Byte() == longForm) in.Bytes(4);
    in.Byte();
    const uint16_t flags = in.UInt16(), code = in.UInt16();
    // Refused before anything behind the flags is read, as the layout that follows is one this
    // code doesn't handle.
    if (flags & (Unsupported | WithMore)) throw EDBError(UnsupportedType, "Unsupported data type");
    TByteView oid;
    if (!(flags & Predefined) || code == CodeRef) {
        oid = in.Bytes(OidSize);
        in.UInt16();
    }
    // Any byte but 0 means that there is no value, and the instance stays as Init left it.
    if (in.Byte() != 0) return;
    TByteView image = in.Bytes(in.UInt32());
    // The value is copied because `in` looks into image_, which UnpackImage gives up when it is
    // done.
    instance.SetValue(code, nullptr, oid, TBytes(image.begin(), image.end()));
}

}  // namespace

// ---------------------------------------------------------------- instances

void TNetObjectInstance::SetImage(TByteView image) {
    // Takes a copy and parses nothing yet, so damage in the image shows when it is unpacked and
    // not here. An empty image means NULL.
    image_.assign(image.begin(), image.end());
    unpacked_ = false;
    SetIndicator(image.empty() ? -1 : 0);
}

void TNetObjectInstance::AppendImage(TBytes& target, int depth) {
    constexpr int deepestNesting = 100;
    // AppendImage and WriteValue call each other for nested values; the limit keeps that recursion
    // from running on without end.
    if (depth > deepestNesting) RaiseFault(BadValue);
    TNetPickleWriter out(target, depth);
    // The writers work from the slots, so an image that is still waiting must be unpacked first.
    Unpack();
    TNetSvcCtx& svc = Type->Cache.Svc();
    if (auto* object = dynamic_cast<TNetADTInstance*>(this)) return WriteObject(svc, out, *object);
    if (auto* collection = dynamic_cast<TNetCollectionInstance*>(this)) return WriteCollection(svc, out, *collection);
    if (auto* any = dynamic_cast<TNetAnyDataInstance*>(this)) return WriteAnyData(out, *any);
    // The cast to a reference throws std::bad_cast for an instance of none of the four kinds.
    WriteOpaque(out, dynamic_cast<TNetOpaqueInstance&>(*this).Image);
}

// Turns the stored image into values, starting from an empty instance of the declared type. An
// empty image stops there and leaves the instance with what Init made.
void TNetObjectInstance::UnpackImage() {
    // Must come before Type is set back: the slots are freed by the attributes of the type they
    // were made for, which an earlier image may have changed.
    ClearValues();
    Type = declared_;
    Init();
    if (!image_.empty()) {
        TNetSvcCtx& svc = Type->Cache.Svc();
        TNetPickleReader in(image_);
        const uint8_t flags = in.Byte();
        in.Byte();
        uint32_t size = 0;
        in.Length(size);
        if (auto* object = dynamic_cast<TNetADTInstance*>(this)) {
            ReadObject(svc, in, *object, flags);
        } else if (auto* collection = dynamic_cast<TNetCollectionInstance*>(this)) {
            ReadCollection(svc, in, *collection, flags);
        } else {
            const size_t header = image_.size() - in.Left();
            // The length includes the header, so a smaller one would wrap around in the
            // subtraction below. With a header of 3 and a length of 53, 50 bytes go to the value's
            // reader.
            if (size < header) RaiseFault(BadValue);
            TNetPickleReader value(in.Bytes(size - header));
            if (auto* any = dynamic_cast<TNetAnyDataInstance*>(this)) ReadAnyData(value, *any);
            else ReadXml(svc, value, dynamic_cast<TNetOpaqueInstance&>(*this));
        }
    }
    // Reached only when all was read. If something raised before, the image is still there and
    // unpacked_ isn't set. Assigning a new buffer, unlike clear(), also lets go of the memory.
    image_ = TBytes();
    unpacked_ = true;
}

// ---------------------------------------------------------------- plain values

namespace {

// Values WITH LOCAL TIME ZONE stand in images so many minutes away from those in columns.
// Only a server of that kind can confirm it; both ways use the same distance.
int LocalZoneShift(const TNetSvcCtx& svc) { return svc.DbTimeZoneOffset() + 420; }

// The encoding of text on the caller's side; without an environment it is UTF-8.
const TEncoding& CallerEncoding(const TNetSvcCtx& svc) {
    return svc.Env() && svc.Env()->UTF16Mode ? TEncoding::Unicode() : TEncoding::UTF8();
}
// The encoding of text inside the image. National text is big-endian UTF-16 whatever the server's
// character set is.
const TEncoding& ImageEncoding(const TNetSvcCtx& svc, const TNetTypeAttribute& attribute) {
    if (attribute.IsNational()) return TEncoding::BigEndianUnicode();
    if (svc.Agreed().ServerCharsetId == CharsetSurrogateUtf8) return TSurrogatesEncoding::Instance();
    return GetEncodingByCharsetId(svc, svc.Agreed().ServerCharsetId);
}

// Gives converted bytes a place that outlasts the call that made them; the view holds until
// `scratch` is used again.
TByteView Copy(TBytes& scratch, TByteView bytes) {
    scratch.assign(bytes.begin(), bytes.end());
    return scratch;
}

// The slot's object, made when there is none.
template <class T, class... TArguments>
T& SlotObject(uint8_t* slot, TArguments... arguments) {
    // An object already in the slot is reused, so its handle stays the same. A new one belongs to
    // the slot, and TNetSlots::Free deletes it.
    if (T* object = TNetSlots::Object<T>(slot)) return *object;
    T* object = new T(arguments...);
    Store<void*>(slot, object->GetHandle());
    return *object;
}

}  // namespace

// The result points into the slot, into its object or into `scratch`, so it must be used before
// any of them changes. An empty view stands for a missing value.
TByteView ScalarToImage(TNetSvcCtx& svc, const TNetTypeAttribute& attribute, const uint8_t* slot, TBytes& scratch) {
    switch (attribute.Slot) {
        case TSlotKind::Number: return OCINumberBytes(slot);
        case TSlotKind::Date: {
            // The century and the year in it are stored plus 100, the time plus 1. 2024-03-15
            // 13:45:00 becomes 120, 124, 3, 15, 14, 46, 1. Division truncates toward zero, so the
            // year -44 gives 100 and 56, and ScalarFromImage gets -44 back.
            int year = Load<int16_t>(slot);
            scratch = {uint8_t(year / 100 + 100), uint8_t(year % 100 + 100), slot[2], slot[3], uint8_t(slot[4] + 1),
                       uint8_t(slot[5] + 1),      uint8_t(slot[6] + 1)};
            return scratch;
        }
        case TSlotKind::Float:
            scratch.resize(4);
            TNetBinaryFloat::Encode(Load<float>(slot), scratch.data());
            return scratch;
        case TSlotKind::Double:
            scratch.resize(8);
            TNetBinaryDouble::Encode(Load<double>(slot), scratch.data());
            return scratch;
        case TSlotKind::String: {
            auto* text = TNetSlots::Object<TNetString>(slot);
            if (!text) return {};
            const TEncoding &from = CallerEncoding(svc), &to = ImageEncoding(svc, attribute);
            // Encodings are compared by address: the same object on both sides means that there is
            // nothing to convert. RAW is bytes and not text, so it is left alone in both
            // directions.
            if (attribute.TypeCode == CodeRaw || &from == &to) return text->GetBytes();
            scratch = TEncoding::Convert(from, to, text->GetBytes());
            return scratch;
        }
        case TSlotKind::Lob: {
            auto* lob = TNetSlots::Object<TNetLobLocator>(slot);
            return lob ? TByteView(lob->Locator) : TByteView();
        }
        case TSlotKind::DateTime: {
            auto* stamp = TNetSlots::Object<TNetDateTimeDescriptor>(slot);
            if (!stamp || stamp->Value.IsEmpty()) return {};
            TByteView bytes = stamp->Value.Bytes();
            // The regions are asked for before the conversions below, which work on the zone in
            // these bytes.
            if (!HasKnownZone(bytes)) svc.AskForRegions();
            // From level 22 servers take zones as they are.
            if (attribute.TypeCode == TypeTimeStampTZ && svc.Agreed().TTCLevel < 22)
                return Copy(scratch, TimeStampTZToLocal(bytes, svc.Agreed().ConvertTimeZones));
            // With a database offset of 0, 420 minutes are added here and taken off again in
            // ScalarFromImage; the two must stay opposite.
            if (attribute.TypeCode == TypeTimeStampLTZ)
                return Copy(scratch, AddMinutesToDateTimeBytes(bytes, LocalZoneShift(svc)));
            return bytes;
        }
        case TSlotKind::Interval: {
            auto* interval = TNetSlots::Object<TNetIntervalDescriptor>(slot);
            return interval ? interval->Value.Bytes() : TByteView();
        }
        default: return {};
    }
}

// Fills the slot from bytes that aren't NULL. Sizes are checked before anything is copied or
// decoded, because the image decides how many bytes arrive while the slot's size is fixed.
void ScalarFromImage(TNetSvcCtx& svc, const TNetTypeAttribute& attribute, TByteView bytes, uint8_t* slot) {
    auto need = [&](bool fits) {
        if (!fits) RaiseFault(BadValue);
    };
    TNetHandle* parent = svc.Env();
    switch (attribute.Slot) {
        case TSlotKind::Number: {
            TOCINumberValue number;
            // The bytes are copied into an array of fixed size, so a longer number must be stopped
            // here.
            need(bytes.size() <= sizeof number.Bytes);
            number.Length = uint8_t(bytes.size());
            std::ranges::copy(bytes, number.Bytes);
            return Store<TOCINumberValue>(slot, number);
        }
        case TSlotKind::Date: {
            need(bytes.size() == OraDateSize);
            // 120 and 124 give 20 * 100 + 24 = 2024.
            Store<int16_t>(slot, int16_t((bytes[0] - 100) * 100 + bytes[1] - 100));
            const uint8_t rest[] = {bytes[2], bytes[3], uint8_t(bytes[4] - 1), uint8_t(bytes[5] - 1),
                                    uint8_t(bytes[6] - 1)};
            std::memcpy(slot + 2, rest, sizeof rest);
            return;
        }
        case TSlotKind::Float:
            need(bytes.size() == 4);
            return Store<float>(slot, TNetBinaryFloat::Decode(bytes.data()));
        case TSlotKind::Double:
            need(bytes.size() == 8);
            return Store<double>(slot, TNetBinaryDouble::Decode(bytes.data()));
        case TSlotKind::String: {
            // TNetSlots::Create makes no object for a string, so the first value that arrives
            // creates it.
            auto& text = SlotObject<TNetString>(slot, svc.Env());
            const TEncoding &from = ImageEncoding(svc, attribute), &to = CallerEncoding(svc);
            if (attribute.TypeCode == CodeRaw || &from == &to) return text.SetBytes(bytes);
            return text.SetBytes(TEncoding::Convert(from, to, bytes));
        }
        case TSlotKind::Lob: {
            auto& lob = SlotObject<TNetLobLocator>(slot, parent, attribute.LobType());
            lob.LobType = attribute.LobType();
            lob.CharsetForm =
                attribute.TypeCode == CodeNClob || attribute.CharsetForm == FormNational ? FormNational : FormImplicit;
            lob.Locator.assign(bytes.begin(), bytes.end());
            // Both bits must be set. The size is tested first, so a locator of up to 7 bytes
            // counts as not temporary and isn't read past its end.
            lob.IsTemporary = bytes.size() > 7 && bytes[4] & 0x80 && bytes[7] & 1;
            return;
        }
        case TSlotKind::DateTime: {
            // The size may lie anywhere from a plain date to a timestamp with a zone; shorter or
            // longer values are refused.
            need(bytes.size() >= OraDateSize && bytes.size() <= OraTimeStampTZSize);
            if (!HasKnownZone(bytes)) svc.AskForRegions();
            auto& value = SlotObject<TNetDateTimeDescriptor>(slot, parent, attribute.DescriptorType()).Value;
            // The image and the descriptor hold the time differently: it is turned into UTC here,
            // and servers below level 11 need the conversion done in another way.
            if (attribute.TypeCode == TypeTimeStampTZ)
                return value.SetBytes(TimeStampTZToUTC(bytes, svc.Agreed().TTCLevel < 11));
            if (attribute.TypeCode == TypeTimeStampLTZ)
                return value.SetBytes(AddMinutesToDateTimeBytes(bytes, -LocalZoneShift(svc)));
            return value.SetBytes(bytes);
        }
        case TSlotKind::Interval:
            // The two kinds of interval differ in size, so the type code decides which one is
            // right.
            need(bytes.size() == (attribute.TypeCode == TypeIntervalYM ? IntervalYMSize : IntervalDSSize));
            return SlotObject<TNetIntervalDescriptor>(slot, parent, attribute.DescriptorType()).Value.SetBytes(bytes);
        default: return;
    }
}

}  // namespace lumaris
