// A statement's text on its way to the server.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lumaris {

// The server reads a carriage return in PL/SQL as an error. So each one becomes a line
// feed, together with the line feed that follows it, but for those inside of literals.
class TStatementText {
public:
    // Blanks and control characters at the end are dropped too.
    explicit TStatementText(std::string_view text);

    const std::string& Text() const { return text_; }
    // Where a character of Text() stands in the text given; both count from 0.
    int32_t OriginalOffset(int32_t offset) const;

private:
    std::string text_;
    std::vector<int32_t> dropped_;  // offsets in text_ in front of which a character is missing
};

}  // namespace lumaris
