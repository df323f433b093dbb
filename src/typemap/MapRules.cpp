/*
 * Keeps the registry of database types and the ordered rules that map columns to other data types.
 * AddRule checks a rule against the registry, so the types must be registered before the rules
 * that name them. The two searches then return the first match in list order, one by column name
 * and one by type alone.
 */
#include "typemap/MapRules.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

TDBTypeInfos& TDBTypeInfos::Instance() {
    static TDBTypeInfos infos;
    return infos;
}

void TDBTypeInfos::AddTypeInfo(uint16_t dbType, std::string_view name, bool lengthAllowed, bool scaleAllowed) {
    if (!FindTypeInfo(dbType))
        infos_.push_back(
            std::make_unique<TDBTypeInfo>(TDBTypeInfo{dbType, std::string(name), lengthAllowed, scaleAllowed}));
}

// The pointer stays valid while types are added, as the vector holds pointers to the entries.
const TDBTypeInfo* TDBTypeInfos::FindTypeInfo(uint16_t dbType) const {
    for (const auto& info : infos_)
        if (info->DBType == dbType) return info.get();
    return nullptr;
}

namespace {

// What is wrong with a rule, or nothing.
std::string RuleFault(const TQVMapRule& rule) {
    // Without a type the bounds are not checked here, and FindRuleByFieldName doesn't apply them
    // either.
    if (rule.DBType == 0) return rule.FieldName.empty() ? "Database type is not defined" : "";
    const TDBTypeInfo* info = TDBTypeInfos::Instance().FindTypeInfo(rule.DBType);
    if (!info) return Format("Unsupported database type: %s", rule.DBType);
    if (!info->LengthAllowed && (rule.Bounds.LengthMin != -1 || rule.Bounds.LengthMax != -1))
        return Format("Length can't be specified for the \"%s\" database type", info->DBTypeName);
    if (!info->ScaleAllowed && (rule.Bounds.ScaleMin != -1 || rule.Bounds.ScaleMax != -1))
        return Format("Scale can't be specified for the \"%s\" database type", info->DBTypeName);
    return "";
}

}  // namespace

TQVMapRule* TQVMapRules::AddRule(TQVMapRule rule) {
    std::string fault = RuleFault(rule);
    if (!fault.empty()) {
        if (IgnoreInvalidRules) return nullptr;
        throw EInvalidDBTypeMapping(fault);
    }
    // Reached after the check, so a refused rule leaves the list and its revision as they were.
    ++revision_;
    return rules_.emplace_back(std::make_unique<TQVMapRule>(std::move(rule))).get();
}

void TQVMapRules::Move(size_t from, size_t to) {
    ++revision_;
    auto rule = std::move(rules_.at(from));
    rules_.erase(rules_.begin() + from);
    // `to` counts after the removal and is limited to the end: with A, B, C, Move(0, 1) gives B,
    // A, C.
    rules_.insert(rules_.begin() + std::min(to, rules_.size()), std::move(rule));
}

const TQVMapRule* TQVMapRules::FindRuleByFieldName(std::string_view fieldName, uint16_t dbType, int32_t length,
                                                   int32_t scale) const {
    for (const auto& rule : rules_) {
        if (rule->FieldName.empty() || !SameName(rule->FieldName, fieldName)) continue;
        if (rule->DBType == 0 || (rule->DBType == dbType && rule->Bounds.Admits(length, scale))) return rule.get();
    }
    return nullptr;
}

const TQVMapRule* TQVMapRules::FindRuleByDBType(uint16_t dbType, int32_t length, int32_t scale) const {
    for (const auto& rule : rules_)
        if (rule->FieldName.empty() && rule->DBType == dbType && rule->Bounds.Admits(length, scale)) return rule.get();
    return nullptr;
}

}  // namespace lumaris
