// The string that OCIString calls work on: text in the environment's form, ended by a
// zero character that its size doesn't count.
#pragma once

#include "oranet/Handles.h"

namespace lumaris {

class TNetString final : public TNetDescriptor {
public:
    explicit TNetString(TNetEnvHandle* env) : TNetDescriptor(env), unit_(env && env->UTF16Mode ? 2 : 1) {}

    // Null for a string that was never set.
    uint8_t* Ptr() { return text_.empty() ? nullptr : text_.data(); }
    uint32_t Size() const { return text_.empty() ? 0 : uint32_t(text_.size() - unit_); }  // in bytes
    // The bytes in front of the first zero character.
    uint32_t Length() const;

    void Resize(uint32_t size);  // keeps what fits
    void SetBytes(TByteView bytes);
    TByteView GetBytes() const { return {text_.data(), Size()}; }
    void Assign(const TNetString& other) { text_ = other.text_; }

    std::string GetText() const;  // UTF-8
    void SetText(std::string_view text);

private:
    size_t unit_;
    TBytes text_;
};

}  // namespace lumaris
