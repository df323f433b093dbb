// Errors that several classes of the frame raise alike.
#pragma once

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

constexpr const char* kNotSupported = "Operation is not supported by the database";

// For a property code that no class of the chain knows; `where` is "TQVCommand.SetProp".
[[noreturn]] inline void RaiseInvalidProp(const char* where, int code) {
    throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", where, "Prop", code));
}

}  // namespace lumaris
