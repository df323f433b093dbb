// The life of a record set, its views and its position. Filters are in Evaluation.cpp.
#include "memdata/Data.h"

#include <algorithm>

#include "memdata/Expression.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {

TData::TData(const TTypeRules& rules) : TRecordFormat(rules) {}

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
    if (active_ || opening_) return;
    InitData();
    opening_ = true;
    try {
        InternalOpen(false);
        if (!opening_) return;  // a handler has closed it, and may have opened it again
        try {
            SettleRecords();
        } catch (...) {
            if (opening_) InternalClose();
            throw;
        }
        if (!opening_) return;
    } catch (...) {
        if (opening_) {
            opening_ = false;
            FreeData();
            if (filter_) filter_->Clear();
        }
        throw;
    }
    opening_ = false;
    active_ = true;
}

void TData::SettleRecords() {
    if (filter_) filter_->Parse();
}

void TData::Close() {
    TAllSteps steps;
    if (active_ || opening_) steps.Run([&] { CloseViews(); });
    // Before the rest, which may call a handler that closes the data too.
    const bool wasOpen = active_ || opening_;
    active_ = opening_ = false;
    if (wasOpen) steps.Run([&] { parent_ ? DetachFromData() : InternalClose(); });
    FreeData();
    if (filter_) filter_->Clear();
    if (AutoInitFields && !prepared_) ClearFields();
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
    OnFieldsChanged = nullptr;
    try {
        Close();
    } catch (...) {  // nobody is left to hear of it
    }
}

void TData::Reopen() {
    Close();
    Open();
}

void TData::InitData() {
    rows_.Renew();
    bof_ = eof_ = true;
}

void TData::CreateInternalObjects() {
    ResetFormat();
    filter_ = nullptr;
}

void TData::AttachToData(TData* source) {
    Close();
    if (!source) return;
    ShareFormat(*source);
    filter_ = source->filter_;
    prepared_ = source->prepared_;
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

void TData::InitFields() {
    InternalInitFields();
    LayOutFields();
    if (OnFieldsChanged) OnFieldsChanged();
}

void TData::ClearFields() {
    if (filter_) filter_->Clear();  // it points at fields
    if (fieldDescs_->empty()) return;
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
}

void TData::CopyRecordValues(const uint8_t* source) {
    PrepareRecordCopy(source);
    TRecordBuffer old(*this);
    GetRecord(old);
    TRecordBuffer copy(old);
    CreateComplexFields(copy, false);
    try {
        CopyComplexFields(source, copy, false);
        PutRecord(copy);
    } catch (...) {
        FreeComplexFields(copy, false);
        throw;
    }
    FreeComplexFields(old, false);
}

void TData::PostRecord(uint8_t* record) {
    TMeanwhile judging(oldValuesMode_, true);  // by the old contents of blobs

    TRecordBuffer old(*this);
    GetRecord(old);
    const TEpoch::TMark mark = rows_.Mark();
    UpdateRecord(record);
    if (!mark.IsCurrent()) return;
    CommitBlobs(record);
    FreeComplexFields(old, false);
}

void TData::CancelRecord(uint8_t* record) {
    CancelBlobs(record);
    FreeComplexFields(record, false);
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
