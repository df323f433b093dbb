// Statement texts, names and connection strings.
#include <gtest/gtest.h>

#include <algorithm>

#include "FakeServer.h"
#include "oracle/ClientText.h"
#include "oracle/ConnectionString.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/ParamTypes.h"
#include "oracle/StatementText.h"
#include "oracle/ValueConverters.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {
namespace {

// Outside literals, both CR LF and a lone CR become one LF, and blank space at the end is dropped;
// inside '...' and q'[...]' the bytes stay. The cases with it's in a comment or a quoted name
// guard against an apostrophe there opening a literal, which would keep later carriage returns.
// After the word wrapped an apostrophe opens nothing either.
TEST(StatementText, CarriageReturnsStayInLiteralsOnly) {
    struct {
        const char* Text;
        const char* Sent;
    } cases[] = {
        {"select 1\r\nfrom dual \r\n", "select 1\nfrom dual"},
        {"a\rb", "a\nb"},
        {"x := 'a\r\nb';\r\ny", "x := 'a\r\nb';\ny"},
        {"q'[it's\r\n]'\r\n;", "q'[it's\r\n]'\n;"},
        {"-- it's\r\nx\r\n;", "-- it's\nx\n;"},
        {"/* ' \r\n */ '\r\n'", "/* ' \n */ '\r\n'"},
        {"\"it's\"\r\n;", "\"it's\"\n;"},
        {"package p wrapped \r\nab'c\r\nd'e", "package p wrapped \nab'c\nd'e"},
        {"'open\r\n", "'open"},
    };
    for (auto& c : cases) {
        TStatementText text(c.Text);
        EXPECT_EQ(text.Text(), c.Sent);
        // OriginalOffset is checked for each character sent. In "a\rb" the line feed at 1 leads
        // back to the carriage return at 1, so that one difference is allowed; for a CR LF pair
        // the offset may point at either half.
        for (size_t i = 0; i < text.Text().size(); ++i) {
            char original = c.Text[text.OriginalOffset(int32_t(i))];
            EXPECT_EQ(text.Text()[i], original == '\r' && text.Text()[i] == '\n' ? '\n' : original) << c.Text << i;
        }
    }
}

TEST(ValueConverters, InfiniteNumbersHaveNoDecimal) {
    const TOCINumberValue infinity = TOCINumber::FromText("~");
    int converters = 0;
    for (const TOnDemandConverter& each : ValueConverters()) {
        if (each.SourceDataType != fdtNumber || (each.DestDataType != fdtBCD && each.DestDataType != fdtFMTBCD))
            continue;
        TBcd value;
        TConvertInfo info;
        info.Source = &infinity;
        info.Dest = &value;
        EXPECT_EQ(each.GetConverter(info), csValueOutOfRange);
        ++converters;
    }
    // Without this count the test would pass with no converter found, since the loop would then
    // check nothing.
    EXPECT_EQ(converters, 2);
}

TEST(ValueConverters, NumbersThatDontFitAreCutOrRefused) {
    constexpr int32_t scaleOfNumbers = 39, scaleOfFloats = 127;
    // Room is the number of characters the text may take. 0.000099 fits into 4 as 9E-5, its second
    // digit cut off and not rounded; 3 are too few for an exponent, so 0.0 is left. For integers
    // the scale decides whether a lost fraction is reported: -2.5 becomes -2 either way, but with
    // csSuccess at 39 and csFractionTruncated at 127.
    const struct {
        const char* Number;
        uint16_t Type;
        int32_t Scale;
        const char* Cut;
        TConvertStatus Status;
        int32_t Room = 6;
    } cases[] = {
        {"1e20", fdtString, scaleOfNumbers, "1E20", csSuccess},
        {"-0.0000001", fdtString, scaleOfFloats, "-1E-7", csSuccess},
        {"0.000099", fdtString, scaleOfNumbers, "9E-5", csFractionTruncated, 4},
        {"0.000099", fdtString, scaleOfNumbers, "0.0", csFractionTruncated, 3},
        {"-0.00005", fdtString, scaleOfNumbers, "-0.0", csFractionTruncated, 4},
        {"10000000000000000001", fdtString, scaleOfNumbers, "1E19", csFractionTruncated},
        {"123.456789", fdtString, scaleOfNumbers, "123.45", csFractionTruncated},
        {"123456789012", fdtString, scaleOfFloats, "123456", csValueOverflow},
        {"-2.5", fdtInt64, scaleOfNumbers, "-2", csSuccess},
        {"-2.5", fdtInt64, scaleOfFloats, "-2", csFractionTruncated},
        {"2.5", fdtUInt64, scaleOfFloats, "2", csFractionTruncated},
    };
    for (const auto& c : cases) {
        // A Type added to the cases needs an entry with fdtNumber as its source, since the result
        // of the search is used directly.
        const auto& converter = *std::ranges::find_if(ValueConverters(), [&](const TOnDemandConverter& each) {
            return each.SourceDataType == fdtNumber && each.DestDataType == c.Type;
        });
        const TOCINumberValue number = TOCINumber::FromText(c.Number);
        for (const bool ignore : {false, true}) {
            // Larger than Room and filled with zeros, so a text that takes up its whole Room, such
            // as 123.45 in 6, still ends in a zero for the comparison.
            char text[40] = {};
            TConvertInfo info;
            info.Source = &number;
            info.SourceScale = c.Scale;
            info.Dest = text;
            info.DestLen = c.Room;
            info.IgnoreConvertErrors = ignore;
            EXPECT_EQ(converter.GetConverter(info), c.Status) << c.Number;
            // The status has to be the same in both modes, but after an error the value is
            // compared only if errors are ignored.
            if (ignore || c.Status == csSuccess) {
                EXPECT_EQ(c.Type == fdtString ? text : std::to_string(Load<int64_t>(text)), c.Cut);
            }
        }
    }
}

// A ? turns into a numbered name, also next to a :p1 written out. Names that differ in case count
// once, so :x and :X give x. The colon of :=, one within a literal and the :new of a trigger yield
// no parameter, while :select and :1 show that a keyword or a number can be a name.
TEST(Command, FindsParameters) {
    struct {
        const char* Text;
        // Null when the statement goes out as it was written.
        const char* Sent;
        std::vector<std::string> Names;
        TParsedSQLType Type;
    } cases[] = {
        {"select * from t where a = ? and b = ?", "select * from t where a = :p1 and b = :p2", {"p1", "p2"}, qtSelect},
        {"update t set a = :x where b = :X or c = '?:z'", nullptr, {"x"}, qtUpdate},
        {"insert into t values (:a, :b) returning id into :c", nullptr, {"a", "b", "c"}, qtInsert},
        {"begin :select := f(:1); x := 2; end;", nullptr, {"select", "1"}, qtUnknown},
        {"create trigger t before insert on x begin :new.a := 1; end;", nullptr, {}, qtUnknown},
        {"delete from t where a = :p1 and b = ?", "delete from t where a = :p1 and b = :p2", {"p1", "p2"}, qtDelete},
        {"(select 1 from dual)", nullptr, {}, qtSelect},
        {"grant select on t to u", nullptr, {}, qtUnknown},
    };
    for (auto& c : cases) {
        TOCICommand command;
        command.SetSQL(c.Text);
        EXPECT_EQ(command.GetSQL(), c.Sent ? c.Sent : c.Text);
        std::vector<std::string> names;
        for (auto& param : command.Params()) names.push_back(param->GetName());
        EXPECT_EQ(names, c.Names) << c.Text;
        EXPECT_EQ(command.ParsedSQLType, c.Type) << c.Text;
    }
}

TEST(SQLInfo, ReadsObjectNames) {
    auto& info = TOCISQLInfo::Instance();
    EXPECT_EQ(info.NormalizeName("scott.emp"), "SCOTT.EMP");
    EXPECT_EQ(info.NormalizeName("\"Emp\".emp#1@remote.world"), "\"Emp\".EMP#1@REMOTE.WORLD");
    EXPECT_EQ(info.NormalizeName("\"Emp\"", false, true), "Emp");
    // The last part before @ is the name and the one before it the schema. The dot in the quoted
    // e.p splits nothing, and unlike NormalizeName the split leaves the case alone.
    TSQLObjectInfo split = info.SplitObjectName("a.scott.\"e.p\"@remote.world");
    EXPECT_EQ(split.Schema + " " + split.Name + " " + split.DBLink, "scott \"e.p\" remote.world");
    for (const char* name : {"a", "scott.pkg.\"P x\"@link.world", "a.b.c.d"}) EXPECT_TRUE(IsObjectName(name)) << name;
    // Five parts are one too many, and a part may neither be empty nor begin with a digit.
    for (const char* name : {"", "a.b.c.d.e", "p; drop", "a..b", "1a", "\"a\"b\"", "a@"})
        EXPECT_FALSE(IsObjectName(name)) << name;
    std::string proc;
    int overload;
    EXPECT_TRUE(SplitProcOverload("PKG.PROC:2", proc, overload));
    EXPECT_EQ(proc + std::to_string(overload), "PKG.PROC2");
    EXPECT_FALSE(SplitProcOverload("PROC:x", proc, overload));
    // A suffix already there is replaced, not followed by a second one.
    EXPECT_EQ(AddProcOverload("PROC:1", 3), "PROC:3");
}

TEST(ConnectionString, PartsOfTheServerMakeTheWhole) {
    TOCIConnection connection;
    // The builder reaches the connection through these two functions. They hold it by reference,
    // so it is declared first.
    TOraConnectionStringBuilder builder([&](int code) { return connection.GetProp(code); },
                                        [&](int code, const TVariant& value) { connection.SetProp(code, value); });
    std::vector<std::string> parts = {"Direct=True", "Host=db1", "Port=1522", "Service Name=sales"};
    // next_permutation stops after the greatest order, so it takes a sorted start to go through
    // all 24 orders of the four parts.
    std::sort(parts.begin(), parts.end());
    do {
        builder.SetConnectionString(parts[0] + ";" + parts[1] + ";" + parts[2] + ";" + parts[3]);
        EXPECT_EQ(connection.Server, "db1:1522/sales");
    } while (std::next_permutation(parts.begin(), parts.end()));
    EXPECT_EQ(builder.GetConnectionString(), "Direct=True;Host=db1;Port=1522;Service Name=sales");

    // Parts absent from a new string are not carried over: Host=db1 alone gives db1, without the
    // port and service set before. A service without a host gets localhost:1521. A service is
    // joined with a slash and a SID with a colon, and an IPv6 host goes into brackets to keep its
    // colons apart from the port.
    struct {
        const char* Text;
        const char* Server;
    } cases[] = {
        {"Direct=True;Host=db1", "db1"},
        {"Direct=True;Service Name=sales", "localhost:1521/sales"},
        {"Direct=True;Data Source=db1:1522:ORCL;uid=scott;PWD=\"a;b\"", "db1:1522:ORCL"},
        {"Direct=True;Host=::1;SID=x", "[::1]:1521:x"},
        {"Direct=True;Data Source=\"(DESCRIPTION=(ADDRESS=(HOST=h)))\"", "(DESCRIPTION=(ADDRESS=(HOST=h)))"},
        {"Server=orcl;Host=ignored", "orcl"},
    };
    for (auto& c : cases) {
        builder.SetConnectionString(c.Text);
        EXPECT_EQ(connection.Server, c.Server) << c.Text;
        // The text the builder writes has to read back to the same server and then come out
        // unchanged.
        std::string canonical = builder.GetConnectionString();
        builder.SetConnectionString("");
        builder.SetConnectionString(canonical);
        EXPECT_EQ(connection.Server, c.Server) << canonical;
        EXPECT_EQ(builder.GetConnectionString(), canonical);
    }
    builder.SetConnectionString("Direct=True;Connect Mode=SysDBA;IP Version=ivIPBoth;Use SSL=True;User=a");
    EXPECT_EQ(connection.ConnectMode, cmSysDBA);
    EXPECT_EQ(connection.IPVersion, ivIPBoth);
    EXPECT_TRUE(connection.SSLOptions.Enabled);
    // SID and Service Name exclude each other, and the refused string must not disturb the user
    // set by the last good one.
    EXPECT_THROW(builder.SetConnectionString("Direct=True;SID=a;Service Name=b"), EError);
    EXPECT_EQ(connection.Username, "a");  // as before
    builder.SetConnectionString("Connect Mode=SysBkp");
    EXPECT_EQ(connection.ConnectMode, cmSysBackup);
}

TEST(ConnectString, ComesApart) {
    // The @ outside quotes starts the server, so the slash in db:1521/sales belongs to it. Quotes
    // around the password and the server are taken off; those around the user stay, as they carry
    // its case.
    struct {
        const char* Text;
        const char* Parts;  // user|password|server|mode
    } cases[] = {
        {"scott/tiger@db:1521/sales AS SYSDBA", "scott|tiger|db:1521/sales|2"},
        {" \"Scott\" / \"a/b@c\" @ \"my db\" as sysoper", "\"Scott\"|a/b@c|my db|1"},
        {"scott@orcl", "scott||orcl|0"},
        {"scott as SysKM", "scott|||6"},
        {"/ as sysdba", "|||2"},
        {"/@db", "||db|0"},
        {"scott/tiger nonsense", "scott|tiger||0"},
        {"", "|||0"},
    };
    for (auto& c : cases) {
        TConnectStringParts parts = SplitConnectString(c.Text);
        EXPECT_EQ(parts.User + "|" + parts.Password + "|" + parts.Server + "|" + std::to_string(parts.ConnectMode),
                  c.Parts);
    }
    // A stray word without "as" is passed over, as in the nonsense case, but an unknown mode after
    // "as" is an error.
    EXPECT_THROW(SplitConnectString("scott/tiger as boss"), EError);
}

TEST(ClientText, DatesAreWrittenAlike) {
    auto date = [](const char* format, char separator = '/') {
        return DateFormatToOracle({.ShortDateFormat = format, .DateSeparator = separator});
    };
    EXPECT_EQ(date("dd/mm/yyyy", '.'), "DD.MM.YYYY");
    // Oracle pads DD with a zero unless fm is on. As fm is a switch, the second one turns padding
    // back on and limits the effect to this element.
    EXPECT_EQ(date("d mmm yy"), "fmDDfm MON YY");
    EXPECT_EQ(date("dddd 'the' d g"), "fmDAYfm \"the\" fmDDfm E");
    auto time = [](const char* format, bool withFraction = false) {
        return TimeFormatToOracle({.LongTimeFormat = format}, withFraction);
    };
    EXPECT_EQ(time("hh:nn:ss"), "HH24:MI:SS");
    EXPECT_EQ(time("h:nn AM/PM"), "fmHH12fm:MI AM");
    // After hh the letters mm mean minutes, not months.
    EXPECT_EQ(time("hh:mm:ss.zzz", true), "HH24:MI:SS.FF");
    EXPECT_EQ(TimeStampTZFormatToOracle({}), "YYYY-MM-DD HH24:MI:SS.FF TZH:TZM");
}

TEST(ClientText, CharacterSetsHaveNumbers) {
    // The client version counts as well as the code page: 65001 is 873 for 9200 but 871 for 8170.
    // The table below gives them up to 4 and 3 bytes a character, so mixing them up changes the
    // room a text needs.
    EXPECT_EQ(CodePageToCharsetId(65001, 9200), 873);
    EXPECT_EQ(CodePageToCharsetId(65001, 8170), 871);
    EXPECT_EQ(CodePageToCharsetId(1252, 19300), 178);
    EXPECT_EQ(CodePageToCharsetId(36, 19300), 0);
    constexpr int lengths[][3] = {{1, 1, 1},   {46, 1, 1},   {852, 2, 1},  {871, 3, 1},
                                  {873, 4, 1}, {1000, 2, 2}, {1863, 4, 4}, {2000, 2, 2}};
    for (auto& [charset, longest, shortest] : lengths) {
        EXPECT_EQ(GetMaxCharLength(uint16_t(charset)), longest) << charset;
        EXPECT_EQ(GetMinCharLength(uint16_t(charset)), shortest) << charset;
    }
}

}  // namespace
}  // namespace lumaris
