// Character sets against Python's own codecs, and the edges that they don't have.
#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

#include "base/Encoding.h"
#include "base/Errors.h"
#include "base/Text.h"

using namespace lumaris;

namespace {

// What the python3 program prints.
std::string Python(const std::string& program) {
    // The program stands inside double quotes of the shell, so it may use single quotes and line
    // breaks but no double quotes, dollar signs or backticks. Error output is thrown away; without
    // python3 the result is empty, which the tests take as the sign to skip.
    std::string output;
    FILE* pipe = popen(("python3 -c \"" + program + "\" 2>/dev/null").c_str(), "r");
    char buffer[4096];
    // Appending by count keeps zero bytes, which UTF-16 output is full of.
    for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;) output.append(buffer, count);
    pclose(pipe);
    return output;
}

}  // namespace

// Every character of UTF-16, alone and among ASCII, where several bytes go at once.
TEST(Encoding, MatchesPythonsUnicode) {
    // Leaves out surrogates and two noncharacters, and takes only every 97th character above
    // 0xFFFF. Each is followed by 0 to 18 letters, so characters fall at shifting offsets: 'A' is
    // 65, and 65 % 19 gives eight letters after it. The doubled percent signs become single ones
    // in Format.
    auto program = [](const char* codec) {
        return Format(
            "import sys\nfor c in range(0x110000):\n if not (0xD800 <= c < 0xE000 or c in (0xFFFE, 0xFFFF)) and "
            "(c < 0x10000 or c %% 97 == 0): sys.stdout.buffer.write((chr(c) + 'a' * (c %% 19)).encode('%s'))",
            codec);
    };
    // This one text is the source for encoding and the expected result of decoding.
    std::string utf8 = Python(program("utf-8"));
    if (utf8.empty()) GTEST_SKIP() << "no python3 here";
    for (auto& [encoding, codec] :
         {std::pair(&TEncoding::Unicode(), "utf-16-le"), {&TEncoding::BigEndianUnicode(), "utf-16-be"}}) {
        // The codec names with a byte order write no byte order mark; plain utf-16 would put one
        // in front.
        std::string expected = Python(program(codec));
        // EXPECT_TRUE, because EXPECT_EQ would print both huge texts on a mismatch.
        EXPECT_TRUE(AsText(encoding->GetBytes(utf8)) == expected);
        EXPECT_TRUE(encoding->GetString(AsBytes(expected)) == utf8);
    }
}

TEST(Encoding, MatchesPythonsCodePages) {
    const std::pair<int, const char*> pages[] = {
        {1250, "cp1250"},  {1251, "cp1251"}, {1252, "cp1252"}, {1256, "cp1256"}, {866, "cp866"}, {28605, "iso8859-15"},
        {20866, "koi8-r"}, {37, "cp037"},    {500, "cp500"},   {1140, "cp1140"}, {874, "cp874"}};
    std::string codecs;
    for (auto& [page, codec] : pages) codecs += Format(" %s", codec);
    // Bytes without a character become U+FFFD in Python and then '?', which is what GetString
    // gives for them.
    std::string expected =
        Python(Format("import sys\nfor c in '%s'.split(): sys.stdout.buffer.write("
                      "bytes(range(256)).decode(c, 'replace').replace(chr(0xFFFD), '?').encode())",
                      codecs));
    if (expected.empty()) GTEST_SKIP() << "no python3 here";

    std::string decoded;
    TBytes all(256);
    for (int i = 0; i < 256; ++i) all[size_t(i)] = uint8_t(i);
    for (auto& [page, codec] : pages) {
        const TEncoding& encoding = TEncoding::Get(page);
        EXPECT_TRUE(encoding.IsSingleByte());
        // Joined in the order of the pages, as Python's output is, so one comparison at the end
        // covers them all.
        decoded += encoding.GetString(all);
        for (uint8_t byte : all) {
            std::string text = encoding.GetString({&byte, 1});
            // Both the real question mark and a byte without a character decode to '?', so such a
            // byte can't be expected to come back.
            if (text == "?") continue;
            EXPECT_EQ(encoding.GetBytes(text), TBytes{byte}) << page;
        }
    }
    EXPECT_EQ(decoded, expected);
}

TEST(Encoding, ConvertsPagesOfSeveralBytes) {
    const std::pair<int, TBytes> cases[] = {
        {932, {0x93, 0xFA, 'a'}}, {936, {0xC8, 0xD5, 'a'}}, {950, {0xA4, 0xE9, 'a'}}, {51932, {0xC6, 0xFC, 'a'}}};
    for (auto& [page, bytes] : cases) {
        const TEncoding& encoding = TEncoding::Get(page);
        EXPECT_EQ(encoding.GetString(bytes), "日a") << page;
        EXPECT_EQ(encoding.GetBytes("日a"), bytes) << page;
        // U+1F600 is in none of these pages and gives two question marks, one for each half of its
        // UTF-16 pair.
        EXPECT_EQ(encoding.GetBytes("a\xF0\x9F\x98\x80"), (TBytes{'a', '?', '?'})) << page;
        // A lead byte whose second byte is missing gives one question mark.
        EXPECT_EQ(encoding.GetString(TByteView(bytes).first(1)), "?") << page;
        // 12000 bytes of UTF-8 and 9000 in the page, so work done in smaller pieces also has to
        // join up where a piece ends inside a character.
        std::string longText;
        for (int i = 0; i < 3000; ++i) longText += "日a";
        EXPECT_EQ(encoding.GetString(encoding.GetBytes(longText)), longText);
    }
}

TEST(Encoding, PagesWithTwoStatesKeepTheirQuestionMarks) {
    // These pages switch between ASCII and two-byte characters by control sequences. A '?' written
    // in the two-byte state would be read as half of a character and spoil the 本 after it. One or
    // two question marks are accepted for the emoji.
    for (int page : {50220, 50225}) {
        const TEncoding& encoding = TEncoding::Get(page);
        const std::string text = encoding.GetString(encoding.GetBytes("日\xF0\x9F\x98\x80本"));
        EXPECT_TRUE(text == "日?本" || text == "日??本") << page << text;
    }
}

TEST(Encoding, KnowsUtf16) {
    EXPECT_EQ(TEncoding::BigEndianUnicode().GetBytes("Aé"), (TBytes{0, 65, 0, 0xE9}));
    // The odd fifth byte is half a unit and is dropped, without a question mark.
    EXPECT_EQ(TEncoding::Unicode().GetString(TBytes{65, 0, 66, 0, 67}), "AB");
    TBytes bytes{1, 2};
    TEncoding::BigEndianUnicode().EncodeWide(u"B", bytes);  // appends
    EXPECT_EQ(bytes, (TBytes{1, 2, 0, 66}));
    // 0x042F is Я, 0xDF in page 1251; 0x2000 has no place there and becomes '?'.
    EXPECT_EQ(TEncoding::Convert(TEncoding::BigEndianUnicode(), TEncoding::Get(1251), TBytes{4, 0x2F, 0, 66, 0x20, 0}),
              (TBytes{0xDF, 66, '?'}));
}

TEST(Encoding, GivesOneObjectForEachPage) {
    EXPECT_EQ(&TEncoding::Get(65001), &TEncoding::Default());
    std::vector<std::thread> threads;
    const TEncoding* found[8];
    // Eight threads ask at once for a page that no earlier test here has used. The capture refers
    // to the array element, not to the loop's variable, so it stays valid after the iteration.
    for (auto& encoding : found) threads.emplace_back([&] { encoding = &TEncoding::Get(1254); });
    // Before the joins the elements of found may still be uninitialized.
    for (auto& thread : threads) thread.join();
    for (auto* encoding : found) EXPECT_EQ(encoding, found[0]);
    EXPECT_THROW(TEncoding::Get(0), EConvertError);
}

TEST(Encoding, ReadsThePageFromTheLocale) {
    // The character set after the dot doesn't count: ja_JP.eucJP gives 932, not the EUC page.
    // Chinese is told apart by region, and what isn't recognized gets 1252.
    const std::pair<const char*, int> cases[] = {{"ru_RU.UTF-8", 1251}, {"ja_JP.eucJP", 932}, {"sr_RS@latin", 1252},
                                                 {"zh_TW", 950},        {"zh_TW.UTF-8", 950}, {"zh_CN.UTF-8", 936},
                                                 {"az-latn_AZ", 1254},  {"C", 1252},          {"", 1252},
                                                 {"de_DE", 1252},       {"el", 1253}};
    for (auto& [locale, page] : cases) EXPECT_EQ(AnsiCodePage(locale), page) << locale;
}

TEST(Encoding, IsFoundByName) {
    EXPECT_EQ(&TEncoding::GetByName("uTf-8"), &TEncoding::UTF8());
    EXPECT_EQ(TEncoding::GetByName("Latin1").CodePage(), 28591);
    EXPECT_EQ(TEncoding::GetByName("shift_jis").CodePage(), 932);
    EXPECT_EQ(TEncoding::GetByName("x-EBCDIC-DenmarkNorway-Euro").CodePage(), 1142);
    // An unknown name falls back to UTF-8, where an unknown number such as 0 raises. Two aliases
    // in one string are no name either.
    for (const char* unknown : {"", "latin1 l1", "nothing", "x-iscii-de"})
        EXPECT_EQ(&TEncoding::GetByName(unknown), &TEncoding::UTF8()) << unknown;
}
