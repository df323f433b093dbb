// Turns the rows of a record set into Python objects.
#pragma once

#include <vector>

#include "oracle/RecordSet.h"
#include "python/PyRef.h"

namespace lumaris {

// The container of a fetched row.
enum TPythonCursorRowType : uint8_t { rtTuple, rtList, rtDict };

// How each column becomes a Python object is decided once, when the query is opened;
// values are read where they stand in the record.
class TRowReader {
public:
    explicit TRowReader(TOCIRecordSet& recordSet);

    // A new row from a record; the interpreter's error or an exception when a value has no
    // Python form.
    PyRef Read(const uint8_t* record, TPythonCursorRowType rowType) const;

    // The items of `cursor.description`.
    PyRef Description() const;

private:
    struct TColumn;
    using TRead = PyObject* (*)(const TColumn& column, const uint8_t* record);
    struct TColumn {
        const TQVFieldDesc* Field;
        TRead Read;
        int32_t ValueOffset, LengthOffset, NullOffset;
        PyRef Name;
        // Of a column that is converted on its way.
        TOCIRecordSet* RecordSet;
        TRead ReadConverted;
        mutable TBytes Converted;
    };
    // The ways of the columns.
    struct TReaders;

    std::vector<TColumn> columns_;
};

// A value of a parameter, after a call has returned it.
PyRef NewPythonValue(const TVariant& value);

}  // namespace lumaris
