/*
 * Checks the JSON reader and writer by sending values through them and comparing the outcome with
 * fixed texts, with bytes made by an independent Python script, or with the value that went in.
 * The first tests work on the tree of values: text to tree, tree to text or binary document, and
 * back, together with searching, cloning and damaged input. The later ones read and write objects
 * that list their members in Fields, and convert single values to variants. TLine and TOrder serve
 * these object tests, and TLine is also the class made for a variant that holds an object.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cstdio>
#include <limits>

#include "base/Text.h"
#include "web/JsonReader.h"
#include "web/JsonText.h"
#include "web/JsonWriter.h"
#include "web/Objects.h"

using namespace lumaris;

namespace {

// Puts the three outcomes into one text, so that a table can hold them: the rewritten JSON,
// "nothing" for a null result, and "! " with the message for an error.
std::string Rewritten(std::string_view text) {
    try {
        TJSONValueRef value = TJSONDeserializer::FromText(text);
        return value ? ToJSONText(*value) : "nothing";
    } catch (const EError& error) { return std::string("! ") + error.what(); }
}

}  // namespace

TEST(Json, ReadsAndWritesText) {
    const std::pair<std::string, std::string> cases[] = {
        {"", "nothing"},
        {"// a comment", "nothing"},
        {R"( { "a" : [ 1, -2.5 , 1E+5, true, null ] } )", R"({"a":[1,-2.5,1E+5,true,null]})"},
        {"{a:word [1 2]}", "! Invalid Object"},
        {"[word 1 2 {}]", R"(["word",1,2,{}])"},
        {R"("\u00e9\ud83d\ude00\ud800\uzz\n\/\"")", "\"é😀\xEF\xBF\xBD\\\\uzz\\n\\/\\\"\""},
        {R"({"a\"b/":"\u001e"})", R"({"a\"b/":"\u001e"})"},
        {R"("ends in a backslash\\")", R"("ends in a backslash\\")"},
        {R"({"$OID":"0123456789abcdefABCDEF00"})", R"({"$oid":"0123456789ABCDEFABCDEF00"})"},
        {R"({"a":1,"$oid":"x"})", R"({"a":1,"$oid":"x"})"},
        {R"({"$numberLong":"-9223372036854775808"})", R"({"$numberLong":"-9223372036854775808"})"},
        {R"({"$date":"2024-01-31 13:45:10.123"})", R"({"$date":"2024-01-31 13:45:10.123"})"},
        {R"({"$date":"1899-12-29"})", R"({"$date":"1899-12-29 00:00:00.000"})"},
        {R"({"$timestamp":{"t":4294967295,"i":2}})", R"({"$timestamp":{"t":4294967295,"i":2}})"},
        {R"({"$binary":"AQID","$type":"128"})", R"({"$binary":"AQID","$type":"128"})"},
        {R"({"$regex":"^a\"","$options":"i"})", R"({"$regex":"^a\"","$options":"i"})"},
        {R"({"$ref":"people","$id":"0123456789abcdefABCDEF00"})",
         R"({"$ref":"people","$id":"0123456789ABCDEFABCDEF00"})"},
        {R"({"$code":"f"})", R"({"$code":"f"})"},
        {R"({"$code":"f","$scope":{}})", R"({"$code":"f","$scope":{}})"},
        {R"({"$code":"f","$scope":{"a":1}})", R"({"$code":"f","$scope":{"a":1}})"},
        {R"([{"$undefined":true},{"$minkey":1},{"$maxkey":1}])",
         R"([{"$undefined":true},{"$minkey":1},{"$maxkey":1}])"},
        {R"({"$numberDecimal":"1.50"})", R"({"$numberDecimal":"1.50"})"},
        {R"({"$code":"x","$scope":5})", "! Invalid JavaScript"},
        {R"({"$timestamp":{"t":-1,"i":2}})", "! Invalid TimeStamp"},
        {R"({"a":1])", "! Invalid Object"},
        {R"({"a":1)", "! Invalid Object"},
        {"[1}", "! Invalid Array"},
        {R"({"":1})", "! Invalid value"},
        {std::string(600, '['), "! Invalid value"},
        {"\x01", "! Parser: The unknown symbol $01  '\x01'"},
    };
    for (auto& [text, expected] : cases) EXPECT_EQ(Rewritten(text), expected) << text;
}

// Line by line: a text, the same without blanks and escapes, the document.
TEST(Json, AgreesWithPython) {
    FILE* output = popen("/usr/bin/python3 " TEST_DATA "/json_cases.py 2>/dev/null", "r");
    ASSERT_TRUE(output);
    // The output is read to its end before pclose. Closing the pipe earlier could kill the script
    // while it writes, and its status would then look like a missing package.
    std::string all;
    char buffer[4096];
    while (size_t count = fread(buffer, 1, sizeof buffer, output)) all.append(buffer, count);
    if (pclose(output) != 0) GTEST_SKIP() << "needs python3-bson";
    for (std::string_view line : SplitString(Trim(all), "\n")) {
        // JSON text may hold the control character 0x1F only in escaped form, so it can't occur
        // inside a field.
        auto fields = SplitString(line, "\x1F");
        ASSERT_EQ(fields.size(), 3u);
        TJSONValueRef value = TJSONDeserializer::FromText(fields[0]);
        EXPECT_EQ(ToJSONText(*value), fields[1]);
        TBytes document = ToJSONBinary(*value);
        EXPECT_EQ(BytesToHex(document), fields[2]) << fields[1];
        // The reader gets the script's bytes and not our own, so a mistake shared by our writer
        // and reader can't hide.
        TJSONValueRef back = TJSONDeserializer::FromBinary(HexToBytes(fields[2]));
        EXPECT_EQ(ToJSONBinary(*back), document);
    }
}

TEST(Json, DocumentsHoldEveryKindAndSurviveDamage) {
    // The date lies before 1899-12-30, where an empty TDateTime stands, and has a time of day, so
    // a negative value with a fraction makes the round trip too.
    TJSONValueRef value = TJSONDeserializer::FromText(
        R"({"a":{"$oid":"0123456789ABCDEFABCDEF00"},"b":{"$numberLong":"5"},"c":{"$date":"1899-12-28 18:00:00.001"},)"
        R"("d":{"$timestamp":{"t":1,"i":2}},"e":{"$binary":"AQID","$type":"5"},"f":{"$regex":"x","$options":"i"},)"
        R"("g":{"$ref":"r","$id":"0123456789ABCDEFABCDEF00"},"h":{"$code":"f"},"i":{"$code":"f","$scope":{"s":1}},)"
        R"("j":[{"$undefined":true},{"$minkey":1},{"$maxkey":1},{"$numberDecimal":"-1.50"},true,null,"t",2.5,{}]})");
    TBytes document = ToJSONBinary(*value);
    EXPECT_EQ(ToJSONText(*TJSONDeserializer::FromBinary(document)), ToJSONText(*value));
    // Each shortened document must be refused. The loop ends before the prefix that lacks just the
    // last byte, so nothing is claimed about that one.
    for (size_t size = 0; size + 1 < document.size(); ++size)
        EXPECT_THROW(TJSONDeserializer::FromBinary(TByteView(document).first(size)), JSONException) << size;
    // Three changes are made to each byte in turn; 0x05, for example, becomes 0x04, 0x7A and 0xFA.
    // A damaged document may still be readable, so success is fine, but the only exception that
    // may come out is JSONException.
    for (size_t i = 0; i < document.size(); ++i) {
        for (int change : {1, 0x7F, 0xFF}) {
            TBytes damaged = document;
            damaged[i] = uint8_t(damaged[i] ^ change);
            try {
                TJSONDeserializer::FromBinary(damaged);
            } catch (const JSONException&) {}
        }
    }
    // Names in the binary document end at a zero byte, so a name that contains one can't be
    // written.
    EXPECT_THROW(ToJSONBinary(*TJSONDeserializer::FromText(R"({"a\u0000b":1})")), JSONException);
}

TEST(Json, Decimals) {
    // A decimal holds 34 digits and exponents from -6176 to 6111. 34 nines with E6111 just fit,
    // and are shown as 9.99...E6144 because the point moves 33 places. 10E-6177 fits by giving up
    // its zero, 1E-6177 has none to give. In the same way 35 digits that all matter are refused,
    // while a 1 with fifty zeros is accepted and keeps 33 of them.
    const std::tuple<const char*, const char*> cases[] = {
        {"1.5", "1.5"},
        {"-0", "-0"},
        {"12abc", "12"},
        {"0.00", "0.00"},
        {"1E3", "1E3"},
        {"1e-7", "1E-7"},
        {"0.005", "0.005"},
        {"-inf", "-Infinity"},
        {"1.2.3", nullptr},
        {"", nullptr},
        {".", nullptr},
        {"1e", nullptr},
        {"9999999999999999999999999999999999E6111", "9.999999999999999999999999999999999E6144"},
        {"1E-6176", "1E-6176"},
        {"1E-6177", nullptr},
        {"10E-6177", "1E-6176"},
        {"1E6145", nullptr},
        {"12345678901234567890123456789012345", nullptr},
        {"100000000000000000000000000000000000000000000000000", "1.000000000000000000000000000000000E50"},
    };
    for (auto& [text, expected] : cases) {
        TDecimal128 value;
        EXPECT_EQ(StrToDecimal128(text, value), expected != nullptr) << text;
        // A refused text leaves NaN in the value, not what it held before.
        EXPECT_EQ(Decimal128ToString(value), expected ? expected : "NaN") << text;
    }
    TDecimal128 one;
    StrToDecimal128("1", one);
    // The first word holds the digits. The exponent begins at bit 49 of the second word with 6176
    // added: 0x3040 halved is 0x1820, which is 6176, so the exponent is 0.
    EXPECT_EQ(one, (TDecimal128{1, 0x3040000000000000}));
}

TEST(Json, FindsClonesAndCompares) {
    TJSONValueRef root =
        TJSONDeserializer::FromText(R"({"a":{"b":[0,{"c":"found"}]},"T":{"$timestamp":{"t":7,"i":8}}})");
    // Names match in any case and a number picks an array element, while Path() gives the names as
    // they are stored.
    TQVJSONValue* found = root->FindValue("A.b.1.C");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->GetAsString(), "found");
    EXPECT_EQ(found->Path(), "a.b.1.c");
    // A single name is searched at any depth. A path of several steps has to begin at the top,
    // which is why "b.1" finds nothing.
    EXPECT_EQ(root->FindValue("c"), found);
    EXPECT_EQ(root->FindValue("t.i")->GetAsString(), "8");
    EXPECT_EQ(root->FindValue("b.1"), nullptr);
    // Path() counts from the root, even for a value that was reached through a child.
    EXPECT_EQ(root->FindValue("a")->FindValue("a.b.0")->Path(), "a.b.0");

    TJSONValueRef copy = root->Clone();
    EXPECT_TRUE(copy->IsEqual(*root));
    // Changing the copy must leave the original alone; the next line would still see equal trees
    // if they shared values.
    copy->FindValue("c")->Assign(TQVJSONString("other"));
    EXPECT_FALSE(copy->IsEqual(*root));
    copy->Assign(*root);
    EXPECT_TRUE(copy->IsEqual(*root));
    auto& array = dynamic_cast<TQVJSONArray&>(*copy->FindValue("b"));
    array.RemoveElement(array[0]);
    // The path follows the present position: with the first element gone, "c" has moved from b.1
    // to b.0.
    EXPECT_EQ(copy->FindValue("c")->Path(), "a.b.0.c");
}

namespace {

enum class TColor { Red, Green };

struct TLine : TSerializedObject {
    int32_t Number = 0;
    std::string_view ClassName() const override { return "TLine"; }
    // One list of members serves reading and writing, and its order is the order in the written
    // text.
    void Fields(TFieldVisitor& visit) override { visit("Number", Number); }
};

struct TOrder : TLine {
    int64_t Big = 0;
    bool Open = false;
    double Price = 0;
    TDateTime Day;
    std::string Text;
    TColor Color = TColor::Red;
    IntegerNullable Count;
    StringNullable Note;
    DateTimeNullable Due;
    TIntArrNullable Marks;
    std::vector<std::string> Names;
    std::vector<bool> Flags;
    TRef<TLine> First;
    TSerializedList<TLine> Lines;
    // Error messages take this name even for an inherited member: a wrong Number in an order is
    // reported as TOrder.Number.
    std::string_view ClassName() const override { return "TOrder"; }
    void Fields(TFieldVisitor& visit) override {
        // The inherited members go first, so "Number" leads the written text.
        TLine::Fields(visit);
        visit("Big", Big);
        visit("Open", Open);
        visit("Price", Price);
        visit("Day", Day);
        visit("Text", Text);
        visit("Color", Color);
        visit("Count", Count);
        visit("Note", Note);
        visit("Due", Due);
        visit("Marks", Marks);
        visit("Names", Names);
        visit("Flags", Flags);
        visit("First", First);
        visit("Lines", Lines);
    }
};

}  // namespace

TEST(JsonObjects, AreReadAndWritten) {
    const std::string empty =
        R"({"Number":0,"Big":0,"Open":false,"Price":0,"Day":"1899-12-30T00:00:00.000","Text":"","Color":0,)"
        R"("Count":null,"Note":null,"Due":null,"Marks":null,"Names":[],"Flags":[],"First":null,"Lines":[]})";
    // 9007199254740993 is 2 to the power of 53 plus 1, which no double can hold, so Big would
    // change if it passed through one. The due date lies before 1899-12-30 and has a time, as a
    // test of negative dates.
    const std::string full =
        R"({"Number":-1,"Big":9007199254740993,"Open":true,"Price":2.5,"Day":"2020-02-29T13:05:09.000",)"
        R"("Text":"a\"b\/","Color":1,"Count":0,"Note":"","Due":"1899-12-29T18:00:00.000","Marks":[1,2],)"
        R"("Names":["x","y"],"Flags":[true,false],"First":{"Number":5},"Lines":[{"Number":1},{"Number":2}]})";
    EXPECT_EQ(SerializeObject(*MakeRef<TOrder>()), empty);
    auto order = DeserializeObject<TOrder>(full);
    EXPECT_EQ(SerializeObject(*order), full);
    // Unknown names are skipped with their whole value, known ones match in any case, and null
    // empties a nullable member or a reference.
    FillObject(*order, R"({"unknown":[{}],"NUMBER":7,"count":null,"first":null,"marks":null})");
    EXPECT_EQ(order->Number, 7);
    EXPECT_TRUE(order->Count.GetIsNull());
    EXPECT_FALSE(order->First);

    auto error = [](const char* text) -> std::string {
        try {
            DeserializeObject<TOrder>(text);
        } catch (const EError& error) { return error.what(); }
        return "";
    };
    EXPECT_EQ(error(R"({"Number":"5"})"), "Data mismatch for property TOrder.Number");
    // The error names the inner class, where the mismatch is, and not the order around it.
    EXPECT_EQ(error(R"({"First":{"Number":true}})"), "Data mismatch for property TLine.Number");
    EXPECT_EQ(error(R"({"Marks":[1,null]})"), "Data mismatch for property TOrder.Marks");
    EXPECT_EQ(error(R"({"Text":{"$date":"2020-01-01"}})"), "JSON deserializer internal error");
    EXPECT_EQ(error("[]"), "JSON is not an object declaration");
    EXPECT_EQ(error(R"({"Number":1)"), "Invalid Object");
    EXPECT_EQ(DeserializeList<TLine>(R"([{"number":3}])").Items.at(0)->Number, 3);
    EXPECT_THROW(DeserializeList<TLine>("[5]"), JSONException);
}

TEST(JsonObjects, DoublesComeBackAsTheyWere) {
    // A double gets as many digits as it needs to be read back unchanged: 0.1 needs one, 0.1 + 0.2
    // needs seventeen. The smallest double comes back from fewer digits than its full value has,
    // so the text is compared as well as the number.
    for (auto [value, expected] : {std::pair(0.1, "0.1"),
                                   {100.0, "100"},
                                   {1e20, "1E20"},
                                   {1700000000.123456, "1700000000.123456"},
                                   {0.1 + 0.2, "0.30000000000000004"},
                                   {-9007199254740991.0, "-9007199254740991"},
                                   {DBL_MAX, "1.7976931348623157E308"},
                                   {DBL_MIN, "2.2250738585072014E-308"},
                                   {5e-324, "4.94065645841247E-324"}}) {
        std::string text;
        TJSONTextWriter writer(text);
        writer.WriteDouble(value);
        EXPECT_EQ(text, expected);
        EXPECT_EQ(ValueToVariant(*TJSONDeserializer::FromText(text), TVariantType::Double, {}), TVariant(value));
    }
}

TEST(JsonObjects, ValuesAndVariants) {
    // The message of an InvalidDataException comes back as a variant, so failures compare like
    // results; other exceptions reach the test. MakeSerialized<TLine> supplies the object when the
    // type is SharedObject.
    auto read = [](const char* text, TVariantType type) {
        try {
            return ValueToVariant(*TJSONDeserializer::FromText(text), type, MakeSerialized<TLine>);
        } catch (const InvalidDataException& error) { return TVariant(error.what()); }
    };
    EXPECT_EQ(read("5", TVariantType::Int32), TVariant(5));
    EXPECT_EQ(read("12.5", TVariantType::Int32),
              TVariant("Unexpected JSON token type 'TQVJSONNumber'. Expected a TQVJSONInt32 type"));
    // The largest unsigned 32-bit number doesn't fit an Int32, so it arrives as a 64-bit variant.
    EXPECT_EQ(read("4294967295", TVariantType::UInt32), TVariant(int64_t(4294967295)));
    EXPECT_EQ(read("18446744073709551615", TVariantType::UInt64), TVariant(UINT64_MAX));
    EXPECT_EQ(read(R"({"$numberLong":"5"})", TVariantType::Int64), TVariant(int64_t(5)));
    EXPECT_EQ(read(R"("2021-01-02T03:04:05")", TVariantType::Double),
              TVariant("Unexpected JSON token type 'TQVJSONString'. Expected a TQVJSONDouble type"));
    EXPECT_EQ(read("null", TVariantType::Int32), TVariant(TNull()));
    EXPECT_EQ(read("[1]", TVariantType::Text), TVariant("[1]"));

    std::string text;
    TJSONTextWriter writer(text);
    writer.WriteArrayBegin();
    for (const TVariant& value :
         {TVariant(), TVariant(UINT64_MAX), TVariant(int64_t(-5)), TVariant(1.5), TVariant(true), TVariant("a\x1E"),
          read(R"({"Number":3})", TVariantType::SharedObject), read(R"("2021-01-02T03:04:05")", TVariantType::Date),
          TVariant(std::numeric_limits<double>::infinity())}) {
        // The separator is called before each value, the first one included, and must write no
        // comma there. Infinity, the last value, becomes null because JSON has no number for it.
        writer.WriteValueSeparator();
        WriteValue(writer, value);
    }
    writer.WriteArrayEnd();
    EXPECT_EQ(text, R"([null,18446744073709551615,-5,1.5,true,"a\u001e",{"Number":3},"2021-01-02T03:04:05.000",null])");
}
