// Names with values in the order of their arrival: HTTP headers, parameters. Names that
// differ only in the case of ASCII letters are the same.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/Text.h"

namespace lumaris {

template <class V>
class TNamedList {
public:
    using TItem = std::pair<std::string, V>;

    virtual ~TNamedList() = default;

    // Appends, also when the name is there already.
    void Add(std::string_view name, V value) {
        CheckItem(name, value);
        items_.emplace_back(name, std::move(value));
    }
    // Changes the first item of that name, or appends one.
    void Set(std::string_view name, V value) {
        V* old = Find(name);
        if (!old) return Add(name, std::move(value));
        CheckItem(name, value);
        *old = std::move(value);
    }
    // Removes the first item of that name; false when there is none.
    bool Remove(std::string_view name) {
        auto found = Position(name);
        if (found == items_.end()) return false;
        items_.erase(found);
        return true;
    }
    void Clear() { items_.clear(); }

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

private:
    auto Position(std::string_view name) {
        return std::find_if(items_.begin(), items_.end(), [&](const TItem& item) { return SameText(item.first, name); });
    }

    std::vector<TItem> items_;
};

}  // namespace lumaris
