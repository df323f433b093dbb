// Connection strings in both directions.
#include "access/ConnectionString.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/Text.h"

using namespace lumaris;

namespace {

// Checks a builder that turns a connection string into property writes and the properties back
// into a string. TSettings plays the connection: the builder reads and writes its map through two
// lambdas, by property code. TBuilder adds its own parameters and nests a TExtBuilder on the same
// settings, whose parameters follow in the built text. The tests set a text and then compare the
// rebuilt string, the stored values, the fault or the number of writes.
constexpr std::string_view kModes[] = {"cmNormal", "cmSysDBA"};

// Keeps the values, as a connection does, and counts the writes.
struct TSettings {
    std::map<int, TVariant> Values;
    int Writes = 0;
};

// Both lambdas hold a reference to the settings, which must therefore outlive the builder. Reading
// a code that was never written gives an empty variant.
struct TTestBuilder : TConnectionStringBuilder {
    explicit TTestBuilder(TSettings& settings)
        : TConnectionStringBuilder([&settings](int code) { return settings.Values[code]; },
                                   [&settings](int code, const TVariant& value) {
                                       // The message repeats the value on purpose, so that a test
                                       // can see whether a password is masked inside it.
                                       if (value.AsText() == "refused") throw EError("No such refused thing");
                                       settings.Values[code] = value;
                                       ++settings.Writes;
                                   }) {}
};

struct TExtBuilder : TTestBuilder {
    explicit TExtBuilder(TSettings& settings) : TTestBuilder(settings) {
        // "localhost" counts as the default too and is left out of the built string like an empty
        // host.
        AddParam({.Name = "Host", .PropCode = 2, .DefaultValue = "", .EquivalentDefaults = {"localhost"}});
        AddParam({.Name = "Mode",
                  .PropCode = 3,
                  .DataType = ptEnum,
                  .DefaultValue = int32_t(0),
                  .EnumNames = kModes,
                  .EnumPrefix = "cm"});
        AddParam({.Name = "Never", .PropCode = 6});  // has no value
    }
};

struct TBuilder : TTestBuilder {
    explicit TBuilder(TSettings& settings) : TTestBuilder(settings) {
        SetExtBuilder(std::make_unique<TExtBuilder>(settings));
        AddParam({.Name = "Password", .Aliases = {"PWD"}, .PropCode = 1, .DefaultValue = ""});
        AddParam({.Name = "Port", .PropCode = 4, .DataType = ptInteger, .DefaultValue = int32_t(1521)});
        // Added last, but its high priority puts it first in the built string.
        AddParam({.Priority = ppHigh, .Name = "Direct", .PropCode = 5, .DataType = ptBoolean, .DefaultValue = false});
    }
    // Lets "dsn=" pass as long as it has no value; other unknown names are a fault.
    bool IsUnknownParamAllowed(std::string_view name, std::string_view value) const override {
        return value.empty() && SameText(name, "DSN");
    }
};

struct ConnectionString : testing::Test {
    TSettings Settings;
    // Has to follow Settings, as members are initialised in the order of their declaration.
    TBuilder Builder{Settings};

    // Gives the message of a connection string error, or an empty text if there was none. Other
    // exceptions pass through and fail the test.
    std::string Fault(std::string_view text) {
        try {
            Builder.SetConnectionString(text);
        } catch (const EConnectionStringError& e) { return e.what(); }
        return "";
    }
};

}  // namespace

TEST_F(ConnectionString, IsCanonicalWhenBuilt) {
    // What equals its default isn't written, so port 1521 and a false Direct vanish. The order is
    // that of the parameters and not of the text, and a value with "=", quotes or comment marks is
    // quoted, its inner quotes doubled.
    const char* cases[][2] = {
        {"", ""},
        {" ;; ", ""},
        {"port=1521;direct=false", ""},
        {"host = db1 ;; PWD=x=y;DIRECT=1;", "Direct=True;Password=\"x=y\";Host=db1"},
        {"mode=SysDBA;Port=+7", "Port=7;Mode=SysDBA"},
        {"mode=\" cmsysdba \"", "Mode=SysDBA"},
        {"Mode=nonsense", ""},
        {"pwd=1;Password=2", "Password=2"},
        {"Host=a;dsn=", "Host=a"},
        {"Host=/a/*b;Port=1", "Port=1;Host=\"/a/*b\""},
        {"Host=x\"a;b\"y", "Host=\"x\"\"a;b\"\"y\""},
    };
    for (auto& [text, built] : cases) {
        // The cases share one builder: what a text doesn't name falls back to its default, so
        // Direct from one case is gone in the next.
        ASSERT_EQ(Fault(text), "") << text;
        EXPECT_EQ(Builder.GetConnectionString(), built) << text;
    }
}

TEST_F(ConnectionString, CarriesEveryValue) {
    // A fixed seed gives the same values in each run, so a failure can be repeated.
    std::mt19937 random(7);
    const std::string_view pieces[] = {"\"", ";", "=", " ", "/*", "*/", "a", "é", "\"\"", "//", "'", "\x01", "\n"};
    for (int round = 0; round < 3000; ++round) {
        std::string value;
        for (int i = int(random() % 7); i > 0; --i) value += pieces[random() % std::size(pieces)];
        Settings.Values[1] = value;
        std::string text = Builder.GetConnectionString();
        // Overwrites the value, so that a parse which writes nothing is noticed.
        Settings.Values[1] = "other";
        Builder.SetConnectionString(text);
        ASSERT_EQ(Settings.Values[1].AsText(), value) << text;
    }
}

TEST_F(ConnectionString, TellsWhatIsWrongAndChangesNothing) {
    Builder.SetConnectionString("Host=old;PWD=\"a;b\"");
    const std::string before = Builder.GetConnectionString();
    const std::string invalid = "Invalid connection parameter or value:\r\n  ";
    // 4294967297 is 2^32 + 1 and would pass as 1 if it were cut to 32 bits. The alias pwd is
    // reported as Password, with its value masked in both places.
    const std::pair<const char*, std::string> cases[] = {
        {" =1", "Connection parameter name missing"},
        {"Host;Password=x", "Connection parameter value missing"},
        {"Host=1;Host=2", "Connection parameter can't be added twice: Host"},
        {"Host=new;Bad=1;Worse=2", "Connection parameter name is unknown: Bad"},
        {"Host=new;Port=x", invalid + "Port=x\r\n'x' is not a valid integer value"},
        {"Host=new;Port=4294967297", invalid + "Port=4294967297\r\n'4294967297' is not a valid integer value"},
        {"Direct=maybe", invalid + "Direct=maybe\r\n'maybe' is not a valid boolean value"},
        {"pwd=refused", invalid + "Password=***\r\nNo such *** thing"},
    };
    for (auto& [text, message] : cases) {
        EXPECT_EQ(Fault(text), message);
        // Host=new comes before the faulty part in several cases, yet the old host must still be
        // there.
        EXPECT_EQ(Builder.GetConnectionString(), before) << text;
    }
}

TEST_F(ConnectionString, DefaultsAndTextsCanBeChangedOnTheirWay) {
    // Port now defaults to 7: a text without it stores 7, and 7 is left out when the string is
    // built.
    Builder.SetDefaultValueMethod([](int code, TVariant& value) {
        if (code == 4) value = int32_t(7);
    });
    Builder.SetConnectionString("Host=localhost;Password=abc");
    EXPECT_EQ(Settings.Values[4].AsInt32(), 7);
    EXPECT_EQ(Builder.GetConnectionString(), "Password=abc");  // a local host is as good as none
    EXPECT_EQ(Builder.GetConnectionString(false), "Password");
    Settings.Values[2] = "db";
    Builder.SetEncryptMethods([](int, const std::string& text) { return text + "!"; },
                              [](int, const std::string& text) { return text.substr(0, text.size() - 1); });
    EXPECT_EQ(Builder.GetConnectionString(), "Password=abc!;Host=db!");
    EXPECT_EQ(Builder.GetConnectionString(false), "Password;Host");
    // Decryption comes before the value is read: "8!" is no integer until the "!" is cut off.
    Builder.SetConnectionString("PWD=xyz!;Port=8!");
    EXPECT_EQ(Settings.Values[1].AsText(), "xyz");
    EXPECT_EQ(Settings.Values[4].AsInt32(), 8);
    EXPECT_EQ(Builder.FindParamByName("pwd"), Builder.FindParamByCode(1));
    EXPECT_EQ(Builder.FindParamByName("host")->PropCode, 2);
    EXPECT_EQ(Builder.FindParamByCode(99), nullptr);
}

TEST_F(ConnectionString, TheSameTextWritesNothing) {
    Builder.SetConnectionString("Host=a;Port=7");
    // Forgets the writes of the first call, so that only those of the second are counted.
    Settings.Writes = 0;
    Builder.SetConnectionString(Builder.GetConnectionString());
    EXPECT_EQ(Settings.Writes, 0);
}
