#include "access/Params.h"

#include <algorithm>

#include "access/Command.h"
#include "access/Connection.h"
#include "base/Text.h"
#include "memdata/Blob.h"
#include "memdata/DataTypes.h"

namespace lumaris {

void TParamDesc::SetDataType(uint16_t dataType) {
    if (dataType == dataType_) return;
    if (arraySize_ > 1 || IsObjectValue()) items_.assign(items_.size(), {});
    dataType_ = dataType;
}

void TParamDesc::SetSize(int32_t size) {
    if (size == size_) return;
    if (arraySize_ > 1) items_.assign(items_.size(), {});
    size_ = size;
}

void TParamDesc::SetArraySize(int32_t arraySize) {
    if (arraySize == arraySize_) return;
    arraySize_ = arraySize;
    items_.assign(std::max(arraySize, 1), {});
}

bool TParamDesc::ConvertsLineBreaks() const {
    const TQVConnection* connection = command_ ? command_->GetConnection() : nullptr;
    return connection && connection->ConvertLineBreaks;
}

void TParamDesc::CheckIndex(int32_t index) const {
    if (index < 0 || (index > 0 && index >= arraySize_)) throw ERangeError("Array index out of range");
}

TVariant TParamDesc::GetItemValue(int32_t index) {
    CheckIndex(index);
    return items_[index];
}

void TParamDesc::SetItemValue(int32_t index, const TVariant& value) {
    CheckIndex(index);
    items_[index] = Encrypted(value);
}

TVariant TParamDesc::GetValue() {
    if (arraySize_ <= 1) return GetItemValue(0);
    auto values = std::make_shared<std::vector<TVariant>>();
    for (int32_t i = 0; i < arraySize_; ++i) values->push_back(GetItemValue(i));
    return values;
}

void TParamDesc::SetValue(const TVariant& value) {
    if (auto* array = value.Get<TVariantArray>()) AdoptValueArray(*array);
    else SetItemValue(0, value);
}

void TParamDesc::SetValueArray(std::span<const TVariant> values) {
    SetArraySize(int32_t(values.size()));
    for (size_t i = 0; i < values.size(); ++i) SetItemValue(int32_t(i), values[i]);
}

bool TParamDesc::GetItemNull(int32_t index) {
    CheckIndex(index);
    auto object = items_[index].Get<TRef<TSharedObject>>();
    if (!object) return !items_[index].HasValue();
    auto blob = dynamic_cast<TBlob*>(object->Get());
    return !*object || (blob && blob->IsNull());
}

void TParamDesc::SetItemNull(int32_t index, bool isNull) {
    CheckIndex(index);
    if (isNull) items_[index] = TNull();
}

TRef<TSharedObject> TParamDesc::GetItemObject(int32_t index) {
    CheckIndex(index);
    return items_[index].AsObject();
}

void TParamDesc::SetItemObject(int32_t index, TRef<TSharedObject> object) {
    CheckIndex(index);
    if (object) items_[index] = Encrypted(std::move(object));
    else items_[index] = TNull();
}

bool TParamDesc::IsObjectValue() const {
    return (dataType_ >= fdtBlob && dataType_ <= fdtWideMemo) || dataType_ == fdtObject;
}

TVariant TParamDesc::Encrypted(const TVariant& value) const {
    if (!encryptor_ || !value.HasValue()) return value;
    TBytes result;
    if (auto object = value.Get<TRef<TSharedObject>>()) {
        auto blob = dynamic_cast<TBlob*>(object->Get());
        if (!blob || dataType_ < fdtBlob || dataType_ > fdtWideMemo)
            throw EError(Format("Data type can't be encrypted: %s", int(dataType_)));
        uint16_t kind = dataType_ == fdtBlob ? fdtBytes : blob->IsUnicode() ? fdtWideMemo : fdtMemo;
        result = encryptor_(blob->GetAsBytes(), kind);
        if (result.empty()) return value;
        TRef<TBlob> copy = blob->CreateClone();  // the caller's own stays readable
        copy->SetAsBytes(result);
        return TRef<TSharedObject>(copy);
    }
    switch (dataType_) {
        case fdtString:
        case fdtExtString: result = encryptor_(AsBytes(value.AsText()), fdtString); break;
        case fdtWideString:
        case fdtExtWideString: {
            std::u16string text = Utf8ToUtf16(value.AsText());
            result = encryptor_({reinterpret_cast<const uint8_t*>(text.data()), 2 * text.size()}, fdtWideString);
            break;
        }
        case fdtBytes:
        case fdtVarBytes:
        case fdtExtVarBytes:
        case fdtBlob:
        case fdtMemo:
        case fdtWideMemo: result = encryptor_(value.AsBytes(), fdtBytes); break;
        default: throw EError(Format("Data type can't be encrypted: %s", int(dataType_)));
    }
    return result.empty() ? value : TVariant(result);
}

void TParamDesc::CreateValueObjects() {
    if (!IsObjectValue()) return;
    for (TVariant& item : items_)
        if (!item.HasValue()) item = TRef<TSharedObject>(MakeRef<TBlob>(dataType_ == fdtWideMemo));
}

void TParamDesc::Reset() {
    if (arraySize_ > 1) SetArraySize(1);
    if (IsObjectValue()) SetNull(true);
}

void TParamDesc::Assign(const TParamDesc& source) {
    name_ = source.name_;
    ArgumentName = source.ArgumentName;
    SetDataType(source.dataType_);
    SetSubDataType(source.subDataType_);
    SetParamType(source.paramType_);
    SetSize(source.size_);
    SetNational(source.national_);
    BindFlag = source.BindFlag;
    LobFlag = source.LobFlag;
}

int TParamDescs::FindParamIndex(std::string_view name, size_t guess) const {
    if (guess < list_.size() && SameText(list_[guess]->GetName(), name)) return int(guess);
    for (size_t i = 0; i < list_.size(); ++i)
        if (SameText(list_[i]->GetName(), name)) return int(i);
    return -1;
}

TParamDesc* TParamDescs::FindParam(std::string_view name) const {
    int index = FindParamIndex(name);
    return index < 0 ? nullptr : list_[index].get();
}

TParamDesc& TParamDescs::ParamByName(std::string_view name) const {
    if (auto param = FindParam(name)) return *param;
    throw EAssertionFailed(Format("Parameter %s doesn't exist", name));
}

}  // namespace lumaris
