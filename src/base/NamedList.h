// Names with values in the order of their arrival: HTTP headers, parameters. Names that
// differ only in the case of ASCII letters are the same.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

template <class V>
class TNamedList {
public:
    using TItem = std::pair<std::string, V>;

    virtual ~TNamedList() = default;

    // Appends, also when the name is there already. A sorted list keeps its order, and
    // refuses such a name with EError.
    void Add(std::string_view name, V value) {
        auto place = sorted_ ? LowerBound(name) : items_.end();
        if (sorted_ && Matches(place, name)) throw EError(Format("String \"%s\" is already in the list", name));
        CheckItem(name, value);
        items_.emplace(place, name, std::move(value));
        Change();
    }
    // Changes the first item of that name, or adds one.
    void Set(std::string_view name, V value) {
        V* old = Find(name);
        if (!old) return Add(name, std::move(value));
        CheckItem(name, value);
        *old = std::move(value);
        Change();
    }
    // Removes the first item of that name; false when there is none.
    bool Remove(std::string_view name) {
        auto found = Position(name);
        if (found == items_.end()) return false;
        items_.erase(found);
        Change();
        return true;
    }
    void Clear() {
        items_.clear();
        Change();
    }
    // By name, for good: look-ups are quick from then on.
    void Sort() {
        std::stable_sort(items_.begin(), items_.end(),
                         [](const TItem& a, const TItem& b) { return CompareNoCase(a.first, b.first) < 0; });
        sorted_ = true;
    }

    // All changes between the two count as one.
    void BeginUpdate() { ++updates_; }
    void EndUpdate() {
        --updates_;
        Change();
    }

    // The first value of that name, or null.
    V* Find(std::string_view name) {
        auto found = Position(name);
        return found == items_.end() ? nullptr : &found->second;
    }
    const V* Find(std::string_view name) const { return const_cast<TNamedList*>(this)->Find(name); }
    V Get(std::string_view name) const {
        const V* value = Find(name);
        return value ? *value : V{};
    }

    size_t Count() const { return items_.size(); }
    const TItem& operator[](size_t index) const { return items_[index]; }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }

protected:
    // Raises for what the list doesn't take.
    virtual void CheckItem(std::string_view, const V&) const {}
    // Follows every change.
    virtual void Changed() {}

private:
    using TPosition = typename std::vector<TItem>::iterator;

    void Change() {
        if (updates_ == 0) Changed();
    }
    bool Matches(TPosition item, std::string_view name) const {
        return item != items_.end() && SameText(item->first, name);
    }
    TPosition LowerBound(std::string_view name) {
        return std::lower_bound(items_.begin(), items_.end(), name, [](const TItem& item, std::string_view wanted) {
            return CompareNoCase(item.first, wanted) < 0;
        });
    }
    TPosition Position(std::string_view name) {
        if (!sorted_)
            return std::find_if(items_.begin(), items_.end(),
                                [&](const TItem& item) { return SameText(item.first, name); });
        TPosition found = LowerBound(name);
        return Matches(found, name) ? found : items_.end();
    }

    std::vector<TItem> items_;
    bool sorted_ = false;
    int updates_ = 0;
};

}  // namespace lumaris
