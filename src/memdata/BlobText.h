// Large values read and written in pieces, as UTF-8 or UTF-16 whatever they are stored as.
//
// Positions and sizes are bytes of the caller's form: UTF-16 with `asUnicode`, else UTF-8; a
// position inside a character means its start. Never writes more than dest holds, and stops
// at a whole character. What is written may be cut anywhere, if the next piece follows on.
#pragma once

#include "memdata/RecordFormat.h"

namespace lumaris {

uint64_t ReadBlob(TBlob& blob, uint64_t position, std::span<uint8_t> dest, bool fromRollback, bool asUnicode);
void WriteBlob(TBlob& blob, uint64_t position, TByteView bytes, bool asUnicode);
uint64_t TruncateBlob(TBlob& blob, uint64_t size, bool asUnicode);
uint64_t GetBlobSize(TBlob& blob, bool fromRollback, bool asUnicode);
void SetBlobSize(TBlob& blob, uint64_t size, bool asUnicode);

// The same of a record's field, with its null flag.
uint64_t ReadBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t position,
                  std::span<uint8_t> dest, bool fromRollback, bool asUnicode);
void WriteBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t position, TByteView bytes,
               bool asUnicode);
uint64_t TruncateBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode);
uint64_t GetBlobSize(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, bool fromRollback, bool asUnicode);
void SetBlobSize(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode);

}  // namespace lumaris
