// Text, character sets and version numbers as the call interface wants them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace lumaris {

// A text argument of a call: UTF-8 as it stands, or a UTF-16 copy for an environment
// that speaks UTF-16. Sizes are in bytes. The text given must outlive this object.
class TOCIText {
public:
    TOCIText(std::string_view text, bool unicode);
    TOCIText(const TOCIText&) = delete;
    TOCIText& operator=(const TOCIText&) = delete;

    void* Data() { return data_; }
    uint32_t Size() const { return size_; }

private:
    std::u16string wide_;
    void* data_;
    uint32_t size_;
};

// The text that a call returned at `data`, `size` bytes long.
std::string TextFromOCI(const void* data, size_t size, bool unicode);

// 11.2.0.1.0 gives 11201: each of the first four numbers takes one decimal place. A part
// that is missing or no number counts as 0.
uint16_t VersionTextToNumber(std::string_view text);

}  // namespace lumaris
