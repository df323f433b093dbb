/*
 * Sets filter texts on in-memory records and checks which rows stay visible, written as their ids
 * joined into one string. After a text is set, FilterUpdated applies it, and walking column 0
 * gives the ids. One test takes its answers from SQLite through a Python script, for fixed and
 * random filters alike. The others carry expected ids by hand: for ways that differ from SQL and
 * for byte, unsigned and timestamp fields. The last two cover texts that must be refused, and
 * constraints, which apply such expressions to a single record.
 */
#include <gtest/gtest.h>

#include <random>

#include "Python.h"
#include "Records.h"
#include "memdata/Expression.h"

using namespace lumaris;

namespace {

class Filters : public ::testing::Test {
protected:
    // DATE is a column here and also a function in expressions, so the parser has to tell DATE > 4
    // from DATE([Order Date]). ID and DATE hold no nulls, which the random filters rely on. Rows
    // added below must be repeated in the SQLite script, which has its own copy.
    Filters()
        : data({{"ID", fdtInt32},
                {"NAME", fdtString, 20},
                {"PRICE", fdtFloat},
                {"Order Date", fdtDateTime},
                {"FLAG", fdtBoolean},
                {"DATE", fdtInt32}}) {
        data.Add({1, "Abc", 1.5, TVariant(ToDateTime({2024, 5, 6, 0, 0, 0, 0})), true, 1});
        data.Add({2, "abd", -2.0, TVariant(ToDateTime({2024, 5, 6, 10, 30, 0, 0})), false, 2});
        data.Add({3, "a_c", TNull(), TNull(), true, 3});
        // Noon on the day before day zero, 1899-12-30. As a number this is -1.5: day -1, with the
        // half day counted away from zero. A later hour of that day is therefore a smaller number,
        // which makes this row a test of date order.
        data.Add({4, "a*c", 10.0, TVariant(ToDateTime({1899, 12, 29, 12, 0, 0, 0})), false, 4});
        data.Add({5, TNull(), 0.0, TVariant(ToDateTime({1899, 12, 31, 12, 0, 0, 0})), TNull(), 5});
        data.Add({6, "it's", 2.5, TNull(), TNull(), 6});
    }
    // Ids are joined without a separator, so "12" means rows 1 and 2; this stays readable while
    // ids have one digit. A text that can't be parsed throws from SetFilterText, before the rows
    // are touched.
    std::string Kept(const std::string& filter) {
        data.SetFilterText(filter);
        data.FilterUpdated();
        std::string ids;
        for (const std::string& id : data.Column(0)) ids += id;
        return ids;
    }

    TTestData data;
};

// Any expression over columns without nulls.
class TRandomFilter {
public:
    explicit TRandomFilter(unsigned seed) : random_(seed) {}

    // Joins the parts of AND and OR without parentheses, so precedence gets tested: an OR on the
    // left of an AND gives "a OR b AND c", which means a OR (b AND c). Depth falls by one per
    // level, and a pick of 4 ends a branch early, so recursion stops at depth 0 at the latest.
    std::string Condition(int depth) {
        if (depth > 0) {
            switch (Pick(5)) {
                case 0: return Condition(depth - 1) + " AND " + Condition(depth - 1);
                case 1: return Condition(depth - 1) + " OR " + Condition(depth - 1);
                case 2: return "(" + Condition(depth - 1) + ")";
                case 3: return "NOT (" + Condition(depth - 1) + ")";
                default: break;
            }
        }
        static constexpr const char* operators[] = {" = ", " <> ", " < ", " > ", " <= ", " >= "};
        const std::string negated = Pick(2) ? " NOT" : "";
        switch (Pick(5)) {
            // The limits are drawn independently and may be reversed, as in BETWEEN 7 AND 2, which
            // no number satisfies.
            case 0: return Sum() + negated + " BETWEEN " + Number() + " AND " + Number();
            case 1: return Sum() + negated + " IN (" + Number() + ", " + Number() + ", " + Number() + ")";
            // Both sides are constants, so this condition gives the same answer for all rows and
            // tests the pattern matching alone.
            case 2: return Text("ab") + negated + " LIKE " + Text("ab%_");
            default: return Sum() + operators[Pick(6)] + Sum();
        }
    }

private:
    unsigned Pick(unsigned below) { return unsigned(random_() % below); }
    std::string Number() { return std::to_string(Pick(9)); }
    std::string Text(std::string_view letters) {
        std::string text;
        // The length, 0 to 6, is drawn once before the loop. The letters passed in contain no
        // quote, so the text needs no escaping.
        for (unsigned size = Pick(7); text.size() < size;) text += letters[Pick(unsigned(letters.size()))];
        return "'" + text + "'";
    }
    // Starts with one of six parts and adds up to two more terms, which are just ID or DATE, for
    // example "2* ID- DATE". Without parentheses around them, the terms also test that * binds
    // tighter than + and -.
    std::string Sum() {
        static constexpr const char* parts[] = {"ID", "DATE", "-ID", "(ID + 1)", "2", "0.5"};
        std::string text = parts[Pick(6)];
        for (unsigned count = Pick(3); count > 0; --count)
            text += std::string(1, "+-*"[Pick(3)]) + " " + parts[Pick(2)];
        return text;
    }

    std::mt19937 random_;
};

// What SQL says of the same rows.
TEST_F(Filters, AgreeWithSqlite) {
    // The first two filters differ by parentheses alone: AND binds tighter, so the first keeps
    // rows 1 and 2, the second row 2. ID - 1 - 1 = 2 keeps row 4 if subtraction runs from the
    // left, but would keep row 2 from the right. Filters put here must contain no double quote or
    // backslash, because each is pasted into a double-quoted Python string.
    std::vector<std::string> filters = {"ID = 1 OR ID = 2 AND NAME = 'abd'",
                                        "(ID = 1 OR ID = 2) AND NAME = 'abd'",
                                        "NOT ID = 1 AND PRICE > 0",
                                        "PRICE BETWEEN 0 AND 2.5",
                                        "PRICE NOT BETWEEN 0 AND 2.5",
                                        "ID IN (1, 3, -5, 6)",
                                        "NAME NOT IN ('Abc', 'a_c') AND NAME IS NOT NULL",
                                        "NAME IS NULL",
                                        "PRICE IS NOT NULL",
                                        "PRICE * 2 - 1 >= 2",
                                        "-PRICE + ID * 3 < 5",
                                        "ID - 1 - 1 = 2",
                                        "NAME LIKE 'a%'",
                                        "NAME LIKE '%c'",
                                        "NAME LIKE 'a_d'",
                                        "NAME IS NOT NULL AND NAME NOT LIKE '%b%'",
                                        "NAME = 'it''s'",
                                        "UPPER(NAME) = 'ABC'",
                                        "LOWER(NAME) = 'abc'",
                                        "SUBSTR(NAME, 2) = 'bc'",
                                        "SUBSTR(NAME, 2, 1) = 'b'",
                                        "[Order Date] > 45000",
                                        "PRICE < 5 AND PRICE > -1",
                                        "PRICE + 1 < 100",
                                        "ID / 2.0 = 1.5",
                                        "DATE > 4",
                                        "NAME > 'a' AND NAME < 'abz'",
                                        "NOT (ID > 2 OR ID = 1)"};
    TRandomFilter random(5);
    for (int i = 0; i < 500; ++i) filters.push_back(random.Condition(i % 4));
    std::string script = R"(import sqlite3
db = sqlite3.connect(':memory:')
db.execute('pragma case_sensitive_like = on')
db.execute('create table t (ID, NAME, PRICE, "Order Date", FLAG, DATE)')
db.executemany('insert into t values (?,?,?,?,?,?)', [(1,'Abc',1.5,45418.0,1,1), (2,'abd',-2.0,45418.4375,0,2),
    (3,'a_c',None,None,1,3), (4,'a*c',10.0,-1.5,0,4), (5,None,0.0,1.5,None,5), (6,"it's",2.5,None,None,6)])
for f in [)";
    for (const std::string& filter : filters) script += "\"" + filter + "\",";
    script += R"(]:
    print(''.join(str(r[0]) for r in db.execute('select ID from t where ' + f + ' order by ID')))
)";
    const std::vector<std::string> expected = RunPython(script);
    if (expected.empty()) GTEST_SKIP() << "no Python";
    // The script prints one line per filter, an empty one where no row matches. A smaller count
    // means it stopped at a filter that SQLite refused, and the answers could not be paired by
    // index.
    ASSERT_EQ(expected.size(), filters.size());
    // Otherwise a star at the end of a compared text acts as a wildcard, as in NAME = 'A*' in the
    // next test, which SQL does not do.
    data.FilterNoPartialCompare = true;
    for (size_t i = 0; i < filters.size(); ++i) EXPECT_EQ(Kept(filters[i]), expected[i]) << filters[i];
}

// Cases where the result departs from SQL or has no counterpart there. A backslash takes the
// special meaning from * or _, and a star inside LIKE matches any run of characters: '%_*c' keeps
// "Abc" as well as "a*c". LIKE '%%' keeps even the null name of row 5. A bare number counts as
// true unless it is zero or null. PRICE / 0 > 1000 keeps the zero price too, but not the negative
// one. The last case needs dates compared by time, not as raw numbers, where 13:00 on that day is
// less than 12:00.
TEST_F(Filters, TheirOwnWays) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "123456"},
        {"NAME = 'A*'", "1"},
        {"NAME = 'a\\*c'", "4"},
        {"NAME LIKE 'a\\_c'", "3"},
        {"NAME LIKE 'a\\\\_c'", ""},
        {"[Order Date] = '2024-05-06'", "1"},
        {"[Order Date] >= '2024-05-06 10:30'", "2"},
        {"DATE([Order Date]) = '2024-05-06'", "12"},
        {"YEAR([Order Date]) = 2024 AND HOUR([Order Date]) = 10", "2"},
        {"FLAG = TRUE", "13"},
        {"FLAG", "13"},
        {"PRICE / 0 > 1000", "1456"},
        {"NAME = ''", ""},
        {"NAME LIKE '%%'", "123456"},
        {"PRICE", "1246"},
        {"NOT NOT NAME LIKE 'a%'", "234"},
        {"FLAG NOT 5", "2456"},
        {"SUBSTRING(NAME FROM 2 FOR 1) = 'b'", "12"},
        {"NAME LIKE '%_*c'", "134"},
        {"NAME LIKE '%b_%'", "12"},
        {"[Order Date] < '1899-12-29 13:00' AND [Order Date] > '1899-12-29 11:00'", "4"},
    };
    for (const auto& [filter, kept] : cases) EXPECT_EQ(Kept(filter), kept) << filter;
    data.FilterCaseInsensitive = true;
    EXPECT_EQ(Kept("NAME IN ('ABC', 'ABD')"), "12");
    EXPECT_EQ(Kept("LOWER(NAME) = 'abc'"), "1");
}

// Compares byte fields with texts through their UTF-8 bytes. The null row is added last, so ids
// come out in the order 1, 2, 4, 3. <> keeps the null row and X = V treats two nulls as equal,
// while X >= V drops it. The lone byte FF is no valid text and must not turn into a question mark
// that X = '?' would find.
TEST(ByteFilters, TextsMeanTheirBytes) {
    const auto bytes = [](std::string_view text) { return TVariant(text).AsBytes(); };
    TTestData data({{"ID", fdtInt32}, {"V", fdtVarBytes, 9}, {"E", fdtExtVarBytes, 9}, {"B", fdtBlob}});
    for (auto& [id, text] : {std::pair(1, "abc"), {2, "äbd"}, {4, "\xFF"}})
        data.Add({id, bytes(text), bytes(text), bytes(text)});
    data.Add({3, TNull(), TNull(), TNull()});
    const struct {
        const char *Filter, *Kept, *KeptInAnyCase;
    } cases[] = {
        {"X = 'abc'", "1", "1"},   {"'abc' = X", "1", "1"}, {"X <> 'abc'", "243", "243"},
        {"X = 'ÄBD'", "", "2"},    {"X = '?'", "", ""},     {"X IN ('abc', 'ÄBD')", "1", "12"},
        {"X > 'abc'", "24", "24"}, {"'abd' > X", "1", "1"}, {"X BETWEEN 'ab' AND 'az'", "1", "1"},
        {"X LIKE 'A%'", "", "1"},  {"X IS NULL", "3", "3"}, {"X = V", "1243", "1243"},
        {"X >= V", "124", "124"},  {"X = 5", "", ""},
    };
    // The expected ids have no column for this switch: partial comparison must make no difference
    // to these filters.
    for (bool exact : {false, true}) {
        data.FilterNoPartialCompare = exact;
        for (bool inAnyCase : {false, true}) {
            data.FilterCaseInsensitive = inAnyCase;
            for (const char* field : {"V", "E", "B"}) {
                for (const auto& test : cases) {
                    std::string filter = test.Filter, ids;
                    // Replaces the first X alone, so a case can name the tested field once. X = V
                    // then compares V with itself, or a field of another byte type with V.
                    filter.replace(filter.find('X'), 1, field);
                    data.SetFilterText(filter);
                    data.FilterUpdated();
                    for (const std::string& id : data.Column(0)) ids += id;
                    EXPECT_EQ(ids, inAnyCase ? test.KeptInAnyCase : test.Kept) << filter << exact << inAnyCase;
                }
            }
        }
    }
}

// The rows hold 5, 2^63 and 2^64 - 1. Read as signed, the last two would be negative and fail N >
// 5. As doubles, 18446744073709551614 and 18446744073709551615 are the same number, and IN would
// wrongly keep row 3. N + 1 must not wrap to 0. N * N must go past 64 bits: 2^126 is about 8.5e37,
// below the limit of 1e38, while row 3 gives about 3.4e38.
TEST(UnsignedFilters, LargeNumbersKeepTheirSign) {
    TTestData data({{"ID", fdtInt32}, {"N", fdtUInt64}});
    data.Add({1, uint64_t(5)});
    data.Add({2, uint64_t(INT64_MAX) + 1});
    data.Add({3, UINT64_MAX});
    const std::pair<const char*, const char*> cases[] = {
        {"N > 5", "23"},
        {"N = 18446744073709551615", "3"},
        {"N IN (18446744073709551614, 5)", "1"},
        {"N - 1 = 18446744073709551614", "3"},
        {"N - 9223372036854775808 = 0", "2"},
        {"N + 1 > 18000000000000000000", "3"},
        {"N * 4 = 20", "1"},
        {"0 - N < -9000000000000000000", "23"},
        {"N * N > 100000000000000000000000000000000000000", "3"},
    };
    for (const auto& [filter, kept] : cases) {
        data.SetFilterText(filter);
        data.FilterUpdated();
        std::string ids;
        for (const std::string& id : data.Column(0)) ids += id;
        EXPECT_EQ(ids, kept) << filter;
    }
}

// The rows differ by 500 microseconds within one millisecond, so a text reduced to milliseconds
// could not separate them. The offset of two hours makes 10:00 equal to 08:00 +00:00. A text
// without an offset is not taken as UTC: 10:00 UTC would be later than both rows, and the last
// case would keep none.
TEST(TimeFilters, TextsAreReadAsTheFieldsKind) {
    TTestData data({{"ID", fdtInt32}, {"T", fdtSQLTimeStamp}, {"Z", fdtSQLTimeStampOffset}});
    const auto add = [&](int id, uint32_t fractions) {
        const TSQLTimeStamp time{2024, 5, 6, 10, 0, 0, fractions};
        data.Add({id, time, TSQLTimeStampOffset{time, 2, 0}});
    };
    add(1, 400);
    add(2, 900);
    const std::pair<const char*, const char*> cases[] = {
        {"T = '2024-05-06 10:00:00.0004'", "1"},        {"T > '2024-05-06 10:00:00.0004'", "2"},
        {"T IN ('2024-05-06 10:00:00.0009')", "2"},     {"'2024-05-06' < T", "12"},
        {"Z = '2024-05-06 08:00:00.0004 +00:00'", "1"}, {"Z >= '2024-05-06 10:00:00.0009'", "2"},
    };
    for (const auto& [filter, kept] : cases) {
        data.SetFilterText(filter);
        data.FilterUpdated();
        std::string ids;
        for (const std::string& id : data.Column(0)) ids += id;
        EXPECT_EQ(ids, kept) << filter;
    }
}

TEST_F(Filters, MalformedOnesRaise) {
    for (const char* filter :
         {"ID = 1 B", "ID = 1 = 1", "ID BETWEEN 1 AND PRICE", "ID IN ()", "ID IN 5", "ID IS 5", "UPPER(5) = 1",
          "-'a' = 1", "(ID = 1", "ID = ", "AND", "X = 1", "SUBSTR(NAME) = 'a'", "UPPER((NAME) = 'a'", "ID # 5"}) {
        // Parsing happens while the text is set, so the error comes before FilterUpdated, and no
        // half-built expression may remain.
        EXPECT_THROW(data.SetFilterText(filter), EError) << filter;
        EXPECT_EQ(data.GetFilterExpression(), nullptr);
    }
    // Deep nesting has to end in an ordinary error instead of exhausting the stack.
    EXPECT_THROW(data.SetFilterText(std::string(100000, '(')), EError);
}

// VALUE stands for the field given to the constraint, here ID. The constructor accepts any text;
// Parse is what throws, as for the unknown name OTHER at the end.
TEST_F(Filters, ConstraintsJudgeRecords) {
    TFieldConstraint positive(data, "VALUE > 0 AND VALUE < 5", "too far", data.Field(0));
    positive.Parse();
    EXPECT_FALSE(positive.UsesOtherFields());
    data.SetRecNo(1);
    EXPECT_NO_THROW(data.CheckConstraint(data.CurrentRecord(), positive));
    data.SetRecNo(6);
    try {
        data.CheckConstraint(data.CurrentRecord(), positive);
        ADD_FAILURE();
    } catch (const EError& e) { EXPECT_STREQ(e.what(), "too far"); }
    TConstraint named(data, "NAME IS NOT NULL", "no name");
    named.Parse();
    // Null entries are skipped, and checking goes on after them: record 6 has a name and passes
    // the first constraint, then fails the last because 6 is not below 5.
    const TConstraint* both[] = {&named, nullptr, &positive};
    data.SetRecNo(1);
    EXPECT_NO_THROW(data.CheckConstraints(data.CurrentRecord(), both));
    data.SetRecNo(5);
    EXPECT_THROW(data.CheckConstraints(data.CurrentRecord(), both), EError);
    data.SetRecNo(6);
    EXPECT_THROW(data.CheckConstraints(data.CurrentRecord(), both), EError);
    EXPECT_TRUE(data.HasFieldOfTypes({fdtBlob, fdtBoolean}));
    EXPECT_FALSE(data.HasFieldOfTypes({fdtBlob, fdtMemo}));
    TFieldConstraint two(data, "VALUE > OTHER", "", data.Field(0));
    EXPECT_THROW(two.Parse(), EError);
}

}  // namespace
