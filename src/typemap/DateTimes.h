// Dates and times on their way between two record forms: the codes 21 to 25.
//
// A source is read into a timestamp once. A time alone belongs to 1899-12-30, the day that
// also stands in for dates that can't be read when errors are ignored.
#pragma once

#include <string>
#include <string_view>

#include "base/Variant.h"
#include "memdata/DataTypes.h"
#include "typemap/Convert.h"

namespace lumaris {

// Local time, and what is wrong with the source.
struct TMoment {
    TSQLTimeStamp Time = {1899, 12, 30, 0, 0, 0, 0};
    TConvertStatus Status = csSuccess;
};
TMoment LoadMoment(uint16_t type, const void* source);
TMoment MomentOfVariant(const TVariant& value);

TConvertStatus PutMoment(TConvertInfo& info, uint16_t dest, const TMoment& moment);
// By the format of `info`: "dd.mm.yyyy hh:nn", read with the same separators as written.
TConvertStatus PutDateTimeText(TConvertInfo& info, uint16_t dest, std::string_view text);
// REQUIRES: the value is a valid one (see LoadMoment), but for timestamps, which are
// written as they stand. SourceScale is the number of places of their seconds.
std::string DateTimeText(const TConvertInfo& info, uint16_t type);

}  // namespace lumaris
