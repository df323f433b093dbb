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

    const bool IsMany;        // one of `executemany`
    const bool IsNone;        // `execute(text, None)`
    std::vector<PyRef> Runs;  // each a tuple, list or dict; they keep the values alive
    // The first date or time that isn't equal to itself, if there is one. Such an object says that
    // there is no value, and has the fields of one.
    PyRef NotATime;

private:
    void FindNotATime();
};

// The runs of a statement, bound for one call after the other: mostly there is one for all.
// Texts and bytes that are too long for a plain value make LOBs of their parameter, which cost
// calls of their own, so such rows go apart from the others; and a call ends where its values would
// take too much memory.
class TParamBatch {
public:
    // Checks the kinds of all values. No rows: a statement without parameters. `inputSizes` is
    // what setinputsizes was given, or nullptr.
    TParamBatch(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes,
                TOraParamDataTypeDetector& detector);
    ~TParamBatch();

    int32_t Runs() const { return runs_; }
    // Binds the next runs and returns their number, or 0 behind the last one. A value that
    // doesn't fit is refused here: then nothing of them has been sent.
    int32_t BindNext();

private:
    struct TParam;
    size_t EndOfCall(size_t first);
    void BindParam(size_t index, size_t first, size_t end);

    TOCICommand& command_;
    TOraParamDataTypeDetector& detector_;
    std::vector<TParam> params_;
    int32_t runs_ = 1;
    int32_t next_ = 0;
    bool isLarge_ = false;  // what a call has bound
};

// The same for a described procedure, whose parameters have their types. Without rows all
// are NULL.
void BindArguments(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes);

}  // namespace lumaris
