// Small services for pki/, tls/ and this room: texts, masks, files, time.
#pragma once

#include <cstdint>
#include <istream>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/Encoding.h"
#include "base/HxTypes.h"
#include "base/Waiting.h"

namespace lumaris {

// The pieces between the delimiters, without the empty ones. With `trim` blanks at their
// ends go first.
std::vector<std::string> SplitToStrings(std::string_view text, char delimiter, bool trim);
std::string PercentEncode(std::string_view text);           // all but letters, digits and "-._~"
std::string EncloseInAngleBrackets(std::string_view text);  // adds what is missing; "" stays
// What stands between a double quote at the beginning and the next one. Text that begins
// without one comes back as it is.
std::string_view DequoteText(std::string_view text);

// Takes the next line out of `text`, which ends with CR, LF or both. False at the end.
bool ReadLine(std::string_view& text, std::string_view& line);
// The same for a stream, of which no more is taken. A longer line comes in pieces of `maxLength`
// bytes (negative: no limit). False at the end and for an empty line.
bool ReadLine(std::istream& stream, std::string& line, int maxLength = -1,
              const TEncoding& encoding = TEncoding::Default());

// Whether the whole text matches the mask, without regard to the case of ASCII letters:
//   *  anything, also nothing      ?  one character (none, right behind a "*")
//   [a-cx]  one of these           [!a-cx]  one other than these
// An invalid mask raises EError.
bool MatchesMask(std::string_view text, std::string_view mask);

std::string GetHomePath();  // "" when HOME isn't set
// Makes a folder that nobody else can have prepared, for this user only: under `parent`, or
// where the system keeps temporary files.
std::string CreateTempFolder(std::string_view parent = {});

int64_t GetUtcUnixTime();  // seconds

// There is no compressor: SSH and TLS offer no compression. Raises heCompressionNotSupported
// for any other choice than csaNone, so that no data is taken for what it isn't.
void RequireNoCompression(THxCompressionAlgorithm algorithm);

// Tells others that an object is busy. Enter never waits and may be nested; WaitFor waits
// while a thread other than the caller's has it.
class THxSemaphore {
public:
    void Enter();
    void Leave();  // without an Enter it does nothing
    void WaitFor();

private:
    std::mutex lock_;
    TEvent released_{true};
    int holdCount_ = 0;
    std::thread::id owner_;
};

}  // namespace lumaris
