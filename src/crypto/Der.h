// DER, the encoding of keys, certificates and signatures: elements of a tag, a length and a
// content, which holds further elements when the tag has the bit 0x20.
//
//   TDerReader key = TDerReader(bytes).Enter(derSequence);
//   TBigInteger modulus = key.Integer(), exponent = key.Integer();
//   key.End();
//
// What is read is a view into the data. Every failure is heWrongDataFormat.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "crypto/BigInteger.h"

namespace lumaris {

enum TDerTag : uint8_t {
    derBoolean = 0x01,
    derInteger = 0x02,
    derBitString = 0x03,
    derOctetString = 0x04,
    derNull = 0x05,
    derOid = 0x06,
    derEnumerated = 0x0A,
    derUtf8String = 0x0C,
    derPrintableString = 0x13,
    derIA5String = 0x16,
    derUtcTime = 0x17,
    derGeneralizedTime = 0x18,
    derSequence = 0x30,
    derSet = 0x31,
};
// Tags that only their place in a structure explains: [0], [1], ...
constexpr uint8_t DerContext(int number, bool constructed = true) {
    return uint8_t((constructed ? 0xA0 : 0x80) | number);
}

struct TDerElement {
    uint8_t Tag = 0;
    TByteView Content, Whole;  // Whole with tag and length
};

class TDerReader {
public:
    enum TRules : uint8_t { Strict, Ber };  // Ber: lengths in any form, or none

    explicit TDerReader(TByteView data, TRules rules = Strict) : data_(data), rules_(rules) {}

    bool AtEnd() const { return data_.empty(); }
    void End() const;                                           // fails when something is left
    uint8_t PeekTag() const { return AtEnd() ? 0 : data_[0]; }  // 0 at the end
    TByteView Rest() const { return data_; }

    TDerElement Take();
    TDerElement Take(uint8_t tag);
    std::optional<TDerElement> TakeIf(uint8_t tag);
    // A reader of the content.
    TDerReader Enter(uint8_t tag) { return Inside(Take(tag)); }
    std::optional<TDerReader> EnterIf(uint8_t tag);

    TBigInteger Integer();                  // negative ones fail
    int64_t SmallInteger(int64_t highest);  // 0 to `highest`
    bool Boolean();
    std::string Oid();      // "1.2.840.113549.1.1.1"
    TByteView BitString();  // a whole number of bytes
    // Also in pieces, as BER allows.
    TBytes OctetString(uint8_t tag = derOctetString);
    int64_t Time();  // of either kind: seconds since 1970, UTC

private:
    TDerReader Inside(const TDerElement& element) const;
    TByteView TakeHeader(uint8_t& tag, bool& endless);

    TByteView data_;
    TRules rules_;
    uint8_t depth_ = 0;
};

std::string OidToText(TByteView content);

// One element around all the contents in a row.
TBytes DerEncode(uint8_t tag, std::initializer_list<TByteView> contents);
TBytes DerEncodeInteger(const TBigInteger& value);  // REQUIRES: not negative
TBytes DerEncodeOid(std::string_view text);         // heInvalidInputArgs for none

}  // namespace lumaris
