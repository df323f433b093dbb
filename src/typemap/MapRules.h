// Rules that present a column as another data type, and the database types that they
// may name.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "typemap/ConverterManager.h"

namespace lumaris {

// A database type as its server names it. Codes are grouped by hundreds: Oracle's are
// 101 to 153.
struct TDBTypeInfo {
    uint16_t DBType = 0;
    std::string DBTypeName;
    bool LengthAllowed = false;  // rules may bound the length
    bool ScaleAllowed = false;   // rules may bound the scale
};

// The database types of the process. Drivers add theirs while the system starts;
// afterwards the registry is only read.
class TDBTypeInfos {
public:
    static TDBTypeInfos& Instance();

    // A code that is there already keeps its first entry.
    void AddTypeInfo(uint16_t dbType, std::string_view name, bool lengthAllowed, bool scaleAllowed);
    const TDBTypeInfo* FindTypeInfo(uint16_t dbType) const;
    size_t Count() const { return infos_.size(); }

private:
    std::vector<std::unique_ptr<TDBTypeInfo>> infos_;
};

struct TQVMapRule {
    std::string FieldName = {};  // the column it applies to; empty: any
    uint16_t DBType = 0;         // 0: any, which takes a FieldName
    TDBTypeBounds Bounds = {};
    uint16_t DataType = 0;     // what the column is presented as
    int32_t FieldLength = -1;  // -1: computed, or the column's own
    int32_t FieldScale = -1;
    bool IgnoreErrors = false;  // a value that doesn't convert is cut or replaced
    std::string Format = {};    // of date and time texts
};

// An ordered list of rules: the first one that fits a column wins.
class TQVMapRules {
public:
    bool Enabled = true;
    bool IgnoreInvalidRules = false;  // drops a wrong rule without a word

    // Checks the rule against the registry and appends it; null when it was dropped.
    // A wrong rule raises EInvalidDBTypeMapping.
    TQVMapRule* AddRule(TQVMapRule rule);
    void Clear() {
        rules_.clear();
        ++revision_;
    }
    size_t Count() const { return rules_.size(); }
    uint32_t Revision() const { return revision_; }  // grows with every change of the list
    TQVMapRule& operator[](size_t index) { return *rules_.at(index); }
    const TQVMapRule& operator[](size_t index) const { return *rules_.at(index); }
    // Moves a rule; the others keep their order.
    void Move(size_t from, size_t to);

    // The first rule for the column's name (letter case aside), or for its type only.
    const TQVMapRule* FindRuleByFieldName(std::string_view fieldName, uint16_t dbType, int32_t length,
                                          int32_t scale) const;
    const TQVMapRule* FindRuleByDBType(uint16_t dbType, int32_t length, int32_t scale) const;

private:
    std::vector<std::unique_ptr<TQVMapRule>> rules_;
    uint32_t revision_ = 0;
};

}  // namespace lumaris
