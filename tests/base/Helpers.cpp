// Small things that many rooms use: decimals, dates, hexadecimal, UTF buffers, Base64.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <random>
#include <thread>

#include "base/Base64.h"
#include "base/BufferedFile.h"
#include "base/Cancellation.h"
#include "base/Dates.h"
#include "base/Guid.h"
#include "base/Hash.h"
#include "base/NamedList.h"
#include "base/Process.h"
#include "base/Text.h"
#include "base/Variant.h"

using namespace lumaris;

TEST(Bcd, CountsDigits) {
    // Significant digits leave out zeros at both ends, on either side of the point: 12300 has
    // three, and 0.0505 has three (505) with a scale of four. Zeros at the end don't count for the
    // scale: 1.230 uses two places.
    struct TCase {
        const char* Text;
        int Significant, Scale;
    };
    for (auto [text, significant, scale] : {TCase{"100", 1, 0},
                                            {"12300", 3, 0},
                                            {"0.0505", 3, 4},
                                            {"1.230", 3, 2},
                                            {"0.100", 1, 1},
                                            {"5.00", 1, 0},
                                            {"0", 0, 0},
                                            {"-0.5", 1, 1}}) {
        TBcd value = BcdFromText(text);
        EXPECT_EQ(GetBcdSignificantDigits(value), significant) << text;
        EXPECT_EQ(GetBcdScaleUsed(value), scale) << text;
        EXPECT_EQ(IsBcdZero(value), significant == 0) << text;
    }
}

// Against the same done with text.
TEST(Bcd, NormalizesByCutting) {
    // A fixed seed gives the same numbers in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int i = 0; i < 20000; ++i) {
        std::string whole(random() % 12, '0'), places(random() % 12, '0');
        // About four digits in ten are zero, so cuts that lose nothing come up often enough.
        for (auto* part : {&whole, &places})
            for (char& c : *part) c = char('0' + (random() % 3 ? random() % 10 : 0));
        if (whole.empty() || whole[0] == '0') whole = "1" + whole;
        TBcd source = BcdFromText("-" + whole + "." + places), target;
        // The scale runs from 0 to 13. The precision is never below the scale, nor below 1.
        int scale = int(random() % 14), precision = std::max(1, scale + int(random() % 14));

        // Thirty zeros on each side change no value but let the cuts below reach past the real
        // digits.
        std::string newWhole = std::string(30, '0') + whole, newPlaces = places + std::string(30, '0');
        // For -123.45 at precision 3 and scale 1, two whole digits are kept: digits is 234, and
        // lost holds the 1 and the 5, so the result must be false.
        size_t kept = size_t(precision - scale);
        std::string lost = newWhole.substr(0, newWhole.size() - kept) + newPlaces.substr(size_t(scale));
        std::string digits = newWhole.substr(newWhole.size() - kept) + newPlaces.substr(0, size_t(scale));

        // True only when each digit cut away is zero. The target is filled either way, as the next
        // checks show.
        ASSERT_EQ(NormalizeBcd(source, target, precision, scale), lost.find_first_not_of('0') == lost.npos);
        ASSERT_EQ(target.Precision, precision);
        ASSERT_EQ(target.Places(), scale);
        // The sign stays even when only zeros are left of the number.
        ASSERT_TRUE(target.Negative());
        std::string held;
        for (int digit = 0; digit < precision; ++digit) held += char('0' + target.Digit(digit));
        ASSERT_EQ(held, digits) << BcdToText(source) << " to " << precision << "," << scale;
    }
    TBcd untouched;
    // 65 digits are more than a decimal holds: the call fails and the target is still zero.
    EXPECT_FALSE(NormalizeBcd(BcdFromInt64(5), untouched, 65, 0));
    EXPECT_TRUE(IsBcdZero(untouched));
}

TEST(Bcd, ComesFromVariants) {
    EXPECT_EQ(BcdToText(TVariant(uint64_t(-1)).AsBcd()), "18446744073709551615");
    EXPECT_EQ(BcdToText(TVariant(TCurrency{-12345}).AsBcd()), "-1.2345");
    EXPECT_EQ(BcdToText(TVariant(u"12.5").AsBcd()), "12.5");
    // A boolean doesn't count as a number here.
    EXPECT_THROW(TVariant(true).AsBcd(), EConvertError);
    // An exact comparison: the power must be the very double that the compiler makes of the
    // literal.
    EXPECT_EQ(IntPower10(36), 1e36);
    EXPECT_EQ(IntPower10(18), 1e18);
}

TEST(Bcd, HoldsAmounts) {
    for (int64_t amount : {int64_t(0), int64_t(-5), int64_t(123456), INT64_MAX, INT64_MIN}) {
        // Amounts count ten-thousandths, and the decimal has 32 digits with 4 places whatever the
        // size: -5 is -0.0005.
        TBcd value = CurrToBcdFixed(amount);
        EXPECT_EQ(value.Precision, 32);
        EXPECT_EQ(value.Places(), 4);
        EXPECT_EQ(BcdToCurrValue(value), amount);
    }
    // Places beyond the fourth are cut, not rounded; rounding would give -12346.
    EXPECT_EQ(BcdToCurrValue(BcdFromText("-1.23459")), -12345);
    // The first is one ten-thousandth more than INT64_MAX holds.
    for (const char* large : {"922337203685477.5808", "1E63"})
        EXPECT_THROW(BcdToCurrValue(BcdFromText(large)), EConvertError) << large;
    // The product may use only small prime factors of the number and may not pass the limit. Of 7
    // * 7 * 5 * 11, 49 is the best up to 100: 245 is too large, and 77 would need the 11. The
    // limit itself is allowed, as 30 shows.
    EXPECT_EQ(LargestSmallFactorProduct(7 * 7 * 5 * 11, 100), 49u);
    EXPECT_EQ(LargestSmallFactorProduct(2 * 2 * 3 * 5, 30), 30u);
    EXPECT_EQ(LargestSmallFactorProduct(11, 100), 1u);
}

TEST(Dates, ReadsTheDatesOfHttp) {
    // Each spelling means the same moment. The second text is what the parser leaves unread: a
    // zone stays for the caller, but after AM nothing is left.
    const std::pair<const char*, const char*> cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", "GMT"},  {"Sun,06 Nov 1994 08:49:37 GMT", "GMT"},
        {"Sunday, 06-Nov-94 08:49:37 GMT", "GMT"}, {"Sun Nov  6 08:49:37 1994", ""},
        {"6 nov 94 8.49.37 +0100", "+0100"},       {"06 Nov 1994 8:49:37 AM EST", ""}};
    for (auto& [text, zone] : cases) {
        // The parser takes this view by reference and moves it forward.
        std::string_view rest = text;
        TDateTime value;
        ASSERT_TRUE(ParseInternetDate(rest, value)) << text;
        EXPECT_EQ(DateTimeToRfc1123(value), "Sun, 06 Nov 1994 08:49:37 GMT") << text;
        EXPECT_EQ(rest, zone) << text;
    }
    // A year of four digits is taken as it stands, while the 49 below becomes 2049 and the 94
    // above 1994.
    EXPECT_EQ(DateTimeToRfc1123(InternetDateToDateTime("06 Nov 1949 8:49 PM")), "Sun, 06 Nov 1949 20:49:00 GMT");
    // A byte outside ASCII in the month's name is accepted. The literal is split so that the C
    // isn't read as part of the hex escape. 12:10 AM is ten past midnight.
    EXPECT_EQ(DateTimeToRfc1123(InternetDateToDateTime("1 D\xC9"
                                                       "C 49 12:10 AM")),
              "Wed, 01 Dec 2049 00:10:00 GMT");
    // Failure gives day 0, which is also 30 December 1899, so a caller can't tell the two apart.
    for (const char* bad : {"", "31 Feb 1994", "Sun", "06 Nov", "06 Xyz 1994", "06 Nov 1994 25:00:00"})
        EXPECT_EQ(InternetDateToDateTime(bad).Days, 0) << bad;
}

TEST(Dates, MovesBetweenZones) {
    // Hours and minutes make -(5 * 60 + 30), and text after the zone is ignored. An unknown name
    // and a malformed offset both give 0.
    const std::pair<const char*, int> zones[] = {{"EST", 660}, {"+01:00", 60}, {"-0530 x", -330},
                                                 {"+01", 60},  {"XYZ", 0},     {"+1x00", 0}};
    for (auto& [zone, minutes] : zones) EXPECT_EQ(ZoneToOffset(zone), minutes) << zone;
    EXPECT_EQ(FormatUtcOffset(-330), "-0530");
    EXPECT_EQ(FormatUtcOffset(0, true), "GMT");
    // -1.25 is 29 December, 06:00, and 18 hours later is midnight of day 0. Adding 0.75 to the
    // double would give -0.5, which is noon.
    EXPECT_EQ(DateTimeToRfc1123(AddMinutes({-1.25}, 18 * 60)), "Sat, 30 Dec 1899 00:00:00 GMT");
    // Weekdays count from Sunday as 0: the fifth Sunday of March 2024 at two o'clock, then the
    // second Friday of February.
    EXPECT_EQ(DateTimeToRfc1123(EncodeNthDayOfWeek(2024, 3, 0, 5, 2)), "Sun, 31 Mar 2024 02:00:00 GMT");
    EXPECT_EQ(DateTimeToRfc1123(EncodeNthDayOfWeek(2024, 2, 5, 2)), "Fri, 09 Feb 2024 00:00:00 GMT");

    // POSIX writes the offset with the opposite sign: -05:30 lies 330 minutes ahead of UTC. tzset
    // makes the C library read the variable again.
    setenv("TZ", "XYZ-05:30", 1);
    tzset();
    EXPECT_EQ(GetUtcOffsetMinutes(), 330);
    // 23:00 at -0100 is midnight UTC, and 05:30 in this zone. DateTimeToRfc1123 shifts nothing; it
    // writes GMT after whatever it is given.
    EXPECT_EQ(DateTimeToRfc1123(InternetDateToLocal("31 Dec 1999 23:00:00 -0100")), "Sat, 01 Jan 2000 05:30:00 GMT");
    EXPECT_EQ(DateTimeToInternetStr({35000.5}), "Sat, 28 Oct 1995 12:00:00 +0530");
    setenv("TZ", "XYZ+05", 1);
    tzset();
    EXPECT_EQ(DateTimeToRfc1123(UtcToLocal({36526})), "Fri, 31 Dec 1999 19:00:00 GMT");
    // Five hours back from 02:00 on the first day would leave year 1; the result stays in it.
    EXPECT_EQ(ToSQLTimeStamp(UtcToLocal(ToDateTime({1, 1, 1, 2, 0, 0, 0}))).Year, 1);
    // The zone belongs to the whole process, so later tests mustn't inherit it.
    unsetenv("TZ");
    tzset();
}

TEST(Text, ReadsAndWritesHex) {
    // An odd count of digits is read as if a zero stood in front.
    EXPECT_EQ(HexToBytes("abc"), (TBytes{0x0A, 0xBC}));
    EXPECT_EQ(HexToBytes("0g12"), (TBytes{0, 0}));
    EXPECT_EQ(HexToBytes("0G12"), (TBytes{0, 0x12}));
    EXPECT_EQ(BytesToHex(TBytes{1, 0xAB}, ":"), "01:ab");
    EXPECT_EQ(BytesToHex(HexToBytes("00ff10")), "00ff10");
}

TEST(Text, NamesDifferByMoreThanTheCaseOfLetters) {
    // ẞ equals ss, so folding can change a name's length. Accents still count: größe and grosse
    // differ by the ö.
    const struct {
        const char *A, *B;
        bool Same;
    } cases[] = {{"id", "ID", true},     {"GRÖSSE", "größe", true},   {"ΑΒΓ", "αβγ", true},       {"Имя", "ИМЯ", true},
                 {"名前", "名前", true}, {"STRAẞE", "strasse", true}, {"größe", "grosse", false}, {"é", "e", false}};
    for (auto& [a, b, same] : cases) EXPECT_EQ(SameName(a, b), same) << a;
}

TEST(Text, TakesQuotesOff) {
    // A doubled quote becomes one, and what follows the closing quote is dropped. A text that
    // opens with a quote but has no other is returned whole.
    const char* cases[][2] = {{"'ab''c'", "ab'c"}, {"'ab'cd", "ab"}, {"'ab", "'ab"},
                              {"abc", "abc"},      {"'ab''", "ab'"}, {"''", ""}};
    for (auto& [text, plain] : cases) EXPECT_EQ(DequotedStr(text, '\''), plain) << text;
}

TEST(Text, CountsCharacters) {
    // Indexes count bytes: the euro sign takes 1 to 3, so the next character starts at 4.
    EXPECT_EQ(NextCharIndex("a€b", 1), 4u);
    EXPECT_EQ(CharCodeAt("a€b", 4), 'b');
    try {
        CharCodeAt("abc", 3);
        ADD_FAILURE();
    } catch (const EArgumentOutOfRangeException& error) {
        // The argument counts from 0, but the message counts from 1, so index 3 is reported as 4.
        EXPECT_STREQ(error.what(), "String index out of range (4).  Must be >= 1 and <= 3");
    }
}

TEST(Guid, ReadsItsOwnText) {
    std::string text = "{01234567-89AB-CDEF-0123-456789ABCDEF}";
    TGuid guid;
    ASSERT_TRUE(TryStrToGUID(text, guid));
    // Bytes stand in the order of the text; the first group isn't turned round.
    EXPECT_EQ(guid.Bytes[3], 0x67);
    EXPECT_EQ(GUIDToStr(guid), text);
    EXPECT_EQ(GUIDToStr(guid, false), "01234567-89ab-cdef-0123-456789abcdef");
    for (size_t i = 0; i < text.size(); ++i) {
        std::string damaged = text;
        // The slash comes right before '0' in ASCII, so a digit check that is off by one would let
        // it through. Braces and hyphens are damaged in turn as well.
        damaged[i] = '/';
        EXPECT_FALSE(TryStrToGUID(damaged, guid)) << damaged;
    }
    // Without its braces the text is refused, although GUIDToStr can write it that way.
    EXPECT_FALSE(TryStrToGUID(text.substr(1, 36), guid));
}

// Whatever is done to the file, it does what a plain text in memory does.
TEST(BufferedFile, IsReadAndWrittenAnywhere) {
    // The process number keeps runs at the same time from sharing a file.
    std::string name = std::filesystem::temp_directory_path() / Format("lumaris%d", getpid()), expected;
    std::mt19937 random(3);
    {
        // Pieces of up to 99 bytes against a buffer of 64, so requests fit in it, straddle its
        // edge or exceed it. The enclosing block destroys the stream before the file is opened
        // again below.
        TBufferedFileStream file(name, "w+b", 64);
        size_t at = 0;
        for (int i = 0; i < 20000; ++i) {
            std::string piece(random() % 100, char('a' + i % 26));
            switch (random() % 4) {
                case 0:
                    file.Write(AsBytes(piece));
                    // As in a file, writing past the end lengthens the text and writing before it
                    // replaces what was there.
                    if (expected.size() < at + piece.size()) expected.resize(at + piece.size());
                    expected.replace(at, piece.size(), piece);
                    at += piece.size();
                    break;
                case 1:
                    // Read may return fewer bytes near the end, so the piece is cut to the count.
                    piece.resize(file.Read({reinterpret_cast<uint8_t*>(piece.data()), piece.size()}));
                    ASSERT_EQ(piece, expected.substr(at, piece.size()));
                    at += piece.size();
                    break;
                case 2:
                    // The 1 makes the very end a possible target.
                    at = random() % (expected.size() + 1);
                    ASSERT_EQ(file.Seek(int64_t(at)), int64_t(at));
                    break;
                case 3:
                    if (random() % 20) break;
                    // The new size is never below the position, so substr above can't start past
                    // the end. resize adds zero bytes, and so must the file when it grows. The
                    // position has to stay where it was.
                    expected.resize(at + random() % 50);
                    file.SetSize(int64_t(expected.size()));
            }
        }
        EXPECT_EQ(file.Seek(0, SEEK_END), int64_t(expected.size()));
    }
    // One byte of extra room shows a file that is longer than it should be.
    TBytes all(expected.size() + 1);
    EXPECT_EQ(TBufferedFileStream(name, "rb", 4096).Read(all), expected.size());
    EXPECT_EQ(AsText(all).substr(0, expected.size()), expected);
    std::filesystem::remove(name);
    EXPECT_THROW(TBufferedFileStream(name, "rb", 64), EError);
}

TEST(Text, NeverSplitsACharacter) {
    char buffer[8];
    auto encode = [&](std::u16string_view text, size_t room) {
        return std::string(buffer, UnicodeToUtf8Buf(buffer, room, text.data(), text.size()));
    };
    // One byte is left after the a. The two-byte é leaves a question mark there, while the
    // three-byte € below ends the text, and the a behind it isn't pulled forward.
    EXPECT_EQ(encode(u"aé", 2), "a?");
    EXPECT_EQ(encode(u"aé", 3), "aé");
    EXPECT_EQ(encode(u"€€a", 4), "€");
    EXPECT_EQ(encode(u"a\xD83D\xDE00", 5), "a\xF0\x9F\x98\x80");

    char16_t wide[8];
    auto decode = [&](std::string_view text, size_t room) {
        return std::u16string(wide, Utf8ToUnicodeBuf(wide, room, text));
    };
    EXPECT_EQ(decode("ab\xE2\x82", 8), u"ab");
    // The emoji needs two units and only one is left, so neither half is written.
    EXPECT_EQ(decode("a\xF0\x9F\x98\x80", 2), u"a");
    EXPECT_EQ(decode("abcdefghij", 8), u"abcdefgh");

    // Counts the bytes at the end that begin a character without finishing it, which a reader of
    // pieces has to hold back for the next one.
    const std::pair<const char*, size_t> tails[] = {
        {"abc", 0}, {"ab\xE2", 1}, {"ab\xE2\x82", 2}, {"ab\xE2\x82\xAC", 0}, {"", 0}};
    for (auto& [text, length] : tails) EXPECT_EQ(Utf8PartialTailLength(text), length) << text;
}

TEST(Base64, MatchesTheStandard) {
    const char* cases[][2] = {{"", ""},
                              {"f", "Zg=="},
                              {"fo", "Zm8="},
                              {"foo", "Zm9v"},
                              {"foob", "Zm9vYg=="},
                              {"fooba", "Zm9vYmE="},
                              {"foobar", "Zm9vYmFy"}};
    for (auto& [plain, encoded] : cases) {
        EXPECT_EQ(Base64Encode(AsBytes(plain)), encoded);
        EXPECT_EQ(AsText(Base64Decode(encoded)), plain);
    }
    // Characters outside the alphabet are skipped, and the first '=' ends the text, so the last
    // four are never read.
    EXPECT_EQ(AsText(Base64Decode("Zm\r\n9 vY\xFFg=Zm9v")), "foob");
    EXPECT_EQ(AsText(Base64Decode("Zm8")), "fo");

    // Cut anywhere, a text gives the same bytes.
    TBytes data(70000);
    std::mt19937 random(1);
    for (uint8_t& byte : data) byte = uint8_t(random());
    std::string text = Base64Encode(data);
    TBytes decoded;
    TBase64Decoder decoder;
    // 65533 is one more than a multiple of four, so the first piece ends inside a group and the
    // decoder must carry that character over. The output is appended to decoded.
    for (size_t i = 0; i < text.size(); i += 65533) decoder.Decode(std::string_view(text).substr(i, 65533), decoded);
    EXPECT_EQ(decoded, data);
}

TEST(Cancellation, RunsCallbacksOnceAndCollectsTheirFailures) {
    THxCancellationToken token;
    std::string calls;
    // A wait without time on a token that isn't cancelled returns and raises nothing.
    token.Wait(0);
    // Raises on purpose: the b registered after it must still run.
    token.Register([&] {
        calls += "a";
        throw EError("first");
    });
    int taken = token.Register([&] { calls += "never"; });
    token.Register([&] {
        calls += "b";
        throw InvalidOperationException("second");
    });
    token.Unregister(taken);
    // Waits without limit until Cancel wakes it, and then leaves by an exception.
    std::thread waiting([&] { EXPECT_THROW(token.Wait(-1), OperationCanceledException); });
    try {
        // The failures are collected until the callbacks have run, then raised together in the
        // order of registration.
        token.Cancel();
        ADD_FAILURE();
    } catch (const AggregateException& error) {
        EXPECT_STREQ(error.what(), "first\r\nsecond");
        EXPECT_EQ(error.InnerExceptions().size(), 2u);
    }
    waiting.join();
    // A second Cancel runs nothing again.
    token.Cancel();
    // On a token already cancelled the callback runs at once, inside Register.
    token.Register([&] { calls += "c"; });
    EXPECT_EQ(calls, "abc");
    token.Reset();
    token.ThrowIfCancellationRequested();
    // Both registrations name the same owner, &calls, and together they count as one, so d is
    // added once.
    for (int i = 0; i < 2; ++i) token.Register([&] { calls += "d"; }, &calls);
    token.Cancel();
    EXPECT_EQ(calls, "abcd");
}

TEST(Cancellation, WaitsForACallbackThatIsTakenBack) {
    THxCancellationToken token;
    TEvent started;
    std::atomic<bool> returned = false;
    int number = token.Register([&] {
        started.Set();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        returned = true;
    });
    std::thread other([&] { token.Cancel(); });
    // Makes sure that the callback is already running when it is taken back.
    started.WaitFor();
    // Must not return before the running callback has ended, or the locals that it refers to could
    // be gone while it still uses them.
    token.Unregister(number);
    EXPECT_TRUE(returned);
    other.join();
}

TEST(Base32, MatchesTheStandard) {
    const char* cases[][2] = {{"", ""},
                              {"f", "MY======"},
                              {"fo", "MZXQ===="},
                              {"foo", "MZXW6==="},
                              {"foob", "MZXW6YQ="},
                              {"fooba", "MZXW6YTB"},
                              {"foobar", "MZXW6YTBOI======"}};
    for (auto& [plain, encoded] : cases) {
        EXPECT_EQ(Base32Encode(AsBytes(plain)), encoded);
        EXPECT_EQ(AsText(Base32Decode(encoded)), plain);
    }
    // The hyphen and the space are skipped, and nothing after '=' is read.
    EXPECT_EQ(AsText(Base32Decode("MZX-W6 a=YQ")), "foo");
    // The URL alphabet has - and _ for 62 and 63, and no padding: the bits of 251 and 255 split
    // into 62, 63 and 60.
    EXPECT_EQ(Base64UrlEncode(TBytes{251, 255}), "-_8");
}

TEST(NamedList, FindsNamesInAnyCase) {
    TNamedList<std::string> list;
    list.Set("Host", "a");
    list.Add("Cookie", "1");
    list.Add("cookie", "2");
    // Set finds the name in any case and changes only the value: the entry keeps its place and its
    // first spelling. Add appends even when the name is there.
    list.Set("HOST", "b");
    EXPECT_EQ(list.Get("host"), "b");
    EXPECT_EQ(list.Get("none"), "");
    std::string names;
    for (auto& [name, value] : list) names += name + "=" + value + " ";
    EXPECT_EQ(names, "Host=b Cookie=1 cookie=2 ");
    // Removes the first match only, so the second cookie answers next.
    EXPECT_TRUE(list.Remove("COOKIE"));
    EXPECT_EQ(list.Get("Cookie"), "2");
}

TEST(NamedList, RefusesDuplicatesOnceSorted) {
    struct TCounted : TNamedList<int> {
        int Changes = 0;
        // Counts notifications; those between BeginUpdate and EndUpdate come as one.
        void Changed() override { ++Changes; }
    } list;
    list.BeginUpdate();
    // The values are 0, 1 and 2 in this order, so a later Get shows which entry survived.
    for (const char* name : {"d", "B", "b"}) list.Add(name, int(list.Count()));
    list.EndUpdate();
    EXPECT_EQ(list.Changes, 1);
    // Takes B, the first match. After sorting, b and d remain, and C goes between them.
    list.Remove("b");
    list.Sort();
    list.Set("C", 3);
    EXPECT_EQ(list[1].first, "C");
    EXPECT_EQ(list.Get("D"), 0);
    // One name before the first entry and one after the last: both ends of the search.
    EXPECT_EQ(list.Find("a"), nullptr);
    EXPECT_EQ(list.Find("e"), nullptr);
    try {
        // Equal to C in any case, so it is refused; the message has the spelling that was passed.
        list.Add("c", 4);
        ADD_FAILURE();
    } catch (const EError& error) { EXPECT_STREQ(error.what(), "String \"c\" is already in the list"); }
    EXPECT_EQ(list.Count(), 3u);
}

TEST(Hash, MatchesThePublishedValues) {
    std::string_view text = "Four score and seven years ago";
    // For 30 bytes the start is -90, wrapped round to unsigned.
    auto start = uint32_t(-3 * int(text.size()));  // the published function counts each byte once
    EXPECT_EQ(HashLittle(AsBytes(text), start), 0x17770551u);
    EXPECT_EQ(HashLittle(AsBytes(text), start + 1), 0xCD628161u);
    // With no bytes there is nothing to correct, and the function's starting constant comes out
    // unchanged.
    EXPECT_EQ(HashLittle({}, 0), 0xDEADBEEFu);
}

TEST(Process, KnowsItself) {
    // Ties the test to the name of its executable, without a directory.
    EXPECT_EQ(GetModuleFileName(), "base_tests");
    EXPECT_TRUE(GetModuleDirectory().ends_with('/'));
    FILE* pipe = popen("id -un; uname -n", "r");
    // Zeroed, and read with one byte to spare, so the output stays a terminated string.
    char output[400] = {};
    EXPECT_GT(fread(output, 1, sizeof output - 1, pipe), 0u);
    pclose(pipe);
    EXPECT_EQ(GetProcessOwner() + "\n" + GetLocalHostName() + "\n", output);
    EXPECT_TRUE(IsMainThread());
    std::thread([] { EXPECT_FALSE(IsMainThread()); }).join();
}
