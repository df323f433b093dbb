/*
 * Checks how values enter and leave single fields, how fields compare, and how vectors turn into
 * text, elements and bytes. Most tests walk through a table of cases and build fresh data for
 * each, so no case depends on another. Values go in as variants or as raw bytes and are read back
 * as text or bytes; a refusal shows up as a fixed text or as the message of the error. The bytes
 * of vectors are also compared with those that Python packs, and that test is skipped where there
 * is no Python.
 */
#include <gtest/gtest.h>

#include "Python.h"
#include "Records.h"
#include "base/Text.h"
#include "memdata/Comparison.h"
#include "memdata/TimeStamps.h"
#include "memdata/Vector.h"

using namespace lumaris;

namespace {

// Stands in the tables where a text would, so that a value stored and a value refused are compared
// in the same way.
constexpr const char* Refused = "(refused)";

// One field of one record: what a variant becomes in it.
class TOneField {
public:
    // One field and one record without values. The scale is set before the record is added.
    explicit TOneField(uint16_t dataType, uint16_t length = 20, uint16_t scale = 0) : data({{"F", dataType, length}}) {
        data.Field(0).Scale = scale;
        data.Add({});
    }
    // Stores the value and reads it back as text. Only an EError counts as a refusal; any other
    // exception fails the test.
    std::string Put(const TVariant& value) {
        try {
            data.PutFieldAsVariant(data.Field(0), data.CurrentRecord(), value);
        } catch (const EError&) { return Refused; }
        return data.Value(0).AsText();
    }
    TTestData data;
};

TEST(Fields, VariantsInAndOut) {
    struct TCase {
        uint16_t DataType;
        TVariant Value;
        std::string Text;
    };
    // The time is shown as it is written here, with the offset of 5 hours 30 minutes after it and
    // not added to it.
    const TSQLTimeStampOffset moment{{2024, 5, 6, 7, 8, 9, 123456}, 5, 30};
    // Numbers out of range are refused and not wrapped: 300 does not become 44 in fdtInt8. Bytes
    // longer than the field are refused too, as 21 of them are in a field of 20. fdtDateTime holds
    // milliseconds, so of the fraction 999999 only .999 comes back, while fdtSQLTimeStamp keeps
    // all six digits.
    const TCase cases[] = {{fdtString, "text", "text"},
                           {fdtExtString, 12, "12"},
                           {fdtWideString, "é€😀", "é€😀"},
                           {fdtExtWideString, u"é€😀", "é€😀"},
                           {fdtInt8, 127, "127"},
                           {fdtInt8, 300, Refused},
                           {fdtUInt8, "255", "255"},
                           {fdtUInt8, -1, Refused},
                           {fdtInt16, "12", "12"},
                           {fdtInt16, 40000, Refused},
                           {fdtInt32, TDateTime{1}, Refused},
                           {fdtInt64, "5000000000", "5000000000"},
                           {fdtUInt32, "4000000000", "4000000000"},
                           {fdtUInt64, UINT64_MAX, "18446744073709551615"},
                           {fdtSingle, 0.5, "0.5"},
                           {fdtFloat, "1.25", "1.25"},
                           {fdtExtended, 0.1, "0.1"},
                           {fdtCurrency, 9.99, "9.99"},
                           {fdtBCD, "12.3456", "12.3456"},
                           {fdtBCD, INT64_MAX, Refused},
                           {fdtFMTBCD, "123456789012345678901234567890.5", "123456789012345678901234567890.5"},
                           {fdtDate, ToDateTime({2024, 5, 6, 10, 0, 0, 0}), "2024-05-06 00:00:00"},
                           {fdtTime, TDateTime{0.5}, "1899-12-30 12:00:00"},
                           {fdtDateTime, ToDateTime({1850, 1, 2, 3, 4, 5, 0}), "1850-01-02 03:04:05"},
                           {fdtDateTime, TSQLTimeStamp{2024, 5, 6, 23, 59, 59, 999999}, "2024-05-06 23:59:59.999000"},
                           {fdtSQLTimeStamp, moment.Time, "2024-05-06 07:08:09.123456"},
                           {fdtSQLTimeStampOffset, moment, "2024-05-06 07:08:09.123456 +05:30"},
                           {fdtBoolean, 5, "True"},
                           {fdtBoolean, "False", "False"},
                           {fdtBytes, TBytes{65, 0, 66}, std::string("A\0B", 3)},
                           {fdtExtVarBytes, TBytes(21), Refused},
                           {fdtVarBytes, "text", Refused},
                           {fdtBlob, TBytes{1, 2}, "\1\2"},
                           {fdtMemo, "é", "é"},
                           {fdtWideMemo, "é", "é"},
                           {fdtVariant, 1.5, "1.5"},
                           {fdtString, TNull(), ""},
                           {fdtObject, 1, Refused}};
    for (const TCase& c : cases) EXPECT_EQ(TOneField(c.DataType).Put(c.Value), c.Text) << c.DataType << ' ' << c.Text;

    // 1.25 is exact in binary, so this is a true half, and it is rounded up to 1.3 and not to the
    // even 1.2.
    EXPECT_EQ(TOneField(fdtFloat, 0, 1).Put(1.25), "1.3");
    // The length counts bytes. The euro sign takes three, so the text has five; cutting at four
    // would split the sign, and it is dropped whole.
    EXPECT_EQ(TOneField(fdtString, 4).Put("ab€"), "ab");  // whole characters only
    TOneField guid(fdtGuid, 38);
    // Takes away only the null mark and stores no value, so the text shows the zero bytes that the
    // record was given.
    guid.data.SetNull(guid.data.Field(0), guid.data.CurrentRecord(), false);
    EXPECT_EQ(guid.data.Value(0).AsText(), "{00000000-0000-0000-0000-000000000000}");
}

// Under the subtype fdtVarBytes a text field holds hexadecimal digits, two for each byte. Three
// bytes fill the length of 6; four would need 8 and are refused, where plain text would have been
// cut.
TEST(Fields, BytesShownInHexadecimalAreStoredAsTheyAre) {
    for (uint16_t type : {fdtString, fdtExtString, fdtWideString, fdtExtWideString}) {
        TOneField field(type, 6);
        field.data.Field(0).SetSubDataType(fdtVarBytes);
        EXPECT_EQ(field.Put(TBytes{0x41, 0x42, 0xFF}), "4142FF");
        EXPECT_EQ(field.Put("4a4b"), "4a4b");
        // Text is accepted only if it is hexadecimal itself.
        EXPECT_EQ(field.Put("hello"), Refused);
        EXPECT_EQ(field.Put(TBytes(4)), Refused);  // never cut
    }
}

// Five bytes do not fit in four. The size has to be checked before the old value is touched, or
// the A would be lost.
TEST(Fields, AFailedStoreKeepsTheOldValue) {
    TOneField field(fdtExtVarBytes, 4);
    EXPECT_EQ(field.Put(TBytes{65}), "A");
    EXPECT_EQ(field.Put(TBytes(5)), Refused);
    EXPECT_EQ(field.data.Value(0).AsText(), "A");
}

// PutField and GetField exchange plain memory, and each type has its own layout there. The steps
// on the first field build on each other, so their order matters.
TEST(Fields, BytesInTheCallersForm) {
    TTestData data({{"S", fdtExtString, 10},
                    {"B", fdtBytes, 8},
                    {"D", fdtDate},
                    {"T", fdtDateTime},
                    {"U", fdtUInt32},
                    {"V", fdtExtVarBytes, 10},
                    {"M", fdtMemo}});
    data.Add({});
    uint8_t* record = data.CurrentRecord();
    uint8_t buffer[64];
    uint16_t length;

    // Twelve characters in a field of ten are cut, and the text comes back with a zero at its end.
    data.PutField(data.Field(0), record, "twelve chars", 12);
    ASSERT_TRUE(data.GetField(data.Field(0), record, buffer, length));
    EXPECT_STREQ(reinterpret_cast<char*>(buffer), "twelve cha");
    const char* own = data.Field(0).HeapValue(record);
    // The source lies inside the value that is being replaced, so the field must not release or
    // overwrite it before the four characters are copied.
    data.PutField(data.Field(0), record, own + 3, 4);  // a part of its own text
    EXPECT_STREQ(data.Field(0).HeapValue(record), "lve ");
    // Trimming happens on reading: the field still holds four characters, but the length given
    // back leaves out the blank.
    data.SetRightTrimVarText(true);
    ASSERT_TRUE(data.GetField(data.Field(0), record, buffer, length));
    EXPECT_EQ(length, 3);
    // From here on an empty text is stored as null, and GetField answers false.
    data.EmptyStrIsNull = true;
    data.PutField(data.Field(0), record, "", 0);
    EXPECT_FALSE(data.GetField(data.Field(0), record, buffer, length));

    data.PutField(data.Field(1), record, "abc", 3);
    // The filling shows how far GetField writes: three letters, zeros up to the field's eight
    // bytes, and the ninth byte, still 9, untouched. The length nevertheless reports the three
    // bytes that were put in.
    std::memset(buffer, 9, sizeof buffer);
    ASSERT_TRUE(data.GetField(data.Field(1), record, buffer, length));
    EXPECT_EQ(length, 3);
    EXPECT_EQ(std::memcmp(buffer, "abc\0\0\0\0\0\t", 9), 0);

    // A date travels as a day number in 32 bits. Types of a fixed size do not need the length, so
    // 0 is passed.
    const int32_t day = DayNumber(2024, 5, 6);
    data.PutField(data.Field(2), record, &day, 0);
    data.GetField(data.Field(2), record, buffer, length);
    EXPECT_EQ(Load<int32_t>(buffer), day);
    // Date and time together travel as a double of milliseconds, here the day times 86400000 plus
    // 1.234 seconds.
    const double msecs = day * 86400000.0 + 1234;
    data.PutField(data.Field(3), record, &msecs, 0);
    data.GetField(data.Field(3), record, buffer, length);
    EXPECT_EQ(Load<double>(buffer), msecs);
    // A 32-bit unsigned field takes and gives eight bytes here, so the buffer must have room for
    // them.
    const uint64_t number = 4000000000;
    data.PutField(data.Field(4), record, &number, 0);
    data.GetField(data.Field(4), record, buffer, length);
    EXPECT_EQ(Load<uint64_t>(buffer), number);
    // The first two bytes are the length, low byte first, and the three bytes after them are the
    // value; the length argument can therefore be 0.
    data.PutField(data.Field(5), record, "\3\0xyz", 0);
    data.GetField(data.Field(5), record, buffer, length);
    EXPECT_EQ(std::memcmp(buffer, "\3\0xyz", 5), 0);

    // A large value comes as its address, null or not.
    EXPECT_FALSE(data.GetField(data.Field(6), record, buffer, length));
    EXPECT_EQ(Load<TSharedObject*>(buffer), &data.GetBlob(data.Field(6), record));
    EXPECT_THROW(data.GetBlob(data.Field(0), record), EError);
}

// Stores both values in records of the same data and compares the field between them. The order is
// exactly -1, 0 or 1 and not just a sign.
TEST(Fields, Comparison) {
    struct TCase {
        uint16_t DataType;
        TVariant A, B;
        int Order;
        TCompareOptions Options = coNone;
    };
    // Times closer than a millisecond are equal: 0.00000001 of a day is 0.864 ms, while twice
    // that, 1.728 ms, already counts. With coPartialKey the first value may be a beginning of the
    // second but not the other way round, and coPartialCompare finds it anywhere inside. Fixed
    // bytes compare as if filled up with zeros. Null comes first unless coInvertNullOrder is
    // given.
    const TCase cases[] = {{fdtInt32, -1, 1, -1},
                           {fdtUInt64, UINT64_MAX, 1, 1},
                           {fdtBCD, "900000000000.0001", "900000000000.0002", -1},
                           {fdtFMTBCD, "0.5", "0.50", 0},
                           {fdtFMTBCD, "-0.5", "-0.51", 1},
                           {fdtFMTBCD, "10", "9.99", 1},
                           {fdtFMTBCD, "0", "-0.00", 0},
                           {fdtDateTime, TDateTime{1.0}, TDateTime{1.00000001}, 0},
                           {fdtDateTime, TDateTime{1.0}, TDateTime{1.00000002}, -1},
                           {fdtString, "a", "B", 1},
                           {fdtString, "a", "B", -1, coCaseInsensitive},
                           {fdtString, "ab", "abc", 0, coPartialKey},
                           {fdtString, "abc", "ab", 1, coPartialKey},
                           {fdtString, "B", "abc", 0, coPartialCompare | coCaseInsensitive},
                           {fdtExtString, "same", "same", 0},
                           {fdtWideString, "", "xyz", 0, coPartialKey},
                           {fdtString, "", "xyz", -1, coPartialKey},
                           {fdtBytes, TBytes{65, 66, 0, 0}, TBytes{65, 66}, 0},
                           {fdtBytes, TBytes{65, 0, 1}, TBytes{65}, 1},
                           {fdtVarBytes, TBytes{2, 3}, TBytes{1, 2, 3}, 0, coPartialCompare},
                           {fdtVarBytes, TBytes{1, 2}, TBytes{1, 2, 3}, -1},
                           {fdtBoolean, true, false, 1},
                           {fdtVariant, 2, 1.5, 1},
                           {fdtVariant, TBytes(3), TBytes{9, 9}, 1},
                           {fdtMemo, "a", "b", -1},
                           {fdtInt32, TNull(), 1, -1},
                           {fdtInt32, TNull(), 1, 1, coInvertNullOrder},
                           {fdtInt32, TNull(), TNull(), 0}};
    for (const TCase& c : cases) {
        TTestData data({{"F", c.DataType, 20}});
        data.Add({c.A});
        data.Add({c.B});
        uint8_t *a = data.GetFirstItem()->Record(), *b = data.GetLastItem()->Record();
        EXPECT_EQ(CompareFields(data, a, b, data.Field(0), c.Options), c.Order) << c.DataType << ' ' << c.A.AsText();
    }
}

// A key given as text is compared with a field of another type by value, as happens when a search
// key is typed in. The key carries its own length and type, and the field keeps its own.
TEST(Fields, TextKeysMatchOtherTypes) {
    const std::tuple<uint16_t, TVariant, const char*> cases[] = {
        {fdtUInt32, 4000000000u, "4000000000"},
        {fdtFloat, 1.5, "1.5"},
        {fdtDate, ToDateTime({2024, 5, 6, 0, 0, 0, 0}), "2024-05-06"},
        {fdtDateTime, ToDateTime({2024, 5, 6, 1, 2, 3, 0}), "2024-05-06 01:02:03"},
        {fdtWideString, "é", "é"},
        {fdtMemo, "memo", "memo"}};
    for (const auto& [dataType, value, key] : cases) {
        TOneField field(dataType);
        field.Put(value);
        const auto* text = reinterpret_cast<const uint8_t*>(key);
        EXPECT_EQ(CompareFieldValue(field.data, text, uint16_t(std::strlen(key)), fdtString, field.data.Field(0),
                                    field.data.CurrentRecord(), coNone),
                  0)
            << key;
    }
    TOneField boolean(fdtBoolean);
    boolean.Put(true);
    // Booleans have no such conversion, so even the text that the field itself would show raises.
    EXPECT_THROW(CompareFieldValue(boolean.data, reinterpret_cast<const uint8_t*>("True"), 4, fdtString,
                                   boolean.data.Field(0), boolean.data.CurrentRecord(), coNone),
                 EConvertError);
}

// Gives the message of the error, or an empty text when nothing was raised, so that a missing
// error fails the comparison as a wrong one does.
std::string MessageOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const EError& e) { return e.what(); }
    return "";
}

TEST(Vectors, TextAndElements) {
    // Whatever stands outside the brackets and the blanks around elements is ignored on reading
    // and not written again. A single 0.1 is written in the short form and not with the digits of
    // its double value.
    const std::tuple<uint16_t, const char*, const char*> cases[] = {
        {fdtSingleVector, "x[ 1.5, 2 ,0.1]y", "[1.5,2,0.1]"},
        {fdtDoubleVector, "[0.1]", "[0.1]"},
        {fdtHalfVector, "[1.5,-2]", "[1.5,-2]"},
        {fdtByteVector, "[255,0]", "[255,0]"},
        {fdtShortIntVector, "[-128,127]", "[-128,127]"},
        {fdtBitVector, "[1,0,1,0,0,0,0,1]", "[1,0,1,0,0,0,0,1]"},
        {fdtSparseSingleVector, "[1.5,2]", "[1.5,2]"},
        {fdtSingleVector, "[ ]", "[]"}};
    for (const auto& [type, text, written] : cases) {
        auto vector = MakeRef<TQVVector>(type);
        vector->SetAsString(text);
        EXPECT_EQ(vector->GetAsString(), written);
    }
    // Elements are numbered from 1, so 0 is already outside.
    auto vector = MakeRef<TQVVector>(fdtSingleVector, 3);
    EXPECT_EQ(MessageOf([&] { vector->GetAsSingle(0); }), "Index out of range. The value must be in range 1 - 3.");
    EXPECT_EQ(MessageOf([&] { vector->SetDimensions(65536); }),
              "Invalid vector dimensions. The value must be in range 0 - 65535.");
    EXPECT_EQ(MessageOf([&] { vector->SetAsString("[1,,2]"); }), "'' is not a valid floating point value");
    EXPECT_EQ(MessageOf([&] { vector->SetAsString("1,2"); }), "Invalid vector string");
    // Elements are reached only as the type of the vector: a UInt8 vector refuses a signed one,
    // even if the value would fit.
    EXPECT_EQ(MessageOf([&] { MakeRef<TQVVector>(fdtByteVector, 1)->SetAsShortInt(1, 1); }),
              "Cannot access a UInt8 vector as desired type");
    // Bits are stored in whole bytes, and 12 is not a multiple of 8.
    EXPECT_EQ(MessageOf([&] { MakeRef<TQVVector>(fdtBitVector)->SetAsBitArray(std::vector<uint8_t>(12)); }),
              "Dimension mismatch. The value must be a multiple of 8.");
    EXPECT_EQ(MessageOf([] { MakeRef<TQVVector>(fdtVector); }), "Unsupported vector type");
}

// Line by line: the type, the vector as text, and its bytes.
TEST(Vectors, BytesAgreeWithPython) {
    // The first number of a line becomes the type of the vector, so each code must belong to the
    // format letter beside it. Values go through pack and unpack before they are printed, so the
    // text names a number that the format holds exactly and both sides must get the same bytes.
    // The fixed seed makes the lines repeatable.
    const std::vector<std::string> lines = RunPython(R"(import random, struct
random.seed(6)
for n in range(300):
    code, form = random.choice([(43, 'e'), (44, 'f'), (45, 'd'), (46, 'b'), (47, 'B')])
    value = lambda: random.randint(*((-128, 127) if form == 'b' else (0, 255))) if form in 'bB' else \
        struct.unpack(form, struct.pack(form, random.gauss(0, 1) * 10 ** random.randint(-4, 3)))[0]
    values = [value() for i in range(random.randint(0, 9))]
    print(code, str(values).replace(' ', ''), struct.pack('<%d%s' % (len(values), form), *values).hex())
)");
    // Without an interpreter there is nothing to compare with, and the test says so instead of
    // passing.
    if (lines.empty()) GTEST_SKIP() << "no Python";
    for (const std::string& line : lines) {
        const std::vector<std::string_view> parts = SplitString(line, " ");
        auto vector = MakeRef<TQVVector>(uint16_t(ToInt64(parts[0])));
        vector->SetAsString(parts[1]);
        EXPECT_EQ(BytesToHex(vector->GetBytes()), parts[2]) << line;
        // The text that a vector writes must lead back to an equal vector, whatever way the
        // numbers are printed.
        auto again = MakeRef<TQVVector>(vector->VectorType());
        again->SetAsString(vector->GetAsString());
        EXPECT_EQ(again->Compare(*vector), 0) << line;
    }
}

TEST(Vectors, Order) {
    // As singles 2 and 2.00000001 are the same number, as doubles they are not. The shorter vector
    // comes first whatever it holds: [9] is below [1,1].
    const std::tuple<uint16_t, const char*, const char*, int> cases[] = {
        {fdtSingleVector, "[1,2]", "[1,2.00000001]", 0},
        {fdtDoubleVector, "[1,2]", "[1,2.00000001]", -1},
        {fdtByteVector, "[9]", "[1,1]", -1},
        {fdtShortIntVector, "[-1]", "[1]", -1},
        {fdtBitVector, "[1,0,0,0,0,0,0,0]", "[0,0,0,0,0,0,0,1]", -1}};  // the last bit is the highest
    for (const auto& [type, a, b, order] : cases) {
        auto left = MakeRef<TQVVector>(type), right = MakeRef<TQVVector>(type);
        left->SetAsString(a);
        right->SetAsString(b);
        EXPECT_EQ(left->Compare(*right), order) << a;
        // The opposite order must follow from swapping the sides, and equality must hold both
        // ways.
        EXPECT_EQ(right->Compare(*left), -order) << b;
    }
}

TEST(Vectors, WithoutDimensionsTheyAreAsLongAsTheirLastElement) {
    for (uint16_t type : {fdtHalfVector, fdtSparseHalfVector}) {
        auto vector = MakeRef<TQVVector>(type);
        // Setting the fourth element first makes the vector four long. The second one then falls
        // inside it, and elements 1 and 3, never set, read as zero.
        vector->SetAsSingle(4, 0.5);
        vector->SetAsSingle(2, 1.5);
        EXPECT_EQ(vector->GetAsSingleArray(), (std::vector<float>{0, 1.5, 0, 0.5})) << type;
        EXPECT_EQ(vector->GetAsHalfArray().size(), 4u) << type;
        EXPECT_EQ(vector->GetAsSparseArray().back().Index, 4) << type;
    }
}

TEST(Vectors, SparseOnesKeepElementsWithTheirIndexes) {
    auto a = MakeRef<TQVVector>(fdtSparseDoubleVector, 10), b = MakeRef<TQVVector>(fdtSparseDoubleVector, 10);
    // Set out of order on purpose; the items have to come back sorted by index.
    for (int32_t index : {5, 2, 9}) a->SetAsDouble(index, index * 1.5);
    std::string items;
    for (const TSparseItem& item : a->GetAsSparseArray()) items += Format("%d:%g ", item.Index, item.Value.AsDouble());
    EXPECT_EQ(items, "2:3 5:7.5 9:13.5 ");
    // An index without an item reads as zero and is no error.
    EXPECT_EQ(a->GetAsDouble(3), 0);
    // The array counts from 0 and the elements from 1, so element 5 is found at 4.
    EXPECT_EQ(a->GetAsDoubleArray()[4], 7.5);
    // Also given out of order. Both vectors then hold the same three values and differ only in the
    // index of the second, 5 against 6, so the lower index decides.
    b->SetAsSparseArray({{9, 13.5}, {2, 3.0}, {6, 7.5}});
    EXPECT_EQ(a->Compare(*b), -1);
    b->Assign(*a);
    EXPECT_EQ(a->Compare(*b), 0);
    // A sparse vector can be read as a full array, as above, but not set from one.
    EXPECT_EQ(MessageOf([&] { a->SetAsDoubleArray({1}); }),
              "Cannot access a sparse vector as a consistent array. Use AsSparseArray instead.");
    // A sparse and a dense vector cannot be compared, even when their elements are of the same
    // type.
    EXPECT_EQ(MessageOf([&] { a->Compare(*MakeRef<TQVVector>(fdtDoubleVector)); }), "Invalid compare type");
}

}  // namespace
