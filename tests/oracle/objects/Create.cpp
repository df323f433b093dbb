// Values that a connection makes.
#include "Session.h"

namespace lumaris {
namespace {

// Asks a connection for a value of each structured data type and checks by dynamic_cast which
// class comes back, while fdtString is refused with EError. A fixture of its own lets this run
// under the single setup Direct.
struct Creation : OraObjects {};

TEST_P(Creation, TheDataTypeSaysWhatIsMade) {
    const auto make = [&](uint16_t type) { return Connection.CreateObject(type); };
    EXPECT_TRUE(dynamic_cast<TOraObject*>(make(fdtObject).Get()));
    EXPECT_TRUE(dynamic_cast<TOraRef*>(make(fdtReference).Get()));
    EXPECT_TRUE(dynamic_cast<TOraArray*>(make(fdtArray).Get()));
    EXPECT_TRUE(dynamic_cast<TOraNestTable*>(make(fdtTable).Get()));
    EXPECT_TRUE(dynamic_cast<TOraXML*>(make(fdtXML).Get()));
    EXPECT_TRUE(dynamic_cast<TOraAnyData*>(make(fdtAnyData).Get()));
    EXPECT_THROW(make(fdtString), EError);
}

INSTANTIATE_TEST_SUITE_P(, Creation, testing::Values(TSetup{"Direct", false, {}}));

}  // namespace
}  // namespace lumaris
