// Python values as the parameters of a statement.
#pragma once

#include <vector>

#include "oracle/Command.h"
#include "oracle/ParamTypes.h"
#include "python/PyRef.h"

namespace lumaris {

// The parameters of one run or, with `many`, of a run for each item of the container, read
// to the end: after this no Python code runs until the object is gone. An iterator's may
// well close the cursor that the parameters are for.
class TParamRows {
public:
    TParamRows(PyObject* container, bool many);

    const bool IsNone;        // `execute(text, None)`
    std::vector<PyRef> Runs;  // each a tuple, list or dict; they keep the values alive
};

// Binds the values and returns the number of runs. `inputSizes` is what setinputsizes was
// given, or nullptr.
//
// Every value is checked and converted here: when this fails, the statement hasn't been sent.
int32_t BindParams(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes,
                   TOraParamDataTypeDetector& detector);

// The same for a described procedure, whose parameters have their types. Without rows all
// are NULL.
void BindArguments(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes);

}  // namespace lumaris
