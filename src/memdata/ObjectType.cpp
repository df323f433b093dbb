/*
 * Resolves attribute paths against object types and writes resolved paths back as text.
 * FindAttributePath does the walk, one step per name or index, and reports failure as an empty
 * result. FindAttribute keeps only the last step, and the two ByName lookups turn the failure into
 * an EError. AttributeByName goes through the virtual FindAttribute, so an override there changes
 * its answers but not those of AttributePathByName.
 */
#include "memdata/ObjectType.h"

#include "base/Text.h"

namespace lumaris {
namespace {

constexpr std::string_view AttributeNotFound = "Attribute %s not found";

const TAttribute* Find(const TObjectType& type, std::string_view name) {
    for (const auto& attribute : type.Attributes)
        if (SameName(attribute->Name, name)) return attribute.get();
    return nullptr;
}

}  // namespace

TAttributePath TObjectType::FindAttributePath(std::string_view path) const {
    TAttributePath steps;
    const TObjectType* type = this;
    for (bool more = true; more;) {
        // The step before had no type of its own, so nothing can follow it; the steps found so far
        // are dropped.
        if (!type) return {};
        while (!path.empty() && uint8_t(path.front()) < 33) path.remove_prefix(1);

        TAttributeStep step;
        std::string_view name;
        if (path.starts_with('[')) {
            const size_t end = path.find(']');
            int64_t index;
            if (end == path.npos || !TryToInt64(path.substr(1, end - 1), index) || index < 0 || index > INT32_MAX)
                return {};
            step.Index = int32_t(index);
            name = "ELEMENT";
            path.remove_prefix(end + 1);
            more = !path.empty();
            if (path.starts_with('.')) path.remove_prefix(1);
        } else {
            const size_t end = path.find_first_of(".[");
            more = end != path.npos;
            name = path.substr(0, end);
            // A dot is consumed, but a bracket stays for the next turn: PHONES[2] leaves [2],
            // which becomes a second step, ELEMENT with Index 2.
            path.remove_prefix(more ? end + (path[end] == '.') : path.size());
        }
        step.Attribute = Find(*type, name);
        if (!step.Attribute) return {};
        steps.push_back(step);
        type = step.Attribute->ObjectType.Get();
    }
    return steps;
}

const TAttribute* TObjectType::FindAttribute(std::string_view path) const {
    const TAttributePath steps = FindAttributePath(path);
    return steps.empty() ? nullptr : steps.back().Attribute;
}

const TAttribute& TObjectType::AttributeByName(std::string_view path) const {
    if (const TAttribute* attribute = FindAttribute(path)) return *attribute;
    throw EError(Format(AttributeNotFound, path));
}

TAttributePath TObjectType::AttributePathByName(std::string_view path) const {
    TAttributePath steps = FindAttributePath(path);
    if (steps.empty()) throw EError(Format(AttributeNotFound, path));
    return steps;
}

// An element step writes only its index, so ELEMENT never shows: with `first` 1, ADDRESS.PHONES[2]
// gives PHONES[2].
std::string ToText(const TAttributePath& path, size_t first) {
    std::string text;
    for (size_t i = first; i < path.size(); ++i) {
        if (path[i].Index >= 0) {
            text += "[" + std::to_string(path[i].Index) + "]";
        } else {
            if (i > first) text += ".";
            text += path[i].Attribute->Name;
        }
    }
    return text;
}

}  // namespace lumaris
