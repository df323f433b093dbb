#include "base/HxErrors.h"

namespace lumaris {

std::string_view HxErrorText(THxErrorCode code) {
    static constexpr std::string_view texts[] = {
#define LUMARIS_TEXT(name, text) text,
        LUMARIS_HX_ERRORS(LUMARIS_TEXT)
#undef LUMARIS_TEXT
    };
    static_assert(std::size(texts) == 302);
    auto index = size_t(code);
    return index < std::size(texts) ? texts[index] : texts[size_t(heInternalError)];
}

EHxError::EHxError(THxErrorCode code) : EHxError(code, std::string(HxErrorText(code))) {}

}  // namespace lumaris
