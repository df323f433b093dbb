#include "transport/HxUtils.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <sstream>

#include "transport/DhGroups.h"
#include "transport/HxCollections.h"

using namespace lumaris;

TEST(HxUtils, ChangesTexts) {
    EXPECT_EQ(SplitToStrings(",a,,b ,", ',', true), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(SplitToStrings(",a,,b ,", ',', false), (std::vector<std::string>{"a", "b "}));
    EXPECT_EQ(PercentEncode("a b/~é"), "a%20b%2F~%C3%A9");
    EXPECT_EQ(EncloseInAngleBrackets("a>"), "<a>");
    EXPECT_EQ(DequoteText("\"ab\"cd"), "ab");
    EXPECT_EQ(DequoteText("\"ab"), "ab");

    std::string_view text = "a\r\n\rb\nc", line;
    std::string lines;
    while (ReadLine(text, line)) lines += std::string(line) + "|";
    EXPECT_EQ(lines, "a||b|c|");

    std::istringstream stream("a\r\n\rabcd\n");
    std::string next;
    lines.clear();
    while (stream.peek() != EOF) lines += (ReadLine(stream, next, 2) ? "+" : "-") + next;
    EXPECT_EQ(lines, "+a-+ab+cd-");
}

TEST(HxUtils, MatchesMasks) {
    const struct {
        const char *Text, *Mask;
        bool Matches;
    } cases[] = {{"WWW", "www", true},     {"abc", "a*c", true},
                 {"ac", "a?c", false},     {"abc", "a[a-c]c", true},
                 {"aBc", "a[!b]c", false}, {"", "*?", true},
                 {"", "*", true},          {"", "?", false},
                 {"abcabd", "*ab?", true}, {"abcabd", "*ab[c]", false},
                 {"abcd", "abc", false},   {"a.b", "*.*", true},
                 {"xaab", "*a[a]*b", true}};
    for (auto& c : cases) EXPECT_EQ(MatchesMask(c.Text, c.Mask), c.Matches) << c.Text << " " << c.Mask;
    for (const char* bad : {"a[b", "[-a]", "[]", "x[a-", "[!]"}) EXPECT_THROW(MatchesMask("", bad), EError) << bad;

    // What takes backtracking for ever is quick here.
    std::string mask;
    for (int i = 0; i < 200; ++i) mask += "*a";
    EXPECT_FALSE(MatchesMask(std::string(5000, 'a') + "b", mask));
}

TEST(HxUtils, MakesPrivateFolders) {
    std::string parent = CreateTempFolder();
    std::string first = CreateTempFolder(parent), second = CreateTempFolder(parent);
    EXPECT_EQ(first, parent + "/Hexwall00000.tmp");
    EXPECT_EQ(second, parent + "/Hexwall00001.tmp");
    struct stat status {};
    stat(first.c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    std::filesystem::remove_all(parent);
    EXPECT_THROW(CreateTempFolder(parent), EError);
}

TEST(HxUtils, RefusesCompression) {
    RequireNoCompression(csaNone);
    try {
        RequireNoCompression(csaZLib);
        ADD_FAILURE();
    } catch (const EHxError& error) { EXPECT_EQ(error.ErrorCode(), heCompressionNotSupported); }
}

TEST(HxCollections, AreOneText) {
    struct TItem {
        std::string Name;
        std::string GetAsString() const { return Name; }
        void SetAsString(std::string_view text) {
            if (text == "bad") throw EError("bad");
            Name = text;
        }
    };
    THxCollection<TItem> list;
    int changes = 0;
    list.OnChanged = [&] { ++changes; };
    list.SetAsString(" a , ,b");
    list.SetAsString("a,b");
    EXPECT_EQ(list.GetAsString(), "a,b");
    EXPECT_EQ(changes, 1);
    EXPECT_THROW(list.SetAsString("c,bad"), EError);
    EXPECT_EQ(list.Count(), 2u);
    THxCollection<TItem> copy = list;
    copy.Clear();
    EXPECT_EQ(changes, 1);
    list = copy;
    EXPECT_EQ(list.GetAsString(), "");
    EXPECT_EQ(changes, 2);
}

TEST(HxCollections, CopyTheirObjects) {
    struct TBase {
        virtual ~TBase() = default;
        virtual std::unique_ptr<TBase> Clone() const = 0;
        int Value = 0;
    };
    struct TDerived : TBase {
        std::unique_ptr<TBase> Clone() const override { return std::make_unique<TDerived>(*this); }
    };
    THxPersistentObjectList<TBase> list;
    list.Add(std::make_unique<TDerived>());
    THxPersistentObjectList<TBase> copy = list;
    list[0].Value = 5;
    EXPECT_EQ(copy[0].Value, 0);
    copy = list;
    list.Clear();
    EXPECT_EQ(copy[0].Value, 5);
    EXPECT_NE(dynamic_cast<TDerived*>(&copy[0]), nullptr);
    EXPECT_THROW(copy.Add(nullptr), EHxError);
}

TEST(HxUtils, WaitsWhileOthersAreBusy) {
    THxSemaphore semaphore;
    semaphore.WaitFor();
    semaphore.Leave();
    semaphore.Enter();
    semaphore.Enter();
    semaphore.WaitFor();  // not for itself
    std::atomic<bool> released = false;
    std::thread other([&] {
        semaphore.WaitFor();
        EXPECT_TRUE(released);
    });
    semaphore.Leave();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    released = true;
    semaphore.Leave();
    other.join();
}

TEST(DhGroups, EqualTheOnesOfOpenssl) {
    std::vector<std::pair<std::string, std::string>> groups;
    for (int bits : {1536, 2048, 3072, 4096, 6144, 8192}) {
        groups.emplace_back("modp_" + std::to_string(bits), ModpPrime(bits));
        if (bits > 1536) groups.emplace_back("ffdhe" + std::to_string(bits), FfdhePrime(bits));
    }
    int compared = 0;
    for (const auto& [name, prime] : groups) {
        std::string command = "openssl genpkey -genparam -algorithm DH -pkeyopt group:" + name +
                              " 2>/dev/null | openssl asn1parse 2>/dev/null";
        FILE* pipe = popen(command.c_str(), "r");
        std::string output(8192, '\0');
        output.resize(fread(output.data(), 1, output.size(), pipe));
        pclose(pipe);
        if (output.empty()) {
            std::cout << "left out, because openssl doesn't know it: " << name << std::endl;
            continue;
        }
        EXPECT_NE(output.find(":" + prime + "\n"), output.npos) << name;
        ++compared;
    }
    EXPECT_EQ(ModpPrime(1024).size(), 256u);
    EXPECT_THROW(ModpPrime(512), EHxError);
    if (compared == 0) GTEST_SKIP() << "openssl knows none of the groups, or isn't here";
}
