// Text and bytes on their way between records, the string heap and large values.
//
// Sources are read from SourceOffset on, in the units of their own type. Destinations are
// written from DestOffset on, up to DestLen; SourceLen becomes the length of the value,
// DestLen that of what the destination holds. Without IgnoreConvertErrors a value that
// doesn't fit leaves the destination alone.
#pragma once

#include <string>
#include <string_view>

#include "memdata/Blob.h"
#include "memdata/DataTypes.h"
#include "typemap/Convert.h"

namespace lumaris {

// The value of a text, bytes, large or GUID source as text of one form or the other. Bytes
// are taken as the characters themselves. `own` holds the text when it doesn't stand in the
// source.
std::string_view SourceUtf8(const TConvertInfo& info, uint16_t type, std::string& own);
std::u16string SourceUtf16(const TConvertInfo& info, uint16_t type);
// The bytes of a text, bytes or large source.
TByteView SourceBytes(const TConvertInfo& info, uint16_t type);

// Into text, large text or (as it stands) a blob. Text is cut between characters.
TConvertStatus PutText(TConvertInfo& info, uint16_t dest, std::string_view text);
TConvertStatus PutText(TConvertInfo& info, uint16_t dest, std::u16string_view text);
// Into bytes or a large value.
TConvertStatus PutBytes(TConvertInfo& info, uint16_t dest, TByteView bytes);

// "{00010203-0405-0607-0809-0A0B0C0D0E0F}" and its bytes, in the order of the text. Texts
// may lack the braces.
TConvertStatus PutGuid(TConvertInfo& info, std::string_view text);
std::string GuidText(TByteView bytes);    // "" unless they are 16
TBytes GuidBytes(std::string_view text);  // always 16

}  // namespace lumaris
