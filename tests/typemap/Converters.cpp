// The converters between the common data types: values against Python's (convert_cases.txt,
// made by convert_cases.py), then what is particular to buffers, large values and variants.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

#include "base/Text.h"
#include "memdata/Data.h"
#include "memdata/StringHeap.h"
#include "memdata/TimeStamps.h"
#include "typemap/ConverterManager.h"

using namespace lumaris;

namespace {

// Runs single conversions from one data type to another and compares the status and the bytes with
// what is expected. FindConverter picks the procedure, a TSlot lays out each side as a record
// would hold it, and Converted joins them: it fills the source, covers a destination of fixed or
// given size with kUntouched, calls the procedure and reads the value back by the length left in
// DestLen. The first test spreads each case of the file over the types that can hold the same
// value. Later ones state their cases in code, and fill a TConvertInfo by hand where a destination
// already has content, an object is shared or a variant takes part.
constexpr uint8_t kUntouched = 0xCD;

const TConverterManager& Manager() {
    // Built on first use and shared by the tests, which only look converters up in it.
    static const TConverterManager manager;
    return manager;
}

// The converter of the pair, or the one that writes back into a column of type `dest`.
TConvertProcedure FindConverter(uint16_t source, uint16_t dest) {
    if (auto pair = Manager().FindOnDemandConverter(source, dest)) return pair->GetConverter;
    // One entry serves both directions: its PutConverter leads from the second type of the pair to
    // the first. The result is null if neither order is registered.
    auto back = Manager().FindOnDemandConverter(dest, source);
    return back ? back->PutConverter : nullptr;
}

// These tests rely on the order of the type codes: a new code placed inside a range would be taken
// for one of its kind.
bool IsText(uint16_t type) { return type >= fdtString && type <= fdtExtWideString; }
bool IsWide(uint16_t type) { return type == fdtWideString || type == fdtExtWideString || type == fdtWideMemo; }
// The record holds just a pointer for these types; the characters or bytes live in the string
// heap.
bool InHeap(uint16_t type) {
    return type == fdtExtString || type == fdtExtWideString || type == fdtExtBytes || type == fdtExtVarBytes;
}
bool IsLarge(uint16_t type) { return type >= fdtBlob && type <= fdtWideMemo; }
// Two bytes in front of the data hold its length, low byte first, and aren't counted in that
// length.
bool HasWord(uint16_t type) { return type == fdtVarBytes || type == fdtExtVarBytes; }
// The length of such a value has to be passed along, while for other types FixedSize knows it.
bool IsVariable(uint16_t type) { return IsText(type) || (type >= fdtBytes && type <= fdtWideMemo) || type == fdtGuid; }

int FixedSize(uint16_t type) {
    static const std::map<int, int> sizes = {{7, 1},  {8, 2},  {9, 4},  {10, 8},  {11, 1},  {12, 2}, {13, 4},
                                             {14, 8}, {15, 4}, {16, 8}, {17, 10}, {18, 8},  {19, 8}, {20, 34},
                                             {21, 4}, {22, 4}, {23, 8}, {24, 16}, {25, 20}, {26, 2}, {34, 8}};
    // A code without an entry makes at() throw, so a type of variable length can't slip through
    // with a made-up size.
    return sizes.at(type);
}

// A value in the form of its type, in memory of exactly its size: AddressSanitizer sees
// every step beyond.
struct TSlot {
    // Large, heap and variant types need 8 bytes for a pointer. Large values and variants get an
    // object at once, since Fill, Blob and Variant expect one; a heap slot starts out null.
    TSlot(uint16_t type, TStringHeap& heap) : Type(type), Heap(heap) {
        if (IsLarge(type) || InHeap(type)) Memory.resize(8);
        if (IsLarge(type)) SetSlotObject(Memory.data(), MakeRef<TBlob>(type == fdtWideMemo));
        if (type == fdtVariant) Memory.resize(8), SetSlotObject(Memory.data(), MakeRef<TVariantObject>());
    }
    // The slot drops what it points to. The heap is needed for that, so it must be declared before
    // the slot and outlive it.
    ~TSlot() {
        if (IsLarge(Type) || Type == fdtVariant) ReleaseSlotObject(Memory.data());
        else if (InHeap(Type)) Heap.SetSlot(Memory.data(), nullptr);
    }
    // The casts are unchecked: Blob is for large types and Variant for fdtVariant alone.
    TBlob& Blob() { return *static_cast<TBlob*>(SlotObject(Memory.data())); }
    TVariant& Variant() { return static_cast<TVariantObject*>(SlotObject(Memory.data()))->Value; }

    // Text is given and taken as UTF-8.
    int32_t Fill(const TBytes& value) {
        // Returns the length as a converter counts it: UTF-16 units for wide types, bytes for
        // others, without the length word. The euro sign comes in as 3 bytes of UTF-8, is stored
        // as 2 and counts as 1.
        TBytes bytes = value;
        if (IsWide(Type)) {
            std::u16string wide = Utf8ToUtf16(AsText(value));
            bytes.resize(wide.size() * 2);
            if (!bytes.empty()) std::memcpy(bytes.data(), wide.data(), bytes.size());
        }
        auto length = int32_t(bytes.size() / (IsWide(Type) ? 2 : 1));
        if (IsLarge(Type)) {
            Blob().Write(0, bytes);
            return length;
        }
        // The low byte goes first: a length of 300 becomes 44, 1.
        if (HasWord(Type)) bytes.insert(bytes.begin(), {uint8_t(length), uint8_t(length >> 8)});
        // The heap slot takes over the copied buffer. A value in the record replaces Memory and
        // has no zero behind it, so a converter has to stop at SourceLen.
        if (InHeap(Type)) Heap.SetSlot(Memory.data(), Copy(bytes));
        else Memory = bytes;
        return length;
    }
    TBytes Value(int32_t length) {
        // A large value knows its own size, so the length isn't used; wide text comes back as
        // UTF-8 like the rest.
        if (IsLarge(Type)) return IsWide(Type) ? ToBytes(Blob().GetAsString()) : Blob().GetAsBytes();
        const uint8_t* data = InHeap(Type) ? Load<const uint8_t*>(Memory.data()) : Memory.data();
        // A fixed type is returned with its whole memory, so a byte that the converter forgot
        // shows up as kUntouched.
        if (!IsVariable(Type)) return Memory;
        if (HasWord(Type)) {
            // The word in front has to agree with the length that the converter reported.
            EXPECT_EQ(Load<uint16_t>(data), length);
            data += 2;
        }
        if (IsWide(Type)) {
            // Text must end with a zero that the length doesn't count. For wide text the offset is
            // twice the length, as that counts units.
            EXPECT_EQ(Load<char16_t>(data + 2 * length), u'\0');
            std::u16string wide(size_t(length), u'\0');
            if (length) std::memcpy(wide.data(), data, wide.size() * 2);
            return ToBytes(Utf16ToUtf8(wide));
        }
        // Plain bytes have no terminator, so nothing behind them is looked at.
        if (IsText(Type) || Type == fdtGuid) { EXPECT_EQ(data[length], 0); }
        return {data, data + length};
    }
    static TBytes ToBytes(std::string_view text) { return {text.begin(), text.end()}; }
    char* Copy(const TBytes& bytes) {
        // The buffer comes from the heap because SetSlot hands it to a slot of that heap.
        char* buffer = Heap.NewBuf(bytes.size());
        std::copy(bytes.begin(), bytes.end(), buffer);
        return buffer;
    }

    uint16_t Type;
    TStringHeap& Heap;
    TBytes Memory;
};

// Many tests fill the first fields by position, and named initialisers have to follow the same
// order, so moving a field would change or break them. Length is the room in the destination, in
// its own units and without terminator or length word.
struct TConversion {
    uint16_t Source, Dest;
    int32_t Length = 0, Scale = 0;
    bool Ignore = false;
    std::string_view Format = {};
    int32_t SourceOffset = 0, DestOffset = 0, SourceScale = 0;
};

// Value stays empty after a failed conversion unless errors were to be ignored. IsTouched tells
// whether the destination changed.
struct TResult {
    TConvertStatus Status;
    TBytes Value;
    bool IsTouched = true;
    std::string Text() const { return std::string(AsText(Value)); }
};

TResult Converted(const TConversion& conversion, const TBytes& value) {
    TConvertProcedure converter = FindConverter(conversion.Source, conversion.Dest);
    // A missing converter throws, so a wrong pair in a test can't pass for a failed conversion.
    if (!converter) throw EError(Format("No converter from %d to %d", conversion.Source, conversion.Dest));
    TStringHeap heap;
    TSlot source(conversion.Source, heap), dest(conversion.Dest, heap);
    TConvertInfo info;
    info.StringHeap = &heap;
    info.SourceLen = source.Fill(value);
    info.Source = source.Memory.data();
    info.SourceOffset = conversion.SourceOffset;
    info.SourceScale = conversion.SourceScale;
    info.DestOffset = conversion.DestOffset;
    info.DestLen = conversion.Length;
    info.DestScale = conversion.Scale;
    info.IgnoreConvertErrors = conversion.Ignore;
    info.Format = conversion.Format;
    uint16_t type = conversion.Dest;
    if (!IsLarge(type) && !InHeap(type)) {
        // The order of the questions matters, since wide strings are text too. For a Length of 10
        // a wide string gets 22 bytes, a string 11 and bytes with a length word 12; a GUID has 38
        // characters and a zero.
        size_t size = type == fdtGuid    ? 39
                      : IsWide(type)     ? size_t(conversion.Length + 1) * 2
                      : IsText(type)     ? size_t(conversion.Length + 1)
                      : HasWord(type)    ? size_t(conversion.Length + 2)
                      : IsVariable(type) ? size_t(conversion.Length)
                                         : size_t(FixedSize(type));
        dest.Memory.assign(size, kUntouched);
    }
    // The address is taken after the assign, which may have moved the memory.
    info.Dest = dest.Memory.data();
    TBytes before = dest.Memory;
    TResult result{converter(info), {}};
    // Writing into a large value leaves the pointer in the slot as it was, so the object itself is
    // asked whether it has content.
    result.IsTouched = dest.Memory != before || (IsLarge(type) && !dest.Blob().IsNull());
    // After a strict failure the destination still holds the filling, and the checks for
    // terminator and length word would fail on it.
    if (result.Status == csSuccess || conversion.Ignore) result.Value = dest.Value(info.DestLen);
    return result;
}

// The file writes an empty value as "-", because reading word by word would skip an empty one.
TBytes FromHex(std::string_view text) { return text == "-" ? TBytes() : HexToBytes(text); }
TBytes FromText(std::string_view text) { return TSlot::ToBytes(text); }
template <class T>
TBytes Image(const T& value) {
    // The copy has the machine's own byte order, as the value has in a record.
    TBytes bytes(sizeof value);
    std::memcpy(bytes.data(), &value, sizeof value);
    return bytes;
}

// 0 and 0.00 are the same decimal.
std::string Normalized(const TBytes& bcd) {
    std::string text = BcdToText(Load<TBcd>(bcd.data()));
    // Zeros at the end go only if there is a point, or 100 would become 1. So "007.00" becomes
    // "007." here, then "007" and at last "7".
    if (text.find('.') != text.npos) text.resize(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    // This is 1 after a minus and otherwise 0, and so the index of the first digit. Leading zeros
    // go, except the last digit or one before a point: "-0.5" stays as it is.
    size_t sign = text.starts_with('-');
    while (text.size() > sign + 1 && text[sign] == '0' && text[sign + 1] != '.') text.erase(sign, 1);
    return text == "-0" ? "0" : text;
}

bool IsAscii(const TBytes& bytes) {
    return std::all_of(bytes.begin(), bytes.end(), [](uint8_t c) { return c < 128; });
}

}  // namespace

TEST(Converters, GivePythonsResults) {
    std::ifstream file(TEST_DATA "/convert_cases.txt");
    std::string line;
    int count = 0;
    while (std::getline(file, line)) {
        SCOPED_TRACE(line);
        ++count;
        std::istringstream words(line);
        int source, dest, length, scale, status;
        std::string valueText, resultText;
        // Each line has seven words. The last two are the value and the result in hex, or plain
        // decimal text where the type is fdtFMTBCD.
        ASSERT_TRUE(words >> source >> dest >> length >> scale >> status >> valueText >> resultText);
        TBytes value = source == fdtFMTBCD ? Image(BcdFromText(valueText)) : FromHex(valueText);

        // The same text may stand in a record, the heap or a large value, in two forms.
        std::vector<int> sources = {source}, dests = {dest};
        // ASCII has as many bytes as UTF-16 units, so the same length, status and result hold for
        // each form of the text.
        if (source == fdtString && IsAscii(value)) {
            for (int other : {fdtExtString, fdtWideString, fdtExtWideString}) sources.push_back(other);
            if (dest != fdtBytes && dest != fdtGuid) sources.push_back(fdtMemo), sources.push_back(fdtWideMemo);
            // Wide text would give two bytes per character and so another result. This line
            // therefore replaces the list built above.
            if (dest == fdtBytes) sources = {fdtString, fdtExtString, fdtMemo};
        }
        if (source == fdtBytes && dest != fdtString) sources = {fdtBytes, fdtVarBytes, fdtExtBytes, fdtExtVarBytes};
        if (dest == fdtString && source != fdtBytes) {
            for (int other : {fdtExtString, fdtWideString, fdtExtWideString}) dests.push_back(other);
            // The large forms join only for cases that succeed.
            if (status == csSuccess && source != fdtGuid) dests.push_back(fdtMemo), dests.push_back(fdtWideMemo);
        }
        if (dest == fdtBytes) dests = {fdtBytes, fdtVarBytes, fdtExtBytes, fdtExtVarBytes};
        if (dest == fdtFloat) dests.push_back(fdtCurrency);

        // A successful case from ASCII text to text has 6 sources and 6 destinations. Of these 36
        // pairs, 4 lead from large to large and are left out.
        for (int from : sources) {
            for (int to : dests) {
                // A type needn't have a converter to itself. For two different types a missing one
                // isn't skipped but makes Converted throw.
                if (from == to && !FindConverter(uint16_t(from), uint16_t(to))) continue;
                // A large value may pass on its object instead of its text; the test of large
                // values looks at that.
                if (IsLarge(uint16_t(from)) && IsLarge(uint16_t(to))) continue;
                SCOPED_TRACE(Format("%d -> %d", from, to));
                TConversion conversion{uint16_t(from), uint16_t(to), length, scale};
                TResult strict = Converted(conversion, value);
                EXPECT_EQ(strict.Status, status);
                // A strict failure must leave the destination alone. Lost parts of a date or time
                // are the exception, for there a value may be written.
                if (status != csSuccess && status != csDataTruncated) { EXPECT_FALSE(strict.IsTouched); }
                conversion.Ignore = true;
                TResult result = Converted(conversion, value);
                // Ignoring errors changes what is written but not the status, so the caller still
                // learns of the loss.
                EXPECT_EQ(result.Status, status);
                if (dest == fdtFMTBCD) {
                    EXPECT_EQ(Normalized(result.Value), Normalized(Image(BcdFromText(resultText))));
                } else {
                    EXPECT_EQ(result.Value, FromHex(resultText)) << result.Text();
                }
            }
        }
    }
    // If the file couldn't be opened, the loop would find no line and the test would pass without
    // having tested anything.
    EXPECT_GT(count, 1000);
}

TEST(Converters, EveryCommonPairIsThere) {
    // Counts the destinations of each source type, so an entry that is lost or moved shows even
    // when the total stays the same.
    std::map<int, int> destinations;
    for (const TOnDemandConverter& converter : GenericConverters()) {
        ++destinations[converter.SourceDataType];
        EXPECT_TRUE(converter.GetConverter && converter.PutConverter);
    }
    std::map<int, int> expected = {{19, 23}, {20, 23}, {21, 11}, {22, 11}, {23, 12}, {24, 11}, {25, 11},
                                   {26, 22}, {31, 30}, {32, 29}, {33, 29}, {34, 25}, {39, 7}};
    for (int type : {1, 2, 3, 4, 27, 28, 29, 30}) expected[type] = 31;
    for (int type = 7; type <= 18; ++type) expected[type] = 22;
    EXPECT_EQ(destinations, expected);
    // The counts above add up to this: 244 for the types listed singly, 8 * 31 = 248 and 12 * 22 =
    // 264.
    EXPECT_EQ(GenericConverters().size(), 756u);

    // Asks how much room 10 units of the source need in the destination; -1 stands for a pair
    // without such a function. The pair must exist in this order, as the pointer isn't checked.
    auto lengthOf = [](uint16_t source, uint16_t dest) {
        auto size = Manager().FindOnDemandConverter(source, dest)->LengthSizeFunc;
        return size ? size(10) : -1;
    };
    EXPECT_EQ(lengthOf(fdtString, fdtBytes), 10);
    EXPECT_EQ(lengthOf(fdtWideString, fdtBytes), 20);
    EXPECT_EQ(lengthOf(fdtWideString, fdtString), 30);  // a character takes up to three bytes
    // Two bytes make one unit, so 10 bytes need 5.
    EXPECT_EQ(lengthOf(fdtBytes, fdtWideString), 5);
    EXPECT_EQ(lengthOf(fdtString, fdtGuid), 38);
    EXPECT_EQ(lengthOf(fdtString, fdtBCD), 0);
    EXPECT_EQ(lengthOf(fdtInt32, fdtString), -1);
}

TEST(Converters, CutTextBetweenCharacters) {
    const std::string text = "a\u20ac\U0001F600z";  // 1, 3 and 4 bytes; 1, 1 and 2 units
    for (uint16_t source : {fdtString, fdtExtString, fdtWideString, fdtMemo, fdtWideMemo}) {
        for (uint16_t dest : {fdtString, fdtExtString}) {
            EXPECT_EQ(Converted({source, dest, 9}, FromText(text)).Text(), text);
            // "a" and the euro sign take 4 bytes and the next character would end at 8, so with
            // room for 7 the text stops at 4 rather than inside a character.
            EXPECT_EQ(Converted({source, dest, 7, 0, true}, FromText(text)).Text(), "a\u20ac");
            EXPECT_EQ(Converted({source, dest, 0, 0, true}, FromText(text)).Text(), "");
            // Three characters fill the 8 bytes exactly, but the "z" is lost, and that is enough
            // for the status.
            EXPECT_EQ(Converted({source, dest, 8}, FromText(text)).Status, csStringTruncated);
        }
        // Two units are used and the surrogate pair needs two more, so the third stays empty
        // instead of taking half a pair.
        EXPECT_EQ(Converted({source, fdtWideString, 3, 0, true}, FromText(text)).Text(), "a\u20ac");
        EXPECT_EQ(Converted({source, fdtExtWideString, 5}, FromText(text)).Text(), text);
    }
    EXPECT_EQ(Converted({fdtString, fdtMemo, 7, 0, true}, FromText(text)).Text(), "a\u20ac");
}

TEST(Converters, MeasureAndKeepWhatOffsetsSay) {
    TStringHeap heap;
    char dest[8] = "xxxxxxx";
    TConvertInfo info;
    info.Source = "abcde";
    // A length of -1 makes the converter measure the text up to its zero.
    info.SourceLen = -1;
    info.Dest = dest;
    info.DestOffset = 2;
    info.DestLen = 7;
    EXPECT_EQ(FindConverter(fdtString, fdtString)(info), csSuccess);
    EXPECT_STREQ(dest, "xxabcde");
    // The length includes the part that was kept: 2 + 5 = 7, and the zero falls on the last of the
    // 8 bytes.
    EXPECT_EQ(info.DestLen, 7);

    char* slot = heap.AllocStr("12345");
    info.StringHeap = &heap;
    // For a heap type Dest is the address of the slot and not of the text, so the converter can
    // put another buffer there.
    info.Dest = &slot;
    info.DestOffset = 3;
    info.DestLen = 100;
    EXPECT_EQ(FindConverter(fdtString, fdtExtString)(info), csSuccess);
    // The first 3 characters stay, and the rest of the old text gives way to the new.
    EXPECT_STREQ(slot, "123abcde");

    // An offset behind the end of the source gives an empty value.
    EXPECT_EQ(Converted({.Source = fdtString, .Dest = fdtBytes, .Length = 4, .SourceOffset = 9}, FromText("abc")).Value,
              TBytes());
    // The offset counts units, so 1 skips the whole euro sign and not one of its bytes.
    EXPECT_EQ(Converted({.Source = fdtWideMemo, .Dest = fdtString, .Length = 4, .SourceOffset = 1}, FromText("\u20acb"))
                  .Text(),
              "b");
    EXPECT_EQ(Converted({.Source = fdtString, .Dest = fdtString, .Length = 2, .DestOffset = 3}, FromText("a")).Status,
              csStringTruncated);
    // The length in front of bytes has 16 bits.
    EXPECT_EQ(Converted({fdtBytes, fdtVarBytes, 70000}, TBytes(65535, 7)).Value.size(), 65535u);
    // 65535 is the largest number the word can hold; 65536 would appear in it as 0.
    EXPECT_EQ(Converted({fdtBytes, fdtExtVarBytes, 70000}, TBytes(65536, 7)).Status, csBinaryTruncated);
}

TEST(Converters, LargeValues) {
    // Length is 0 here and yet the value arrives whole: for a large destination 0 sets no limit,
    // while for a string it means no room.
    EXPECT_EQ(Converted({fdtBytes, fdtBlob}, TBytes(100000, 5)).Value, TBytes(100000, 5));
    EXPECT_EQ(Converted({fdtInt32, fdtBlob}, Image(7)).Value, Image(7));
    EXPECT_EQ(Converted({fdtBlob, fdtInt32}, {}).Value, Image(0));  // an empty one is 0
    // Three bytes are neither empty nor a whole 32-bit integer.
    EXPECT_EQ(Converted({fdtBlob, fdtInt32}, TBytes(3)).Status, csInvalidBlobValue);
    EXPECT_EQ(Converted({fdtBlob, fdtWideString, 4}, FromHex("41004200")).Text(), "AB");
    // The last unit lacks its high byte, which counts as 0.
    EXPECT_EQ(Converted({fdtBytes, fdtWideString, 4}, FromHex("410042")).Text(), "AB");
    EXPECT_EQ(Converted({fdtWideMemo, fdtBytes, 4}, FromText("AB")).Value, FromHex("41004200"));
    // "2.5" needs three characters, and what doesn't fit is the fraction, so the status names that
    // and not a cut string.
    EXPECT_EQ(Converted({fdtFloat, fdtMemo, 2}, Image(2.5)).Status, csFractionTruncated);

    // One object in two slots.
    TStringHeap heap;
    TSlot memo(fdtMemo, heap), blob(fdtBlob, heap);
    memo.Fill(FromText("text"));
    TConvertInfo info;
    info.Source = memo.Memory.data();
    info.Dest = blob.Memory.data();
    EXPECT_EQ(FindConverter(fdtMemo, fdtBlob)(info), csSuccess);
    // The converter shares the object instead of copying it, so each slot now holds one of the two
    // references and drops it at the end.
    EXPECT_EQ(&memo.Blob(), &blob.Blob());
    EXPECT_EQ(memo.Blob().RefCount(), 2);

    // Text can't go on in a value of the other form.
    TSlot wide(fdtWideMemo, heap);
    wide.Fill(FromText("text"));
    TConvertInfo append;
    append.Source = "more";
    append.SourceLen = 4;
    append.Dest = wide.Memory.data();
    // The old text has 4 units, so the new text starts right behind it.
    append.DestOffset = 4;
    EXPECT_THROW(FindConverter(fdtString, fdtMemo)(append), EAssertionFailed);
    EXPECT_EQ(FindConverter(fdtString, fdtWideMemo)(append), csSuccess);
    EXPECT_EQ(wide.Blob().GetAsString(), "textmore");
}

TEST(Converters, Variants) {
    // The result is built in 64 bytes, enough for the types asked for here, then cut to its real
    // size. No string heap is passed, so heap types can't be destinations.
    auto from = [](const TVariant& value, uint16_t dest, bool ignore = false, int32_t length = 20) {
        TStringHeap heap;
        TSlot source(fdtVariant, heap);
        source.Variant() = value;
        TBytes memory(64, kUntouched);
        TConvertInfo info;
        info.Source = source.Memory.data();
        info.Dest = memory.data();
        info.DestLen = length;
        info.IgnoreConvertErrors = ignore;
        TResult result{FindConverter(fdtVariant, dest)(info), {}};
        memory.resize(IsVariable(dest) ? size_t(info.DestLen) : size_t(FixedSize(dest)));
        result.Value = memory;
        return result;
    };
    EXPECT_EQ(from("300", fdtInt8).Status, csValueOutOfRange);
    // With errors ignored, a number beyond the range becomes the nearest limit.
    EXPECT_EQ(from("300", fdtInt8, true).Value, Image(int8_t(127)));
    EXPECT_EQ(from("abc", fdtInt32).Status, csInvalidIntegerValue);
    EXPECT_EQ(from(TNull(), fdtFloat).Status, csInvalidNumericValue);
    EXPECT_EQ(from(int64_t(1) << 32, fdtUInt32, true).Value, Image(UINT32_MAX));
    // The number has 19 digits, more than a double can keep, so it must not pass through one.
    EXPECT_EQ(Normalized(from(INT64_MAX, fdtFMTBCD, false, 0).Value), "9223372036854775807");  // every digit
    // The type keeps four decimal places, and the fifth here would be lost.
    EXPECT_EQ(from(1.23456, fdtBCD, false, 0).Status, csFractionTruncated);
    // A date has no room for the twelve hours, so the status reports the loss.
    EXPECT_EQ(from(TSQLTimeStamp{2024, 5, 1, 12, 0, 0, 0}, fdtDate).Status, csDataTruncated);
    // A TDateTime counts days, and half a day is 43200000 milliseconds.
    EXPECT_EQ(from(TDateTime{0.5}, fdtTime).Value, Image(43200000));
    EXPECT_EQ(from("2024-05-01", fdtDate).Value, Image(DayNumber(2024, 5, 1)));
    EXPECT_EQ(from(TNull(), fdtString).Text(), "");
    // Text turned into bytes takes its terminator along: one zero byte here, two for the wide text
    // below.
    EXPECT_EQ(from("AB", fdtBytes).Value, FromHex("414200"));
    EXPECT_EQ(from(u"AB", fdtBytes).Value, FromHex("410042000000"));
    EXPECT_EQ(from(TNull(), fdtBytes).Value, TBytes());
    EXPECT_EQ(from(std::make_shared<std::vector<TVariant>>(3), fdtBytes).Status, csInvalidDataMapping);

    auto to = [](uint16_t source, const TBytes& value) {
        TStringHeap heap;
        TSlot slot(source, heap), dest(fdtVariant, heap);
        TConvertInfo info;
        info.SourceLen = slot.Fill(value);
        info.Source = slot.Memory.data();
        info.Dest = dest.Memory.data();
        EXPECT_EQ(FindConverter(source, fdtVariant)(info), csSuccess);
        return dest.Variant();
    };
    EXPECT_EQ(to(fdtUInt32, Image(4000000000u)), TVariant(4000000000u));
    // The stored integer counts ten-thousandths: 12500 is 1.25.
    EXPECT_EQ(to(fdtBCD, Image(int64_t(12500))), TVariant(1.25));
    EXPECT_EQ(to(fdtTime, Image(43200000)), TVariant(TDateTime{0.5}));
    EXPECT_EQ(to(fdtWideString, FromText("AB")), TVariant(u"AB"));
    EXPECT_EQ(to(fdtBlob, {1, 2}), TVariant(TBytes{1, 2}));
}

TEST(Converters, FormatsOfDates) {
    const TSQLTimeStamp noon = {2024, 5, 6, 12, 30, 0, 1234}, midnight = {2024, 5, 6, 0, 0, 0, 0};
    // Errors aren't ignored, so a text that isn't empty also shows that the conversion succeeded.
    auto text = [](const TSQLTimeStamp& value, std::string_view format, int32_t length = 40, int32_t places = 0) {
        return Converted({.Source = fdtSQLTimeStamp,
                          .Dest = fdtString,
                          .Length = length,
                          .Format = format,
                          .SourceScale = places},
                         Image(value))
            .Text();
    };
    // The fraction counts microseconds: 1234 of them are 0.001234 seconds, and three places leave
    // ".001".
    EXPECT_EQ(text(noon, "", 40, 3), "2024-05-06 12:30:00.001");
    EXPECT_EQ(text(midnight, ""), "2024-05-06 00:00:00");
    EXPECT_EQ(text(midnight, "yyyy-mm-dd hh:nn:ss"), "2024-05-06 00:00:00");
    // The room ends after the seconds, and dropping the fraction still counts as success.
    EXPECT_EQ(text(noon, "hh:nn:ss.zzz", 8), "12:30:00");
    EXPECT_EQ(text(noon, "hh:nn AM/PM", 5), "12:30");

    // What a format writes it also reads.
    for (std::string_view format : {"dd/mm/yyyy hh:nn", "dd.mm.yyyy hh:nn", "mm-dd-yyyy hh:nn", "yyyy-mm-dd hh:nn"}) {
        std::string written = text(noon, format);
        TResult read = Converted({.Source = fdtString, .Dest = fdtSQLTimeStamp, .Format = format}, FromText(written));
        // The formats carry no seconds, so these come back as 0. Day 6 and month 5 would still
        // form a valid date if exchanged, so a mix-up shows in the value.
        EXPECT_EQ(read.Value, Image(TSQLTimeStamp{2024, 5, 6, 12, 30, 0, 0})) << written;
    }
    EXPECT_EQ(text(noon, "dd/mm/yyyy"), "06/05/2024");
}

TEST(Converters, SinglesBecomeDecimalsWithTheirOwnDigits) {
    // As a double, 0.1f is about 0.100000001; the decimal must have the digits of the single and
    // not those of the widened value.
    for (const auto& [value, text] :
         std::map<float, const char*>{{0.1f, "0.1"}, {-1.5f, "-1.5"}, {16777.21f, "16777.21"}}) {
        TResult decimal = Converted({fdtSingle, fdtFMTBCD}, Image(value));
        ASSERT_EQ(decimal.Status, csSuccess);
        EXPECT_EQ(BcdToText(Load<TBcd>(decimal.Value.data())), text);
        // Surplus digits from the widening wouldn't fit into four places and would spoil the
        // status.
        EXPECT_EQ(Converted({fdtSingle, fdtBCD}, Image(value)).Status, csSuccess) << text;
    }
}

TEST(Converters, OffsetsAreThoseOfTheMoment) {
    const char* before = getenv("TZ");
    // The text is copied because setenv may invalidate the pointer; `before` itself only tells
    // later whether the variable was set.
    const std::string zone = before ? before : "";
    // Five hours behind UTC in winter and four in summer, from the second Sunday in March to the
    // first in November, whatever zone the machine is in.
    setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
    tzset();
    auto local = [](const TSQLTimeStampOffset& value) {
        return Load<TSQLTimeStamp>(Converted({fdtSQLTimeStampOffset, fdtSQLTimeStamp}, Image(value)).Value.data());
    };
    // 12:00 at +2:30 is 9:30 UTC, and five hours less in January make 4:30.
    EXPECT_EQ(local({{2024, 1, 6, 12, 0, 0, 5}, 2, 30}), (TSQLTimeStamp{2024, 1, 6, 4, 30, 0, 5}));
    // 3:00 at +0:30 is 2:30 UTC; in July four hours come off, which leads back to 22:30 of the day
    // before.
    EXPECT_EQ(local({{2024, 7, 6, 3, 0, 0, 5}, 0, 30}), (TSQLTimeStamp{2024, 7, 5, 22, 30, 0, 5}));
    auto offset = Load<TSQLTimeStampOffset>(
        Converted({fdtSQLTimeStamp, fdtSQLTimeStampOffset}, Image(TSQLTimeStamp{2024, 7, 6, 3, 0, 0, 0})).Value.data());
    EXPECT_EQ(offset.TimeZoneHour, -4);
    // An offset can't have 75 minutes.
    EXPECT_EQ(
        Converted({fdtSQLTimeStampOffset, fdtSQLTimeStamp}, Image(TSQLTimeStampOffset{{2024, 1, 1, 0, 0, 0, 0}, 1, 75}))
            .Status,
        csInvalidSQLTimeStampValue);
    // The sign stands with the hour and holds for the minutes too, which are stored without one.
    EXPECT_EQ(
        Converted({fdtSQLTimeStampOffset, fdtString, 40}, Image(TSQLTimeStampOffset{{2024, 1, 1, 1, 0, 0, 0}, -5, 30}))
            .Text(),
        "2024-01-01 01:00:00 -05:30");
    // An empty TZ doesn't mean the same as none, so a variable that wasn't set is removed again.
    before ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
    tzset();
}
