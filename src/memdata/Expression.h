// Expressions over the fields of a record set: filters, constraints, computed fields.
//
//     PRICE * QTY > 100 AND NOT (NAME LIKE 'A%' OR [Order Date] IS NULL)
//
// From the loosest to the tightest: OR; AND; NOT; one comparison (= <> < > <= >= LIKE,
// IN, BETWEEN, IS NULL and their NOT forms); + -; * /. Functions: LOWER UPPER TRIM
// TRIMLEFT TRIMRIGHT SUBSTR YEAR MONTH DAY HOUR MINUTE SECOND DATE TIME; GETDATE is the
// current time. A name that is no field raises EError "Field %s not found".
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "base/Variant.h"
#include "memdata/FieldDesc.h"

namespace lumaris {

class TData;

enum TExpressionType : uint8_t {
    ntEqual,
    ntMore,
    ntLess,
    ntMoreEqual,
    ntLessEqual,
    ntNoEqual,
    ntLike,
    ntNotLike,
    ntIn,
    ntNotIn,
    ntAnd,
    ntOr,
    ntNot,
    ntPlus,
    ntMinus,
    ntMul,
    ntDiv,
    ntField,
    ntValue,
    ntLower,
    ntUpper,
    ntTrim,
    ntTrimLeft,
    ntTrimRight,
    ntSubstring,
    ntYear,
    ntMonth,
    ntDay,
    ntHour,
    ntMinute,
    ntSecond,
    ntDate,
    ntTime,
};

struct TExpressionNode {
    TExpressionType NodeType;
    const TExpressionNode* LeftOperand = nullptr;  // of a function: its first argument
    const TExpressionNode* RightOperand = nullptr;
    const TFieldDesc* FieldDesc = nullptr;               // of ntField
    TVariant Value = {};                                 // of ntValue; a list for IN is an array
    std::vector<const TExpressionNode*> Arguments = {};  // all of AND and OR; the further ones of a function
    int Depth = 1;                                       // of the tree below
};

// A text and, once parsed, its tree.
class TCondition {
public:
    TCondition(const TData& data, std::string_view text) : Text(text), data_(data) {}
    virtual ~TCondition() = default;
    TCondition(const TCondition&) = delete;
    TCondition& operator=(const TCondition&) = delete;

    std::string Text;

    // Builds the tree. On an error there is none, as for an empty text.
    void Parse();
    virtual void Clear();
    const TExpressionNode* Root() const { return root_; }
    // Some field of the expression is calculated.
    bool UsesCalcFields() const { return usesCalcFields_; }

protected:
    // What a malformed text raises.
    virtual std::string_view ErrorText() const = 0;
    virtual const TFieldDesc* GetField(std::string_view name);

    const TData& data_;

private:
    friend class TExpressionParser;

    std::deque<TExpressionNode> nodes_;  // a node may be an operand twice
    const TExpressionNode* root_ = nullptr;
    bool usesCalcFields_ = false;
};

class TFilter final : public TCondition {
public:
    using TCondition::TCondition;

private:
    std::string_view ErrorText() const override { return "Illegal filter expression"; }
};

class TAggregateExpression final : public TCondition {
public:
    using TCondition::TCondition;

private:
    std::string_view ErrorText() const override { return "Illegal aggregate expression"; }
};

class TInternalCalcExpression final : public TCondition {
public:
    using TCondition::TCondition;

private:
    std::string_view ErrorText() const override { return "Illegal internal calc expression"; }
};

// What every record, or every value of a field, must fulfil.
class TConstraint : public TCondition {
public:
    TConstraint(const TData& data, std::string_view text, std::string_view errorMessage)
        : TCondition(data, text), ErrorMessage(errorMessage) {}

    std::string ErrorMessage;

private:
    std::string_view ErrorText() const override { return "Illegal constraint expression"; }
};

// In the text any one name that is no field stands for the field itself: "VALUE > 0".
class TFieldConstraint final : public TConstraint {
public:
    TFieldConstraint(const TData& data, std::string_view text, std::string_view errorMessage, const TFieldDesc& field)
        : TConstraint(data, text, errorMessage), field_(field) {}

    void Clear() override;
    bool UsesOtherFields() const { return usesOtherFields_; }

private:
    const TFieldDesc* GetField(std::string_view name) override;

    const TFieldDesc& field_;
    std::string placeholderName_;
    bool usesOtherFields_ = false;
};

}  // namespace lumaris
