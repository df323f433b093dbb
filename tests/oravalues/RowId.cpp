// Row addresses as text.
#include "oravalues/RowId.h"

#include <gtest/gtest.h>

#include "PythonCases.h"

using namespace lumaris;

TEST(RowId, TextsOfAddresses) {
    // The first byte picks the form. After 01, object 0x42 = 66 = 1*64+2 ends in BC and block 0x83
    // = 131 = 2*64+3 in CD; object zero gives block.row.file in hexadecimal.
    const char* cases[][2] = {{"01000000420004000000830000", "AAAABCAAEAAAACDAAA"},
                              {"01FFFFFFFFFFFFFFFFFFFFFFFF", "D/////P//D/////P//"},
                              {"01000000000004000000830000", "00000083.0000.0004"},
                              {"02010203", "*AQID"},
                              {"0201020304", "*AQIDBA"},
                              {"0100000042", ""},
                              {"", ""}};
    for (auto& [address, text] : cases) EXPECT_EQ(RowIdToString(FromHex(address)), text) << address;
}
