// The lexer on which every text parser of the system stands: SQL, connection strings,
// connect descriptors, filter expressions, JSON.
//
// It cuts a text into lexems and gives each a code:
//    0           end of the text
//    1 to 99     a symbol of the symbol table
//    100 and up  a keyword of the keyword table (the base table uses 29 to 31)
//    below 0     any other kind, see TLexemCode
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace lumaris {

enum TLexemCode : int {
    lcEnd = 0,
    lcSymbol = -102,  // one symbol character that the symbol table doesn't hold
    lcIdent = -103,   // name, or a quoted name with its quotes
    lcNumber = -105,  // digits, with a fraction or without: no sign, no exponent
    lcString = -106,
    lcBlank = -107,   // only while OmitBlank is off
    lcComment = -108  // only while OmitComment is off
};

// Codes of the common symbols; every symbol table uses the same ones.
enum TSymbolCode : int {
    scOpenBracket = 8,
    scCloseBracket = 9,
    scAsterisk = 10,
    scPlus = 11,
    scComma = 12,
    scMinus = 13,
    scDot = 14,
    scSlash = 15,
    scColon = 16,
    scSemicolon = 17,
    scLess = 18,
    scEqual = 19,
    scGreater = 20,
    scQuestion = 21,
    scAt = 22,
    scOpenSquare = 23,
    scCloseSquare = 25
};

// A table of symbols or upper-case keywords with their codes. Build it once, keep it
// for the life of the process, and share it freely: look-ups change nothing.
class TLexemList {
public:
    struct TItem {
        std::string_view Text;  // a literal
        int Code;
    };

    TLexemList() = default;
    TLexemList(std::initializer_list<TItem> items) : TLexemList(TLexemList(), items) {}
    // All of `other`, and `items` too.
    TLexemList(const TLexemList& other, std::initializer_list<TItem> items);

    // The item that `text` spells in any letter case, or null.
    const TItem* Find(std::string_view text) const;
    std::string_view TextOf(int code) const;  // "" when the table has no such code
    size_t MaxLength() const { return starts_.size() < 2 ? 0 : starts_.size() - 2; }

private:
    std::vector<TItem> items_;      // by length, then by text
    std::vector<uint32_t> starts_;  // starts_[n]: the first item of length n or more
};

// The delimiter that ends a string begun with q' and `c`: ")" for "(" and so on, else itself.
char ClosingDelimiter(char c);

class TParser {
public:
    // Fills the span with the next bytes of the text; 0 at its end.
    using TSource = std::function<size_t(std::span<char>)>;

    explicit TParser(std::string_view text);
    // Reads the text piece by piece and keeps of it little more than the last two lexems.
    explicit TParser(TSource source);
    virtual ~TParser() = default;
    TParser(const TParser&) = delete;
    TParser& operator=(const TParser&) = delete;

    bool OmitBlank = true;
    bool OmitComment = false;
    bool IgnoreInlineComment = false;  // line comments are no comments
    bool Uppercase = true;             // keywords come back in upper case
    bool QuotedString = false;         // strings keep their quotes

    // Reads the next lexem. Its text stays valid until the next call. Raises EError for
    // a character that starts no lexem.
    virtual int GetNext(std::string_view& lexem);
    // The same, with keywords read as plain identifiers.
    int GetNextWithoutKeywords(std::string_view& lexem);
    int GetNextCode();
    const std::string_view& Lexem() const { return lexem_; }  // the last one

    // The next call reads the last lexem again. One step only.
    void Back();
    void ToBegin();  // REQUIRES: the parser was made from a text
    void SetText(std::string_view text);

    // Reads until `code`, or the end, and returns which. With `skipBrackets` a code
    // between "(" and ")" doesn't count.
    int ToLexem(int code, bool skipBrackets = false);
    // Reads until one of `codes` outside brackets, or the end. With `stopAtClose` a ")"
    // without its "(" ends the search too and is returned.
    int ToAnyLexem(std::initializer_list<int> codes, bool stopAtClose = false);
    // Reads until an identifier, number or symbol that is `text`, or the end. An
    // identifier also counts when `text` only begins with it.
    bool IsLexemPresent(std::string_view text);

    // Positions count bytes from 0.
    int64_t GetCurrPos() const { return offset_ + int64_t(position_); }  // behind the last lexem
    int64_t GetPrevPos() const {
        return offset_ + int64_t(previous_.Position);
    }                                                           // where its call began, blanks included
    int64_t GetPrevPrevPos() const { return beforePrevious_; }  // the same for the call before
    int64_t CurrLine() const { return line_; }                  // lines count from 0
    int64_t PrevLine() const { return previous_.Line; }
    int64_t CurrCol() const { return GetCurrPos() - lineStart_; }
    int64_t PrevCol() const { return GetPrevPos() - previous_.LineStart; }

    // The text between two positions; from a source only what it still holds.
    std::string_view GetText(int64_t start, int64_t length) const;
    std::string_view Text() const { return text_; }

protected:
    // What the dialects change, in their constructors or by overriding.
    const TLexemList* Symbols;
    const TLexemList* Keywords;
    std::string_view CommentBegin = "/*";  // "": no block comments
    std::string_view CommentEnd = "*/";
    bool AlternativeQuoting = false;  // q'[it's]' is one string
    bool DollarQuoting = false;       // $tag$it's$tag$ is one string

    virtual bool IsSymbol(char c) const;  // quote characters must be symbols too
    virtual bool IsAlpha(char c) const;
    virtual bool IsNumber(char c) const { return c >= '0' && c <= '9'; }
    virtual bool IsStringQuote(char c) const { return c == '"' || c == '\''; }
    virtual bool IsIdentQuote(char) const { return false; }
    virtual bool IsInlineComment();  // starts one at the current position?
    // Moves to the next `quote` that closes a string, or to the end.
    virtual void ToRightQuote(char quote);

    // For overriders: the text around the current position. Behind the end it is '\0'.
    char CharAt(size_t position) { return Holds(position) ? text_[position] : '\0'; }
    size_t Position() const { return position_; }
    bool AtEnd() { return !Holds(position_); }
    void Advance();                                  // one character on, counting lines
    void Skip(size_t count) { position_ += count; }  // REQUIRES: no line ends there

    // Reads the lexem at the current position; Cut gives it its text and returns the code.
    virtual int ReadLexem();
    int Cut(size_t start, size_t end, int code);

private:
    struct TPlace {
        size_t Position = 0;
        int64_t Line = 0, LineStart = 0;
    };

    bool Holds(size_t position) { return position < text_.size() || Fill(position); }
    bool Fill(size_t position);
    void DropRead();
    bool LooksAt(std::string_view text);

    bool SkipComment();
    int ReadWord();
    int ReadAlternativeString(size_t quote);
    int ReadNumber();
    int ReadQuoted(bool keepQuotes, int code);
    int ReadDollarString();
    int ReadSymbol();

    std::string text_;  // the whole text, or the window of a source that is still needed
    TSource source_;
    int64_t offset_ = 0;  // bytes dropped in front of text_

    size_t position_ = 0;
    int64_t line_ = 0, lineStart_ = 0;
    TPlace previous_;
    int64_t beforePrevious_ = 0;

    std::string_view lexem_;
    bool noKeywords_ = false;
};

}  // namespace lumaris
