/*
 * Splits, encodes and dequotes text, reads lines, matches masks, makes temporary folders and marks
 * objects as busy. The free functions keep no state between calls. MatchesMask uses SetHolds
 * twice, first to check each set of the mask and then to compare characters. The methods of
 * THxSemaphore share a count, an owner and an event, with the lock guarding the first two.
 */
#include "transport/HxUtils.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <time.h>

#include <cerrno>
#include <filesystem>

#include "base/HxErrors.h"
#include "base/Text.h"
#include "transport/Socket.h"

namespace lumaris {

std::vector<std::string> SplitToStrings(std::string_view text, char delimiter, bool trim) {
    std::vector<std::string> result;
    for (std::string_view piece : SplitString(text, {&delimiter, 1})) {
        // Before the test for emptiness, so a piece of blanks is dropped too: "a, ,b" gives two
        // pieces with trim and three without.
        if (trim) piece = Trim(piece);
        if (!piece.empty()) result.emplace_back(piece);
    }
    return result;
}

std::string PercentEncode(std::string_view text) {
    std::string result;
    for (char c : text) {
        char upper = AsciiUpper(c);
        bool plain =
            (upper >= 'A' && upper <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_' || c == '~';
        if (plain) result += c;
        else result += Format("%%%.2X", uint8_t(c));
    }
    return result;
}

std::string EncloseInAngleBrackets(std::string_view text) {
    if (text.empty()) return {};
    return Format("%s%s%s", text.front() == '<' ? "" : "<", text, text.back() == '>' ? "" : ">");
}

std::string_view DequoteText(std::string_view text) {
    if (!text.starts_with('"')) return text;
    text.remove_prefix(1);
    // Without a closing quote, find gives npos and the rest of the text is the result.
    return text.substr(0, text.find('"'));
}

bool ReadLine(std::string_view& text, std::string_view& line) {
    if (text.empty()) return false;
    size_t end = text.find_first_of("\r\n");
    line = text.substr(0, end);
    // CR and LF together count as one end, any other pair as two: "a\n\nb" gives "a", "" and "b".
    // The line is a view into the caller's characters and lives no longer than they do.
    text = end == text.npos ? std::string_view() : text.substr(end + (text.substr(end, 2) == "\r\n" ? 2 : 1));
    return true;
}

bool ReadLine(std::istream& stream, std::string& line, int maxLength, const TEncoding& encoding) {
    TBytes bytes;
    // The length is tested before get(), so a full piece takes no byte too many. A negative limit
    // never equals the size.
    for (int c; int(bytes.size()) != maxLength && (c = stream.get()) != EOF && c != '\n';) {
        if (c != '\r') {
            bytes.push_back(uint8_t(c));
            continue;
        }
        // Looks before it takes: behind a lone CR the next byte belongs to the following line.
        if (stream.peek() == '\n') stream.get();
        break;
    }
    line = encoding.GetString(bytes);
    return !bytes.empty();
}

namespace {

[[noreturn]] void InvalidMask(std::string_view mask, size_t position) {
    throw EError(Format("'%s' is an invalid mask at (%d)", mask, position + 1));
}

// Reads the set that begins at `position` and moves behind it.
bool SetHolds(std::string_view mask, size_t& position, char c) {
    size_t i = position + 1;
    bool negate = i < mask.size() && mask[i] == '!';
    if (negate) ++i;
    bool found = false;
    // -1 means that no character has come yet, which makes "[]" and "[-a]" invalid. The bounds are
    // put in upper case here, but `c` must come that way from the caller.
    int previous = -1;
    for (; i < mask.size() && mask[i] != ']'; ++i) {
        if (mask[i] == '-') {
            if (previous < 0 || i + 1 == mask.size()) InvalidMask(mask, i);
            auto last = uint8_t(AsciiUpper(mask[++i]));
            found |= uint8_t(c) >= previous && uint8_t(c) <= last;
        } else {
            previous = uint8_t(AsciiUpper(mask[i]));
            found |= uint8_t(c) == previous;
        }
    }
    if (i == mask.size() || previous < 0) InvalidMask(mask, i);
    position = i + 1;
    return found != negate;
}

}  // namespace

// A failure goes back to the last "*" only: giving an earlier one more text can't help. So
// no mask costs more than its length times that of the text.
bool MatchesMask(std::string_view text, std::string_view mask) {
    for (size_t i = 0; i < mask.size();) {  // all of it must be valid, whatever the text
        if (mask[i] == '[') SetHolds(mask, i, 0);
        else ++i;
    }
    size_t at = 0, next = 0, starNext = mask.npos, starAt = 0;
    while (true) {
        if (next < mask.size() && mask[next] == '*') {
            while (next < mask.size() && (mask[next] == '*' || mask[next] == '?')) ++next;
            // Remembers where to go on in the mask and how far the text was, for the retries
            // below.
            starNext = next;
            starAt = at;
            continue;
        }
        if (at == text.size() && next == mask.size()) return true;
        bool matches = at < text.size() && next < mask.size();
        if (matches) {
            char c = AsciiUpper(text[at++]);
            char wanted = AsciiUpper(mask[next]);
            // SetHolds moves `next` behind the set itself; other characters are stepped over
            // below.
            matches = wanted == '[' ? SetHolds(mask, next, c) : wanted == '?' || wanted == c;
            if (wanted != '[') ++next;
        }
        if (matches) continue;
        if (starNext == mask.npos || starAt == text.size()) return false;
        // Gives the last "*" one character more and tries the rest again. For "aab" and "*ab" the
        // first try fails at the second "a"; with the star holding "a", the rest "ab" matches.
        at = ++starAt;
        next = starNext;
    }
}

std::string GetHomePath() {
    const char* path = getenv("HOME");
    return path ? path : "";
}

std::string CreateTempFolder(std::string_view parent) {
    std::filesystem::path folder =
        parent.empty() ? std::filesystem::temp_directory_path() : std::filesystem::path(parent);
    for (int i = 0;; ++i) {
        std::string name = folder / Format("Hexwall%05d.tmp", i);
        // mkdir tests and creates in one step and fails on an existing name, so success proves
        // that the folder is new. A taken name leads to the next number, any other error is
        // raised.
        if (mkdir(name.c_str(), 0700) == 0) return name;
        if (errno != EEXIST) throw EError(Format("Cannot create the folder %s: %s", name, ErrorText(errno)));
    }
}

int64_t GetUtcUnixTime() { return time(nullptr); }

void RequireNoCompression(THxCompressionAlgorithm algorithm) {
    if (algorithm != csaNone) throw EHxError(heCompressionNotSupported);
}

void THxSemaphore::Enter() {
    std::lock_guard guard(lock_);
    // Only the outermost Enter records the owner and resets the event; nested ones just count.
    if (holdCount_++ > 0) return;
    owner_ = std::this_thread::get_id();
    released_.Reset();
}

void THxSemaphore::Leave() {
    std::lock_guard guard(lock_);
    // After two Enters the first Leave brings the count to 1 and the object stays busy; the second
    // one releases it.
    if (holdCount_ == 0 || --holdCount_ > 0) return;
    owner_ = {};
    released_.Set();
}

void THxSemaphore::WaitFor() {
    {
        // Let go before the wait, since Leave needs this lock to set the event.
        std::lock_guard guard(lock_);
        if (holdCount_ == 0 || owner_ == std::this_thread::get_id()) return;
    }
    released_.WaitFor();
}

}  // namespace lumaris
