// Mapping rules and the look-up of converters.
#include <gtest/gtest.h>

#include "typemap/MapRules.h"

using namespace lumaris;

namespace {

enum { tNumber = 905, tDate = 911 };

// The registry behind Instance() outlives a single test, while this constructor runs again for
// each one, so the registrations have to bear repetition.
struct MapRules : testing::Test {
    MapRules() {
        TDBTypeInfos::Instance().AddTypeInfo(tNumber, "Number", true, true);
        TDBTypeInfos::Instance().AddTypeInfo(tDate, "Date", false, false);
        TDBTypeInfos::Instance().AddTypeInfo(tDate, "Second", true, true);  // the first one stays
    }
    TQVMapRules Rules;

    // Returns an empty text when the rule is accepted, and an accepted rule stays in Rules and
    // counts in later checks.
    std::string Fault(TQVMapRule rule) {
        try {
            Rules.AddRule(std::move(rule));
        } catch (const EInvalidDBTypeMapping& e) { return e.what(); }
        return "";
    }
};

TConvertStatus Copy(TConvertInfo&) { return csSuccess; }
TConvertStatus Back(TConvertInfo&) { return csSuccess; }

}  // namespace

TEST_F(MapRules, RefusesWhatNoColumnCanMeet) {
    EXPECT_EQ(Fault({.DataType = 1}), "Database type is not defined");
    EXPECT_EQ(Fault({.DBType = 999}), "Unsupported database type: 999");
    // Bounds hold the lowest and highest length, then the lowest and highest scale, with -1 for no
    // limit. Length and scale are both set here, and the length is reported.
    EXPECT_EQ(Fault({.DBType = tDate, .Bounds = {1, -1, 1, -1}}),
              "Length can't be specified for the \"Date\" database type");
    EXPECT_EQ(Fault({.DBType = tDate, .Bounds = {-1, -1, -1, 3}}),
              "Scale can't be specified for the \"Date\" database type");
    EXPECT_EQ(Fault({.FieldName = "a"}), "");
    Rules.IgnoreInvalidRules = true;
    EXPECT_EQ(Rules.AddRule({.DBType = 999}), nullptr);
    // Only the rule for field "a" got in; the refused ones left nothing behind.
    EXPECT_EQ(Rules.Count(), 1u);
}

TEST_F(MapRules, TheFirstRuleThatFitsWins) {
    Rules.AddRule({.DBType = tNumber, .Bounds = {1, 4, 0, 0}, .DataType = 8});
    Rules.AddRule({.DBType = tNumber, .Bounds = {5, 9, 0, 0}, .DataType = 9});
    // Length 9 also fits the rule before this one, so the order of adding decides between them.
    Rules.AddRule({.DBType = tNumber, .Bounds = {9, 18, 0, 0}, .DataType = 10});
    Rules.AddRule({.FieldName = "amount", .DBType = tNumber, .DataType = 1});

    auto typeFor = [&](int32_t length, int32_t scale) {
        auto rule = Rules.FindRuleByDBType(tNumber, length, scale);
        return rule ? rule->DataType : 0;
    };
    EXPECT_EQ(typeFor(9, 0), 9);
    EXPECT_EQ(typeFor(10, 0), 10);
    EXPECT_EQ(typeFor(-1, -1), 8);  // unknown meets every bound
    EXPECT_EQ(typeFor(4, 2), 0);    // and the rule for one column is none for the others
    ASSERT_TRUE(Rules.FindRuleByFieldName("AMOUNT", tNumber, 4, 2));
    EXPECT_FALSE(Rules.FindRuleByFieldName("AMOUNT", tDate, 4, 2));
    // A rule without a DBType meets any database type, and names are compared by full case
    // folding, where "ß" equals "SS".
    Rules.AddRule({.FieldName = "größe", .DataType = 1});
    EXPECT_TRUE(Rules.FindRuleByFieldName("GRÖSSE", tDate, 4, 2));

    // The rule for 9 to 18 is now asked first, so length 9 gives 10 instead of 9.
    Rules.Move(2, 0);
    EXPECT_EQ(typeFor(9, 0), 10);
}

TEST(ConverterManager, FindsWhatWasAddedFirst) {
    TConverterManager manager;
    manager.AddFetchConverter({tNumber, {1, 4, 0, 0}, 10, 8});
    manager.AddFetchConverter({tNumber, {5, 9, 0, 0}, 10, 9});
    // Type, bounds and source type are already taken; a different FetchDataType doesn't make the
    // entry a new one.
    EXPECT_THROW(manager.AddFetchConverter({tNumber, {1, 4, 0, 0}, 10, 9}), EDataTypeMappingError);
    EXPECT_EQ(manager.FindFetchConverter(tNumber, 7, 0, 10)->FetchDataType, 9);
    EXPECT_EQ(manager.FindFetchConverter(tNumber, -1, 0, 10)->FetchDataType, 8);
    EXPECT_EQ(manager.FindFetchConverter(tNumber, 7, 2, 10), nullptr);
}

TEST(ConverterManager, ClonesGiveANewTypeBothRoles) {
    TConverterManager manager;
    manager.AddOnDemandConverter({601, 602, Copy, Back});
    manager.AddOnDemandConverter({602, 603, Back, Copy});
    // 602 is the target of one pair and the source of the other, so 604 gets 601 to 604 and 604 to
    // 603.
    manager.CloneOnDemandConverters(602, 604);
    ASSERT_TRUE(manager.FindOnDemandConverter(601, 604));
    EXPECT_EQ(manager.FindOnDemandConverter(604, 603)->GetConverter, &Back);
    // A second clone would add pairs that exist already.
    EXPECT_THROW(manager.CloneOnDemandConverters(602, 604), EDataTypeMappingError);
    manager.RemoveOnDemandConverter(601, 604);
    EXPECT_FALSE(manager.FindOnDemandConverter(601, 604));
}
