// The native half of the Python type `cursor`.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "python/Binding.h"
#include "python/Connection.h"
#include "python/Rows.h"

namespace lumaris {

enum TPythonCursorState : uint8_t {
    psNew,
    psPrepared,
    psParamsSet,
    psExecuted,
    psFetching,
    psFetched,
    psClosing,
    psClosed
};

// Runs one statement after another on a record set of its own, and hands out the rows.
class TPythonCursor {
public:
    // Joins the open cursors of the connection.
    TPythonCursor(TPythonConnection& connection, std::string name);
    ~TPythonCursor() { Close(); }

    TPythonCursorState State() const { return state_; }
    void CheckOpen() const;     // each of these raises the DB-API error
    void CheckExecute() const;  //   for a cursor that isn't ready for it
    void CheckFetch() const;

    // nullptr: no parameters. A failure leaves the cursor usable, with nothing to fetch.
    void Execute(std::string_view text, const TParamRows* params);
    // The values of all parameters after the call, or None when there are none.
    PyRef CallProc(std::string_view name, const TParamRows* params);
    // Kinds and sizes for the parameters of the statements to come, or none.
    void SetInputSizes(PyRef sizes) { inputSizes_ = std::move(sizes); }

    PyRef Description() const { return hasResult_ ? description_ : PyRef::Borrow(Py_None); }
    int32_t RowCount();
    int32_t RowNumber() const { return state_ > psExecuted ? rowNumber_ : 0; }

    TPythonCursorRowType RowType = rtTuple;
    PyRef FetchRow();                // none behind the last row
    PyRef FetchRows(int64_t limit);  // a list
    // Whether the position, counted from 0, is one of a row; then that row comes next.
    bool Scroll(int64_t position);

    void AddTypeCast(std::string_view name, uint16_t dbType, uint16_t dataType, int32_t length);
    void ClearTypeCast() {
        if (recordSet_) recordSet_->MapRules.Clear();
    }

    void Close();

    // Visits the Python objects that it holds.
    int Traverse(visitproc visit, void* arg) const {
        Py_VISIT(description_.Get());
        Py_VISIT(inputSizes_.Get());
        return 0;
    }

private:
    void Reset();
    template <class TBindNext, class TBody>
    void Run(int32_t runs, int32_t bound, TBindNext bindNext, TBody afterwards);
    PyRef ParamValues() const;
    bool ReturnsRows() const { return recordSet_ && recordSet_->RowsReturn(); }
    const uint8_t* NextRecord();

    TPythonConnection* connection_;
    std::string name_;
    std::optional<TRowReader> rows_;  // for the fields as they are
    PyRef description_;
    std::unique_ptr<TOCIRecordSet> recordSet_;
    bool hasResult_ = false;  // to fetch from
    PyRef inputSizes_;        // a tuple, or none
    TOraParamDataTypeDetector detector_;
    std::string text_;
    TPythonCursorState state_ = psNew;
    int32_t rowCount_ = -1;
    int32_t rowNumber_ = 0;
};

}  // namespace lumaris
