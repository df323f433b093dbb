/*
 * Keeps the column descriptors of a record set in list order and looks them up by name or by their
 * number in the source. Setting a data type also refreshes the flags that the type rules derive
 * from it, so the two change together. Lookups are linear scans in which the first match wins.
 * Making names unique changes only top-level names and leaves attributes alone.
 */
#include "memdata/FieldDesc.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "base/Text.h"

namespace lumaris {

void TFieldDesc::SetDataType(uint16_t dataType) {
    DataType = dataType;
    IsBlob = Rules.IsBlobDataType(dataType);
    IsComplex = Rules.IsObjectDataType(dataType);
    IsSharedObject = Rules.IsComplexDataType(dataType);
    IsByRef = Rules.IsPointerDataType(dataType);
    HasValueLen = Rules.HasValueLen(dataType);
}

void TFieldDesc::Assign(const TFieldDesc& source) {
    Name = source.Name;
    ActualName = source.ActualName;
    SetDataType(source.DataType);
    SetSubDataType(source.SubDataType);
    Length = source.Length;
    Scale = source.Scale;
    Size = source.Size;
    Offset = source.Offset;
    DataOffset = source.DataOffset;
    NullOffset = source.NullOffset;
    Required = source.Required;
    FieldNo = source.FieldNo;
    // SetDataType above derived these flags from this field's own Rules; the source's flags
    // replace them, so the copy matches the source even where the two rule sets differ.
    IsBlob = source.IsBlob;
    IsComplex = source.IsComplex;
    IsSharedObject = source.IsSharedObject;
    IsByRef = source.IsByRef;
    HasValueLen = source.HasValueLen;
}

TFieldDesc& TFieldDescs::Add(std::unique_ptr<TFieldDesc> field) {
    fields_.push_back(std::move(field));
    return *fields_.back();
}

TFieldDesc* TFieldDescs::FindField(std::string_view name) const {
    for (const auto& field : fields_)
        if (!field->HasParent() && SameName(field->Name, name)) return field.get();
    // A second pass, so that a top-level name wins even over an attribute or ActualName that
    // stands earlier in the list.
    for (const auto& field : fields_)
        if ((field->HasParent() && SameName(field->Name, name)) || SameName(field->ActualName, name))
            return field.get();
    return nullptr;
}

TFieldDesc& TFieldDescs::FieldByName(std::string_view name) const {
    if (TFieldDesc* field = FindField(name)) return *field;
    throw EError(Format("Field %s not found", name));
}

TFieldDesc* TFieldDescs::FindFieldByActualFieldNo(int32_t number) const {
    for (const auto& field : fields_)
        if (field->ActualFieldNo == number) return field.get();
    return nullptr;
}

void TFieldDescs::MakeNamesUnique() {
    std::vector<std::string> names;
    names.reserve(fields_.size());
    for (const auto& field : fields_)
        if (!field->HasParent()) names.push_back(FoldedName(field->Name));
    std::sort(names.begin(), names.end());
    // Empty names sort first, so looking at names[0] is enough to find one.
    if (std::adjacent_find(names.begin(), names.end()) == names.end() && (names.empty() || !names[0].empty())) return;

    // Holds every original name up front, so a new name cannot take one that a later field already
    // has: A, A, A_1 become A, A_2, A_1.
    std::unordered_set<std::string> taken(names.begin(), names.end());
    std::unordered_set<std::string> seen;
    std::unordered_map<std::string, int> nextNumber;  // from 1; an empty name begins with 0
    for (const auto& field : fields_) {
        if (field->HasParent()) continue;
        const std::string name = FoldedName(field->Name);
        if (!name.empty() && seen.insert(name).second) continue;
        int& number = nextNumber.try_emplace(name, name.empty() ? 0 : 1).first->second;
        std::string suffix;
        do suffix = "_" + std::to_string(number++);
        while (!taken.insert(name + suffix).second);
        field->Name += suffix;
    }
}

}  // namespace lumaris
