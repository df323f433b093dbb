#include "oranet/NetString.h"

#include <algorithm>

#include "base/Encoding.h"
#include "oranet/NetText.h"

namespace lumaris {

uint32_t TNetString::Length() const {
    uint32_t length = 0;
    while (length < Size() && (text_[length] || text_[length + unit_ - 1])) length += uint32_t(unit_);
    return length;
}

void TNetString::Resize(uint32_t size) {
    TByteView old = GetBytes();
    TBytes text(size + unit_);
    std::copy_n(old.begin(), std::min<size_t>(size, old.size()), text.begin());
    text_ = std::move(text);
}

void TNetString::SetBytes(TByteView bytes) {
    TBytes text(bytes.size() + unit_);
    std::copy(bytes.begin(), bytes.end(), text.begin());
    text_ = std::move(text);
}

std::string TNetString::GetText() const { return OCITextToStr(unit_ == 2, text_.data(), Size()); }

void TNetString::SetText(std::string_view text) {
    if (unit_ == 1) return SetBytes(AsBytes(text));
    SetBytes(TEncoding::Unicode().GetBytes(text));
}

}  // namespace lumaris
