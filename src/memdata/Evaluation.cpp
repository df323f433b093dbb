// Filter expressions judged on a record.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Text.h"
#include "memdata/Comparison.h"
#include "memdata/Data.h"
#include "memdata/Expression.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {
namespace {

bool IsTrue(const TVariant& value) { return value.HasValue() && value.AsBool(); }

// A number is taken as days. A text is tried as a date first and as a number of days second; one
// that is neither raises an error.
TDateTime ToDate(const TVariant& value) {
    if (!value.IsText()) return {value.AsDouble()};
    const std::string text = value.AsText();
    TSQLTimeStamp time;
    if (TryStrToSQLTimeStamp(text, time)) return ToDateTime(time);
    double days;
    if (TryToDouble(text, days)) return {days};
    throw EConvertError(Format("'%s' is not a valid date and time", text));
}

// A text as the kind of date that it is compared with. If it names no time zone, it means
// the time that the other one shows.
TVariant ToDateLike(const TVariant& date, const TVariant& text) {
    const auto* zoned = date.Get<TSQLTimeStampOffset>();
    TSQLTimeStamp time;
    TSQLTimeStampOffset moment;
    if (date.Is<TDateTime>()) return ToDate(text);
    // A text that is no plain timestamp may name a zone of its own, which is tried only beside a
    // zoned value. The rest goes to ToDate, which takes a number of days or raises the error.
    if (!TryStrToSQLTimeStamp(text.AsText(), time))
        return zoned && TryStrToSQLTimeStampOffset(text.AsText(), moment) ? TVariant(moment) : ToDate(text);
    return zoned ? TVariant(TSQLTimeStampOffset{time, zoned->TimeZoneHour, zoned->TimeZoneMinute}) : time;
}

TVariant Calculate(TExpressionType type, const TVariant& a, const TVariant& b) {
    if (a.IsText() && b.IsText() && type == ntPlus) return a.AsText() + b.AsText();
    if (a.IsInteger() && b.IsInteger() && type != ntDiv) {
        // 128 bits hold any sum or difference of signed and unsigned 64-bit numbers.
        // 9223372036854775807 + 1 comes out as a uint64_t; what fits neither type goes on to the
        // double arithmetic below. Division doesn't come in here, so 7 / 2 is 3.5.
        const __int128 x = WideInteger(a), y = WideInteger(b);
        __int128 result;  // unsigned numbers times each other may not fit
        const bool fits = type != ntMul || !__builtin_mul_overflow(x, y, &result);
        if (type != ntMul) result = type == ntPlus ? x + y : x - y;
        if (fits && result >= INT64_MIN && result <= INT64_MAX) return int64_t(result);
        if (fits && result >= 0 && result <= UINT64_MAX) return uint64_t(result);
    }
    const double x = a.AsDouble(), y = b.AsDouble();
    double result;
    switch (type) {
        case ntPlus: result = x + y; break;
        case ntMinus: result = x - y; break;
        case ntMul: return x * y;
        default:
            // Dividing by zero raises nothing: 0 / 0 gives NaN, other numbers an infinity with the
            // sign of x.
            if (y != 0) return x / y;
            return x == 0 ? std::numeric_limits<double>::quiet_NaN()
                          : std::copysign(std::numeric_limits<double>::infinity(), x);
    }
    // A date plus a number is a date, while a date minus a date is a number of days. Products and
    // quotients have returned before this.
    if (IsDate(a) != IsDate(b)) return TDateTime{result};
    return result;
}

// A substring by characters, from 1.
std::string Substring(const std::string& text, int64_t start, int64_t count) {
    std::string result;
    int64_t position = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        // Only a byte that begins a character moves the position on, so the bytes that continue it
        // are copied or left out together with it.
        position += (text[i] & 0xC0) != 0x80;
        // Subtracting keeps a count of INT64_MAX from overflowing, as start + count would. A start
        // below 1 counts from the first character: start 0 and count 2 turn "ABC" into "AB".
        if (position >= start && position - std::max<int64_t>(start, 1) < count) result += text[i];
    }
    return result;
}

// The length of the UTF-8 character at the position.
size_t CharSize(std::string_view text, size_t i) {
    size_t end = i + 1;
    while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
    return end - i;
}

// "*" and "%" stand for any text, "_" for one character; a backslash takes the next one
// literally.
bool MatchesMask(std::string_view value, std::string_view mask) {
    // Only the last "*" has to be remembered: when a match breaks off, it takes one more character
    // and the mask is tried again from behind it. For "ABCBD" and "A*BD" the first B matches but C
    // isn't D, so the "*" grows to "BC", and the second B and the D end both texts together.
    size_t i = 0, j = 0;
    size_t start = 0, rest = mask.npos;  // where the last "*" ends, in the value and in the mask
    while (i < value.size() || j < mask.size()) {
        if (j < mask.size() && (mask[j] == '*' || mask[j] == '%')) {
            start = i;
            rest = ++j;
            continue;
        }
        if (j < mask.size() && i < value.size()) {
            if (mask[j] == '_') {
                i += CharSize(value, i);
                ++j;
                continue;
            }
            // Before any other character a backslash stands for itself. An escaped "*" is passed
            // together with its backslash, so the test above doesn't see it.
            const bool escaped = mask[j] == '\\' && j + 1 < mask.size() &&
                                 std::string_view("%*\\_").find(mask[j + 1]) != std::string_view::npos;
            if (value[i] == mask[j + escaped]) {
                ++i;
                j += 1 + escaped;
                continue;
            }
        }
        // Once the value is used up, more text for the "*" can't help.
        if (rest == mask.npos || i >= value.size()) return false;
        i = start += CharSize(value, start);  // the "*" takes one more
        j = rest;
    }
    return true;
}

// Works out one expression on one record by walking its tree from the top. Arithmetic and
// functions pass a null on; AND, OR and NOT count it as false, so NOT of a null is true.
class TEvaluator {
public:
    TEvaluator(TData& data, uint8_t* record, bool oldValues) : data_(data), record_(record), oldValues_(oldValues) {}

    // Tells of fields that were really read: a calculated field behind the first false operand of
    // an AND isn't reached and doesn't set it.
    bool CalcFieldUsed = false;

    TVariant Evaluate(const TExpressionNode& node) {
        const auto left = [&] { return Evaluate(*node.LeftOperand); };
        const auto right = [&] { return Evaluate(*node.RightOperand); };
        const auto isTrue = [&](const TExpressionNode* operand) { return IsTrue(Evaluate(*operand)); };
        switch (node.NodeType) {
            case ntAnd: return std::all_of(node.Arguments.begin(), node.Arguments.end(), isTrue);
            case ntOr: return std::any_of(node.Arguments.begin(), node.Arguments.end(), isTrue);
            case ntNot: return !IsTrue(left());
            case ntField: return Field(*node.FieldDesc);
            case ntValue: return node.Value;
            case ntPlus:
            case ntMinus:
            case ntMul:
            case ntDiv: {
                const TVariant a = left(), b = right();
                return a.HasValue() && b.HasValue() ? Calculate(node.NodeType, a, b) : TVariant(TNull());
            }
            case ntLike:
            case ntNotLike:
                if (node.LeftOperand->NodeType == ntNot)  // it turns the match around, not its operand
                    return !CompareOperands(node.NodeType, Evaluate(*node.LeftOperand->LeftOperand), right());
                [[fallthrough]];
            default:
                // Relies on the order of TExpressionType: the comparisons stand no later than
                // ntNotIn, and the functions after it.
                return node.NodeType <= ntNotIn ? TVariant(CompareOperands(node.NodeType, left(), right()))
                                                : Function(node);
        }
    }

private:
    TVariant Field(const TFieldDesc& field) {
        CalcFieldUsed |= field.FieldDescKind == fdkCalculated || field.FieldDescKind == fdkInternalCalc;
        return data_.GetMappedFieldAsVariant(field, record_, oldValues_);
    }

    bool CompareOperands(TExpressionType type, TVariant a, TVariant b) {
        // This has to come before folding and matching: once the text is a date, neither of them
        // treats it as letters or as a mask.
        if (IsDate(a) && b.IsText()) b = ToDateLike(a, b);
        if (IsDate(b) && a.IsText()) a = ToDateLike(b, a);
        switch (type) {
            case ntMore:
            case ntLess:
            case ntMoreEqual:
            case ntLessEqual: {
                // A null is neither above nor below anything: PRICE > 0 and PRICE <= 0 are both
                // false for it. IS NULL is parsed as "=" with a null constant and so goes to
                // Matches instead.
                if (!a.HasValue() || !b.HasValue()) return false;
                const int order = CompareVariants(Folded(a, b), Folded(b, a));
                return type == ntMore        ? order > 0
                       : type == ntLess      ? order < 0
                       : type == ntMoreEqual ? order >= 0
                                             : order <= 0;
            }
            case ntIn:
            case ntNotIn: {
                const auto* items = b.Get<TVariantArray>();
                if (!items) throw EVariantError("Invalid variant type cast");
                a = Folded(a, b);
                const bool found = std::any_of((*items)->begin(), (*items)->end(), [&](const TVariant& item) {
                    return Matches(type, a, IsDate(a) && item.IsText() ? ToDateLike(a, item) : Folded(item, a));
                });
                return found == (type == ntIn);
            }
            default: {
                const bool matches = Matches(type, Folded(a, b), Folded(b, a));
                return matches == (type == ntEqual || type == ntLike);
            }
        }
    }

    // "=" and IN take the item as a mask too, unless that is switched off.
    bool Matches(TExpressionType type, const TVariant& a, const TVariant& item) const {
        const bool isLike = type == ntLike || type == ntNotLike;
        // With "=" a text on the right alone makes no mask; the left value has to be a text. IN
        // matches a number by its text, so '1*' finds 12. LIKE keeps its masks whatever
        // FilterNoPartialCompare says.
        const bool hasText = (a.IsText() && !IsDate(item)) || (item.IsText() && type != ntEqual);
        if ((isLike || !data_.FilterNoPartialCompare) && hasText) return MatchesMask(a.AsText(), item.AsText());
        if (a.HasValue() && item.HasValue() && (a.Is<bool>() || item.Is<bool>())) return a.AsBool() == item.AsBool();
        return VariantsEqual(a, item);
    }

    // Bytes have letters only beside texts, and those of UTF-8 only where all of them are UTF-8.
    TVariant Folded(const TVariant& value, const TVariant& other) const {
        if (!data_.FilterCaseInsensitive) return value;
        if (value.IsText()) return UpperText(value.AsText());
        if (!value.Is<TBytes>() || other.Is<TBytes>()) return value;
        const std::string text = value.AsText();
        // Only valid UTF-8 comes back unchanged from the way to UTF-16. Other bytes get just their
        // ASCII letters folded, and the result is made bytes again, so that the value keeps its
        // kind for the comparison.
        const bool isUtf8 = Utf16ToUtf8(Utf8ToUtf16(text)) == text;
        return TVariant(isUtf8 ? UpperText(text) : AsciiUpper(text)).AsBytes();
    }

    TVariant Function(const TExpressionNode& node) {
        // The value that a function works on is its LeftOperand, and a null there makes the result
        // null. Arguments holds only what follows it in the brackets.
        const TVariant value = Evaluate(*node.LeftOperand);
        if (!value.HasValue()) return TNull();
        switch (node.NodeType) {
            case ntLower: return LowerText(value.AsText());
            case ntUpper: return UpperText(value.AsText());
            case ntTrim: return Trim(value.AsText());
            case ntTrimLeft: return TrimLeft(value.AsText());
            case ntTrimRight: return TrimRight(value.AsText());
            case ntSubstring: {
                const int64_t start = Evaluate(*node.Arguments[0]).AsInt64();
                const int64_t count = node.Arguments.size() > 1 ? Evaluate(*node.Arguments[1]).AsInt64() : INT64_MAX;
                return Substring(value.AsText(), start, count);
            }
            default: break;
        }
        const TDateTime date = ToDate(value);
        if (node.NodeType == ntDate) return TDateTime{std::trunc(date.Days)};
        // The part of a day counts forward before day 0 too: -1.25 is day -1 and 0.25, which is
        // 6:00.
        if (node.NodeType == ntTime) return TDateTime{std::fabs(date.Days - std::trunc(date.Days))};
        const TSQLTimeStamp time = ToSQLTimeStamp(date);
        switch (node.NodeType) {
            case ntYear: return int32_t(time.Year);
            case ntMonth: return int32_t(time.Month);
            case ntDay: return int32_t(time.Day);
            case ntHour: return int32_t(time.Hour);
            case ntMinute: return int32_t(time.Minute);
            case ntSecond: return int32_t(time.Second);
            default: throw EAssertionFailed("Unknown expression (MemData)");
        }
    }

    TData& data_;
    uint8_t* record_;
    bool oldValues_;
};

}  // namespace

// Reads the record in exprRecBuf_, which has to be set first. Only when a calculated field was
// read can the result be null; the caller has to reckon with that, as IsTrue does.
TVariant TData::EvaluateExpression(const TExpressionNode& node, bool* calcFieldUsed) {
    TMeanwhile comparing(IsComparing, true);
    TEvaluator evaluator(*this, exprRecBuf_, oldValuesMode_);
    TVariant result = evaluator.Evaluate(node);
    if (calcFieldUsed) *calcFieldUsed = evaluator.CalcFieldUsed;
    // A computed value may be null; a condition is false then.
    if (!result.HasValue() && !evaluator.CalcFieldUsed) return false;
    return result;
}

// A null counts as a broken condition: PRICE > 0 raises the message for a record without a price.
// A constraint without an expression passes. The record stays in exprRecBuf_ after the call.
void TData::CheckConstraint(uint8_t* record, const TConstraint& constraint) {
    exprRecBuf_ = record;
    if (constraint.Root() && !IsTrue(EvaluateExpression(*constraint.Root()))) throw EError(constraint.ErrorMessage);
}

void TData::CheckConstraints(uint8_t* record, std::span<const TConstraint* const> constraints) {
    for (const TConstraint* constraint : constraints)
        if (constraint) CheckConstraint(record, *constraint);
}

// A view shares the filter of its source, so the call changes nothing there. While the data is
// closed the text is only kept, since parsing looks its names up among the fields.
void TData::SetFilterText(std::string_view text) {
    if (IsAttached()) return;
    if (!filter_) filter_ = std::make_shared<TFilter>(*this, "");
    filter_->Text = text;
    if (active_) filter_->Parse();
}

std::string TData::GetFilterText() const { return filter_ ? filter_->Text : std::string(); }

const TExpressionNode* TData::GetFilterExpression() const { return filter_ ? filter_->Root() : nullptr; }

}  // namespace lumaris
