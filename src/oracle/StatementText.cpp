/*
 * Copies a statement with its carriage returns turned into line feeds, leaving literals untouched.
 * The constructor walks the text token by token, so that a quote inside a comment or a quoted name
 * doesn't pass for the start of a literal. It notes where it drops a character, and OriginalOffset
 * counts those notes to map a position back.
 */
#include "oracle/StatementText.h"

#include <algorithm>

#include "base/Lexer.h"
#include "base/Text.h"

namespace lumaris {

namespace {

// Where the token that begins at `i` ends: a comment, a quoted name or a literal. `i`
// itself when none begins there.
size_t SkipToken(std::string_view text, size_t i, bool& isLiteral) {
    auto end = [&](size_t found, size_t length) { return found == text.npos ? text.size() : found + length; };
    isLiteral = false;
    std::string_view rest = text.substr(i);
    if (rest.starts_with("--")) return end(text.find('\n', i), 0);
    if (rest.starts_with("/*")) return end(text.find("*/", i + 2), 2);
    if (rest.starts_with('"')) return end(text.find('"', i + 1), 1);
    if (!rest.starts_with('\'')) return i;
    isLiteral = true;
    // In q'[it's]' the Q was passed as a plain character, so the look back finds it; the literal
    // ends only at ]'.
    if (i && AsciiUpper(text[i - 1]) == 'Q' && rest.size() > 1) {
        const char close[] = {ClosingDelimiter(rest[1]), '\''};
        return end(text.find(std::string_view(close, 2), i + 2), 2);
    }
    // A doubled quote needs no case of its own: 'it''s' is read as two literals side by side, both
    // copied unchanged.
    return end(text.find('\'', i + 1), 1);
}

// The body of a wrapped unit is code that only the server reads: no quotes, no comments.
bool StartsWrappedBody(std::string_view text, size_t i) {
    constexpr size_t length = 7;
    auto isBreak = [&](size_t at, std::string_view breaks) { return breaks.find(text[at]) != breaks.npos; };
    std::string_view word = text.substr(i, length);
    return (word == "WRAPPED" || word == "wrapped") && i && isBreak(i - 1, " \n/") && i + length < text.size() &&
           isBreak(i + length, " \n\r/");
}

}  // namespace

TStatementText::TStatementText(std::string_view text) {
    text = TrimRight(text);
    if (text.find('\r') == text.npos) {
        text_ = text;
        return;
    }
    text_.reserve(text.size());
    auto append = [&](std::string_view part) {
        for (size_t i = 0; i < part.size(); ++i) {
            if (part[i] != '\r') {
                text_ += part[i];
                continue;
            }
            text_ += '\n';
            if (i + 1 < part.size() && part[i + 1] == '\n') {
                ++i;
                // For a, CR, LF, b this stores 2, the place of b in text_; OriginalOffset(2) then
                // gives 3.
                dropped_.push_back(int32_t(text_.size()));
            }
        }
    };
    size_t done = 0;
    for (size_t i = 0; i < text.size();) {
        // From here on quotes mean nothing, so the rest goes through append as a whole.
        if (StartsWrappedBody(text, i)) break;
        bool isLiteral;
        size_t end = SkipToken(text, i, isLiteral);
        if (isLiteral) {
            append(text.substr(done, i - done));
            text_ += text.substr(i, end - i);
            done = end;
        }
        i = std::max(end, i + 1);
    }
    append(text.substr(done));
}

int32_t TStatementText::OriginalOffset(int32_t offset) const {
    return offset + int32_t(std::upper_bound(dropped_.begin(), dropped_.end(), offset) - dropped_.begin());
}

}  // namespace lumaris
