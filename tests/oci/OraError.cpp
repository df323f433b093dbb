/*
 * Checks how a status returned by the client library becomes an exception with a code and a text.
 * ErrorGet takes the place of the library's own error call and hands back whatever the test has
 * put into answer, so answer must be filled before CheckOraStatus runs.
 */
#include "oci/OraError.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace lumaris;

namespace {

struct {
    int32_t Result, Code;
    const char* Text;
} answer;

int32_t ErrorGet(void*, uint32_t, void*, int32_t* code, void* buffer, uint32_t size, uint32_t) {
    *code = answer.Code;
    // Fills the rest of the buffer with zeros, which end the text as long as it is shorter than
    // size.
    std::strncpy(static_cast<char*>(buffer), answer.Text, size);
    return answer.Result;
}

}  // namespace

TEST(OciTable, AnEntryThatNobodyServesSaysSo) {
    // No entry is set, so the call must end in an exception and not in a jump to nowhere.
    TOciTable table;
    EXPECT_THROW(table.OCIPing(nullptr, nullptr, 0), EError);
}

TEST(OraError, CodeAndTextOfEachStatus) {
    TOciTable table;
    table.OCIErrorGet = ErrorGet;
    TErrorSource source{table, nullptr};
    // With status -1 the code comes from ErrorGet; if that is -1, it is read from the text, so
    // "ORA-01013: cancelled" gives 1013. Without a text the code makes one. The other statuses
    // give their own number without its sign, -2 becoming 2.
    struct {
        int32_t Status, Result, Code;
        const char* Text;
        int WantCode;
        const char* WantText;
    } cases[] = {
        {-1, 0, 942, "ORA-00942: table or view does not exist\n", 942, "ORA-00942: table or view does not exist"},
        {-1, -1, -1, "ORA-01013: cancelled", 1013, "ORA-01013: cancelled"},
        {-1, 0, 1013, "", 1013, "ORA-1013"},
        {-1, 0, -1, "NET: Connection timed out", -1, "NET: Connection timed out"},
        {100, 100, 100, "", 100, "OCI_NO_DATA"},
        {99, 0, 0, "", 99, "OCI_NEED_DATA"},
        {-2, 0, 0, "", 2, "OCI_INVALID_HANDLE"},
        {-3, 0, 0, "", 3, "Unknown error: ORA--3"},
    };
    for (auto& test : cases) {
        answer = {test.Result, test.Code, test.Text};
        try {
            CheckOraStatus(source, test.Status);
            ADD_FAILURE() << test.Status;
        } catch (const EOraError& error) {
            EXPECT_EQ(error.ErrorCode(), test.WantCode);
            EXPECT_STREQ(error.what(), test.WantText);
        }
    }
    EXPECT_NO_THROW(CheckOraStatus(source, oci::Success));
    // Success with a message attached is no error.
    EXPECT_NO_THROW(CheckOraStatus(source, oci::SuccessWithInfo));
}
