/*
 * Implements what the handles share, the climb to the environment and the answering of texts, and
 * the attributes of single classes. A class deals with the numbers it knows and passes others to
 * TNetHandle, whose versions refuse with InvalidHandle. The form of texts depends on UTF16Mode of
 * the environment at the top of the parent chain, so a change of that attribute affects later
 * calls on the handles below it.
 */
#include "oranet/Handles.h"

#include "base/Text.h"
#include "oranet/NetText.h"

namespace lumaris {

int32_t TNetHandle::GetAttribute(void*, uint32_t*, uint32_t, TNetErrorHandle*) { return oci::InvalidHandle; }
int32_t TNetHandle::SetAttribute(const void*, uint32_t, uint32_t, TNetErrorHandle*) { return oci::InvalidHandle; }
int32_t TNetHandle::ParamGet(TNetErrorHandle*, void**, uint32_t) { return oci::InvalidHandle; }

TNetEnvHandle* TNetHandle::Environment() {
    // The climb starts at the handle itself, so an environment finds itself. If the topmost handle
    // is no environment, the result is null, and callers have to allow for that.
    TNetHandle* top = this;
    while (top->Parent) top = top->Parent;
    return NetHandle<TNetEnvHandle>(top);
}

int32_t TNetHandle::ReturnText(const TNetEnvHandle* env, void* value, uint32_t* size, std::string_view text) {
    if (env && env->UTF16Mode) {
        std::u16string wide = Utf8ToUtf16(text);
        auto* bytes = reinterpret_cast<const uint8_t*>(wide.data());
        // Two bytes for each UTF-16 unit: "ABC" is stored as six bytes and reported with size 6.
        text_.assign(bytes, bytes + 2 * wide.size());
    } else {
        text_.assign(text.begin(), text.end());
    }
    text_.reserve(1);  // an empty text has an address too
    // Either pointer may be null, so a caller can ask for the text or the length alone.
    if (value) Store<const void*>(value, text_.data());
    if (size) *size = uint32_t(text_.size());
    return oci::Success;
}

// ---------------------------------------------------------------- attributes

namespace {
constexpr uint32_t AttrEnvUtf16 = 209;
constexpr uint32_t ModeNLiteralReplace = 0x400000;
}  // namespace

TNetEnvHandle::TNetEnvHandle(uint32_t mode)
    : TNetHandle(nullptr), UTF16Mode(mode & oci::ModeUtf16), ReplaceNLiterals(mode & ModeNLiteralReplace) {}

int32_t TNetEnvHandle::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    if (attribute != AttrEnvUtf16) return TNetHandle::GetAttribute(value, size, attribute, error);
    Store<uint8_t>(value, UTF16Mode);
    return oci::Success;
}

int32_t TNetEnvHandle::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    if (attribute != AttrEnvUtf16) return TNetHandle::SetAttribute(value, size, attribute, error);
    UTF16Mode = Load<uint8_t>(value) != 0;
    return oci::Success;
}

int32_t TNetErrorHandle::Store(int32_t code, std::string text) {
    ErrorCode = code;
    ErrorText = std::move(text);
    return oci::Error;
}

int32_t TNetSessionHandle::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    std::string* field = attribute == oci::AttrUserName   ? &UserName
                         : attribute == oci::AttrPassword ? &Password
                         : attribute == oci::AttrClientId ? &ClientIdentifier
                                                          : nullptr;
    if (!field) return TNetHandle::SetAttribute(value, size, attribute, error);
    // Without an environment the text is taken as narrow.
    TNetEnvHandle* env = Environment();
    *field = OCITextToStr(env && env->UTF16Mode, value, size);
    return oci::Success;
}

int32_t TNetDescribeHandle::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    if (attribute != oci::AttrParam) return TNetHandle::GetAttribute(value, size, attribute, error);
    // An object type wins over Described. The handle given out still belongs to the type cache or
    // to this object; null means that neither is set.
    TNetHandle* result = ObjectType ? ObjectType : Described.get();
    lumaris::Store<void*>(value, result ? result->GetHandle() : nullptr);
    return oci::Success;
}

int32_t TNetDescribeHandle::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    return attribute == oci::AttrDescribePublic ? int32_t(oci::Success)
                                                : TNetHandle::SetAttribute(value, size, attribute, error);
}

}  // namespace lumaris
