// For the tests of every room whose errors have codes.
#pragma once

#include "base/HxErrors.h"

namespace lumaris {

// The code of the error that the action raises; heSuccess when it raises none.
template <class TAction>
THxErrorCode CodeOf(TAction action) {
    try {
        action();
    } catch (const EHxError& error) { return error.ErrorCode(); }
    return heSuccess;
}

}  // namespace lumaris
