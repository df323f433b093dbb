/*
 * Each visible column of a record set gets one entry with offsets into the record and a function
 * that makes a Python object from the bytes there. The constructor chooses that function once, and
 * `Read` calls it for every value that isn't null. Columns that need a conversion first pass
 * through a buffer of their own, from which a second function reads. A function fails either by
 * throwing or by returning null with the interpreter's error set; `Read` joins both ways and adds
 * the column's name. Parameter values go by the type that their variant holds and share only the
 * helpers at the top.
 */
#include "python/Rows.h"

#include <cmath>

#include "base/Text.h"
#include "oracle/ValueConverters.h"
#include "oravalues/DateTime.h"
#include "oravalues/Number.h"
#include "python/DateTime.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"
#include "typemap/TimesOfDay.h"

namespace lumaris {

namespace {

// What is no UTF-8, such as bytes asked for as text, gets replacement characters.
PyObject* NewText(const char* data, size_t size) { return PyUnicode_DecodeUTF8(data, Py_ssize_t(size), "replace"); }

// `units` counts 16-bit units, not bytes. The order is fixed to little endian with -1, so a byte
// order mark at the start stays in the text as a character instead of being swallowed.
PyObject* NewWideText(const uint8_t* data, size_t units) {
    int littleEndian = -1;
    return PyUnicode_DecodeUTF16(reinterpret_cast<const char*>(data), Py_ssize_t(2 * units), "replace", &littleEndian);
}

PyObject* NewBytes(const uint8_t* data, size_t size) {
    return PyBytes_FromStringAndSize(reinterpret_cast<const char*>(data), Py_ssize_t(size));
}

// The month doubles as a marker here, so this check has to come before anybody uses it as a month.
void CheckRegion(const TSQLTimeStamp& value) {
    if (value.Month == UnknownRegionMonth) throw EUnknownRegion();
}

// `PyDateTimeAPI` is null until `ImportDateTime` has run, which is why the constructor and
// `NewPythonValue` begin with it. The fractions are passed on as microseconds, and the result has
// no time zone.
PyObject* NewDateTime(const TSQLTimeStamp& value) {
    CheckRegion(value);
    return PyDateTimeAPI->DateTime_FromDateAndTime(value.Year, value.Month, value.Day, value.Hour, value.Minute,
                                                   value.Second, int(value.Fractions), Py_None,
                                                   PyDateTimeAPI->DateTimeType);
}

PyObject* NewDate(int32_t dayNumber) {
    int year, month, day;
    DateOfDayNumber(dayNumber, year, month, day);
    return PyDate_FromDate(year, month, day);
}

// For example, 45296789 gives 45296 seconds, which is 12:34:56, and the remaining 789 become
// 789000 microseconds.
PyObject* NewTime(int32_t milliseconds) {
    int seconds = milliseconds / 1000;
    return PyTime_FromTime(seconds / 3600, seconds / 60 % 60, seconds % 60, milliseconds % 1000 * 1000);
}

// A value of the server's that Python refuses, such as a date before the year 1, is an error of
// this module.
PyObject* CheckValue(PyObject* value) {
    if (value) return value;
    // Only a ValueError is about the value itself. Others, such as a lack of memory, stay set in
    // the interpreter and pass through unchanged.
    if (!PyErr_ExceptionMatches(PyExc_ValueError)) throw TPythonErrorSet();
    // Taking the exception also clears it in the interpreter; `PyObject_Str` must not run with an
    // error pending.
    PyRef error = PyRef::Steal(PyErr_GetRaisedException());
    throw EError(std::string(Utf8(Check(PyObject_Str(error.Get())).Get())));
}

// The whole part of a decimal number with any number of digits; none when the text isn't one.
PyRef WholeOfText(std::string_view value) {
    // "12.75" gives 12, and "12.7x" gives none. A text with an exponent is first written out as a
    // NUMBER, because the cut at the point would otherwise lose digits: "1.5E3" would become 1.
    std::string text(Trim(value));
    try {
        if (text.find_first_of("eE") != text.npos) text = NumberToText(TOCINumber::FromText(text));
    } catch (const EConvertError&) { return {}; }
    const size_t point = std::min(text.find('.'), text.size());
    // Without a point, `point` is the text's size and there is no fraction to check. The
    // underscore is refused because `PyLong_FromString` takes it as a separator and would read
    // "1_000" as 1000.
    if (text.find_first_not_of("0123456789", point + 1) != text.npos || text.find('_') != text.npos) return {};
    PyRef number = PyRef::Steal(PyLong_FromString(text.substr(0, point).c_str(), nullptr, 10));
    // None is an answer here, not a failure, so the interpreter's error must not stay behind. ".5"
    // comes this way, as nothing stands before its point.
    if (!number) PyErr_Clear();
    return number;
}

}  // namespace

// Each reader returns a new reference. Readers don't look at the null flag: `TRowReader::Read` has
// done that before it calls them.
struct TRowReader::TReaders {
    using TColumn = TRowReader::TColumn;

    // The unit depends on the type: bytes for narrow text and binary values, 16-bit units for wide
    // text.
    static uint16_t Length(const TColumn& column, const uint8_t* record) {
        return Load<uint16_t>(record + column.LengthOffset);
    }

    template <class T>
    static PyObject* Integer(const TColumn& column, const uint8_t* record) {
        T value = Load<T>(record + column.ValueOffset);
        // The unsigned way is needed for `uint64_t`: from 2^63 on, a value would turn negative as
        // a `long long`.
        if constexpr (std::is_unsigned_v<T>) return PyLong_FromUnsignedLongLong(value);
        else return PyLong_FromLongLong(value);
    }
    template <class T>
    static PyObject* Float(const TColumn& column, const uint8_t* record) {
        return PyFloat_FromDouble(double(Load<T>(record + column.ValueOffset)));
    }
    static PyObject* Extended(const TColumn& column, const uint8_t* record) {
        long double value = 0;
        // The record holds 10 bytes, fewer than a `long double` usually takes in memory, so only
        // these are copied and the rest stays zero. The result is then rounded to a double.
        std::memcpy(&value, record + column.ValueOffset, 10);
        return PyFloat_FromDouble(double(value));
    }
    static PyObject* Boolean(const TColumn& column, const uint8_t* record) {
        return PyBool_FromLong(Load<uint16_t>(record + column.ValueOffset) != 0);
    }
    static PyObject* Text(const TColumn& column, const uint8_t* record) {
        return NewText(reinterpret_cast<const char*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* HeapText(const TColumn& column, const uint8_t* record) {
        // Here the record holds a pointer to the characters, but their length still stands in the
        // record itself. Python copies them, so the object doesn't depend on that memory
        // afterwards.
        return NewText(Load<const char*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* WideText(const TColumn& column, const uint8_t* record) {
        return NewWideText(record + column.ValueOffset, Length(column, record));
    }
    static PyObject* HeapWideText(const TColumn& column, const uint8_t* record) {
        return NewWideText(Load<const uint8_t*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* Bytes(const TColumn& column, const uint8_t* record) {
        return NewBytes(record + column.ValueOffset, Length(column, record));
    }
    static PyObject* HeapBytes(const TColumn& column, const uint8_t* record) {
        return NewBytes(Load<const uint8_t*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* BinaryText(const TColumn& column, const uint8_t* record) {
        return NewBinary(reinterpret_cast<const char*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* BinaryHeapBytes(const TColumn& column, const uint8_t* record) {
        return NewBinary(Load<const char*>(record + column.ValueOffset), Length(column, record));
    }
    static PyObject* OraDate(const TColumn& column, const uint8_t* record) {
        return NewDateTime(OraDateToSQLTimeStamp({record + column.ValueOffset, OraDateSize}));
    }
    static PyObject* OraTimeStamp(const TColumn& column, const uint8_t* record) {
        // Unlike a date, which has a fixed size, a time stamp is as long as its length word says.
        return NewDateTime(OraDateToSQLTimeStamp({record + column.ValueOffset, Length(column, record)}));
    }
    static PyObject* TimeStamp(const TColumn& column, const uint8_t* record) {
        return NewDateTime(Load<TSQLTimeStamp>(record + column.ValueOffset));
    }
    static PyObject* Date(const TColumn& column, const uint8_t* record) {
        return NewDate(Load<int32_t>(record + column.ValueOffset));
    }
    static PyObject* Time(const TColumn& column, const uint8_t* record) {
        return NewTime(Load<int32_t>(record + column.ValueOffset));
    }
    static PyObject* TimeOfDay(const TColumn& column, const uint8_t* record) {
        const auto time = Load<TTimeOfDay>(record + column.ValueOffset);
        return PyTime_FromTime(time.Hour, time.Minute, time.Second, int(time.Microseconds));
    }
    static PyObject* TimeOfTimeStamp(const TColumn& column, const uint8_t* record) {
        const auto time = Load<TSQLTimeStamp>(record + column.ValueOffset);
        return PyTime_FromTime(time.Hour, time.Minute, time.Second, int(time.Fractions));
    }
    static PyObject* Milliseconds(const TColumn& column, const uint8_t* record) {
        // The number counts milliseconds, with whole days in front. For example, 176461001 is day
        // number 2 and 3661001 milliseconds, which is 01:01:01.001.
        auto value = int64_t(Load<double>(record + column.ValueOffset));
        int year, month, day;
        DateOfDayNumber(int32_t(value / 86'400'000), year, month, day);
        auto time = int32_t(value % 86'400'000);
        return PyDateTime_FromDateAndTime(year, month, day, time / 3'600'000, time / 60'000 % 60, time / 1000 % 60,
                                          time % 1000 * 1000);
    }

    // Large values: their null flag counts, and an empty one is no null.
    static TBlob* Blob(const TColumn& column, const uint8_t* record) {
        return static_cast<TBlob*>(SlotObject(record + column.ValueOffset));
    }
    static PyObject* LargeText(const TColumn& column, const uint8_t* record) {
        TBlob* blob = Blob(column, record);
        if (!blob) return NewNone();
        // Unicode contents are UTF-16, so half their size in bytes is the number of units.
        if (blob->IsUnicode()) return NewWideText(blob->Contents().data(), blob->Contents().size() / 2);
        return NewText(reinterpret_cast<const char*>(blob->Contents().data()), blob->Contents().size());
    }
    // The bytes of a text are those of its UTF-8 form.
    static TByteView BytesOf(TBlob& blob) { return blob.IsUnicode() ? AsBytes(blob.Utf8()) : blob.Contents(); }
    static PyObject* LargeBytes(const TColumn& column, const uint8_t* record) {
        TBlob* blob = Blob(column, record);
        return blob ? NewBytes(BytesOf(*blob).data(), BytesOf(*blob).size()) : NewNone();
    }
    static PyObject* LargeBinary(const TColumn& column, const uint8_t* record) {
        TBlob* blob = Blob(column, record);
        return blob ? NewBinary(AsText(BytesOf(*blob)).data(), BytesOf(*blob).size()) : NewNone();
    }

    // A NUMBER asked for as int, without its fraction: all its digits, however many.
    static PyObject* WholeNumber(const TColumn& column, const uint8_t* record) {
        // The text goes straight to Python, without a 64-bit step. "123.45" is cut to "123", and
        // "-0.5" to "-0", which Python reads as 0; a text without a point is used whole.
        std::string text = NumberToText(OCINumberBytes(record + column.ValueOffset));
        if (text.ends_with('~')) throw EError("cannot create `int` from the value");  // infinity
        return PyLong_FromString(text.substr(0, text.find('.')).c_str(), nullptr, 10);
    }

    static PyObject* NoFloat(const TColumn&, const uint8_t*) { throw EError("cannot create `float` from the value"); }
    static PyObject* NoText(const TColumn&, const uint8_t*) {
        throw EError("cannot create Unicode object from the value");
    }
    static PyObject* NoBytes(const TColumn&, const uint8_t*) {
        throw EError("cannot create bytes object from the value");
    }
    static PyObject* Unsupported(const TColumn&, const uint8_t*) { throw EError("unsupported value type"); }

    // The column's value in another type, made in a buffer of the column.
    static PyObject* Convert(const TColumn& column, const uint8_t* record) {
        // A length word stands in front of the value, as in a record.
        const TFieldDesc& field = *column.Field;
        // The source is checked, since what is made from it, such as a time of day, may have no
        // month left to tell.
        if (field.DataType == fdtSQLTimeStamp) CheckRegion(Load<TSQLTimeStamp>(field.Value(record)));
        uint16_t length = field.ValueLen(record);
        // The first two bytes are left free for the length word, which is stored only after the
        // call, when `length` tells the size of the converted value.
        column.RecordSet->GetFieldData(field, field.Value(record), length, column.Converted.data() + 2, true);
        Store<uint16_t>(column.Converted.data(), length);
        TColumn converted{column.Field, nullptr, 2, 0, 0, {}, nullptr, nullptr, {}};
        return column.ReadConverted(converted, column.Converted.data());
    }

    // The column's value as an int. The converter has 64 bits, and gives 0 for what they don't hold.
    static PyObject* ConvertToInt(const TColumn& column, const uint8_t* record) {
        PyRef number = Check(Convert(column, record));
        // Any number but 0 is right as it is. A 0 may also mean that the value didn't fit, so only
        // then is the value fetched once more in its own form.
        if (PyObject_IsTrue(number.Get())) return number.Release();
        const TFieldDesc& field = *column.Field;
        TVariant value =
            column.RecordSet->GetDataAsVariant(field.Value(record), field.ValueLen(record),
                                               {field.DataType, field.SubDataType, field.HasParent(), field.Fixed});
        PyRef whole;
        // `PyLong_FromDouble` cuts off the fraction and has no limit of 64 bits: 1e20 gives
        // 100000000000000000000. It raises an error for infinity and NaN, which therefore stay 0.
        if (auto real = value.Get<double>(); real && std::isfinite(*real)) whole = Check(PyLong_FromDouble(*real));
        else if (value.IsText()) whole = WholeOfText(value.AsText());
        // When the second look finds no whole number, the 0 of the converter stands.
        return (whole ? whole : number).Release();
    }

    // A large value asked for as a type that has room for all of it.
    static TRead FindLarge(const TQVFieldDesc& field) {
        // Null means that the column is none of these, and the constructor goes on to `Find`. What
        // counts below is the type that the mapping rule asks for, not the one in the record.
        if (!field.MapRule || !TOraTypeRules::Instance().IsBlobDataType(field.DataType)) return nullptr;
        const uint16_t wanted = field.MapRule->DataType;
        return wanted == fdtBlob     ? LargeBinary
               : IsBytesType(wanted) ? LargeBytes
               : IsTextType(wanted)  ? LargeText
                                     : nullptr;
    }

    // Chooses by the form in which the value stands in the record. `asBinary` matters only to the
    // byte types below and selects the object that `NewBinary` makes.
    static TRead Find(uint16_t dataType, bool asBinary) {
        switch (dataType) {
            case fdtString:
            case fdtFixedChar: return Text;
            case fdtExtString: return HeapText;
            case fdtWideString:
            case fdtFixedWideChar: return WideText;
            case fdtExtWideString: return HeapWideText;
            case fdtInt8: return Integer<int8_t>;
            case fdtInt16: return Integer<int16_t>;
            case fdtInt32: return Integer<int32_t>;
            case fdtInt64: return Integer<int64_t>;
            case fdtUInt8: return Integer<uint8_t>;
            case fdtUInt16: return Integer<uint16_t>;
            case fdtUInt32: return Integer<uint32_t>;
            case fdtUInt64: return Integer<uint64_t>;
            case fdtSingle: return Float<float>;
            case fdtFloat:
            case fdtCurrency: return Float<double>;
            case fdtExtended: return Extended;
            case fdtDateTime: return OraDate;
            case fdtSQLTimeStamp: return TimeStamp;
            case fdtBoolean: return Boolean;
            case fdtBytes:
            case fdtVarBytes: return asBinary ? BinaryText : Bytes;
            case fdtExtVarBytes: return asBinary ? BinaryHeapBytes : HeapBytes;
            case fdtBlob: return LargeBinary;
            case fdtMemo:
            case fdtWideMemo:
            case fdtOraClob:
            case fdtWideOraClob:
            case fdtNClob: return LargeText;
            case fdtOraBlob: return LargeBytes;
            case fdtTimeStamp:
            case fdtTimeStampTZ:
            case fdtTimeStampLTZ: return OraTimeStamp;
            // These and the types below fail when a value is read, not when the query is opened. A
            // column with nothing but nulls can thus still be fetched.
            case fdtBCD:
            case fdtFMTBCD:
            case fdtNumber:
            case fdtNumberFloat:
            case fdtBinaryFloat:
            case fdtBinaryDouble: return NoFloat;
            case fdtGuid:
            case fdtRowId:
            case fdtURowId:
            case fdtCFile: return NoText;
            case fdtExtBytes:
            case fdtBFile: return NoBytes;
            default: return Unsupported;
        }
    }

    // Converted dates are numbers, not Oracle's bytes.
    static TRead FindConverted(uint16_t dataType) {
        switch (dataType) {
            case fdtDate: return Date;
            case fdtTime: return Time;
            case fdtSQLTime: return TimeOfDay;
            case fdtSQLTimeOffset: return TimeOfTimeStamp;
            case fdtDateTime: return Milliseconds;
            // `asBinary` is false because the constructor keeps fields of the type `fdtBlob` off
            // the converting way.
            default: return Find(dataType, false);
        }
    }
};

// The columns keep pointers to the field descriptors and to the record set, and copies of the
// offsets. So the record set has to outlive the reader, and its fields must not be laid out anew
// meanwhile.
TRowReader::TRowReader(TOCIRecordSet& recordSet) {
    ImportDateTime();
    for (const auto& descriptor : recordSet.FieldDescs()) {
        const auto& field = static_cast<const TQVFieldDesc&>(*descriptor);
        // Because hidden fields and those with a parent are left out, an index into `columns_` is
        // not an index into `FieldDescs()`.
        if (!field.Visible || field.HasParent()) continue;
        TColumn column{&field, nullptr, field.DataOffset, field.Offset, field.NullOffset, {}, &recordSet, nullptr, {}};
        column.Name = Check(PyUnicode_DecodeUTF8(field.Name.data(), Py_ssize_t(field.Name.size()), "replace"));
        // This has to be asked before the converter is: the converter would squeeze the NUMBER
        // into 64 bits, while `WholeNumber` keeps all its digits.
        if (field.DataType == fdtNumber && field.GetDataType() == fdtInt64) {
            column.Read = TReaders::WholeNumber;
        } else if (field.OnDemandConverter && field.GetDataType() != fdtBlob) {
            column.Read = field.GetDataType() == fdtInt64 ? TReaders::ConvertToInt : TReaders::Convert;
            column.ReadConverted = TReaders::FindConverted(field.GetDataType());
            // Two more bytes for the length word that `Convert` puts in front of the value.
            column.Converted.resize(size_t(recordSet.GetValueBufferSize(field)) + 2);
        } else if (auto read = TReaders::FindLarge(field)) {
            column.Read = read;
        } else {
            // A field with a converter whose type is `fdtBlob` gets here or to the case above, and
            // is read in its original form.
            column.Read = TReaders::Find(field.DataType, field.MapRule && field.MapRule->DataType == fdtBlob);
        }
        columns_.push_back(std::move(column));
    }
}

// When a value fails, the unfinished row is freed with its reference. Only a finished tuple leaves
// the garbage collector's care: lists and dicts can be changed later and may then come to contain
// themselves.
PyRef TRowReader::Read(const uint8_t* record, TPythonCursorRowType rowType) const {
    auto count = Py_ssize_t(columns_.size());
    PyRef row = Check(rowType == rtTuple ? PyTuple_New(count) : rowType == rtList ? PyList_New(count) : PyDict_New());
    // Declared outside the `try`, so that the handler can still name the column that failed.
    Py_ssize_t i = 0;
    try {
        for (; i < count; ++i) {
            const TColumn& column = columns_[size_t(i)];
            // Only -1 means null. The value's bytes are not looked at then.
            bool isNull = Load<int16_t>(record + column.NullOffset) == -1;
            PyObject* value = isNull ? NewNone() : CheckValue(column.Read(column, record));
            // Tuples and lists take over the reference to the value. A dict adds its own, so ours
            // is dropped after the call. Of several columns with the same name, a dict keeps the
            // last value.
            if (rowType == rtTuple) PyTuple_SET_ITEM(row.Get(), i, value);
            else if (rowType == rtList) PyList_SET_ITEM(row.Get(), i, value);
            else Check(PyDict_SetItem(row.Get(), column.Name.Get(), PyRef::Steal(value).Get()));
        }
    } catch (...) { RaiseWithNote(Format("The value is in column `%s`", columns_[size_t(i)].Field->Name)); }
    // No value of a row refers back to it, so the garbage collector has no work with it.
    if (rowType == rtTuple) PyObject_GC_UnTrack(row.Get());
    return row;
}

PyRef TRowReader::Description() const {
    PyRef result = Check(PyTuple_New(Py_ssize_t(columns_.size())));
    for (size_t i = 0; i < columns_.size(); ++i) {
        const TQVFieldDesc& field = *columns_[i].Field;
        uint16_t type = field.GetDataType();
        // The range relies on the order of the type numbers: all from `fdtString` to
        // `fdtFixedWideChar` count as text.
        bool isText = (type >= fdtString && type <= fdtFixedWideChar) || type == fdtBytes || type == fdtExtBytes ||
                      type == fdtGuid;
        // The record has room for a text in UTF-8; the column counts its characters.
        int32_t length = isText && !field.OnDemandConverter && field.DBLength > 0 ? field.DBLength : field.GetLength();
        // So it is with UTF-16, whose length counts halves of characters.
        const bool isWide = type == fdtWideString && !field.OnDemandConverter && field.DBLength > 0;
        int32_t size = isWide ? TOraTypeRules::Instance().GetBufferSize(type, field.DBLength) : field.Size;
        // For decimals `length` serves as the precision, next to the scale. Other types leave both
        // out.
        bool isDecimal = type == fdtBCD || type == fdtFMTBCD;
        PyTuple_SET_ITEM(result.Get(), Py_ssize_t(i),
                         Check(NewDescription(field.Name, field.DBType, isText ? PyLong_FromLong(length) : nullptr,
                                              PyLong_FromLong(size), isDecimal ? PyLong_FromLong(length) : nullptr,
                                              isDecimal ? PyLong_FromLong(field.Scale) : nullptr, !field.Required))
                             .Release());
    }
    return result;
}

// The order of the tests matters, since the last line asks for whatever is left as a double.
PyRef NewPythonValue(const TVariant& value) {
    ImportDateTime();
    if (!value.HasValue()) return PyRef::Borrow(Py_None);
    if (auto flag = value.Get<bool>()) return PyRef::Borrow(*flag ? Py_True : Py_False);
    // Asked before the signed integers, because `AsInt64` has no room for values from 2^63 on.
    if (value.Is<uint64_t>()) return Check(PyLong_FromUnsignedLongLong(value.AsUInt64()));
    if (value.IsInteger()) return Check(PyLong_FromLongLong(value.AsInt64()));
    if (value.IsText()) {
        std::string text = value.AsText();
        return Check(NewText(text.data(), text.size()));
    }
    if (auto bytes = value.Get<TBytes>()) return Check(NewBytes(bytes->data(), bytes->size()));
    // Dates go through `CheckValue`, not `Check`, so that one outside Python's years becomes an
    // error of this module.
    if (auto date = value.Get<TDateTime>()) return PyRef::Steal(CheckValue(NewDateTime(ToSQLTimeStamp(*date))));
    if (auto time = value.Get<TSQLTimeStamp>()) return PyRef::Steal(CheckValue(NewDateTime(*time)));
    // Only the time itself is passed on; the offset is dropped.
    if (auto time = value.Get<TSQLTimeStampOffset>()) return PyRef::Steal(CheckValue(NewDateTime(time->Time)));
    if (value.Is<TRef<TSharedObject>>()) throw EError("unsupported value type");
    return Check(PyFloat_FromDouble(value.AsDouble()));
}

}  // namespace lumaris
