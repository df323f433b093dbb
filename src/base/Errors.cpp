#include "base/Errors.h"

#include "base/Text.h"

namespace lumaris {

EHxError::EHxError(THxErrorCode code) : EHxError(code, Format("Error %d", int(code))) {}

}  // namespace lumaris
