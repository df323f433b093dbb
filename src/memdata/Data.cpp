// Life, fields and layout. Values are in FieldValues.cpp and FieldVariants.cpp, what
// slots hold by address in RecordValues.cpp, comparison in Comparison.cpp, filters in
// Evaluation.cpp.
#include "memdata/Data.h"

#include <algorithm>

#include "memdata/Expression.h"

namespace lumaris {

TRecordBuffer::TRecordBuffer(const TData& data) : bytes_(size_t(data.RecordSize()) + data.CalcRecordSize()) {}

TData::TData(const TTypeRules& rules)
    : rules_(rules), fieldDescs_(std::make_shared<TFieldDescs>()), stringHeap_(std::make_shared<TStringHeap>()) {}

TData::~TData() {
    for (TData* view : attachedDatas_) view->parent_ = nullptr;
    if (parent_) std::erase(parent_->attachedDatas_, this);
}

void TData::Prepare() {
    InternalPrepare();
    prepared_ = true;
}

void TData::Unprepare() {
    if (!prepared_ || parent_) return;
    prepared_ = false;
    if (AutoInitFields) ClearFields();
    InternalUnprepare();
}

void TData::Open() {
    if (active_) return;
    try {
        InitData();
        InternalOpen(false);
        if (filter_) {
            try {
                filter_->Parse();
            } catch (...) {
                InternalClose();
                throw;
            }
        }
    } catch (...) {
        FreeData();
        if (filter_) filter_->Clear();
        throw;
    }
    active_ = true;
}

void TData::Close() {
    TAllSteps steps;
    if (active_) {
        steps.Run([&] { CloseViews(); });
        steps.Run([&] { parent_ ? DetachFromData() : InternalClose(); });
    }
    active_ = false;
    FreeData();
    if (AutoInitFields && !prepared_) ClearFields();
    if (filter_) filter_->Clear();
    steps.RaiseFirst();
}

void TData::CloseViews() {
    TAllSteps steps;
    while (!attachedDatas_.empty()) {
        TData* view = attachedDatas_.back();
        const auto isThere = [&] { return !attachedDatas_.empty() && attachedDatas_.back() == view; };
        steps.Run([&] {
            if (view->OnParentClose) view->OnParentClose();
        });
        // The handler may leave the view open, but the records are about to go.
        if (isThere()) steps.Run([&] { view->Close(); });
        if (isThere()) steps.Run([&] { view->DetachFromData(); });
    }
    steps.RaiseFirst();
}

void TData::CloseAtEnd() noexcept {
    try {
        Close();
    } catch (...) {  // nobody is left to hear of it
    }
}

void TData::Reopen() {
    Close();
    Open();
}

void TData::InitData() { bof_ = eof_ = true; }

void TData::CreateInternalObjects() {
    fieldDescs_ = std::make_shared<TFieldDescs>();
    stringHeap_ = std::make_shared<TStringHeap>();
    filter_ = nullptr;
}

void TData::AttachToData(TData* source) {
    Close();
    if (!source) return;
    fieldDescs_ = source->fieldDescs_;
    stringHeap_ = source->stringHeap_;
    filter_ = source->filter_;
    prepared_ = source->prepared_;
    hasBlobFields_ = source->hasBlobFields_;
    hasComplexFields_ = source->hasComplexFields_;
    dataSize_ = source->dataSize_;
    recordSize_ = source->recordSize_;
    calcDataSize_ = source->calcDataSize_;
    calcRecordSize_ = source->calcRecordSize_;
    exprRecBuf_ = source->exprRecBuf_;
    bof_ = source->bof_;
    eof_ = source->eof_;
    parent_ = source;
    source->attachedDatas_.push_back(this);
}

void TData::DetachFromData() {
    if (!parent_) return;
    std::erase(parent_->attachedDatas_, this);
    parent_ = nullptr;
    prepared_ = false;
    CreateInternalObjects();
}

bool TData::HasFieldOfTypes(std::initializer_list<uint16_t> dataTypes) const {
    return std::ranges::any_of(FieldDescs(), [&](const auto& field) {
        return std::ranges::find(dataTypes, field->DataType) != dataTypes.end();
    });
}

void TData::InitFields() {
    InternalInitFields();
    InitRecordSize();
    LayOutCalculated();
    if (OnFieldsChanged) OnFieldsChanged();
}

void TData::ClearFields() {
    if (filter_) filter_->Clear();  // it points at fields
    fieldDescs_->Clear();
    if (OnFieldsChanged) OnFieldsChanged();
}

void TData::InternalInitFields() {
    if (AutoInitFields) {
        if (filter_) filter_->Clear();
        fieldDescs_->Clear();
        InternalInitFieldDescs();
        if (OnFieldDescsInitialized) OnFieldDescsInitialized();
        fieldDescs_->MakeNamesUnique();
    }
    hasBlobFields_ = hasComplexFields_ = false;
    for (const auto& field : *fieldDescs_) {
        hasBlobFields_ |= field->IsBlob;
        hasComplexFields_ |= field->IsByRef;
    }
}

void TData::InitObjectFields(const TObjectType& type, TFieldDesc* parent) {
    constexpr int32_t MaxElements = 100;
    const bool isArray = type.DataType != fdtObject && type.DataType != fdtTable;
    const int32_t count = isArray ? std::min(type.Size, MaxElements) : 1;
    for (const auto& attribute : type.Attributes) {
        for (int32_t i = 0; i < count; ++i) {
            TFieldDesc& field = fieldDescs_->Add(CreateFieldDesc());
            field.ParentField = parent;
            field.Name = isArray ? "[" + std::to_string(i) + "]" : attribute->Name;
            field.ActualName = !parent ? field.Name : parent->ActualName + (isArray ? "" : ".") + field.Name;
            field.SetDataType(attribute->DataType);
            field.Size = attribute->Size;
            field.Fixed = attribute->Fixed;
            field.Length = attribute->Length;
            field.FieldNo = int32_t(fieldDescs_->size());
            field.ObjectType = attribute->ObjectType;
            if (parent) field.ReadOnly = parent->ReadOnly;
            if ((field.DataType == fdtObject || field.DataType == fdtArray) && field.ObjectType)
                InitObjectFields(*field.ObjectType, &field);
        }
    }
}

namespace {

// Gives the field the next slot. Only UTF-16 text in the record is aligned.
void Place(TFieldDesc& field, int32_t start, int32_t& size) {
    if (field.DataType == fdtWideString && (start + size) % 2) ++size;
    field.Offset = start + size;
    field.DataOffset = field.Offset + (field.HasValueLen ? 2 : 0);
    size += field.Size;
}

}  // namespace

void TData::InitRecordSize() {
    dataSize_ = 0;
    for (const auto& field : *fieldDescs_)
        if (field->InRecord()) Place(*field, 0, dataSize_);
    int32_t flag = dataSize_;
    for (const auto& field : *fieldDescs_) {
        field->NullOffset = flag;
        flag += rules_.NullFlagSize;
    }
    recordSize_ = (flag + 1) & ~1;
}

void TData::LayOutCalculated() {
    calcDataSize_ = 0;
    int32_t count = 0;
    for (const auto& field : *fieldDescs_) {
        if (field->FieldDescKind != fdkCalculated) continue;
        Place(*field, recordSize_, calcDataSize_);
        field->ActualFieldNo = ++count;
    }
    for (const auto& field : *fieldDescs_)
        if (field->FieldDescKind == fdkCalculated)
            field->NullOffset = recordSize_ + calcDataSize_ + (field->ActualFieldNo - 1) * rules_.NullFlagSize;
    calcRecordSize_ = (calcDataSize_ + count * rules_.NullFlagSize + 1) & ~1;
}

bool TData::GetNull(const TFieldDesc& field, uint8_t* record) {
    if (field.HasParent()) return GetChildFieldIsNull(field, record);
    if (!field.IsNullIn(record)) return false;
    if (!field.IsBlob) return true;
    auto* blob = static_cast<TBlob*>(SlotObject(field.Value(record)));
    if (!blob || blob->GetSize() == 0) return true;
    SetNull(field, record, false);
    return false;
}

void TData::SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) {
    if (field.HasParent()) {
        if (isNull) PutChildField(field, record, nullptr, 0);
        return;
    }
    field.SetNullIn(record, isNull);
    if (isNull && field.IsBlob)
        if (auto* blob = static_cast<TBlob*>(SlotObject(field.Value(record)))) blob->Clear();
}

TRecBookmark TData::GetBookmark() {
    TRecBookmark bookmark;
    bookmark.Order = GetRecNo();
    return bookmark;
}

void TData::SetToBookmark(const TRecBookmark& bookmark) {
    if (bookmark.Order != -1) SetRecNo(bookmark.Order);
}

bool TData::BookmarkValid(const TRecBookmark* bookmark) { return bookmark && bookmark->Order != -1; }

int TData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) {
    if (!a || !b) return (b != nullptr) - (a != nullptr);
    return (a->Order > b->Order) - (a->Order < b->Order);
}

}  // namespace lumaris
