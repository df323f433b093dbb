// Values and fields compared: -1, 0 or 1.
#pragma once

#include <string_view>

#include "base/Bcd.h"
#include "memdata/RecordFormat.h"

namespace lumaris {

__int128 WideInteger(const TVariant& value);  // of any integer kind, signed or not
// Days since 1899-12-30 (TDateTime::Days) by the moment they mean, also before that day.
// Equal when less than a millisecond apart.
int CompareDates(double a, double b);
// Texts and bytes by their codes, dates by time, anything else as numbers, text among them.
int CompareVariants(const TVariant& a, const TVariant& b);
// By value, whatever the kinds: 1 and 1.0, 12 and "12". Null equals only null, and an
// empty text only an empty text.
bool VariantsEqual(const TVariant& a, const TVariant& b);
inline bool IsDate(const TVariant& value) {
    return value.Is<TDateTime>() || value.Is<TSQLTimeStamp>() || value.Is<TSQLTimeStampOffset>();
}

// A key with a field's text. An empty partial key matches only an empty text, but every
// text when the key is UTF-16 (`isWide`).
int CompareTexts(std::string_view key, std::string_view text, TCompareOptions options, bool isWide = false);
int CompareBytes(TByteView key, TByteView bytes, TCompareOptions options);

// A key with the field of a record; `mapped` compares what the field's converter gives.
int CompareFieldValue(TRecordFormat& data, const uint8_t* key, uint16_t keyLength, uint16_t keyType,
                      const TFieldDesc& field, uint8_t* record, TCompareOptions options, bool mapped = false);
// Nulls come first.
int CompareNullableFieldValue(TRecordFormat& data, const uint8_t* key, uint16_t keyLength, bool keyIsNull,
                              uint16_t keyType, const TFieldDesc& field, uint8_t* record, TCompareOptions options,
                              bool mapped = false);
// One field of two records.
int CompareFields(TRecordFormat& data, uint8_t* record1, uint8_t* record2, const TFieldDesc& field,
                  TCompareOptions options, bool mapped = false);
// A value as the text that keys are compared with.
std::string GetDataAsText(TRecordFormat& data, const uint8_t* value, int32_t length, const TValueKind& kind);

}  // namespace lumaris
