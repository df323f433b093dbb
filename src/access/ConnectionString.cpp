/*
 * Turns connection strings into property values and back, guided by a table of parameters. Reading
 * splits the text into pairs, then applies them by priority through SetParamText, TextToValue and
 * SetParamValue; what one builder doesn't know goes to the second. Writing takes the same
 * priorities, leaves out defaults and quotes where needed, so that the result can serve as the
 * canonical text. SetConnectionString relies on that text both to notice that nothing changes and
 * to restore the settings after a failure.
 */
#include "access/ConnectionString.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {

// A quote inside is doubled, which UnquoteValue undoes: a"b becomes "a""b".
std::string Quote(std::string_view text) {
    std::string result = "\"";
    for (char c : text) {
        if (c == '"') result += c;
        result += c;
    }
    return result += '"';
}

// Whether the reader would take the bare text for something else, or refuse it.
bool NeedsQuotes(std::string_view text) {
    // The cast matters where char is signed: bytes from 0x80 on, as in UTF-8 text, would be
    // negative there and pass for control characters.
    return text.find_first_of("\";=") != text.npos || text.find("/*") != text.npos || Trim(text) != text ||
           std::ranges::any_of(text, [](char c) { return uint8_t(c) < ' '; });
}

// A value in quotes as it was written, any other without the blanks around it.
std::string UnquoteValue(std::string_view text) {
    text = Trim(text);
    // The size is tested because a lone quote is both front and back; it is returned as it stands.
    if (text.size() < 2 || text.front() != '"' || text.back() != '"') return std::string(text);
    text = text.substr(1, text.size() - 2);
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        result += text[i];
        // Skips the second quote of a pair, so "a""b" gives a"b. A single quote inside is kept.
        if (text[i] == '"' && i + 1 < text.size() && text[i + 1] == '"') ++i;
    }
    return result;
}

// The next piece up to one of `ends` outside quotes, which is skipped; `end` receives
// it, or 0 at the end of the text.
std::string_view NextPiece(std::string_view& rest, std::string_view ends, char& end) {
    // A doubled quote flips this twice and so changes nothing. After a quote that is never closed,
    // separators no longer count and the piece runs to the end of the text.
    bool quoted = false;
    size_t i = 0;
    for (; i < rest.size(); ++i) {
        char c = rest[i];
        if (c == '"') quoted = !quoted;
        else if (!quoted && ends.find(c) != ends.npos) break;
        else if (!quoted && uint8_t(c) < ' ' && c != '\t' && c != '\r' && c != '\n')
            throw EError(Format("Parser: The unknown symbol $%.2X  '%s'", uint8_t(c), rest.substr(i, 1)));
    }
    std::string_view piece = rest.substr(0, i);
    end = i < rest.size() ? rest[i] : 0;
    // The separator goes too, if there is one. With "=;" as ends, Port=1;Host=h yields Port, sets
    // end to '=' and leaves 1;Host=h.
    rest.remove_prefix(std::min(i + 1, rest.size()));
    return piece;
}

// PWD has to be the whole name, while the other two words count anywhere in it, as in NewPassword.
bool IsSecret(std::string_view name) {
    std::string upper = AsciiUpper(name);
    return upper == "PWD" || upper.find("PASSWORD") != upper.npos || upper.find("TOKEN") != upper.npos;
}

TVariant TextToValue(const TConnectionStringParam& param, const std::string& text) {
    switch (param.DataType) {
        case ptInteger: {
            int64_t value = ToInt64(text);
            // A value that doesn't fit changes in the cast: 2147483648 becomes -2147483648,
            // differs from the original and is refused.
            if (value != int32_t(value)) throw EConvertError(Format("'%s' is not a valid integer value", text));
            return int32_t(value);
        }
        case ptBoolean: {
            if (SameText(Trim(text), "True")) return true;
            if (SameText(Trim(text), "False")) return false;
            // Other than the two words, a number will do: 0 is false, and 2 is true.
            double value;
            if (!TryToDouble(text, value)) throw EConvertError(Format("'%s' is not a valid boolean value", text));
            return value != 0;
        }
        case ptEnum:
            // Full names are tried first, then the text with the prefix before it: with the prefix
            // cm, SysDBA is found as cmSysDBA. A text that matches neither way raises no error but
            // gives the table's default.
            for (std::string_view prefix : {std::string_view(), param.EnumPrefix})
                for (size_t i = 0; i < param.EnumNames.size(); ++i)
                    if (SameText(param.EnumNames[i], std::string(prefix).append(Trim(text)))) return int32_t(i);
            return param.DefaultValue;
        case ptString: break;
    }
    return text;
}

bool IsNamed(const TConnectionStringParam& param, std::string_view name) {
    const auto same = [&](std::string_view known) { return SameText(known, name); };
    return same(param.Name) || std::ranges::any_of(param.Aliases, same);
}

std::string ValueToText(const TConnectionStringParam& param, const TVariant& value) {
    // Text is passed on unchanged whatever the type of the parameter, without a check that it
    // could be read back.
    if (value.IsText() || param.DataType == ptString) return value.AsText();
    bool isOrdinal = value.IsInteger() || value.Is<bool>();
    switch (param.DataType) {
        case ptInteger:
            if (isOrdinal) return std::to_string(value.AsInt64());
            throw EError("Could not convert into ordinal value");
        case ptBoolean:
            if (value.Is<bool>()) return value.AsText();
            throw EError("Could not convert into boolean value");
        default: {
            // A value that is no ordinal gets the first index past the names, and -1 becomes a
            // huge size_t, so the one comparison below refuses both.
            size_t index = isOrdinal ? size_t(value.AsInt64()) : param.EnumNames.size();
            if (index >= param.EnumNames.size()) throw EError("Could not convert into enumeration");
            std::string_view name = param.EnumNames[index];
            // The name is written without its prefix, which TextToValue adds again when it reads.
            return std::string(name.starts_with(param.EnumPrefix) ? name.substr(param.EnumPrefix.size()) : name);
        }
    }
}

}  // namespace

TConnectionStringBuilder::TConnectionStringBuilder(TGetProp getProp, TSetProp setProp)
    : GetProp(std::move(getProp)), SetProp(std::move(setProp)) {}

void TConnectionStringBuilder::AddParam(TConnectionStringParam param) {
    auto same = std::ranges::find(params_, param.PropCode, &TConnectionStringParam::PropCode);
    // Replacing in place keeps the parameter's position, and with it the order in which Write puts
    // out parameters of equal priority.
    if (same != params_.end()) *same = std::move(param);
    else params_.push_back(std::move(param));
}

void TConnectionStringBuilder::RemoveParam(int propCode) {
    std::erase_if(params_, [&](const auto& param) { return param.PropCode == propCode; });
}

// The result points into params_, of this builder or the second, so a later AddParam or
// RemoveParam there may leave it dangling.
const TConnectionStringParam* TConnectionStringBuilder::FindParamByCode(int propCode) const {
    const auto param = std::ranges::find(params_, propCode, &TConnectionStringParam::PropCode);
    if (param != params_.end()) return &*param;
    return extBuilder_ ? extBuilder_->FindParamByCode(propCode) : nullptr;
}

const TConnectionStringParam* TConnectionStringBuilder::FindParamByName(std::string_view name) const {
    const auto param = std::ranges::find_if(params_, [&](const auto& each) { return IsNamed(each, name); });
    if (param != params_.end()) return &*param;
    return extBuilder_ ? extBuilder_->FindParamByName(name) : nullptr;
}

void TConnectionStringBuilder::SetDefaultValueMethod(TDefaultValueMethod method) {
    // The second builder gets its copy before the method is moved away. One that is set later
    // doesn't receive it, so SetExtBuilder has to come first. The same holds for
    // SetEncryptMethods.
    if (extBuilder_) extBuilder_->SetDefaultValueMethod(method);
    changeDefault_ = std::move(method);
}

void TConnectionStringBuilder::SetEncryptMethods(TEncryptMethod encrypt, TEncryptMethod decrypt) {
    if (extBuilder_) extBuilder_->SetEncryptMethods(encrypt, decrypt);
    encrypt_ = std::move(encrypt);
    decrypt_ = std::move(decrypt);
}

TVariant TConnectionStringBuilder::GetDefaultValue(const TConnectionStringParam& param) const {
    // The method changes a copy; the table keeps its own default.
    TVariant value = param.DefaultValue;
    if (changeDefault_) changeDefault_(param.PropCode, value);
    return value;
}

bool TConnectionStringBuilder::IsDefault(const TConnectionStringParam& param, const std::string& text) const {
    const TVariant value = GetDefaultValue(param);
    // Texts are compared, so the number 5 and the text 5 count as the same. Without a default
    // nothing is equivalent to it either, and the parameter is written whenever it has a value.
    return value.HasValue() && (text == ValueToText(param, value) ||
                                std::ranges::any_of(param.EquivalentDefaults, [&](const TVariant& other) {
                                    return text == ValueToText(param, other);
                                }));
}

bool TConnectionStringBuilder::IsUnknownParamAllowed(std::string_view, std::string_view) const { return false; }

// Reading

void TConnectionStringBuilder::SetConnectionString(std::string_view text) {
    std::string old = GetConnectionString();
    if (text == old) return;
    auto apply = [this](std::string_view settings) {
        // The second builder goes first, so that this one has the last word on a property code
        // that both know.
        if (extBuilder_) extBuilder_->SetDefaultValues();
        SetDefaultValues();
        Apply(settings);
    };
    try {
        apply(text);
    } catch (...) {
        try {
            // The old settings return by way of their text, so with encryption set, the decrypting
            // method has to undo the encrypting one.
            apply(old);
        } catch (...) {  // the first error is the one to tell
        }
        throw;
    }
}

void TConnectionStringBuilder::SetDefaultValues() {
    for (const TConnectionStringParam& param : params_)
        if (const TVariant value = GetDefaultValue(param); value.HasValue()) SetParamValue(param, value);
}

void TConnectionStringBuilder::Apply(std::string_view text) {
    // The whole text is split before any pair is applied, as the order of applying follows the
    // priorities and not the text.
    TPairs pairs;
    for (std::string_view rest = Trim(text); !rest.empty();) {
        char end;
        std::string name(Trim(NextPiece(rest, "=;", end)));
        // An empty piece, as between the separators of ;; or after a last one, is skipped. A piece
        // such as =5 is an error.
        if (name.empty()) {
            if (end == '=') throw EConnectionStringError("Connection parameter name missing");
            continue;
        }
        if (end != '=') throw EConnectionStringError("Connection parameter value missing");
        std::string value = UnquoteValue(NextPiece(rest, ";", end));
        if (std::ranges::find(pairs, name, &TPairs::value_type::first) != pairs.end())
            throw EConnectionStringError(Format("Connection parameter can't be added twice: %s", name));
        pairs.emplace_back(std::move(name), std::move(value));
    }
    ApplyPairs(pairs);
    // Pairs that found a parameter are gone from the list by now; what is left was accepted by no
    // builder.
    if (!pairs.empty())
        throw EConnectionStringError(Format("Connection parameter name is unknown: %s", pairs[0].first));
}

// Applies the pairs that this builder or the next one knows, and removes them.
void TConnectionStringBuilder::ApplyPairs(TPairs& pairs) {
    // The counter is an int because it has to fall below ppLowest, which is 0, to end the loop.
    // Within a priority the pairs are applied in the order of the text.
    for (int priority = ppHighest; priority >= ppLowest; --priority) {
        for (auto pair = pairs.begin(); pair != pairs.end();) {
            auto isMeant = [&](const TConnectionStringParam& param) {
                return param.Priority == priority && IsNamed(param, pair->first);
            };
            auto param = std::ranges::find_if(params_, isMeant);
            if (param == params_.end()) {
                ++pair;
                continue;
            }
            SetParamText(*param, pair->second);
            pair = pairs.erase(pair);
        }
    }
    // All of this builder's priorities come before those of the second one, which also gets to
    // accept unknown pairs first.
    if (extBuilder_) extBuilder_->ApplyPairs(pairs);
    std::erase_if(pairs, [&](const auto& pair) { return IsUnknownParamAllowed(pair.first, pair.second); });
}

void TConnectionStringBuilder::SetParamText(const TConnectionStringParam& param, const std::string& text) {
    try {
        SetParamValue(param, TextToValue(param, decrypt_ ? decrypt_(param.PropCode, text) : text));
    } catch (const EConnectionStringError&) { throw; } catch (const std::exception& e) {
        std::string cause = e.what(), shown = text;
        // In Port=1 Password=x, the value of Port is "1 Password=x", so the text is tested as well
        // as the name.
        if (IsSecret(param.Name) || IsSecret(text)) {  // a missing separator joins two pairs
            shown = "***";
            // An empty text would be found at every position. The search goes on behind the
            // replacement, because a text of * would otherwise be found again inside the three
            // stars, without end.
            for (size_t at = 0; !text.empty() && (at = cause.find(text, at)) != cause.npos; at += shown.size())
                cause.replace(at, text.size(), shown);
        }
        throw EConnectionStringError(
            Format("Invalid connection parameter or value:\r\n  %s=%s\r\n%s", param.Name, shown, cause));
    }
}

// Writing

std::string TConnectionStringBuilder::GetConnectionString(bool withValues) {
    std::string text;
    Write(text, withValues);
    return text;
}

void TConnectionStringBuilder::Write(std::string& text, bool withValues) {
    for (int priority = ppHighest; priority >= ppLowest; --priority) {
        for (const TConnectionStringParam& param : params_) {
            if (param.Priority != priority) continue;
            try {
                TVariant value = GetParamValue(param);
                if (!value.HasValue()) continue;
                std::string shown = ValueToText(param, value);
                // An empty text is no readable number or boolean, so such a parameter is left out.
                // An empty string is a value of its own and is written, unless it is the default.
                if (shown.empty() && param.DataType != ptString) continue;
                if (IsDefault(param, shown)) continue;
                // The text is shared with the second builder, so its first parameter gets a
                // separator too when something stands before it.
                if (!text.empty()) text += ';';
                text += param.Name;
                if (!withValues) continue;
                // Encrypted only after the comparison with the default, which needs the plain
                // text, and before the quoting, which has to suit what is really written.
                if (encrypt_) shown = encrypt_(param.PropCode, shown);
                (text += '=') += NeedsQuotes(shown) ? Quote(shown) : shown;
            } catch (const EConnectionStringError&) { throw; } catch (const std::exception& e) {
                throw EConnectionStringError(
                    Format("Internal error\r\nConnection parameter: %s\r\n%s", param.Name, e.what()));
            }
        }
    }
    if (extBuilder_) extBuilder_->Write(text, withValues);
}

std::string WithoutSecrets(std::string_view text) {
    std::string result;
    try {
        while (!text.empty()) {
            std::string_view pair = text;
            char end;
            std::string_view name = Trim(NextPiece(text, "=;", end));
            // A piece without a value is dropped, since it can't be told what it is.
            if (end != '=') continue;
            NextPiece(text, ";", end);
            if (IsSecret(name)) continue;
            // What the two calls consumed, less the separator. In Port=1;Password=x;Host=h, 24
            // characters become 17, and 24 - 17 - 1 = 6 gives Port=1. The result is Port=1;Host=h.
            pair = pair.substr(0, pair.size() - text.size() - (end ? 1 : 0));
            // In Host="h;Password=x the open quote makes the password part of Host's value, where
            // the test of the name doesn't see it.
            if (std::ranges::count(pair, '"') % 2) continue;  // the rest of the text, whatever it holds
            if (!result.empty()) result += ';';
            result += pair;
        }
    } catch (const EError&) {  // a character that no connection string holds
    }
    return result;
}

}  // namespace lumaris
