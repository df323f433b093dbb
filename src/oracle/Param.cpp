#include "oracle/Param.h"

#include <algorithm>

#include "base/Text.h"
#include "memdata/ValueHelpers.h"
#include "oci/OciTypes.h"
#include "oracle/Command.h"
#include "oracle/Cursor.h"
#include "oracle/File.h"
#include "oracle/ObjectValue.h"
#include "oravalues/DateTime.h"

namespace lumaris {

namespace {

constexpr size_t MaxLength = 65534;  // bytes; lengths are 16-bit
constexpr size_t MaxWideLength = 32767;
constexpr int32_t MaxOutputLength = 32767;  // of a text in PL/SQL
constexpr int32_t MaxColumnLength = 4000;   // of most

// The server keeps one parsed form of a statement for each of these sizes of a single
// value, so values of any length up to the next one bind alike.
//
// Servers up to 12.1 count a text's size threefold in some character sets, and take it for a long
// value when that exceeds a column. Hence a step at a third of one, but not for what may need its
// room for an output.
int32_t RoundSize(int32_t size, bool mayBeFilled) {
    for (int32_t step : {32, 128, mayBeFilled ? 2000 : MaxColumnLength / 3, 2000, 4000})
        if (size <= step) return step;
    return size;
}

}  // namespace

TOraParamDesc::TOraParamDesc(TOCICommand* command) : TParamDesc(command) {}

TOCICommand* TOraParamDesc::Command() const { return static_cast<TOCICommand*>(GetCommand()); }

// --- Memory ---

// The size that the slots get.
int32_t TOraParamDesc::Room() const {
    const bool isArray = arraySize_ > 1 || IsTable;
    int32_t size = isArray ? size_ : RoundSize(size_, mayBeFilled_);
    // What a statement puts out may be longer than what it was given.
    const bool isBlock = paramType_ != pdInput && Command() && Command()->IsBlock();
    if ((IsOutput() || isBlock) && (!isArray || size_ <= 0))
        size = std::max(size, isArray && !isBlock ? MaxColumnLength : MaxOutputLength);
    return std::clamp(size, 1, int32_t(IsWideText() ? MaxWideLength : MaxLength));
}

void TOraParamDesc::Alloc() {
    if (!indicators_.empty()) return;
    size_t count = size_t(std::max(arraySize_, 1));
    capacity_ = Room();
    form_ = FormOf(capacity_);
    values_.assign(count * form_.ItemSize, 0);
    if (form_.HasLength) lengths_.assign(count, 0);
    if (HoldsObjects()) objects_.resize(count);
    indicators_.assign(count, -1);
}

void TOraParamDesc::FreeBuffer() {
    ForgetBind();
    // Moved from new ones: the memory of a large array goes, which clear() would keep.
    indicators_ = std::vector<int16_t>();
    values_ = TBytes();
    lengths_ = std::vector<uint16_t>();
    objects_ = std::vector<TRef<TSharedObject>>();
}

// Makes room for a value of `length`; the values that are there stay.
void TOraParamDesc::EnsureSize(size_t length, size_t limit) {
    if (length > limit) throw EError(Format("Parameter '%s': value  is too long", GetName()));
    Alloc();
    if (int32_t(length) <= capacity_) return;
    // Arrays grow by half at least, so that rising lengths don't copy them each time.
    int32_t capacity = arraySize_ > 1 ? std::max(int32_t(length), capacity_ + capacity_ / 2)
                                      : RoundSize(int32_t(length), mayBeFilled_);
    Grow(std::min(capacity, int32_t(limit)));
    size_ = std::max(size_, int32_t(length));
}

void TOraParamDesc::Grow(int32_t capacity) {
    TForm form = FormOf(capacity);
    TBytes values(lengths_.size() * form.ItemSize);
    for (size_t i = 0; i < lengths_.size(); ++i)
        std::memcpy(&values[i * form.ItemSize], Slot(int32_t(i)), form_.ItemSize);
    values_ = std::move(values);
    form_ = form;
    capacity_ = capacity;
    ForgetBind();
}

void TOraParamDesc::SetDataType(uint16_t dataType) {
    if (dataType == dataType_) return;
    FreeBuffer();
    dataType_ = dataType;
}

void TOraParamDesc::SetSubDataType(uint16_t subDataType) {
    if (subDataType == subDataType_) return;
    FreeBuffer();
    subDataType_ = subDataType;
}

void TOraParamDesc::SetColumnType(uint16_t dataType, uint16_t subDataType) {
    SetDataType(dataType == fdtFloat && IsNumberColumn(subDataType) ? uint16_t(fdtNumber) : dataType);
    SetSubDataType(subDataType);
    SetNational(IsNationalType(subDataType));
}

void TOraParamDesc::SetParamType(TParamDirection paramType) {
    if (paramType == pdOutput && paramType_ == pdResult) return;
    if (paramType == pdResult && GetCommand()) {
        for (auto& other : GetCommand()->Params()) {
            auto& param = static_cast<TOraParamDesc&>(*other);
            if (param.paramType_ == pdResult) param.paramType_ = pdOutput;
        }
    }
    paramType_ = paramType;
    if (!lengths_.empty() && Room() > capacity_) Grow(Room());  // for an output
}

void TOraParamDesc::SetSize(int32_t size) {
    // A smaller size leaves the slots as they are, and with them the bind.
    if (size > capacity_) FreeBuffer();
    size_ = size;
}

void TOraParamDesc::SetArraySize(int32_t arraySize) {
    if (arraySize == arraySize_) return;
    FreeBuffer();
    arraySize_ = arraySize;
}

// --- Nulls and objects ---

bool TOraParamDesc::GetItemNull(int32_t index) {
    CheckIndex(index);
    if (dataType_ == fdtCursor) return false;
    return indicators_.empty() || indicators_[index] == -1;
}

void TOraParamDesc::SetItemNull(int32_t index, bool isNull) {
    CheckIndex(index);
    Alloc();
    indicators_[index] = isNull ? -1 : 0;
    if (!isNull) return;
    if (!lengths_.empty()) lengths_[index] = 0;
    if (IsObjectValue() && objects_[index]) static_cast<TBlob&>(*objects_[index]).Clear();
    if (IsStructuredType(dataType_)) ItemStructure(index).SetIsNull(true);
}

TRef<TSharedObject> TOraParamDesc::GetItemObject(int32_t index) {
    CheckIndex(index);
    return objects_.empty() ? nullptr : objects_[index];
}

void TOraParamDesc::SetItemObject(int32_t index, TRef<TSharedObject> object) {
    CheckIndex(index);
    Alloc();
    if (objects_.empty()) throw EConvertError("Cannot convert type");
    indicators_[index] = object ? 0 : -1;
    objects_[index] = std::move(object);
    ForgetBind();  // a single value is bound where its object keeps the handle
}

void TOraParamDesc::CreateValueObjects() {
    Alloc();
    if (subDataType_ == fdtNClob) national_ = true;
    const TSvcCtxRef& svcCtx = Command()->CurrentSvcCtx();
    for (auto& object : objects_) {
        if (object) continue;
        if (dataType_ == fdtCursor) object = MakeRef<TOraCursor>();
        else if (IsStructuredType(dataType_)) {
            if (!ObjectRoom()) throw EError("unsupported value type");
            object = ObjectRoom()->Create(dataType_, svcCtx, ObjectType);
        } else if (IsLongType(dataType_)) object = MakeRef<TBlob>(dataType_ == fdtWideMemo);
        else if (dataType_ == fdtOraBlob) object = MakeRef<TOraLob>(svcCtx, ltBlob);
        else if (IsFileType(dataType_)) object = MakeRef<TOraFile>(svcCtx);
        else object = MakeRef<TOraLob>(svcCtx, national_ ? ltNClob : ltClob, dataType_ == fdtWideOraClob);
    }
}

TRef<TOraLob> TOraParamDesc::GetItemLob(int32_t index) {
    CreateValueObjects();
    TRef<TSharedObject> object = GetItemObject(index);
    return TRef<TOraLob>(static_cast<TOraLob*>(object.Get()));
}

TOraCursor& TOraParamDesc::ItemCursor(int32_t index) {
    CreateValueObjects();
    return static_cast<TOraCursor&>(*objects_[index]);
}

TOraObjectValue& TOraParamDesc::ItemStructure(int32_t index) {
    CreateValueObjects();
    return static_cast<TOraObjectValue&>(*objects_[index]);
}

void TOraParamDesc::PrepareObjects(const TSvcCtxRef& svcCtx) {
    Alloc();
    if (objects_.empty()) return;
    CreateValueObjects();
    pieces_ = {};
    for (size_t i = 0; i < objects_.size(); ++i) {
        if (dataType_ == fdtCursor) {
            static_cast<TOraCursor&>(*objects_[i]).Init(svcCtx);
            continue;
        }
        if (IsStructuredType(dataType_)) {
            ItemStructure(int32_t(i)).BeforeBind(svcCtx);
            indicators_[i] = ItemStructure(int32_t(i)).GetIsNull() ? -1 : 0;
            continue;
        }
        if (IsLobType(dataType_)) {
            auto& lob = static_cast<TOraLob&>(*objects_[i]);
            lob.SetSvcCtx(svcCtx);
            // An environment that speaks UTF-16 takes no other text.
            if (dataType_ != fdtOraBlob && svcCtx->Environment->Unicode) lob.SetIsUnicode(true);
        }
        if (IsFileType(dataType_)) indicators_[i] = static_cast<TOraFile&>(*objects_[i]).HasNames() ? 0 : -1;
        else indicators_[i] = static_cast<TBlob&>(*objects_[i]).IsNull() ? -1 : 0;
        if (IsLobType(dataType_) || IsFileType(dataType_))
            Store<void*>(Slot(int32_t(i)), static_cast<TOraLob&>(*objects_[i]).GetOCILobLocator());
    }
}

TClientValues::TArray TOraParamDesc::Array() {
    return {values_.data(),
            size_t(form_.ItemSize),
            reinterpret_cast<uint8_t*>(indicators_.data()),
            sizeof(int16_t),
            lengths_.empty() ? nullptr : reinterpret_cast<uint8_t*>(lengths_.data()),
            sizeof(uint16_t),
            indicators_.size()};
}

// Of objects and cursors only the first is bound: each run would work with that one.
void TOraParamDesc::CheckArray() const {
    if (dataType_ != fdtCursor && !IsStructuredType(dataType_)) return;
    if (IsOutput() || std::ranges::count(indicators_, -1) < std::ssize(indicators_))
        throw EError(Format("Parameter '%s': unsupported value type of an array", GetName()));
}

void TOraParamDesc::FreeLobs() {
    for (auto& lob : objects_)
        if (lob) static_cast<TOraLob&>(*lob).FreeLob();
}

int32_t TOraParamDesc::GiveValue(void* context, void*, uint32_t item, uint32_t, void** buffer, uint32_t* length,
                                 uint8_t* piece, void** indicator) noexcept {
    auto& param = *static_cast<TOraParamDesc*>(context);
    TByteView bytes = static_cast<TBlob&>(*param.objects_[item]).Contents();
    *buffer = const_cast<uint8_t*>(bytes.data());
    *length = uint32_t(bytes.size());
    *indicator = &param.indicators_[item];
    *piece = oci::PieceLast;
    return oci::ContinueCode;
}

int32_t TOraParamDesc::TakePiece(void* context, void*, uint32_t item, uint32_t, void** buffer, uint32_t** length,
                                 uint8_t* piece, void** indicator, uint16_t** code) noexcept {
    auto& param = *static_cast<TOraParamDesc*>(context);
    param.pieces_.Offer(
        [&]() -> TBlob& {
            auto& blob = static_cast<TBlob&>(*param.objects_[item]);
            if (*piece != oci::PieceNext) blob.Clear();
            return blob;
        },
        buffer, length);
    *indicator = &param.indicators_[item];
    if (code) *code = nullptr;
    *piece = oci::PieceNext;
    return oci::ContinueCode;
}

void TOraParamDesc::ClearOutputs(int32_t first, int32_t count) {
    if (IsInput() || dataType_ == fdtCursor) return;
    Alloc();
    if (IsTable) first = 0, count = int32_t(indicators_.size());
    for (int32_t i = first; i < first + count; ++i) SetItemNull(i, true);
}

void TOraParamDesc::ReadOutputs(bool trimFixedText) {
    if (IsLongType(dataType_)) pieces_.Finish();
    if (!IsOutput()) return;
    for (int32_t i = GetTableLength(); IsTable && i < int32_t(indicators_.size()); ++i) SetItemNull(i, true);
    if (client_) client_->Take(Array());
    for (size_t i = 0; i < lengths_.size(); ++i) CheckWhole(int32_t(i));
    TrimFixedText(trimFixedText);
    if (IsStructuredType(dataType_)) ItemStructure(0).AfterRun();
}

// Beside 0 and -1 an indicator tells the length of what didn't fit, or -2.
void TOraParamDesc::CheckWhole(int32_t index) const {
    const int16_t indicator = indicators_[index];
    if (lengths_.empty() || indicator == 0 || indicator == -1) return;
    throw EOraError(1406, Format("ORA-01406: fetched column value was truncated (parameter %s)", GetName()));
}

// CHAR values come filled up with blanks to the end of the slot. Those behind the described
// size, which the slot may exceed, are no part of the value.
void TOraParamDesc::TrimFixedText(bool all) {
    if (dataType_ != fdtFixedChar && dataType_ != fdtFixedWideChar) return;
    const size_t kept = all ? 0 : size_t(std::max(size_, 0));
    for (size_t i = 0; i < lengths_.size(); ++i) {
        const uint8_t* text = Slot(int32_t(i));
        size_t length = lengths_[i];
        auto last = [&] { return IsWideText() ? Load<char16_t>(text + 2 * (length - 1)) : char16_t(text[length - 1]); };
        while (length > kept && (last() == u' ' || last() == 0)) --length;
        lengths_[i] = uint16_t(length);
    }
}

// --- Setters ---

void TOraParamDesc::SetItem(int32_t index, const void* value, size_t size) {
    CheckIndex(index);
    Alloc();
    std::memcpy(Slot(index), value, size);
    indicators_[index] = 0;
}

void TOraParamDesc::SetItemWithLength(int32_t index, const void* value, size_t size, size_t length) {
    if (size) std::memcpy(Slot(index), value, size);
    lengths_[index] = uint16_t(length);
    indicators_[index] = length ? 0 : -1;
}

void TOraParamDesc::SetItemText(int32_t index, std::string_view text) {
    if (ConvertsLineBreaks()) StoreText(index, RemoveCRFromCRLF(text));
    else StoreText(index, text);
}

void TOraParamDesc::StoreText(int32_t index, std::string_view text) {
    CheckIndex(index);
    EnsureSize(text.size(), MaxLength);
    SetItemWithLength(index, text.data(), text.size(), text.size());
}

void TOraParamDesc::SetItemWideText(int32_t index, std::u16string_view text) {
    if (ConvertsLineBreaks()) StoreWideText(index, RemoveCRFromCRLF(text));
    else StoreWideText(index, text);
}

void TOraParamDesc::StoreWideText(int32_t index, std::u16string_view text) {
    CheckIndex(index);
    EnsureSize(text.size(), MaxWideLength);
    SetItemWithLength(index, text.data(), 2 * text.size(), text.size());
}

void TOraParamDesc::SetItemBytes(int32_t index, TByteView bytes) { StoreText(index, AsText(bytes)); }

void TOraParamDesc::SetItemSQLTimeStamp(int32_t index, const TSQLTimeStamp& value) {
    CheckIndex(index);
    Alloc();
    TDateTimeBytes bytes = SQLTimeStampToOraDate(value);
    SetItemWithLength(index, bytes.Bytes, bytes.Length, bytes.Length);
}

void TOraParamDesc::SetItemDateTime(int32_t index, TDateTime value) {
    uint8_t bytes[OraDateSize];
    DateTimeToOraDate(value, bytes);
    SetItem(index, bytes, sizeof bytes);
}

void TOraParamDesc::CopyItem(int32_t from, int32_t to) {
    if (from == to) return;
    if (GetItemNull(from)) return SetItemNull(to, true);
    if (HoldsObjects()) return SetItemValue(to, GetItemValue(from));
    SetItem(to, Slot(from), size_t(form_.ItemSize));
    if (!lengths_.empty()) lengths_[to] = lengths_[from];
}

void TOraParamDesc::ChooseDataType(const TVariant& value) {
    switch (value.Type()) {
        case TVariantType::Int8:
        case TVariantType::Int16:
        case TVariantType::Int32:
        case TVariantType::UInt8:
        case TVariantType::UInt16: return SetDataType(fdtInt32);
        case TVariantType::UInt32:
        case TVariantType::Int64: return SetDataType(fdtInt64);
        case TVariantType::UInt64: return SetDataType(fdtUInt64);
        case TVariantType::Single:
        case TVariantType::Double:
        case TVariantType::Currency: return SetDataType(fdtFloat);
        case TVariantType::Date: return SetDataType(fdtDateTime);
        case TVariantType::Text: return SetDataType(fdtString);
        case TVariantType::WideText: return SetDataType(fdtWideString);
        default: throw EConvertError("Unknown data type");
    }
}

}  // namespace lumaris
