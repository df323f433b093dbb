// Images of structured values, as they travel; see ObjectImages.cpp.
#pragma once

#include "base/Bytes.h"

namespace lumaris {

class TNetSvcCtx;
class TNetTypeAttribute;

// The bytes of a plain value in a slot (see ObjectTypes.h), which may stand in `scratch`.
TByteView ScalarToImage(TNetSvcCtx& svc, const TNetTypeAttribute& attribute, const uint8_t* slot, TBytes& scratch);
// The way back. A value that doesn't fit its slot raises "Net error 17000".
void ScalarFromImage(TNetSvcCtx& svc, const TNetTypeAttribute& attribute, TByteView bytes, uint8_t* slot);

}  // namespace lumaris
