/*
 * Converts between the program's text, UTF-8 or UTF-16, and the bytes of a code page. Get chooses
 * how: direct copies or byte swaps for the Unicode pages, lookup tables for the pages that have
 * one, and iconv for the rest. Encoders made on demand are kept by page number under a lock and
 * live as long as the process, so a returned reference stays valid. Table and iconv encoders write
 * bytes from UTF-16, so UTF-8 text is converted to that first. After construction only the iconv
 * converters have state that changes, and each guards its own.
 */
#include "base/Encoding.h"

#include <iconv.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>

#include "base/Text.h"

namespace lumaris {

namespace {

// Marks a gap in a table. Such a byte is read as "?", but "?" is not written as that byte.
constexpr char16_t NoCharacter = 0xFFFD;

struct TCodePage {
    // The length comes from the array, less the 0 that ends the literal. Searching for an end
    // would fail on a full table, whose first character may be U+0000.
    template <size_t size>
    constexpr TCodePage(int number, const char16_t (&characters)[size])
        : Number(number), Characters(characters, size - 1) {}
    int Number;
    std::u16string_view Characters;  // of all bytes, or only of 128 and above when the others are ASCII
};
constexpr TCodePage CodePages[] = {
#include "base/CodePages.inc"
};

struct TEncodingNames {
    int CodePage;
    std::string_view Names;  // lower case, a blank on both sides of each
};
constexpr TEncodingNames EncodingNames[] = {
#include "base/EncodingNames.inc"
};

// Pages of several bytes that iconv has under other names than CP and the number.
constexpr std::pair<int, std::string_view> IconvNames[] = {
    {1361, "JOHAB"},        {12000, "UTF-32LE"},    {12001, "UTF-32BE"},    {20932, "EUC-JP"},
    {50220, "ISO-2022-JP"}, {50221, "ISO-2022-JP"}, {50225, "ISO-2022-KR"}, {51932, "EUC-JP"},
    {51936, "EUC-CN"},      {51949, "EUC-KR"},      {54936, "GB18030"},     {65000, "UTF-7"}};

// Text is UTF-8 already, so both directions copy the bytes as they are; malformed sequences are
// neither noticed nor replaced.
class TUtf8Encoding : public TEncoding {
public:
    TUtf8Encoding() : TEncoding(65001, false) {}
    void Decode(TByteView bytes, std::string& text) const override { text += AsText(bytes); }
    void Encode(std::string_view text, TBytes& bytes) const override {
        bytes.insert(bytes.end(), text.begin(), text.end());
    }
    // Counted in 16-bit units: one needs at most 3 bytes, and a surrogate pair needs 4 for its
    // two.
    size_t GetMaxByteCount(size_t charCount) const override { return 3 * charCount; }
};

class TUtf16Encoding : public TEncoding {
public:
    explicit TUtf16Encoding(bool bigEndian) : TEncoding(bigEndian ? 1201 : 1200, false), bigEndian_(bigEndian) {}

    void Decode(TByteView bytes, std::string& text) const override {
        size_t start = text.size(), count = bytes.size() / 2;
        // Makes room for the worst case of 3 bytes a unit, then cuts the text to what was written.
        // Earlier content stays, as decoding appends.
        text.resize(start + 3 * count);
        text.resize(start + UnicodeToUtf8Buf(text.data() + start, 3 * count, bytes.data(), count,
                                             bigEndian_ ? std::endian::big : std::endian::little));
    }
    void Encode(std::string_view text, TBytes& bytes) const override { EncodeWide(Utf8ToUtf16(text), bytes); }

    // An odd last byte is left out.
    void DecodeWide(TByteView bytes, std::u16string& text) const override {
        size_t start = text.size();
        text.resize(start + bytes.size() / 2);
        Copy(bytes.data(), text.data() + start, bytes.size() / 2 * 2);
    }
    void EncodeWide(std::u16string_view text, TBytes& bytes) const override {
        size_t start = bytes.size();
        bytes.resize(start + 2 * text.size());
        Copy(text.data(), bytes.data() + start, 2 * text.size());
    }
    size_t GetMaxByteCount(size_t charCount) const override { return 2 * charCount; }
    size_t GetMaxCharCount(size_t byteCount) const override { return byteCount / 2; }

private:
    // The count is in bytes. Without a swap the memory is little-endian already, which Bytes.h
    // asserts. An empty view may have a null pointer, which memcpy must not get even for 0 bytes.
    void Copy(const void* source, void* target, size_t count) const {
        if (bigEndian_) CopySwapWordBytes(source, target, count);
        else if (count > 0) std::memcpy(target, source, count);
    }

    bool bigEndian_;
};

// Works from tables filled once: the character and its UTF-8 form for each byte, and the byte for
// each of the 65536 16-bit units. They don't change after the constructor, so threads can share an
// object without a lock.
class TSingleByteEncoding : public TEncoding {
public:
    explicit TSingleByteEncoding(const TCodePage& page) : TEncoding(page.Number, true), bytes_(0x10000) {
        // A table of up to 128 characters holds just the upper half, unless it begins with U+0000:
        // then it is a full table that stops early, and the bytes behind its end are gaps.
        size_t first = page.Characters.size() <= 128 && page.Characters[0] != 0 ? 128 : 0;
        for (size_t i = 256; i-- > 0;) {  // of several bytes for a character the lowest is written
            char16_t c = i < first                            ? char16_t(i)
                         : i - first < page.Characters.size() ? page.Characters[i - first]
                                                              : NoCharacter;
            if (c == NoCharacter) c = u'?';
            else bytes_[c] = uint8_t(i);
            characters_[i] = c;
            utf8_[i].Size = uint8_t(UnicodeToUtf8Buf(utf8_[i].Text, 3, &c, 1));
        }
        // What is still 0 has no byte in this page and is written as "?". The search starts at 1
        // because for U+0000 the 0 is right.
        std::replace(bytes_.begin() + 1, bytes_.end(), uint8_t(0), bytes_[u'?']);
    }

    void Decode(TByteView bytes, std::string& text) const override {
        size_t start = text.size();
        // Each copy writes 4 bytes but moves on by 1 to 3. With 2 bytes of input the last copy
        // starts at 3 at most and ends at 7, which is 3 * 2 + 1.
        text.resize(start + 3 * bytes.size() + 1);  // each is copied whole, with its size
        char* out = text.data() + start;
        for (uint8_t byte : bytes) {
            std::memcpy(out, &utf8_[byte], sizeof(TCharacter));
            out += utf8_[byte].Size;
        }
        text.resize(size_t(out - text.data()));
    }
    void DecodeWide(TByteView bytes, std::u16string& text) const override {
        for (uint8_t byte : bytes) text += characters_[byte];
    }
    void Encode(std::string_view text, TBytes& bytes) const override { EncodeWide(Utf8ToUtf16(text), bytes); }
    void EncodeWide(std::u16string_view text, TBytes& bytes) const override {
        size_t at = bytes.size();
        // One byte for each 16-bit unit, so a character above U+FFFF, which is two units, takes
        // two bytes.
        bytes.resize(at + text.size());
        for (char16_t c : text) bytes[at++] = bytes_[c];
    }

private:
    struct TCharacter {
        char Text[3];
        uint8_t Size;
    };
    TCharacter utf8_[256];
    char16_t characters_[256];
    TBytes bytes_;  // by character
};

// One direction of the C library's converter, which serves one thread at a time.
class TConverter {
public:
    static constexpr const char* Wide = "UTF-16LE";

    TConverter(const std::string& to, const std::string& from)
        : handle_(iconv_open(to.c_str(), from.c_str())), toWide_(to == Wide) {
        // When this raises, the destructor doesn't run, so iconv_close never gets the invalid
        // handle.
        if (handle_ == iconv_t(-1)) throw EConvertError(Format("No conversion between %s and %s", from, to));
    }
    ~TConverter() { iconv_close(handle_); }
    TConverter(const TConverter&) = delete;

    // Calls write(piece of the result) as it goes. A unit that can't be converted is left
    // out and "?" written in its place.
    template <class F>
    void Convert(std::string_view source, size_t unit, F write) {
        // Held for the whole text, as the handle carries the shift state from piece to piece.
        // `write` runs under it and must not use the same converter.
        std::lock_guard guard(lock_);
        // Puts the handle back into its initial state, since an earlier call may have ended in
        // another one, for example when `write` raised.
        iconv(handle_, nullptr, nullptr, nullptr, nullptr);
        char buffer[1024];
        char* in = const_cast<char*>(source.data());
        size_t left = source.size();
        while (true) {
            char* out = buffer;
            size_t room = sizeof buffer;
            size_t result =
                left > 0 ? iconv(handle_, &in, &left, &out, &room) : iconv(handle_, nullptr, nullptr, &out, &room);
            // E2BIG, a full buffer, needs no handling of its own: the piece is written and the
            // next round goes on with an empty buffer.
            int error = result == size_t(-1) ? errno : 0;
            bool finished = left == 0 && error == 0;
            write(std::string_view(buffer, size_t(out - buffer)));
            if (finished && in == nullptr) return;
            // A null `in` marks the last phase: the next call of iconv passes no input and only
            // writes what the page needs at the end, such as a shift back to ASCII. The loop ends
            // when that has succeeded.
            if (finished) in = nullptr;  // once more, for what is held back
            if (error == EILSEQ || error == EINVAL) {
                char question[] = {'?', '\0'};
                if (toWide_) {
                    // "?" in UTF-16LE: its byte, then 0.
                    write(std::string_view(question, 2));
                } else {
                    // The page may be in a state in which the byte of "?" means something else.
                    char* mark = question;
                    size_t markLeft = 2;
                    out = buffer, room = sizeof buffer;
                    iconv(handle_, &mark, &markLeft, &out, &room);
                    write(std::string_view(buffer, size_t(out - buffer)));
                }
                // EINVAL means that the text ends within a character, so all that is left is
                // dropped for one "?". After EILSEQ a single unit is skipped, 1 byte of a page or
                // 2 of UTF-16, and the conversion tries again behind it.
                size_t skip = error == EINVAL ? left : std::min(unit, left);
                in += skip;
                left -= skip;
            }
        }
    }

private:
    iconv_t handle_;
    const bool toWide_;
    std::mutex lock_;
};

class TMultiByteEncoding : public TEncoding {
public:
    TMultiByteEncoding(int codePage, const std::string& name)
        : TEncoding(codePage, false), toText_(TConverter::Wide, name), toBytes_(name, TConverter::Wide) {}

    // Goes through UTF-16, which DecodeWide gets from iconv.
    void Decode(TByteView bytes, std::string& text) const override { text += Utf16ToUtf8(GetWideString(bytes)); }
    void Encode(std::string_view text, TBytes& bytes) const override { EncodeWide(Utf8ToUtf16(text), bytes); }
    void DecodeWide(TByteView bytes, std::u16string& text) const override {
        toText_.Convert(AsText(bytes), 1, [&](std::string_view piece) {
            size_t start = text.size();
            // The pieces consist of whole 16-bit units, so halving the size loses nothing.
            text.resize(start + piece.size() / 2);
            std::memcpy(text.data() + start, piece.data(), piece.size());
        });
    }
    void EncodeWide(std::u16string_view text, TBytes& bytes) const override {
        toBytes_.Convert({reinterpret_cast<const char*>(text.data()), 2 * text.size()}, 2,
                         [&](std::string_view piece) { bytes.insert(bytes.end(), piece.begin(), piece.end()); });
    }
    // No page has more than 4 bytes for a character.
    size_t GetMaxByteCount(size_t charCount) const override { return 4 * charCount; }

private:
    // Mutable because converting changes the handle although the methods are const. With one for
    // each direction, decoding and encoding don't wait for each other.
    mutable TConverter toText_;
    mutable TConverter toBytes_;
};

std::unique_ptr<const TEncoding> CreateEncoding(int codePage) {
    for (const TCodePage& page : CodePages)
        if (page.Number == codePage) return std::make_unique<TSingleByteEncoding>(page);
    // A number without a table or a special name is tried as "CP" and the number, such as CP932.
    // If iconv doesn't know it, the constructor of TConverter raises EConvertError.
    std::string name = Format("CP%d", codePage);
    for (auto& [page, iconvName] : IconvNames)
        if (page == codePage) name = iconvName;
    return std::make_unique<TMultiByteEncoding>(codePage, name);
}

}  // namespace

const TEncoding& TEncoding::UTF8() {
    // There must be one object only: Convert recognizes UTF-8 by its address.
    static const TEncoding& encoding = *new TUtf8Encoding;
    return encoding;
}

const TEncoding& TEncoding::Unicode() {
    static const TEncoding& encoding = *new TUtf16Encoding(false);
    return encoding;
}

const TEncoding& TEncoding::BigEndianUnicode() {
    static const TEncoding& encoding = *new TUtf16Encoding(true);
    return encoding;
}

const TEncoding& TEncoding::ANSI() {
    // LANG is read at the first call, and the result is kept from then on. Without it en_US is
    // assumed, which gives page 1252.
    static const TEncoding& encoding = [&]() -> const TEncoding& {
        const char* locale = std::getenv("LANG");
        return Get(AnsiCodePage(locale ? locale : "en_US"));
    }();
    return encoding;
}

const TEncoding& TEncoding::Get(int codePage) {
    switch (codePage) {
        case 1200: return Unicode();
        case 1201: return BigEndianUnicode();
        case 20127: return ASCII();
        case 65001: return UTF8();
    }
    // Never destroyed: threads may outlive the end of main.
    static auto& lock = *new std::mutex;
    static auto& encodings = *new std::map<int, std::unique_ptr<const TEncoding>>;
    std::lock_guard guard(lock);
    auto found = encodings.find(codePage);
    // The encoder is made while the lock is held, so two threads that ask for a page get the same
    // object. When making it raises, nothing is entered and the next call tries again.
    if (found == encodings.end()) found = encodings.emplace(codePage, CreateEncoding(codePage)).first;
    return *found->second;
}

const TEncoding& TEncoding::GetByName(std::string_view name) {
    // The blanks make the search match whole names, not parts of longer ones. A name that contains
    // a blank is turned away below, as it could match two neighbours in the list.
    std::string word = " " + AsciiLower(name) + " ";
    try {
        if (name.find(' ') == name.npos && !name.empty())
            for (const TEncodingNames& entry : EncodingNames)
                if (entry.Names.find(word) != std::string_view::npos) return Get(entry.CodePage);
    } catch (const EConvertError&) {
        // Known by name only.
    }
    return UTF8();
}

// These defaults go through UTF-8 and need Decode and Encode of the class. TMultiByteEncoding
// builds those two on the wide forms instead, so it has to override the wide ones, or the calls
// would go round in circles.
void TEncoding::DecodeWide(TByteView bytes, std::u16string& text) const { text += Utf8ToUtf16(GetString(bytes)); }
void TEncoding::EncodeWide(std::u16string_view text, TBytes& bytes) const { Encode(Utf16ToUtf8(text), bytes); }

std::string TEncoding::GetString(TByteView bytes) const {
    std::string text;
    Decode(bytes, text);
    return text;
}

std::u16string TEncoding::GetWideString(TByteView bytes) const {
    std::u16string text;
    DecodeWide(bytes, text);
    return text;
}

TBytes TEncoding::GetBytes(std::string_view text) const {
    TBytes bytes;
    Encode(text, bytes);
    return bytes;
}

TBytes TEncoding::GetBytesWide(std::u16string_view text) const {
    TBytes bytes;
    EncodeWide(text, bytes);
    return bytes;
}

TBytes TEncoding::Convert(const TEncoding& from, const TEncoding& to, TByteView bytes) {
    // The same object on both sides means the same page, so the bytes are copied without a look at
    // them. From UTF-8 they are viewed as text directly, which saves one copy.
    if (&from == &to) return {bytes.begin(), bytes.end()};
    return &from == &UTF8() ? to.GetBytes(AsText(bytes)) : to.GetBytes(from.GetString(bytes));
}

int AnsiCodePage(std::string_view locale) {
    struct TEntry {
        std::string_view Languages;
        int CodePage;
    };
    static constexpr TEntry entries[] = {{" cs hr hu pl ro sk sl sq sr-latn ", 1250},
                                         {" az-cyrl be bg kk mk ru sr-cyrl uk uz-cyrl ", 1251},
                                         {" el ", 1253},
                                         {" az-latn tr uz-latn ", 1254},
                                         {" he ", 1255},
                                         {" ar fa pa-arab ur uz-arab ", 1256},
                                         {" et lt lv ", 1257},
                                         {" vi ", 1258},
                                         {" th ", 874},
                                         {" ja ", 932},
                                         {" ko ", 949},
                                         {" zh_hk zh_mo zh_tw ", 950}};

    // Cuts the character set and the modifier: "de_DE.UTF-8" becomes "de_de", and the next line
    // makes it "de".
    std::string name = AsciiLower(locale.substr(0, locale.find_first_of(".@")));
    // Only Chinese keeps its region, since zh_tw and zh_cn need different pages. Without a "_"
    // find gives npos, and the smaller size keeps the name whole.
    if (!name.starts_with("zh")) name.resize(std::min(name.find('_'), name.size()));
    std::string word = " " + name + " ";
    for (const TEntry& entry : entries)
        if (entry.Languages.find(word) != std::string_view::npos) return entry.CodePage;
    // Chinese of other regions gets 936, any other language that isn't listed 1252.
    return name.starts_with("zh") ? 936 : 1252;
}

}  // namespace lumaris
