/*
 * Takes nested elements off the front of a byte view and turns them into values, and builds
 * encoded elements from values. The reading methods go through Take, which moves the reader past
 * one element, so calls must follow the order of the data. A method may throw after it has moved
 * on, so a reader is of no use for a second try after a failure. The writing functions compose a
 * content first and let DerEncode put tag and length before it.
 */
#include "crypto/Der.h"

#include <chrono>

#include "base/HxErrors.h"

namespace lumaris {

namespace {

constexpr uint8_t Constructed = 0x20;
// Endless elements and octet strings in pieces make the reader call itself. This bounds how much
// stack the data can use up.
constexpr int DeepestLevel = 32;

[[noreturn]] void Fail() { throw EHxError(heWrongDataFormat); }
void Demand(bool condition) {
    if (!condition) Fail();
}

}  // namespace

// ---------------------------------------------------------------- elements

void TDerReader::End() const { Demand(AtEnd()); }

// Takes tag and length off the front and returns the content, or with `endless` all that is
// left: such an element goes on to a pair of zero bytes.
TByteView TDerReader::TakeHeader(uint8_t& tag, bool& endless) {
    Demand(data_.size() >= 2);
    tag = data_[0];
    Demand((tag & 0x1F) != 0x1F);  // nothing read here has tags of several bytes
    size_t size = data_[1], header = 2;
    endless = size == 0x80 && rules_ == Ber && (tag & Constructed);
    if (endless) return data_.subspan(2);
    if (size >= 0x80) {
        size_t count = size & 0x7F;
        // A length byte of 0x80 that wasn't accepted as endless has a count of 0 and fails here.
        Demand(count >= 1 && count <= 4 && data_.size() >= 2 + count);
        size = 0;
        for (size_t i = 0; i < count; ++i) size = size << 8 | data_[2 + i];
        // Strict rules take only the shortest form: 81 80 is 128, but 81 7F fails because 127 fits
        // one byte, and 82 00 80 fails for its leading zero.
        Demand(rules_ == Ber || (size >= 0x80 && size >> 8 * (count - 1) != 0));
        header += count;
    }
    // `header` is at most data_.size() by now, so the subtraction can't wrap.
    Demand(size <= data_.size() - header);
    return data_.subspan(header, size);
}

TDerElement TDerReader::Take() {
    TDerElement element;
    bool endless;
    element.Content = TakeHeader(element.Tag, endless);
    size_t end = size_t(element.Content.data() - data_.data()) + element.Content.size();
    // Takes inner elements until two zero bytes stand where a tag would; zeros within an inner
    // content are passed over with it. With fewer than two bytes left the inner Take throws, which
    // ends the loop.
    if (endless) {
        // The end is where the elements inside have theirs.
        TDerReader inner = Inside(element);
        while (inner.data_.size() < 2 || inner.data_[0] != 0 || inner.data_[1] != 0) inner.Take();
        element.Content = element.Content.first(element.Content.size() - inner.data_.size());
        // The zero pair belongs to the element but not to its content. For 30 80 05 00 00 00 the
        // inner reader stops with 2 bytes left: the content is 05 00, and the end is 6 - 2 + 2 =
        // 6.
        end = data_.size() - inner.data_.size() + 2;
    }
    element.Whole = data_.first(end);
    data_ = data_.subspan(end);
    return element;
}

TDerElement TDerReader::Take(uint8_t tag) {
    Demand(PeekTag() == tag);
    return Take();
}

// PeekTag gives 0 at the end, so an optional field missing there comes out empty instead of
// failing.
std::optional<TDerElement> TDerReader::TakeIf(uint8_t tag) {
    if (PeekTag() != tag) return {};
    return Take();
}

TDerReader TDerReader::Inside(const TDerElement& element) const {
    Demand(depth_ < DeepestLevel);
    TDerReader inner(element.Content, rules_);
    // The level goes down with each reader made from another, so it counts nesting and not the
    // number of elements.
    inner.depth_ = uint8_t(depth_ + 1);
    return inner;
}

std::optional<TDerReader> TDerReader::EnterIf(uint8_t tag) {
    if (PeekTag() != tag) return {};
    return Enter(tag);
}

// ---------------------------------------------------------------- values

TBigInteger TDerReader::Integer() {
    TByteView bytes = Take(derInteger).Content;
    Demand(!bytes.empty() && bytes[0] < 0x80);
    // A leading zero is allowed only where the next byte would otherwise look negative: 00 80 is
    // 128, 00 7F fails. This holds under both rules.
    Demand(bytes.size() == 1 || bytes[0] != 0 || bytes[1] >= 0x80);
    return TBigInteger::CreateFromBytes(bytes);
}

int64_t TDerReader::SmallInteger(int64_t highest) {
    TBigInteger value = Integer();
    // Compares before converting, so a number of any length fails here instead of being cut to 64
    // bits.
    Demand(value <= highest);
    return value.GetInt64Value();
}

bool TDerReader::Boolean() {
    TByteView bytes = Take(derBoolean).Content;
    Demand(bytes.size() == 1);
    return bytes[0] != 0;
}

std::string TDerReader::Oid() { return OidToText(Take(derOid).Content); }

// Seven bits a byte, the highest first; the top bit says that more follow. The first number
// holds two: 40 times the first one is added to the second.
std::string OidToText(TByteView content) {
    Demand(!content.empty() && content.back() < 0x80);
    std::string text;
    uint64_t number = 0;
    bool begins = true;
    for (uint8_t byte : content) {
        // Refuses a number that begins with seven zero bits, and one whose next shift by 7 would
        // push bits out of the 64.
        Demand(!(begins && byte == 0x80) && number >> 57 == 0);
        number = number << 7 | (byte & 0x7F);
        begins = byte < 0x80;
        if (!begins) continue;
        if (text.empty()) {
            // The first number is at most 2, and only after 2 may the second reach 40 or more: 2A
            // is 42 and gives 1.2, while 88 37 is 1079 and gives 2.999.
            uint64_t first = std::min<uint64_t>(number / 40, 2);
            text = std::to_string(first);
            number -= 40 * first;
        }
        text += '.' + std::to_string(number);
        number = 0;
    }
    return text;
}

TByteView TDerReader::BitString() {
    TByteView bytes = Take(derBitString).Content;
    // The first byte counts the unused bits at the end; only 0 is accepted.
    Demand(!bytes.empty() && bytes[0] == 0);
    return bytes.subspan(1);
}

TBytes TDerReader::OctetString(uint8_t tag) {
    if (rules_ == Ber && PeekTag() == (tag | Constructed)) {
        TBytes result;
        for (TDerReader pieces = Enter(tag | Constructed); !pieces.AtEnd();) {
            // Pieces carry the plain octet string tag whatever `tag` is, and may be in pieces
            // themselves.
            TBytes piece = pieces.OctetString();
            result.insert(result.end(), piece.begin(), piece.end());
        }
        return result;
    }
    TByteView bytes = Take(tag).Content;
    return TBytes(bytes.begin(), bytes.end());
}

// YYMMDDhhmm[ss]Z or YYYYMMDDhhmmssZ
int64_t TDerReader::Time() {
    TDerElement element = Take();
    std::string_view text = AsText(element.Content);
    Demand(element.Tag == derUtcTime || element.Tag == derGeneralizedTime);
    // Takes that many digits off the front of `text`, so the calls below must keep the order of
    // the fields.
    auto number = [&](size_t digits) {
        int value = 0;
        Demand(text.size() >= digits);
        for (char c : text.substr(0, digits)) {
            Demand(c >= '0' && c <= '9');
            value = value * 10 + (c - '0');
        }
        text.remove_prefix(digits);
        return value;
    };
    using namespace std::chrono;
    int year = number(element.Tag == derUtcTime ? 2 : 4);
    // 49 means 2049 and 50 means 1950.
    if (element.Tag == derUtcTime) year += year < 50 ? 2000 : 1900;
    unsigned month = unsigned(number(2)), day = unsigned(number(2));
    year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
    int hour = number(2), minute = number(2);
    int second = element.Tag == derUtcTime && text == "Z" ? 0 : number(2);
    // Nothing may follow the Z, and date.ok() refuses days such as 30 February. A leap second of
    // 60 counts as the first second of the next minute.
    Demand(text == "Z" && date.ok() && hour < 24 && minute < 60 && second <= 60);
    return sys_days(date).time_since_epoch().count() * int64_t(86400) + hour * 3600 + minute * 60 + second;
}

// ---------------------------------------------------------------- writing

TBytes DerEncode(uint8_t tag, std::initializer_list<TByteView> contents) {
    size_t size = 0;
    for (TByteView content : contents) size += content.size();
    TBytes result{tag};
    if (size < 0x80) {
        result.push_back(uint8_t(size));
    } else {
        // The bytes that the length needs: 300 has 9 bits, so 2 bytes, and is written 82 01 2C.
        uint8_t count = uint8_t((std::bit_width(size) + 7) / 8);
        result.push_back(0x80 | count);
        while (count-- > 0) result.push_back(uint8_t(size >> 8 * count));
    }
    result.reserve(result.size() + size);
    for (TByteView content : contents) result.insert(result.end(), content.begin(), content.end());
    return result;
}

TBytes DerEncodeInteger(const TBigInteger& value) {
    TBytes bytes = value.GetBytes();
    // Without the zero a set top bit would make the number negative: 128 becomes 00 80.
    if (bytes[0] >= 0x80) bytes.insert(bytes.begin(), 0);
    return DerEncode(derInteger, {bytes});
}

TBytes DerEncodeOid(std::string_view text) {
    TBytes content;
    auto arcs = SplitString(text, ".");
    std::vector<uint64_t> numbers(arcs.size());
    for (size_t i = 0; i < arcs.size(); ++i) {
        if (arcs[i].empty() || arcs[i].find_first_not_of("0123456789") != arcs[i].npos ||
            !TryToUInt64(arcs[i], numbers[i]))
            throw EHxError(heInvalidInputArgs);
    }
    // After 0 or 1 the second number must be below 40: 1.40 would become 80 and read back as 2.0.
    // The last condition keeps the addition below from overflowing.
    if (numbers.size() < 2 || numbers[0] > 2 || (numbers[0] < 2 && numbers[1] >= 40) || numbers[1] > UINT64_MAX - 80)
        throw EHxError(heInvalidInputArgs);
    numbers[1] += 40 * numbers[0];
    for (size_t i = 1; i < numbers.size(); ++i) {
        // Counts the seven-bit groups after the first; the `| 1` gives 0 one group as well. 840
        // has 10 bits, so one more follows, and it's written 86 48.
        int more = (std::bit_width(numbers[i] | 1) - 1) / 7;
        for (; more > 0; --more) content.push_back(uint8_t(0x80 | numbers[i] >> 7 * more));
        content.push_back(numbers[i] & 0x7F);
    }
    return DerEncode(derOid, {content});
}

}  // namespace lumaris
