// The handles of direct mode. What the Oracle layer holds as an opaque OCI handle is
// the address of a TNetHandle: always of this base, never of a derived class.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <vector>

#include "base/Bytes.h"
#include "oci/OciTypes.h"

namespace lumaris {

class TNetEnvHandle;
class TNetErrorHandle;

class TNetHandle {
public:
    explicit TNetHandle(TNetHandle* parent) : Parent(parent) {}
    virtual ~TNetHandle() { mark_ = 0; }
    TNetHandle(const TNetHandle&) = delete;
    TNetHandle& operator=(const TNetHandle&) = delete;

    // The value handed to callers.
    void* GetHandle() { return this; }

    // Attributes as OCIAttrGet and OCIAttrSet know them: values are written and read at
    // the exact width of the attribute, unaligned. A number that the class doesn't know
    // gives InvalidHandle.
    virtual int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error);
    virtual int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error);
    virtual int32_t ParamGet(TNetErrorHandle* error, void** param, uint32_t position);

    // Answers a text attribute: a pointer to the text in the environment's form, kept in
    // this handle until its next text attribute, and the length in bytes.
    int32_t ReturnText(const TNetEnvHandle* env, void* value, uint32_t* size, std::string_view text);

    // The environment that this handle was made under, however far up.
    TNetEnvHandle* Environment();

    TNetHandle* const Parent;

private:
    template <class T>
    friend T* NetHandle(const void* handle);
    static constexpr uint32_t Alive = 0x4E455448;

    uint32_t mark_ = Alive;
    TBytes text_;
};

// The object behind a caller's handle; null when there is none or it isn't a T. A call of the
// Oracle layer asks this two or three times, mostly for the very class of the object. Entry
// points take the handle as const, as they are declared; the object behind it may change.
template <class T>
T* NetHandle(const void* handle) {
    auto* object = static_cast<TNetHandle*>(const_cast<void*>(handle));
    if (!object || object->mark_ != TNetHandle::Alive) return nullptr;
    if constexpr (std::is_same_v<T, TNetHandle>) return object;
    else if (typeid(*object) == typeid(T)) return static_cast<T*>(object);
    else if constexpr (std::is_final_v<T>) return nullptr;
    else return dynamic_cast<T*>(object);
}

// Descriptors: LOB locators, ROWIDs, timestamps, intervals.
class TNetDescriptor : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
};

class TNetEnvHandle final : public TNetHandle {
public:
    explicit TNetEnvHandle(uint32_t mode);
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    bool UTF16Mode;         // texts cross the entry points as UTF-16
    bool ReplaceNLiterals;  // N'...' literals of a statement are rewritten
};

// One failed row of an array execution.
struct TNetErrorInfo {
    uint32_t RowOffset = 0;
    int32_t ErrorCode = 0;
    std::string Message;
};

class TNetErrorHandle final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;

    int32_t ErrorCode = 0;  // 0: no error is stored
    std::string ErrorText;
    std::vector<TNetErrorInfo> BatchErrors;

    int32_t Store(int32_t code, std::string text);  // returns oci::Error
};

class TNetServerHandle final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
    std::string ServerString;
};

class TNetSessionHandle final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    std::string UserName;
    std::string Password;
    std::string ClientIdentifier;
};

class TNetDescribeHandle final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    TNetHandle* ObjectType = nullptr;  // lives in the type cache; comes before Described
    std::unique_ptr<TNetHandle> Described;
};

}  // namespace lumaris
