// Python values as the parameters of a statement.
#pragma once

#include "oracle/Command.h"
#include "python/PyRef.h"

namespace lumaris {

// Binds the values of one run or, with `many`, of a run for each item of the container.
// Returns the number of runs. `inputSizes` is what setinputsizes was given, or nullptr;
// parameters whose types are `described` keep them.
//
// Every value is checked and converted here: when this fails, nothing has been sent.
int32_t BindParams(TOCICommand& command, PyObject* container, bool many, PyObject* inputSizes, bool described = false);

}  // namespace lumaris
