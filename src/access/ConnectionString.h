// Connection strings: "Name=value;Name=value" in, the properties of a connection out,
// and back.
//
// A value in double quotes is taken as it stands, with "" for a quote inside; without
// them it ends at the next ";" and loses the blanks around it. Names match without
// letter case.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/Variant.h"

namespace lumaris {

class EConnectionStringError : public EError {
public:
    using EError::EError;
};

// Parameters of a higher priority are applied, and written, before the others.
enum TConnectionStringParamPriority : uint8_t { ppLowest, ppLow, ppNormal, ppHigh, ppHighest };

enum TConnectionStringParamType : uint8_t { ptInteger, ptBoolean, ptString, ptEnum };

struct TConnectionStringParam {
    TConnectionStringParamPriority Priority = ppNormal;
    std::string_view Name = {};
    std::vector<std::string_view> Aliases = {};
    int PropCode = 0;
    TConnectionStringParamType DataType = ptString;
    TVariant DefaultValue = {};  // empty: none
    // The names of an enumeration's values, 0 on, and the prefix that may be left out
    // of them ("cm" of "cmSysDBA").
    std::span<const std::string_view> EnumNames = {};
    std::string_view EnumPrefix = {};
    // Other values that are as good as the default: they aren't written either.
    std::vector<TVariant> EquivalentDefaults = {};
};

// The table of parameters of one kind of connection. The values themselves live with
// the connection, behind two functions that take its property codes. Drivers derive,
// fill the table in their constructors and may treat some parameters in their own way.
class TConnectionStringBuilder {
public:
    using TGetProp = std::function<TVariant(int propCode)>;
    using TSetProp = std::function<void(int propCode, const TVariant& value)>;

    TConnectionStringBuilder(TGetProp getProp, TSetProp setProp);
    virtual ~TConnectionStringBuilder() = default;

    // The canonical text: every parameter that isn't at its default, in a fixed order.
    // Texts are equal exactly when the settings are.
    // Without values, the names alone: "Port;Host".
    std::string GetConnectionString(bool withValues = true);
    // Resets every parameter and applies the text. When that fails, the old settings are
    // back and EConnectionStringError is raised. Nothing happens when `text` is the
    // canonical text already.
    void SetConnectionString(std::string_view text);

    // Here or in the second builder, or nullptr. Names include aliases.
    const TConnectionStringParam* FindParamByCode(int propCode) const;
    const TConnectionStringParam* FindParamByName(std::string_view name) const;

    // For this builder and the second one. The first may change a default value; the others
    // work on the text of each value as it is written and read.
    using TDefaultValueMethod = std::function<void(int propCode, TVariant& value)>;
    using TEncryptMethod = std::function<std::string(int propCode, const std::string& text)>;
    void SetDefaultValueMethod(TDefaultValueMethod method);
    void SetEncryptMethods(TEncryptMethod encrypt, TEncryptMethod decrypt);

protected:
    // Appends, or replaces the parameter with the same property code.
    void AddParam(TConnectionStringParam param);
    void RemoveParam(int propCode);
    // The second builder takes what this one doesn't know.
    void SetExtBuilder(std::unique_ptr<TConnectionStringBuilder> builder) { extBuilder_ = std::move(builder); }

    // No value (empty or null) leaves the parameter out of the text.
    virtual TVariant GetParamValue(const TConnectionStringParam& param) { return GetProp(param.PropCode); }
    virtual void SetParamValue(const TConnectionStringParam& param, const TVariant& value) {
        SetProp(param.PropCode, value);
    }
    // Accepts, and drops, a pair that no parameter takes.
    virtual bool IsUnknownParamAllowed(std::string_view name, std::string_view value) const;

    const TGetProp GetProp;
    const TSetProp SetProp;

private:
    using TPairs = std::vector<std::pair<std::string, std::string>>;

    void SetDefaultValues();
    void Apply(std::string_view text);
    void ApplyPairs(TPairs& pairs);
    void SetParamText(const TConnectionStringParam& param, const std::string& text);
    void Write(std::string& text, bool withValues);
    TVariant GetDefaultValue(const TConnectionStringParam& param) const;
    bool IsDefault(const TConnectionStringParam& param, const std::string& text) const;

    std::vector<TConnectionStringParam> params_;
    std::unique_ptr<TConnectionStringBuilder> extBuilder_;
    TDefaultValueMethod changeDefault_;
    TEncryptMethod encrypt_, decrypt_;
};

// The text without its passwords and tokens, to be shown. A piece that can't be read is
// left out.
std::string WithoutSecrets(std::string_view text);

}  // namespace lumaris
