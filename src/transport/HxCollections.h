// Lists that the settings of ssh/ are made of.
#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <vector>

#include "base/HxErrors.h"
#include "transport/HxUtils.h"

namespace lumaris {

// A section of a stream that belongs to somebody else.
struct THxStreamInfo {
    std::iostream* Stream = nullptr;
    int64_t Position = 0;
    int64_t Size = 0;
};

// A list that is also one text, "aes128-ctr,aes256-ctr". TItem has
//   std::string GetAsString() const;
//   void SetAsString(std::string_view text);
template <class TItem>
class THxCollection {
public:
    THxCollection() = default;
    // Copies have the items of the original, and a handler of their own.
    THxCollection(const THxCollection& other) : items_(other.items_) {}
    THxCollection& operator=(const THxCollection& other) {
        items_ = other.items_;
        Changed();
        return *this;
    }

    std::function<void()> OnChanged;

    size_t Count() const { return items_.size(); }
    const TItem& operator[](size_t index) const { return items_[index]; }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }

    void Add(TItem item) {
        items_.push_back(std::move(item));
        Changed();
    }
    void Clear() {
        items_.clear();
        Changed();
    }

    std::string GetAsString() const {
        std::string text;
        for (const TItem& item : items_) text += (&item == items_.data() ? "" : ",") + item.GetAsString();
        return text;
    }
    // Blanks around the items and empty ones don't count. The list stays as it is when an
    // item refuses its text.
    void SetAsString(std::string_view text) {
        if (text == GetAsString()) return;
        std::vector<TItem> items;
        for (const std::string& piece : SplitToStrings(text, ',', true)) items.emplace_back().SetAsString(piece);
        items_ = std::move(items);
        Changed();
    }

private:
    void Changed() {
        if (OnChanged) OnChanged();
    }

    std::vector<TItem> items_;
};

// Owns objects of a family of classes; a copy of the list has copies of them. T has
//   virtual std::unique_ptr<T> Clone() const;
template <class T>
class THxPersistentObjectList {
public:
    THxPersistentObjectList() = default;
    THxPersistentObjectList(THxPersistentObjectList&&) = default;
    THxPersistentObjectList(const THxPersistentObjectList& other) {
        for (auto& item : other.items_) items_.push_back(item->Clone());
    }
    THxPersistentObjectList& operator=(THxPersistentObjectList other) {
        items_.swap(other.items_);
        return *this;
    }

    size_t Count() const { return items_.size(); }
    T& operator[](size_t index) const { return *items_[index]; }

    void Add(std::unique_ptr<T> item) { Insert(Count(), std::move(item)); }
    // REQUIRES: index <= Count()
    void Insert(size_t index, std::unique_ptr<T> item) {
        if (!item) throw EHxError(heInvalidInputArgs);
        items_.insert(items_.begin() + ptrdiff_t(index), std::move(item));
    }
    void Delete(size_t index) { items_.erase(items_.begin() + ptrdiff_t(index)); }
    void Clear() { items_.clear(); }

private:
    std::vector<std::unique_ptr<T>> items_;
};

}  // namespace lumaris
