/*
 * Turns the text of a filter or constraint into a tree of nodes that TData::EvaluateExpression can
 * walk. TBoolParser cuts the text into coded lexemes, and TExpressionParser reads them by
 * recursive descent, one lexeme ahead. The nodes belong to the TCondition being parsed and point
 * at each other and at field descriptions, so the tree lasts no longer than these. Names are
 * looked up by the condition, and a TFieldConstraint lets one unknown name stand for its own
 * field. An error leaves the condition empty and goes on to the caller of Parse.
 */
#include "memdata/Expression.h"

#include <algorithm>
#include <ctime>

#include "base/Text.h"
#include "memdata/BoolParser.h"
#include "memdata/Data.h"
#include "memdata/TimeStamps.h"

namespace lumaris {

namespace {

// The keyword of a function carries its node type, and Function gets it back by subtracting
// blFunctions. ReadPrimary takes codes from blFunctions upward for functions, so no other lexeme
// may have one there.
constexpr int Code(TExpressionType function) { return int(blFunctions) + int(function); }

}  // namespace

TBoolParser::TBoolParser(std::string_view text) : TParser(text) {
    static const TLexemList symbols{
        {"=", scEqual},     {">", scGreater},     {"<", scLess},         {">=", blMoreEqual},  {"<=", blLessEqual},
        {"<>", blNoEqual},  {"(", scOpenBracket}, {")", scCloseBracket}, {"-", scMinus},       {"+", scPlus},
        {"*", scAsterisk},  {"/", scSlash},       {"[", scOpenSquare},   {"]", scCloseSquare}, {",", scComma},
        {";", scSemicolon}, {".", scDot}};
    static const TLexemList keywords{{"AND", blAnd},
                                     {"OR", blOr},
                                     {"NOT", blNot},
                                     {"IS", blIs},
                                     {"NULL", blNull},
                                     {"LIKE", blLike},
                                     {"IN", blIn},
                                     {"BETWEEN", blBetween},
                                     {"TRUE", blTrue},
                                     {"FALSE", blFalse},
                                     {"GETDATE", blGetDate},
                                     {"LOWER", Code(ntLower)},
                                     {"UPPER", Code(ntUpper)},
                                     {"TRIM", Code(ntTrim)},
                                     {"TRIMLEFT", Code(ntTrimLeft)},
                                     {"TRIMRIGHT", Code(ntTrimRight)},
                                     {"SUBSTRING", Code(ntSubstring)},
                                     {"SUBSTR", Code(ntSubstring)},
                                     {"YEAR", Code(ntYear)},
                                     {"MONTH", Code(ntMonth)},
                                     {"DAY", Code(ntDay)},
                                     {"HOUR", Code(ntHour)},
                                     {"MINUTE", Code(ntMinute)},
                                     {"SECOND", Code(ntSecond)},
                                     {"DATE", Code(ntDate)},
                                     {"TIME", Code(ntTime)}};
    Symbols = &symbols;
    Keywords = &keywords;
}

// Stops on the closing quote, not behind it. In 'It''s' the doubled quote is stepped over as a
// pair and stays in the lexeme, for Unquoted to reduce. Any other kind of quote ends at its next
// occurrence.
void TBoolParser::ToRightQuote(char quote) {
    for (; !AtEnd(); Advance()) {
        if (CharAt(Position()) != quote) continue;
        if (quote != '\'' || CharAt(Position() + 1) != quote) return;
        Advance();
    }
}

std::string TBoolParser::ReadBracketedName() {
    // Starts while "[" is the current lexeme and the lexer stands behind it. Blanks have to come
    // back as lexemes here, or [Unit Price] would be looked up as UnitPrice. The "]" is consumed,
    // but the caller still has to read the lexeme after it.
    OmitBlank = false;
    inBrackets_ = true;
    std::string name;
    std::string_view lexem;
    for (int code = GetNext(lexem); code != scCloseSquare && code != lcEnd; code = GetNext(lexem)) name += lexem;
    OmitBlank = true;
    inBrackets_ = false;
    return name;
}

// The grammar: one function for each level, loosest first.

class TExpressionParser {
public:
    explicit TExpressionParser(TCondition& condition) : condition_(condition), lexer_(condition.Text) {}

    // One lexeme is read before the descent, and each level leaves the first one that it can't use
    // as the current one. What remains at the end, such as the last bracket of "(A = 1))", is an
    // error.
    const TExpressionNode* Run() {
        Next();
        const TExpressionNode* root = Or();
        if (code_ != lcEnd) Fail();
        return root;
    }

private:
    // A text without end must not end the stack.
    static constexpr int MaxDepth = 1000;
    static constexpr int MaxBrackets = 250;  // each costs eight calls

    [[noreturn]] void Fail() const { throw EError(std::string(condition_.ErrorText())); }

    void Next() {
        std::string_view lexem;
        code_ = lexer_.GetNext(lexem);
        text_ = lexem;
    }
    bool Take(int code) {
        if (code_ != code) return false;
        Next();
        return true;
    }
    void Expect(int code) {
        if (!Take(code)) Fail();
    }

    // Operands are built before the node above them, so its depth follows from theirs. Counting
    // brackets wouldn't be enough: 1 + 1 + 1 and so on goes one level deeper for each sign without
    // any.
    const TExpressionNode* New(TExpressionNode node) {
        const auto count = [&](const TExpressionNode* below) {
            if (below) node.Depth = std::max(node.Depth, below->Depth + 1);
        };
        count(node.LeftOperand);
        count(node.RightOperand);
        for (const TExpressionNode* argument : node.Arguments) count(argument);
        if (node.Depth > MaxDepth) Fail();
        // The tree keeps this address, so nodes_ has to leave its elements in place as it grows.
        return &condition_.nodes_.emplace_back(std::move(node));
    }
    const TExpressionNode* Pair(TExpressionType type, const TExpressionNode* left, const TExpressionNode* right) {
        return New({type, left, right});
    }
    const TExpressionNode* Group(TExpressionType type, std::vector<const TExpressionNode*> operands) {
        TExpressionNode node{type};
        node.Arguments = std::move(operands);
        return New(std::move(node));
    }
    const TExpressionNode* Constant(TVariant value) {
        TExpressionNode node{ntValue};
        node.Value = std::move(value);
        return New(std::move(node));
    }

    const TExpressionNode* Or() {
        // A OR B OR C becomes one node with three arguments, so a long chain adds a single level.
        // A lone operand is passed up without a node around it.
        std::vector operands{And()};
        while (Take(blOr)) operands.push_back(And());
        return operands.size() == 1 ? operands[0] : Group(ntOr, std::move(operands));
    }

    const TExpressionNode* And() {
        std::vector operands{Not()};
        while (Take(blAnd)) operands.push_back(Not());
        return operands.size() == 1 ? operands[0] : Group(ntAnd, std::move(operands));
    }

    // NOT is looser than a comparison: NOT A = 1 means NOT (A = 1).
    const TExpressionNode* Not() { return Take(blNot) ? Pair(ntNot, Comparison(), nullptr) : Comparison(); }

    const TExpressionNode* Comparison() {
        const TExpressionNode* left = Sum();
        const int code = code_;
        switch (code) {
            case scEqual: return Compare(ntEqual, left);
            case scGreater: return Compare(ntMore, left);
            case scLess: return Compare(ntLess, left);
            case blMoreEqual: return Compare(ntMoreEqual, left);
            case blLessEqual: return Compare(ntLessEqual, left);
            case blNoEqual: return Compare(ntNoEqual, left);
            case blIs: {
                Next();
                const bool negated = Take(blNot);
                Expect(blNull);
                return Pair(negated ? ntNoEqual : ntEqual, left, Constant(TNull()));
            }
            case blNot: Next(); break;
            case blLike:
            case blIn:
            case blBetween: break;
            default: return left;
        }
        const bool negated = code == blNot;
        switch (code_) {
            case blLike: return Compare(negated ? ntNotLike : ntLike, left);
            case blIn: Next(); return Pair(negated ? ntNotIn : ntIn, left, List());
            case blBetween: return Between(left, negated);
            default: return Pair(ntNot, left, Sum());  // what follows NOT plays no part
        }
    }

    const TExpressionNode* Compare(TExpressionType type, const TExpressionNode* left) {
        Next();
        return Pair(type, left, Sum());
    }

    const TExpressionNode* Between(const TExpressionNode* value, bool negated) {
        Next();
        if (negated) ExpectLiteral();
        // Sum stops before AND, so the word is left to separate the bounds and isn't read as
        // joining two conditions.
        const TExpressionNode* low = Sum();
        Expect(blAnd);
        ExpectLiteral();
        const TExpressionNode* high = Sum();
        // Both comparisons share the value's node. NOT BETWEEN 1 AND 5 is written out as below 1
        // or above 5, which is false for a null, as the plain form is; a NOT around the plain form
        // would be true for it.
        return negated ? Group(ntOr, {Pair(ntLess, value, low), Pair(ntMore, value, high)})
                       : Group(ntAnd, {Pair(ntMoreEqual, value, low), Pair(ntLessEqual, value, high)});
    }
    void ExpectLiteral() const {
        if (code_ != lcString && code_ != lcNumber && code_ != scMinus) Fail();
    }

    const TExpressionNode* Sum() {
        const TExpressionNode* node = Product();
        // The loop groups from the left: 10 - 3 - 2 is (10 - 3) - 2 = 5.
        while (code_ == scMinus || code_ == scPlus) {
            const TExpressionType type = code_ == scMinus ? ntMinus : ntPlus;
            Next();
            node = Pair(type, node, Product());
        }
        return node;
    }

    const TExpressionNode* Product() {
        const TExpressionNode* node = Primary();
        while (code_ == scAsterisk || code_ == scSlash) {
            const TExpressionType type = code_ == scAsterisk ? ntMul : ntDiv;
            Next();
            node = Pair(type, node, Primary());
        }
        return node;
    }

    // Brackets, signs, NOT before an operand and function arguments all nest through here, so one
    // counter bounds them.
    const TExpressionNode* Primary() {
        if (++depth_ > MaxBrackets) Fail();
        const TExpressionNode* node = ReadPrimary();
        --depth_;
        return node;
    }

    const TExpressionNode* ReadPrimary() {
        switch (code_) {
            case lcString: return Literal(Unquoted());
            case lcNumber: return Literal(Number(text_));
            case blTrue: return Literal(true);
            case blFalse: return Literal(false);
            case blNull: return Literal(TNull());
            // The clock is read once, at parsing: records judged later are compared with that
            // moment.
            case blGetDate: return Literal(Now());
            case lcIdent: {
                std::string name = text_;
                for (Next(); code_ == scDot; Next()) {
                    Next();
                    if (code_ != lcIdent) Fail();
                    name += "." + text_;
                }
                return Field(name);
            }
            case scOpenSquare: {
                const TExpressionNode* node = Field(lexer_.ReadBracketedName());
                Next();
                return node;
            }
            case scOpenBracket: {
                Next();
                const TExpressionNode* node = Or();
                Expect(scCloseBracket);
                return node;
            }
            case scMinus:
                Next();
                if (code_ != lcIdent && code_ != lcNumber && code_ != scOpenBracket && code_ != scPlus) Fail();
                // A minus is a product with -1 and stays an integer where it fits:
                // 9223372036854775808 is read as a uint64_t, and its product is the lowest
                // int64_t.
                return Pair(ntMul, Constant(int8_t(-1)), Primary());
            case scPlus:
                Next();
                if (code_ != lcIdent && code_ != lcNumber && code_ != scOpenBracket && code_ != scPlus &&
                    code_ != scMinus)
                    Fail();
                return Primary();
            // Here NOT binds to one operand only: in NOT NOT A = 1 the second one covers just A.
            case blNot: Next(); return Pair(ntNot, Primary(), nullptr);
            default:
                if (code_ >= blFunctions) return Function();
                Fail();
        }
    }

    const TExpressionNode* Literal(TVariant value) {
        Next();
        return Constant(std::move(value));
    }

    // A doubled single quote stands for one.
    std::string Unquoted() const {
        std::string text = text_;
        // Moving on after each erased quote keeps the one that stays from pairing again: four in a
        // row become two.
        for (size_t i = 0; (i = text.find("''", i)) != text.npos; ++i) text.erase(i, 1);
        return text;
    }

    static TVariant Number(const std::string& text) {
        int64_t whole;
        // 10 becomes an int64_t, 18446744073709551615 a uint64_t and 1.5 a double.
        if (TryToInt64(text, whole)) return whole;
        uint64_t large;
        if (TryToUInt64(text, large)) return large;
        return ToDouble(text);
    }

    static TVariant Now() {
        std::timespec now{};
        std::timespec_get(&now, TIME_UTC);
        std::tm time{};
        localtime_r(&now.tv_sec, &time);
        // tm_sec is 60 in a leap second and is held at 59. 123456789 ns become 123000: whole
        // milliseconds, counted in microseconds.
        return ToDateTime({int16_t(time.tm_year + 1900), uint16_t(time.tm_mon + 1), uint16_t(time.tm_mday),
                           uint16_t(time.tm_hour), uint16_t(time.tm_min), uint16_t(std::min(time.tm_sec, 59)),
                           uint32_t(now.tv_nsec / 1000000 * 1000)});
    }

    const TExpressionNode* Field(const std::string& name) {
        const TFieldDesc* field = condition_.GetField(name);
        if (!field) throw EError(Format("Field %s not found", name));
        condition_.usesCalcFields_ |= field->FieldDescKind == fdkCalculated || field->FieldDescKind == fdkInternalCalc;
        TExpressionNode node{ntField};
        // The node keeps the address of the description, so the text has to be parsed again once
        // the fields are described anew. usesCalcFields_ above covers calculated fields that are
        // merely named, even where evaluation skips them.
        node.FieldDesc = field;
        return New(std::move(node));
    }

    // UPPER(NAME), SUBSTR(NAME, 2, 3). Without a bracket the word is a field's name.
    const TExpressionNode* Function() {
        const auto type = TExpressionType(code_ - blFunctions);
        const std::string name = text_;
        Next();
        // Extra brackets, as in UPPER((NAME)), are counted, and each has to be closed at the end.
        int brackets = 0;
        while (Take(scOpenBracket)) ++brackets;
        if (brackets == 0) {
            if (!condition_.GetField(name)) Fail();
            return Field(name);
        }
        if (code_ != lcString && code_ != lcIdent && code_ != scOpenSquare && code_ < blFunctions) Fail();
        // Primary takes a single operand: UPPER(TRIM(NAME)) works, while UPPER(A + B) stops at the
        // sign and is refused.
        TExpressionNode call{type, Primary()};
        const size_t most = type == ntSubstring ? 2 : 0, least = type == ntSubstring ? 1 : 0;
        while (call.Arguments.size() < least || code_ != scCloseBracket) {
            if (call.Arguments.size() == most) Fail();
            // The separator is skipped whatever it is. In the form with FROM and FOR, 2 and 3
            // become the arguments and ")" ends the loop.
            Next();  // "," or a word: SUBSTRING(NAME FROM 2 FOR 3)
            if (code_ != lcString && code_ != lcNumber && code_ != lcIdent) Fail();
            call.Arguments.push_back(Primary());
        }
        while (brackets-- > 0) Expect(scCloseBracket);
        return New(std::move(call));
    }

    const TExpressionNode* List() {
        if (code_ != scOpenBracket) Fail();
        Next();
        // The items become one constant, so they have to be numbers or texts: fields, functions
        // and NULL are refused, and so is an empty list.
        auto items = std::make_shared<std::vector<TVariant>>();
        while (code_ != scCloseBracket) {
            if (Take(scComma)) continue;
            std::string sign;
            if (code_ == scMinus || code_ == scPlus) {
                sign = text_;
                Next();
            }
            // The sign goes into the number's text, so -5 is a plain value here and not the
            // product that ReadPrimary makes.
            if (code_ == lcNumber) items->push_back(Number(sign + text_));
            else if (code_ == lcString) items->push_back(sign + Unquoted());
            else Fail();
            Next();
        }
        if (items->empty()) Fail();
        Next();
        return Constant(TVariantArray(std::move(items)));
    }

    TCondition& condition_;
    TBoolParser lexer_;
    int code_ = lcEnd;
    std::string text_;
    int depth_ = 0;
};

void TCondition::Parse() {
    Clear();
    if (Trim(Text).empty()) return;
    try {
        root_ = TExpressionParser(*this).Run();
    } catch (...) {
        // Nodes built before the error go too, so a text that can't be parsed leaves no part of a
        // tree and no flag behind.
        Clear();
        throw;
    }
}

void TCondition::Clear() {
    root_ = nullptr;
    nodes_.clear();
    usesCalcFields_ = false;
}

const TFieldDesc* TCondition::GetField(std::string_view name) { return data_.FindField(name); }

void TFieldConstraint::Clear() {
    TCondition::Clear();
    placeholderName_.clear();
    usesOtherFields_ = false;
}

const TFieldDesc* TFieldConstraint::GetField(std::string_view name) {
    if (const TFieldDesc* field = data_.FindField(name)) {
        usesOtherFields_ |= !SameName(name, field_.Name);
        return field;
    }
    // The first unknown name becomes the placeholder: in a constraint on PRICE, VALUE > 0 AND
    // VALUE < 100 reads PRICE twice if no field is called VALUE. Another unknown name gives
    // nullptr, and the parser raises its error. Asking for the same name again, as Function does,
    // changes nothing.
    if (placeholderName_.empty()) placeholderName_ = name;
    return SameName(name, placeholderName_) ? &field_ : nullptr;
}

}  // namespace lumaris
