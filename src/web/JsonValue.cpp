/*
 * Copies, compares, assigns and searches the tree of JSON values. Holders own their parts, and
 * Hold writes the holder into a part when it is added; Path follows these links upwards. Path and
 * FindValue both see the parts through VisitParts, where an object shows the values of its members
 * directly, without the pairs between. Copies clone their parts and start without a parent.
 */
#include "web/JsonValue.h"

#include <algorithm>

#include "base/Text.h"
#include "web/JsonWriter.h"

namespace lumaris {

std::string_view ClassNameOfTag(TQVJSONTag tag) {
    // Indexed by the tag, so the order must be that of TQVJSONTag. Tags without a class of their
    // own, such as jtComma, have "".
    static constexpr std::string_view names[] = {
        "TQVJSONValue",
        "TQVJSONObject",
        "",
        "TQVJSONPair",
        "TQVJSONArray",
        "",
        "TQVJSONString",
        "TQVJSONNumber",
        "TQVJSONBoolean",
        "TQVJSONNull",
        "",
        "",
        "TQVJSONObjectId",
        "TQVJSONInt32",
        "TQVJSONInt64",
        "TQVJSONDateTime",
        "TQVJSONJavaCode",
        "TQVJSONUndefined",
        "TQVJSONJavaScopeCode",
        "TQVJSONRegex",
        "TQVJSONTimestamp",
        "TQVJSONBinary",
        "TQVJSONDouble",
        "TQVJSONBytes",
        "TQVJSONMinKey",
        "TQVJSONMaxKey",
        "TQVJSONDBPointer",
        "TQVJSONDecimal128",
    };
    return tag < std::size(names) ? names[tag] : "";
}

std::string TQVJSONValue::GetAsString() const { return ToJSONText(*this); }

std::string TQVJSONValue::Path() const {
    if (!parent_ || tag_ == jtPair) return {};
    std::string key;
    // A value doesn't store its key, so the holder's parts are searched for this very object.
    // Indexes are therefore current even after elements were removed.
    parent_->VisitParts([&](std::string_view partKey, TQVJSONValue& part) {
        if (&part != this) return false;
        key = partKey;
        return true;
    });
    // A pair adds no step to the path, so the way up goes on from the object that holds it. For
    // the 2 in {"a":{"b":[1,2]}} the steps are "1", "b", "a", which gives "a.b.1".
    const TQVJSONValue* holder = parent_->tag_ == jtPair ? parent_->parent_ : parent_;
    std::string path = holder ? holder->Path() : "";
    return path.empty() ? key : path + "." + key;
}

TQVJSONValue* TQVJSONValue::FindValue(std::string_view path) {
    std::string own = Path();
    if (own.empty()) return Find(*this, path, &path);
    // Paths count from the root. Below "a", the text "a.b" leaves "b" to follow; the text "b"
    // alone can only be found as a name.
    if (path.size() <= own.size() || path[own.size()] != '.' || !SameText(path.substr(0, own.size()), own))
        return Find(*this, path, nullptr);
    std::string_view rest = path.substr(own.size() + 1);
    return Find(*this, path, &rest);
}

// `rest` is what remains of the path behind that of `where`, or null when the two differ.
TQVJSONValue* TQVJSONValue::Find(const TQVJSONValue& where, std::string_view name, const std::string_view* rest) {
    TQVJSONValue* found = nullptr;
    // Array indexes and fixed keys such as "code" are matched by path only, never by name.
    bool named = where.tag_ == jtObject || where.tag_ == jtPair;
    where.VisitParts([&](std::string_view key, TQVJSONValue& part) {
        bool leadsThere = rest && rest->size() >= key.size() && SameText(rest->substr(0, key.size()), key);
        // A match by path or by name ends the search, whichever comes first. A deeper member of an
        // earlier part therefore wins over a later part.
        if ((leadsThere && rest->size() == key.size()) || (named && SameText(key, name))) {
            found = &part;
        } else if (leadsThere && (*rest)[key.size()] == '.') {
            // With "a.b.1" left, the key "a" passes on "b.1". The point must follow directly, so a
            // key "a" doesn't lead to "ab".
            std::string_view further = rest->substr(key.size() + 1);
            found = Find(part, name, &further);
        } else {
            // The path doesn't lead through this part, but the name may still turn up in it.
            found = Find(part, name, nullptr);
        }
        return found != nullptr;
    });
    return found;
}

TQVJSONPair::TQVJSONPair(std::string name, TJSONValueRef value) : TQVJSONValue(jtPair), Name(std::move(name)) {
    SetValue(std::move(value));
}

TQVJSONPair::TQVJSONPair(const TQVJSONPair& other) : TQVJSONValue(other), Name(other.Name) {
    SetValue(other.value_->Clone());
}

void TQVJSONPair::SetValue(TJSONValueRef value) {
    // Refusing null here is what lets the other methods use value_ without a test. The old value
    // is destroyed, and references to it end with it.
    if (!value) throw JSONException("Invalid value");
    value_ = std::move(value);
    Hold(*value_);
}

void TQVJSONPair::Assign(const TQVJSONValue& source) {
    // A source of another class makes the cast throw std::bad_cast.
    auto& other = dynamic_cast<const TQVJSONPair&>(source);
    Name = other.Name;
    value_->Assign(*other.value_);
}

bool TQVJSONPair::IsEqual(const TQVJSONValue& other) const {
    if (other.Tag() != jtPair) return false;
    auto& pair = static_cast<const TQVJSONPair&>(other);
    // Names must agree in case here, unlike in GetPair.
    return pair.Name == Name && value_->IsEqual(*pair.value_);
}

TQVJSONObject::TQVJSONObject(const TQVJSONObject& other) : TQVJSONValue(other) {
    pairs_.reserve(other.pairs_.size());
    for (auto& pair : other.pairs_) AddPair(std::make_unique<TQVJSONPair>(*pair));
}

TQVJSONPair& TQVJSONObject::AddPair(std::unique_ptr<TQVJSONPair> pair) {
    if (!pair) throw JSONException("Invalid value");
    // The pair itself stays in place when the vector grows, so the returned reference remains
    // valid until the pair is removed. A name that exists already is added again, and GetPair then
    // finds the first.
    Hold(*pair);
    pairs_.push_back(std::move(pair));
    return *pairs_.back();
}

void TQVJSONObject::RemovePair(const TQVJSONPair& pair) {
    // Goes by identity, not by name or contents. The pair is destroyed, so the argument must not
    // be used afterwards.
    std::erase_if(pairs_, [&](auto& item) { return item.get() == &pair; });
}

TQVJSONPair* TQVJSONObject::GetPair(std::string_view name) const {
    for (auto& pair : pairs_) {
        if (SameText(pair->Name, name)) return pair.get();
    }
    return nullptr;
}

void TQVJSONObject::Assign(const TQVJSONValue& source) {
    auto& other = dynamic_cast<const TQVJSONObject&>(source);
    for (auto& pair : pairs_) {
        // Values of different kinds under one name can throw midway; the pairs before them have
        // then been changed already.
        if (auto* match = other.GetPair(pair->Name)) pair->Assign(*match);
    }
}

bool TQVJSONObject::IsEqual(const TQVJSONValue& other) const {
    if (other.Tag() != jtObject) return false;
    auto& pairs = static_cast<const TQVJSONObject&>(other).pairs_;
    // The order of the members counts: {"a":1,"b":2} differs from {"b":2,"a":1}. Different lengths
    // are unequal too.
    return std::equal(pairs_.begin(), pairs_.end(), pairs.begin(), pairs.end(),
                      [](auto& a, auto& b) { return a->IsEqual(*b); });
}

bool TQVJSONObject::VisitParts(const TVisitor& visitor) const {
    return std::any_of(pairs_.begin(), pairs_.end(), [&](auto& pair) { return visitor(pair->Name, pair->Value()); });
}

TQVJSONArray::TQVJSONArray(const TQVJSONArray& other) : TQVJSONValue(other) {
    elements_.reserve(other.elements_.size());
    // AddElement makes this array the parent of the clones, which a plain copy of the pointers
    // couldn't do.
    for (auto& element : other.elements_) AddElement(element->Clone());
}

size_t TQVJSONArray::AddElement(TJSONValueRef value) {
    if (!value) throw JSONException("Invalid value");
    Hold(*value);
    elements_.push_back(std::move(value));
    return elements_.size() - 1;
}

void TQVJSONArray::RemoveElement(const TQVJSONValue& value) {
    // Destroys the element; those behind it move down by one index.
    std::erase_if(elements_, [&](auto& item) { return item.get() == &value; });
}

void TQVJSONArray::Assign(const TQVJSONValue& source) {
    auto& other = dynamic_cast<const TQVJSONArray&>(source);
    // Only indexes that both arrays have are assigned; further elements here keep their values.
    for (size_t i = 0; i < std::min(Count(), other.Count()); ++i) elements_[i]->Assign(other[i]);
}

bool TQVJSONArray::IsEqual(const TQVJSONValue& other) const {
    if (other.Tag() != jtArray) return false;
    auto& elements = static_cast<const TQVJSONArray&>(other).elements_;
    return std::equal(elements_.begin(), elements_.end(), elements.begin(), elements.end(),
                      [](auto& a, auto& b) { return a->IsEqual(*b); });
}

bool TQVJSONArray::VisitParts(const TVisitor& visitor) const {
    for (size_t i = 0; i < elements_.size(); ++i) {
        // The key is a temporary string that ends with the call, so a visitor has to copy it to
        // keep it, as Path does.
        if (visitor(std::to_string(i), *elements_[i])) return true;
    }
    return false;
}

}  // namespace lumaris
