// Distinguished names: who a certificate speaks of.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"

namespace lumaris {

class THxDistinguishedName {
public:
    struct TAttribute {
        std::string Oid;
        std::string Value;  // UTF-8; "#" and hexadecimal DER for what isn't text
        auto operator<=>(const TAttribute&) const = default;
    };
    using TRelativeName = std::vector<TAttribute>;

    THxDistinguishedName() = default;
    static THxDistinguishedName Decode(TByteView der);  // heWrongDataFormat
    // "CN=db,O=Firm" as RFC 4514 writes it: the last relative name first. Types may also be
    // object identifiers; ";" separates as well. heInvalidInputArg for other texts.
    static THxDistinguishedName Parse(std::string_view text);

    TByteView Encoded() const { return der_; }
    const std::vector<TRelativeName>& RelativeNames() const { return names_; }
    // Relative names joined with "; ", each its attributes "type=value" joined with ", ".
    std::string GetAsString() const;
    // The first value of this type; heDistinguishedNameNotFound without one.
    std::string GetValueByOid(std::string_view oid) const;
    const std::string* FindValue(std::string_view oid) const;  // the same or null
    // The same relative names in the same order; letter case and runs of blanks don't count.
    bool Equals(const THxDistinguishedName& other) const { return searchText_ == other.searchText_; }
    // Equal names have equal texts here, and the text of a name begins with those of the
    // names that it lies under.
    const std::string& SearchText() const { return searchText_; }
    // The same relative names, to the letter, in any order.
    bool EqualsInAnyOrder(const THxDistinguishedName& other) const;

private:
    void MakeSearchText();

    TBytes der_;
    std::vector<TRelativeName> names_;
    std::string searchText_;
};

inline constexpr char CommonNameOid[] = "2.5.4.3";

}  // namespace lumaris
