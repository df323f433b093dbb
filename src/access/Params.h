// The parameters of a statement and their values.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/Variant.h"

namespace lumaris {

class TQVCommand;

enum TParamDirection : uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };

// One parameter: a single value, or an array of them for executing a statement many
// times at once. Items count from 0; item 0 is the single value. A new parameter is
// NULL. Drivers keep the values in their own form and override how they are reached.
class TParamDesc {
public:
    explicit TParamDesc(TQVCommand* command = nullptr) : command_(command), items_(1) {}
    virtual ~TParamDesc() = default;
    TParamDesc(const TParamDesc&) = delete;
    TParamDesc& operator=(const TParamDesc&) = delete;

    const std::string& GetName() const { return name_; }  // without its marker
    void SetName(std::string_view name) {
        name_ = name;
        ArgumentName.clear();
    }
    uint16_t GetDataType() const { return dataType_; }
    uint16_t GetSubDataType() const { return subDataType_; }
    TParamDirection GetParamType() const { return paramType_; }
    bool IsInput() const { return paramType_ <= pdInput || paramType_ == pdInputOutput; }
    bool IsOutput() const { return paramType_ >= pdOutput; }
    int32_t GetSize() const { return size_; }  // characters of a text, bytes of a byte value
    int32_t GetArraySize() const { return arraySize_; }
    bool GetNational() const { return national_; }

    // A new data type, size or array size drops the values of an array.
    virtual void SetDataType(uint16_t dataType);
    virtual void SetSubDataType(uint16_t subDataType) { subDataType_ = subDataType; }
    // The types of a column's field. Drivers choose what keeps every digit and character.
    virtual void SetColumnType(uint16_t dataType, uint16_t /*subDataType*/) { SetDataType(dataType); }
    virtual void SetParamType(TParamDirection paramType) { paramType_ = paramType; }
    virtual void SetSize(int32_t size);
    virtual void SetArraySize(int32_t arraySize);
    virtual void SetNational(bool national) { national_ = national; }  // in the national character set

    // An index outside of the array raises ERangeError "Array index out of range".
    virtual TVariant GetItemValue(int32_t index);
    virtual void SetItemValue(int32_t index, const TVariant& value);
    virtual bool GetItemNull(int32_t index);
    virtual void SetItemNull(int32_t index, bool isNull);  // false changes no value
    virtual TRef<TSharedObject> GetItemObject(int32_t index);
    virtual void SetItemObject(int32_t index, TRef<TSharedObject> object);

    // Back to a single value. One that is an object is emptied; another stays.
    void Reset();

    // Encrypts the values that are set from now on. Gets the bytes of one and the data type that
    // they have (fdtString, fdtWideString, fdtBytes, fdtMemo, fdtWideMemo); with no bytes as
    // answer the value stays as it is. Only texts, bytes and their large forms can be encrypted.
    using TEncryptor = std::function<TBytes(TByteView bytes, uint16_t dataType)>;
    virtual void SetEncryptor(TEncryptor encryptor) { encryptor_ = std::move(encryptor); }

    // All items of an array as one value, or the single value. An array that is set brings its
    // length along.
    TVariant GetValue();
    void SetValue(const TVariant& value);
    void SetValueArray(std::span<const TVariant> values);
    void AdoptValueArray(const TVariantArray& values) { SetValueArray(*values); }
    bool GetNull() { return GetItemNull(0); }
    void SetNull(bool isNull) { SetItemNull(0, isNull); }

    // Whether values of the data type are shared objects: LOBs and database objects.
    virtual bool IsObjectValue() const;
    // Gives every item of such a type that has none its object.
    virtual void CreateValueObjects();

    // Name, types and flags; not the value.
    virtual void Assign(const TParamDesc& source);

    // What a call by name writes for the described argument of a procedure, with quotes where it
    // needs them. Empty: the parameter's own name.
    std::string ArgumentName;

    // Kept for the caller: values are bound with all their digits, and every parameter is bound.
    int32_t Precision = 0, Scale = 0;
    bool BindFlag = true;
    bool LobFlag = false;  // the field that the value is for keeps it in a LOB

protected:
    void CheckIndex(int32_t index) const;
    TQVCommand* GetCommand() const { return command_; }
    bool ConvertsLineBreaks() const;  // PropConvertLineBreaks of the connection

    // For the setters of derived classes.
    uint16_t dataType_ = 0;
    uint16_t subDataType_ = 0;
    TParamDirection paramType_ = pdUnknown;
    int32_t size_ = 0;
    int32_t arraySize_ = 1;
    bool national_ = false;

private:
    TVariant Encrypted(const TVariant& value) const;  // the value itself without an encryptor

    TQVCommand* command_;
    std::string name_;
    TEncryptor encryptor_;
    std::vector<TVariant> items_;  // max(1, arraySize_) of them
};

class ERangeError : public EError {
public:
    using EError::EError;
};

// The parameters of a command, in order. Names compare without letter case.
class TParamDescs {
public:
    TParamDesc* Add(std::unique_ptr<TParamDesc> param) { return list_.emplace_back(std::move(param)).get(); }
    void Clear() { list_.clear(); }
    size_t Count() const { return list_.size(); }
    bool IsEmpty() const { return list_.empty(); }
    TParamDesc& operator[](size_t index) const { return *list_.at(index); }

    // -1 when there is none. The one at `guess` is looked at first.
    int FindParamIndex(std::string_view name, size_t guess = 0) const;
    TParamDesc* FindParam(std::string_view name) const;
    TParamDesc& ParamByName(std::string_view name) const;  // raises EAssertionFailed

    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }

private:
    std::vector<std::unique_ptr<TParamDesc>> list_;
};

}  // namespace lumaris
