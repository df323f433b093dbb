// What an action raises, for the tests of every room.
#pragma once

#include <string>

#include "base/HxErrors.h"

namespace lumaris {

// The error's code; heSuccess when there is no error.
template <class TAction>
THxErrorCode CodeOf(TAction action) {
    try {
        action();
    } catch (const EHxError& error) { return error.ErrorCode(); }
    return heSuccess;
}

// The error's text; "" when there is no error. One of another type goes through.
template <class TError = EError, class TAction>
std::string ErrorOf(TAction action) {
    try {
        action();
    } catch (const TError& error) { return error.what(); }
    return "";
}

}  // namespace lumaris
