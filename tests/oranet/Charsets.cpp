#include "oranet/Charsets.h"

#include <gtest/gtest.h>

#include "Wire.h"
#include "oranet/BinaryFloat.h"
#include "oranet/Lob.h"

namespace lumaris {

TEST(Charsets, NamesAndNumbers) {
    EXPECT_EQ(FindCharset("UTF8"), 871);
    EXPECT_EQ(FindCharset("AL32UTF8"), 873);
    EXPECT_EQ(FindCharset("DEFAULT"), -1);
    EXPECT_EQ(FindCharset("UTF-8"), std::nullopt);
    EXPECT_EQ(CharsetIdToCodePage(38), 38598);
    EXPECT_EQ(CharsetIdToCodePage(873), 65001);
    EXPECT_EQ(CharsetIdToCodePage(3), 0);
}

TEST(Charsets, TaggedIntegersHoldFixedWidthCharacters) {
    const TEncoding& encoding = TOracleIntArrayEncoding::Instance();
    TBytes bytes = encoding.GetBytesWide(u"A\u00E9\u20AC");
    EXPECT_EQ(Hex(bytes), "014101E90220AC");
    EXPECT_EQ(encoding.GetWideString(bytes), u"A\u00E9\u20AC");
    EXPECT_EQ(encoding.GetMaxByteCount(0), 3u);
    EXPECT_THROW(encoding.GetWideString(FromHex("03")), EError);
}

TEST(Charsets, BinaryFloatsAreOrderedBytes) {
    uint8_t bytes[8];
    TNetBinaryDouble::Encode(1.0, bytes);
    EXPECT_EQ(Hex(bytes), "BFF0000000000000");
    TNetBinaryDouble::Encode(-1.0, bytes);
    EXPECT_EQ(Hex(bytes), "400FFFFFFFFFFFFF");
    EXPECT_EQ(TNetBinaryDouble::Decode(bytes), -1.0);
    TNetBinaryFloat::Encode(-0.0f, bytes);
    EXPECT_EQ(Hex({bytes, 4}), "7FFFFFFF");
}

TEST(Lob, FileNamesLiveInTheLocator) {
    TNetLobLocator file(nullptr, 114), clob(nullptr, 112);
    EXPECT_EQ(clob.FileSetName(AsBytes("D"), AsBytes("f")), -1);
    ASSERT_EQ(file.FileSetName(AsBytes("DOCS"), AsBytes("a.txt")), 0);
    EXPECT_EQ(file.Locator.size(), 29u);
    EXPECT_EQ(LoadBE<uint16_t>(file.Locator.data()), 27);
    char directory[10] = {}, name[10] = {};
    uint16_t directorySize = 10, nameSize = 4;
    EXPECT_EQ(file.FileGetName(directory, &directorySize, name, &nameSize), -1);  // too short
    EXPECT_EQ(nameSize, 5);
    EXPECT_EQ(file.FileGetName(directory, &directorySize, name, &nameSize), 0);
    EXPECT_STREQ(directory, "DOCS");
    EXPECT_STREQ(name, "a.txt");
    file.Locator[17] = 200;  // lengths beyond the image
    directorySize = 10;
    EXPECT_EQ(file.FileGetName(directory, &directorySize, name, &nameSize), -1);
}

}  // namespace lumaris
