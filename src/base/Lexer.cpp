#include "base/Lexer.h"

#include <algorithm>
#include <utility>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

namespace {

constexpr size_t BlockSize = 65536;

const TLexemList& DefaultSymbols() {
    static const TLexemList list{{"!", 1},  {"\"", 2}, {"#", 3},   {"$", 4},  {"%", 5},  {"&", 6},  {"'", 7},
                                 {"(", 8},  {")", 9},  {"*", 10},  {"+", 11}, {",", 12}, {"-", 13}, {".", 14},
                                 {"/", 15}, {":", 16}, {";", 17},  {"<", 18}, {"=", 19}, {">", 20}, {"?", 21},
                                 {"@", 22}, {"[", 23}, {"\\", 24}, {"]", 25}, {"^", 26}, {"_", 27}, {"`", 28}};
    return list;
}

const TLexemList& DefaultKeywords() {
    static const TLexemList list{{"AND", 29}, {"NOT", 30}, {"OR", 31}};
    return list;
}

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

}  // namespace

char ClosingDelimiter(char c) {
    switch (c) {
        case '(': return ')';
        case '<': return '>';
        case '[': return ']';
        case '{': return '}';
        default: return c;
    }
}

TLexemList::TLexemList(const TLexemList& other, std::initializer_list<TItem> items) : items_(other.items_) {
    items_.insert(items_.end(), items);
    std::stable_sort(items_.begin(), items_.end(), [](const TItem& a, const TItem& b) {
        return a.Text.size() != b.Text.size() ? a.Text.size() < b.Text.size() : a.Text < b.Text;
    });
    for (uint32_t i = 0; i < items_.size(); ++i)
        while (starts_.size() <= items_[i].Text.size()) starts_.push_back(i);
    starts_.push_back(uint32_t(items_.size()));
}

const TLexemList::TItem* TLexemList::Find(std::string_view text) const {
    if (text.empty() || text.size() > MaxLength()) return nullptr;
    auto first = items_.begin() + starts_[text.size()], last = items_.begin() + starts_[text.size() + 1];
    const std::string wanted = AsciiUpper(text);
    auto found = std::lower_bound(first, last, wanted,
                                  [](const TItem& item, std::string_view other) { return item.Text < other; });
    return found != last && found->Text == wanted ? &*found : nullptr;
}

std::string_view TLexemList::TextOf(int code) const {
    for (const TItem& item : items_)
        if (item.Code == code) return item.Text;
    return {};
}

TParser::TParser(std::string_view text) : Symbols(&DefaultSymbols()), Keywords(&DefaultKeywords()), text_(text) {}

TParser::TParser(TSource source)
    : Symbols(&DefaultSymbols()), Keywords(&DefaultKeywords()), source_(std::move(source)) {}

void TParser::ToBegin() {
    position_ = 0;
    line_ = lineStart_ = beforePrevious_ = 0;
    previous_ = {};
    lexem_ = {};
}

void TParser::SetText(std::string_view text) {
    text_ = text;
    source_ = nullptr;
    offset_ = 0;
    ToBegin();
}

// Appends blocks of the source until it holds the position.
bool TParser::Fill(size_t position) {
    while (source_ && position >= text_.size()) {
        size_t held = text_.size();
        text_.resize(held + BlockSize);
        size_t count = source_(std::span(text_).subspan(held));
        text_.resize(held + count);
        if (count == 0) source_ = nullptr;
    }
    return position < text_.size();
}

// Forgets what lies before the last lexem, a block or more at a time.
void TParser::DropRead() {
    auto count = size_t(beforePrevious_ - offset_);
    if (!source_ || count < BlockSize) return;
    text_.erase(0, count);
    offset_ += int64_t(count);
    previous_.Position -= count;
    position_ -= count;
}

std::string_view TParser::GetText(int64_t start, int64_t length) const {
    if (start < offset_ || length < 0) throw EError("Parser cannot get the stored char");
    auto first = size_t(start - offset_);
    return first < text_.size() ? std::string_view(text_).substr(first, size_t(length)) : std::string_view();
}

bool TParser::LooksAt(std::string_view text) {
    Holds(position_ + text.size() - 1);
    return std::string_view(text_).substr(position_).starts_with(text);
}

void TParser::Advance() {
    char c = text_[position_++];
    if (c != '\n' && c != '\r') return;
    if (c == '\r' && CharAt(position_) == '\n') ++position_;
    ++line_;
    lineStart_ = GetCurrPos();
}

bool TParser::IsSymbol(char c) const {
    return (c >= 33 && c <= 47) || (c >= 58 && c <= 64) || (c >= 91 && c <= 94) || c == 96 || c >= 123;
}

bool TParser::IsAlpha(char c) const {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || uint8_t(c) >= 128;
}

bool TParser::IsInlineComment() { return CharAt(position_) == '/' && CharAt(position_ + 1) == '/'; }

void TParser::ToRightQuote(char quote) {
    while (!AtEnd() && text_[position_] != quote) Advance();
}

int TParser::GetNext(std::string_view& lexem) {
    int code = GetNextCode();
    lexem = lexem_;
    return code;
}

int TParser::GetNextWithoutKeywords(std::string_view& lexem) {
    struct TGuard {
        bool& Flag;
        bool Old = std::exchange(Flag, true);
        ~TGuard() { Flag = Old; }
    } guard{noKeywords_};
    return GetNext(lexem);
}

void TParser::Back() {
    position_ = previous_.Position;
    line_ = previous_.Line;
    lineStart_ = previous_.LineStart;
}

int TParser::ToLexem(int code, bool skipBrackets) {
    int depth = 0;
    while (true) {
        int next = GetNextCode();
        if (next == lcEnd) return next;
        if (skipBrackets && next == scOpenBracket) ++depth;
        if (skipBrackets && next == scCloseBracket) --depth;
        if (next == code && depth == 0) return next;
    }
}

int TParser::ToAnyLexem(std::initializer_list<int> codes, bool stopAtClose) {
    int depth = 0;
    while (true) {
        int next = GetNextCode();
        if (next == lcEnd) return next;
        if (next == scOpenBracket) {
            ++depth;
        } else if (next == scCloseBracket) {
            if (--depth < 0 && stopAtClose) return next;
        } else if (depth == 0 && std::find(codes.begin(), codes.end(), next) != codes.end()) {
            return next;
        }
    }
}

bool TParser::IsLexemPresent(std::string_view text) {
    std::string wanted = AsciiUpper(text);
    while (int code = GetNextCode()) {
        if (code == lcString || code == lcComment || code == lcBlank) continue;
        bool word = code == lcIdent || code == lcNumber || code >= 29;
        if (word ? wanted.starts_with(AsciiUpper(lexem_)) : wanted == lexem_) return true;
    }
    return false;
}

int TParser::GetNextCode() {
    beforePrevious_ = GetPrevPos();
    previous_ = {position_, line_, lineStart_};
    DropRead();
    lexem_ = {};
    return ReadLexem();
}

// The lexem's text is cut out at the very end: reading on may move the window.
int TParser::Cut(size_t start, size_t end, int code) {
    lexem_ = std::string_view(text_).substr(start, end - start);
    return code;
}

int TParser::ReadLexem() {
    while (true) {
        size_t start = position_;
        while (!AtEnd() && IsBlank(text_[position_])) Advance();
        if (position_ > start && !OmitBlank) return Cut(start, position_, lcBlank);
        if (AtEnd()) return lcEnd;

        start = position_;
        if (!SkipComment()) break;
        if (!OmitComment) return Cut(start, position_, lcComment);
    }

    char c = text_[position_];
    if (IsAlpha(c)) return ReadWord();
    if (IsNumber(c)) return ReadNumber();
    if (!IsSymbol(c)) {
        throw EError(Format("Parser: The unknown symbol $%.2X  '%s'", uint8_t(c), std::string_view(&c, 1)));
    }
    if (IsStringQuote(c)) return ReadQuoted(QuotedString, lcString);
    if (IsIdentQuote(c)) return ReadQuoted(true, lcIdent);
    if (DollarQuoting && c == '$' && !IsNumber(CharAt(position_ + 1))) return ReadDollarString();
    return ReadSymbol();
}

bool TParser::SkipComment() {
    if (!IgnoreInlineComment && IsInlineComment()) {
        while (!AtEnd() && text_[position_] != '\r' && text_[position_] != '\n') ++position_;
        return true;
    }
    if (CommentBegin.empty() || !LooksAt(CommentBegin)) return false;
    position_ += CommentBegin.size();
    while (!AtEnd() && !LooksAt(CommentEnd)) Advance();
    if (!AtEnd()) position_ += CommentEnd.size();
    return true;
}

int TParser::ReadWord() {
    size_t start = position_;
    while (!AtEnd() && (IsAlpha(text_[position_]) || IsNumber(text_[position_]) || text_[position_] == '$'))
        ++position_;
    auto word = std::string_view(text_).substr(start, position_ - start);

    if (AlternativeQuoting && (SameText(word, "q") || SameText(word, "nq")) && !AtEnd() &&
        IsStringQuote(text_[position_]))
        return ReadAlternativeString(start);

    Cut(start, position_, lcIdent);
    const TLexemList::TItem* keyword = noKeywords_ ? nullptr : Keywords->Find(lexem_);
    if (!keyword) return lcIdent;
    if (Uppercase) lexem_ = keyword->Text;
    return keyword->Code;
}

// q'[it's]': from the delimiter behind the quote to the next closing delimiter that the
// quote follows.
int TParser::ReadAlternativeString(size_t start) {
    char quote = text_[position_++];
    if (AtEnd()) return Cut(QuotedString ? start : position_, position_, lcString);
    char closing = ClosingDelimiter(text_[position_]);
    Advance();
    size_t content = position_;
    while (!AtEnd() && !(text_[position_] == closing && CharAt(position_ + 1) == quote)) Advance();
    size_t end = position_;
    if (!AtEnd()) position_ += 2;
    return QuotedString ? Cut(start, position_, lcString) : Cut(content, end, lcString);
}

int TParser::ReadNumber() {
    size_t start = position_;
    auto digits = [this] {
        while (IsNumber(CharAt(position_))) ++position_;
    };
    digits();
    if (CharAt(position_) == '.' && IsNumber(CharAt(position_ + 1))) {
        ++position_;
        digits();
    }
    return Cut(start, position_, lcNumber);
}

// There is no escape: of 'it''s' this reads 'it' and then 's'.
int TParser::ReadQuoted(bool keepQuotes, int code) {
    size_t start = position_;
    char quote = text_[position_++];
    ToRightQuote(quote);
    size_t end = position_;
    if (!AtEnd()) ++position_;
    return keepQuotes ? Cut(start, position_, code) : Cut(start + 1, end, code);
}

int TParser::ReadDollarString() {
    size_t start = position_++;
    while (!AtEnd() && text_[position_] != '$') Advance();
    if (!AtEnd()) ++position_;
    std::string tag = text_.substr(start, position_ - start);
    size_t content = position_;
    while (!AtEnd() && !LooksAt(tag)) Advance();
    size_t end = position_;
    if (!AtEnd()) position_ += tag.size();
    return QuotedString ? Cut(start, position_, lcString) : Cut(content, end, lcString);
}

// The longest symbol of the table wins.
int TParser::ReadSymbol() {
    size_t start = position_, end = start + 1;
    int code = lcSymbol;
    for (size_t length = 1; length <= Symbols->MaxLength(); ++length) {
        if (length > 1 && !IsSymbol(CharAt(start + length - 1))) break;
        if (auto* item = Symbols->Find(std::string_view(text_).substr(start, length))) {
            code = item->Code;
            end = start + length;
        }
    }
    position_ = end;
    return Cut(start, end, code);
}

}  // namespace lumaris
