/*
 * Reads distinguished names from DER or from text, shows them, finds values in them and compares
 * them. Decode and Parse both fill the list of relative names, the DER form and the search text;
 * Decode keeps the bytes it was given, while Parse encodes its own. The list is in the order of
 * the encoding, which is the reverse of the written one. MakeSearchText works from the finished
 * list, so it runs last.
 */
#include "pki/Name.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/Der.h"

namespace lumaris {

namespace {

// Types as they are shown; behind them other spellings that are understood.
struct {
    const char *Name, *Oid;
} constexpr Types[] = {
    {"CN", "2.5.4.3"},
    {"SN", "2.5.4.4"},
    {"SERIALNUMBER", "2.5.4.5"},
    {"C", "2.5.4.6"},
    {"L", "2.5.4.7"},
    {"S", "2.5.4.8"},
    {"STREET", "2.5.4.9"},
    {"O", "2.5.4.10"},
    {"OU", "2.5.4.11"},
    {"T", "2.5.4.12"},
    {"G", "2.5.4.42"},
    {"E", "1.2.840.113549.1.9.1"},
    {"UID", "0.9.2342.19200300.100.1.1"},
    {"DC", "0.9.2342.19200300.100.1.25"},
    {"ST", "2.5.4.8"},
    {"TITLE", "2.5.4.12"},
    {"GIVENNAME", "2.5.4.42"},
    {"SURNAME", "2.5.4.4"},
    {"EMAIL", "1.2.840.113549.1.9.1"},
    {"EMAILADDRESS", "1.2.840.113549.1.9.1"},
};

std::string TextOf(const TDerElement& value) {
    TByteView bytes = value.Content;
    switch (value.Tag) {
        case derUtf8String:
        case derPrintableString:
        case derIA5String:
        case 0x12:  // digits
        case 0x1A: return std::string(AsText(bytes));
        case 0x14: {  // Latin-1 by custom
            // Latin-1 bytes equal the first 256 code points, so widening each one is the whole
            // conversion: E9 becomes U+00E9.
            std::u16string text(bytes.begin(), bytes.end());
            return Utf16ToUtf8(text);
        }
        case 0x1E: {  // UTF-16
            std::u16string text(bytes.size() / 2, 0);
            CopySwapWordBytes(bytes.data(), text.data(), bytes.size());
            return Utf16ToUtf8(text);
        }
        // The whole element with its tag and length, so that Hexadecimal can decode this form
        // again.
        default: return "#" + BytesToHex(value.Whole);
    }
}

// Lower case, single blanks, none at the ends.
std::string Folded(std::string_view text) {
    std::string result;
    // Trim has removed leading blanks, so the first character is no blank and back() isn't reached
    // while the result is empty. "Foo   Bar" becomes "foo bar".
    for (char c : Trim(text))
        if (c != ' ' || result.back() != ' ') result += AsciiLower(c);
    return result;
}

// Reads names the way RFC 4514 writes them.
class TNameParser {
public:
    // `all_` stays whole for the error message; `text_` shrinks from the front as the parser goes
    // on.
    explicit TNameParser(std::string_view text) : all_(text), text_(TrimLeft(text)) {}

    std::vector<THxDistinguishedName::TRelativeName> Parse() {
        std::vector<THxDistinguishedName::TRelativeName> names;
        if (text_.empty()) return names;
        // "+" joins attributes into one relative name, "," and ";" begin the next one. After any
        // of them an attribute must follow, so a separator at the end fails.
        do {
            names.emplace_back();
            do names.back().push_back(Attribute());
            while (Skip("+"));
        } while (Skip(",;"));
        // Something is left when a value is followed by no separator, as in CN="a"b.
        if (!text_.empty()) Fail();
        // The text has the last relative name first: "CN=a,O=b" gives O, then CN.
        std::reverse(names.begin(), names.end());
        return names;
    }

private:
    [[noreturn]] void Fail() const { throw HxError(heInvalidInputArg, all_); }

    // Takes one character off the text if it is among those given. The other methods use the
    // result to choose their way.
    bool Skip(std::string_view characters) {
        if (text_.empty() || characters.find(text_[0]) == characters.npos) return false;
        text_.remove_prefix(1);
        return true;
    }

    THxDistinguishedName::TAttribute Attribute() {
        // The type ends at the first "=", so the value may contain more of them.
        size_t equals = text_.find('=');
        if (equals == text_.npos) Fail();
        std::string oid = TypeToOid(Trim(text_.substr(0, equals)));
        text_ = TrimLeft(text_.substr(equals + 1));
        // The first character picks the form of the value, and Skip has removed it by the time the
        // method runs.
        std::string value = Skip("\"") ? Quoted() : Skip("#") ? Hexadecimal() : Plain();
        text_ = TrimLeft(text_);
        return {std::move(oid), std::move(value)};
    }

    std::string TypeToOid(std::string_view name) const {
        for (auto& type : Types)
            if (SameText(type.Name, name)) return type.Oid;
        if (name.size() > 4 && SameText(name.substr(0, 4), "OID.")) name.remove_prefix(4);
        try {
            // Encoded only as a check: it raises for a name that is neither in the table nor an
            // identifier in numbers.
            DerEncodeOid(name);
        } catch (const EHxError&) { Fail(); }
        return std::string(name);
    }

    // What stands behind a backslash: a character, or a byte as two digits.
    char Escaped() {
        auto digit = [&](size_t i) { return i < text_.size() && std::isxdigit(uint8_t(text_[i])); };
        if (text_.empty()) Fail();
        // Two hexadecimal digits win over a single character: both \2C and \, give a comma. The
        // cast above matters, as isxdigit isn't defined for negative values.
        bool hex = digit(0) && digit(1);
        char c = hex ? char(HexToBytes(text_.substr(0, 2))[0]) : text_[0];
        text_.remove_prefix(hex ? 2 : 1);
        return c;
    }

    // The value as it stands in a certificate.
    std::string Hexadecimal() {
        std::string digits = Plain();
        if (digits.size() % 2 != 0 || digits.find_first_not_of("0123456789abcdefABCDEF") != digits.npos) Fail();
        TBytes der = HexToBytes(digits);
        try {
            TDerReader value(der);
            std::string text = TextOf(value.Take());
            // The digits must hold exactly one element.
            value.End();
            return text;
        } catch (const EHxError&) { Fail(); }
    }

    std::string Quoted() {
        std::string value;
        // Separators are ordinary characters between quotes; only a quote without a backslash ends
        // the value, and the end of the text before that is an error.
        while (!Skip("\"")) {
            if (text_.empty()) Fail();
            if (Skip("\\")) {
                value += Escaped();
            } else {
                value += text_[0];
                text_.remove_prefix(1);
            }
        }
        return value;
    }

    std::string Plain() {
        std::string value;
        size_t wanted = 0;  // up to the last character that is no plain blank
        // Stops before a separator and leaves it for Parse.
        while (!text_.empty() && std::string_view(",;+").find(text_[0]) == std::string_view::npos) {
            if (text_[0] == '"') Fail();
            bool blank = text_[0] == ' ';
            if (Skip("\\")) {
                value += Escaped();
            } else {
                value += text_[0];
                text_.remove_prefix(1);
            }
            if (!blank) wanted = value.size();
        }
        value.resize(wanted);
        return value;
    }

    std::string_view all_, text_;
};

}  // namespace

THxDistinguishedName THxDistinguishedName::Decode(TByteView der) {
    THxDistinguishedName result;
    TDerReader whole(der), names = whole.Enter(derSequence);
    whole.End();
    while (!names.AtEnd()) {
        TRelativeName& name = result.names_.emplace_back();
        for (TDerReader attributes = names.Enter(derSet); !attributes.AtEnd();) {
            TDerReader attribute = attributes.Enter(derSequence);
            std::string oid = attribute.Oid();
            name.push_back({std::move(oid), TextOf(attribute.Take())});
            attribute.End();
        }
        // A relative name has at least one attribute.
        if (name.empty()) throw EHxError(heWrongDataFormat);
    }
    // The original bytes are kept because they can't be rebuilt from the list: TextOf drops the
    // string types.
    result.der_.assign(der.begin(), der.end());
    result.MakeSearchText();
    return result;
}

THxDistinguishedName THxDistinguishedName::Parse(std::string_view text) {
    THxDistinguishedName result;
    result.names_ = TNameParser(text).Parse();
    TBytes names;
    for (const TRelativeName& name : result.names_) {
        std::vector<TBytes> attributes;
        for (const TAttribute& attribute : name) {
            TBytes value = DerEncode(derUtf8String, {AsBytes(attribute.Value)});
            attributes.push_back(DerEncode(derSequence, {DerEncodeOid(attribute.Oid), value}));
        }
        // DER wants the elements of a set in the order of their encoded bytes. Only the encoding
        // is sorted; the list keeps the order of the text.
        std::sort(attributes.begin(), attributes.end(), [](const TBytes& a, const TBytes& b) {
            return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end());
        });
        TBytes all;
        for (const TBytes& attribute : attributes) all.insert(all.end(), attribute.begin(), attribute.end());
        TBytes set = DerEncode(derSet, {all});
        names.insert(names.end(), set.begin(), set.end());
    }
    result.der_ = DerEncode(derSequence, {names});
    result.MakeSearchText();
    return result;
}

std::string THxDistinguishedName::GetAsString() const {
    std::string result;
    for (const TRelativeName& name : names_) {
        if (!result.empty()) result += "; ";
        for (const TAttribute& attribute : name) {
            // Comparing addresses finds the first attribute, even if a later one has the same
            // content.
            if (&attribute != &name[0]) result += ", ";
            auto type =
                std::find_if(std::begin(Types), std::end(Types), [&](auto& row) { return row.Oid == attribute.Oid; });
            result += (type == std::end(Types) ? attribute.Oid : type->Name) + "=" + attribute.Value;
        }
    }
    return result;
}

// Returns the first match in the order of the encoding. The pointer leads into this object's own
// list and must not outlive it.
const std::string* THxDistinguishedName::FindValue(std::string_view oid) const {
    for (const TRelativeName& name : names_)
        for (const TAttribute& attribute : name)
            if (attribute.Oid == oid) return &attribute.Value;
    return nullptr;
}

std::string THxDistinguishedName::GetValueByOid(std::string_view oid) const {
    if (const std::string* value = FindValue(oid)) return *value;
    throw HxError(heDistinguishedNameNotFound, oid);
}

// Every value stands behind its length: no value can pose as several.
void THxDistinguishedName::MakeSearchText() {
    for (const TRelativeName& name : names_) {
        std::vector<std::string> attributes;
        for (const TAttribute& attribute : name) {
            std::string value = Folded(attribute.Value);
            attributes.push_back(attribute.Oid + "=" + std::to_string(value.size()) + ":" + value);
        }
        std::sort(attributes.begin(), attributes.end());
        for (const std::string& attribute : attributes) searchText_ += attribute + "+";
        searchText_ += ",";
    }
}

bool THxDistinguishedName::EqualsInAnyOrder(const THxDistinguishedName& other) const {
    // Works on copies, so the names themselves stay as they are. The attributes are sorted first,
    // because sorting the relative names compares them attribute by attribute. Repeated ones
    // count: both names need them equally often.
    auto sorted = [](std::vector<TRelativeName> names) {
        for (TRelativeName& name : names) std::sort(name.begin(), name.end());
        std::sort(names.begin(), names.end());
        return names;
    };
    return sorted(names_) == sorted(other.names_);
}

}  // namespace lumaris
