/*
 * Checks where fields lie in a record buffer and how object attributes become fields. The first
 * half compares computed offsets, null flags and record sizes with fixed numbers, checks how
 * repeated names are made distinct, and fills a raw block by those offsets before linking it as
 * records. The second half describes a small nested object type, expands it into fields and reads
 * and writes them through a stub object that notes the path it was asked for.
 */
#include <gtest/gtest.h>

#include "Records.h"

using namespace lumaris;

namespace {

// Null flags take two bytes under these rules, against one under the engine's.
struct TOracleRules final : TTypeRules {
    constexpr TOracleRules() : TTypeRules(2) {}
};
constexpr TOracleRules oracleRules;

struct TLayoutCase {
    const TTypeRules& Rules;
    std::vector<TColumn> Columns;
    std::vector<int32_t> Offsets, NullOffsets;
    int32_t RecordSize;
};

// Values come first, then the null flags, and the size is rounded up to an even number. In the
// first case a string of 5 takes 2 length bytes, 5 characters and a terminator, 8 in all. The wide
// string takes 2 + 4 + 2, so C starts at 16 and the flags at 20; they end at 23, which gives 24. A
// slot of odd length is padded too: one byte with its length takes 3, so B starts at 4. Calculated
// fields lie behind the record and don't count in its size.
TEST(Layout, SlotsFlagsAndPadding) {
    const TLayoutCase cases[] = {
        {TTypeRules::Engine(),
         {{"A", fdtString, 5}, {"B", fdtWideString, 2}, {"C", fdtInt32}},
         {0, 8, 16},
         {20, 21, 22},
         24},
        {TTypeRules::Engine(), {{"A", fdtBytes, 1}, {"B", fdtWideString, 1}}, {0, 4}, {10, 11}, 12},
        {oracleRules, {{"A", fdtString, 5}, {"B", fdtWideString, 2}, {"C", fdtInt32}}, {0, 8, 16}, {20, 22, 24}, 26},
        {TTypeRules::Engine(),
         {{"A", fdtInt32, 0, fdkCalculated}, {"B", fdtInt8, 0, fdkCalculated}},
         {2, 6},
         {8, 9},
         2},
    };
    for (const TLayoutCase& c : cases) {
        TTestData data(c.Columns, c.Rules);
        EXPECT_EQ(data.RecordSize(), c.RecordSize);
        for (size_t i = 0; i < c.Columns.size(); ++i) {
            EXPECT_EQ(data.Field(i).Offset, c.Offsets[i]);
            EXPECT_EQ(data.Field(i).DataOffset, c.Offsets[i] + (data.Field(i).HasValueLen ? 2 : 0));
            EXPECT_EQ(data.Field(i).NullOffset, c.NullOffsets[i]);
        }
    }
}

// Names are compared without case, but each keeps its own spelling. A number already in use is
// passed over: with ID and ID_1 present, the next ID becomes ID_2. Empty names are numbered from
// 0, even the first. The last case needs full case folding, where ß equals SS.
TEST(Layout, DuplicateNamesGetNumbers) {
    const std::pair<std::vector<std::string>, std::vector<std::string>> cases[] = {
        {{"ID", "NAME", "ID", "ID"}, {"ID", "NAME", "ID_1", "ID_2"}},
        {{"ID", "id", "ID"}, {"ID", "id_1", "ID_2"}},
        {{"ID", "ID_1", "ID"}, {"ID", "ID_1", "ID_2"}},
        {{"", "ID", "", "ID"}, {"_0", "ID", "_1", "ID_1"}},
        {{"GRÖSSE", "größe"}, {"GRÖSSE", "größe_1"}},
    };
    for (const auto& [names, expected] : cases) {
        std::vector<TColumn> columns;
        for (const std::string& name : names) columns.push_back({name, fdtInt32});
        TTestData data(columns);
        for (size_t i = 0; i < names.size(); ++i) EXPECT_EQ(data.Field(i).Name, expected[i]);
    }
}

// A record set that fetches writes a whole block with one address and one stride.
TEST(Layout, BlocksTakeRowsByStride) {
    TTestData data({{"N", fdtInt32}, {"S", fdtString, 6}}, oracleRules);
    TBlockManager& blocks = data.BlockMan();
    // Has room for five rows, of which three are filled and linked.
    TBlock* block = blocks.AllocBlock(5);
    uint8_t* first = blocks.Record(block, 0);
    for (int i = 0; i < 3; ++i) {
        uint8_t* record = first + i * blocks.ItemSize();
        Store<int32_t>(record + data.Field(0).DataOffset, i * 10);
        Store<int16_t>(record + data.Field(0).NullOffset, 0);
        Store<uint16_t>(record + data.Field(1).Offset, 2);
        std::memcpy(record + data.Field(1).DataOffset, "ab", 3);
        // The flag is -1 for null and 0 for a value. Row 1 still has "ab" in its slot, yet must
        // read as empty, so the flag decides and not the bytes.
        Store<int16_t>(record + data.Field(1).NullOffset, i == 1 ? -1 : 0);
    }
    data.LinkBlock(block, 3);
    EXPECT_EQ(data.GetRecordCount(), 3);
    EXPECT_EQ(data.Column(0), (std::vector<std::string>{"0", "10", "20"}));
    EXPECT_EQ(data.Column(1), (std::vector<std::string>{"ab", "", "ab"}));
    data.Add({30, "x"});
    EXPECT_EQ(data.GetRecNo(), 4);
}

// Stands in for a database object: it answers 7 for any attribute, calls B.C null, and keeps the
// last path read or written so a test can see what was asked. A write of null shows as -1 in
// Written.
struct TPoint final : TDBObject {
    bool GetIsNull() const override { return false; }
    TValueRef GetAttributeValue(std::string_view path) override {
        LastPath = path;
        TValueRef value;
        value.Copy = {7, 0, 0, 0};
        value.Data = value.Copy.data();
        value.IsNull = false;
        return value;
    }
    bool GetAttrIsNull(std::string_view path) override { return path == "B.C"; }
    void SetAttributeValue(std::string_view path, const uint8_t* data, uint16_t) override {
        LastPath = path;
        Written = data ? Load<int32_t>(data) : -1;
    }
    std::string LastPath;
    int32_t Written = 0;
};

// R: { A: array of 2 integers, B: { C: integer } }
TRef<TObjectType> PointType() {
    const auto add = [](TObjectType& type, const char* name, uint16_t dataType, TRef<TObjectType> own = nullptr) {
        auto attribute = std::make_unique<TAttribute>();
        attribute->Name = name;
        attribute->DataType = dataType;
        attribute->Size = 4;
        attribute->ObjectType = std::move(own);
        type.Attributes.push_back(std::move(attribute));
    };
    auto array = MakeRef<TObjectType>(), inner = MakeRef<TObjectType>(), type = MakeRef<TObjectType>();
    array->DataType = fdtArray;
    // The number of elements, which expands to the fields A[0] and A[1].
    array->Size = 2;
    inner->DataType = type->DataType = fdtObject;
    add(*array, "ELEMENT", fdtInt32);
    add(*inner, "C", fdtInt32);
    add(*type, "A", fdtArray, array);
    add(*type, "B", fdtObject, inner);
    return type;
}

struct TObjectRules final : TTypeRules {
    bool IsObjectDataType(uint16_t dataType) const override { return dataType == fdtObject; }
};

class TObjectData : public TTestData {
public:
    // The base constructor also calls InitFields, but during it virtual calls don't reach this
    // class, and its column list is empty. The second call is the one that creates the fields
    // below.
    explicit TObjectData(const TTypeRules& rules) : TTestData({}, rules) { InitFields(); }
    // Closes here as well as in the base, while overrides of this class can still be called.
    ~TObjectData() override { CloseAtEnd(); }

protected:
    void InternalInitFieldDescs() override {
        TFieldDesc& field = FieldDescs().Add(CreateFieldDesc());
        field.Name = field.ActualName = "R";
        field.SetDataType(fdtObject);
        field.Size = 8;
        field.FieldNo = 1;
        InitObjectFields(*PointType(), &field);
    }
};

// Attributes follow their parent, depth first, and their full names begin with the object field.
// The object itself gets the path without that root: R.A[1] arrives as A[1].
TEST(Objects, AttributesAreFieldsReadThroughTheirObject) {
    static const TObjectRules rules;
    TObjectData data(rules);
    std::vector<std::string> names;
    for (const auto& field : data.FieldDescs()) names.push_back(field->ActualName);
    EXPECT_EQ(names, (std::vector<std::string>{"R", "R.A", "R.A[0]", "R.A[1]", "R.B", "R.B.C"}));

    TRecordBuffer record(data);
    data.InitRecord(record);
    auto point = MakeRef<TPoint>();
    // The slot now holds a reference of its own beside the local one. FreeComplexFields has to
    // give it back, which the count of 1 at the end confirms.
    SetSlotObject(data.Field(0).Value(record.Get()), point);

    uint16_t length;
    int32_t value = 0;
    EXPECT_TRUE(data.GetField(data.FieldByName("R.A[1]"), record, &value, length));
    EXPECT_EQ(value, 7);
    EXPECT_EQ(point->LastPath, "A[1]");
    EXPECT_TRUE(data.GetFieldAsVariant(data.FieldByName("R.B.C"), record).IsNull());
    data.PutFieldAsVariant(data.FieldByName("R.B.C"), record, 12);
    EXPECT_EQ(point->LastPath, "B.C");
    EXPECT_EQ(point->Written, 12);

    data.FreeComplexFields(record, true);
    EXPECT_EQ(point->RefCount(), 1);
}

// Paths match without case and come back in the type's own spelling. Blanks are accepted before a
// name but not before a dot. A path that doesn't fit the type, such as an index on the integer
// B.C, gives an empty result, whereas AttributeByName throws for an unknown name.
TEST(Objects, AttributePaths) {
    const TRef<TObjectType> type = PointType();
    const std::pair<const char*, const char*> cases[] = {
        {"A", "A"},   {" a[1]", "A[1]"}, {"b. c", "B.C"}, {"A[-1]", ""}, {"A[x]", ""},    {"A[1", ""},
        {"B .C", ""}, {"B.C.D", ""},     {"B.C[1]", ""},  {"A.", ""},    {"A[1][2]", ""}, {"", ""}};
    for (const auto& [path, expected] : cases) EXPECT_EQ(ToText(type->FindAttributePath(path)), expected) << path;
    EXPECT_THROW(type->AttributeByName("X"), EError);
}

}  // namespace
