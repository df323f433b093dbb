#include "python/Binding.h"

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/Lob.h"
#include "python/DateTime.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"
#include "typemap/ConverterManager.h"

namespace lumaris {

namespace {

constexpr size_t MaxInlineLength = 4000;  // bytes; longer texts and bytes travel as LOBs

// The values of one parameter, borrowed from the rows.
struct TParamValues {
    TPythonType Kind = ptUnknown;
    size_t Length = 0;  // of the longest text or bytes
    std::vector<PyObject*> Values;
};

TByteView BytesOf(PyObject* value, TPythonType kind) {
    switch (kind) {
        case ptUnicode: return AsBytes(Utf8(value));
        case ptBytes:
            return {reinterpret_cast<const uint8_t*>(PyBytes_AS_STRING(value)), size_t(PyBytes_GET_SIZE(value))};
        case ptBinary: return AsBytes(BinaryValue(value));
        default: return {};
    }
}

uint16_t DataTypeOf(TPythonType kind, size_t length) {
    switch (kind) {
        case ptLong: return fdtInt64;
        case ptFloat: return fdtFloat;
        case ptUnicode: return length <= MaxInlineLength ? uint16_t(fdtString) : uint16_t(fdtOraClob);
        case ptBytes:
        case ptBinary: return length <= MaxInlineLength ? uint16_t(fdtBytes) : uint16_t(fdtOraBlob);
        case ptDate: return fdtDate;
        case ptTime: return fdtTime;
        case ptDateTime: return fdtSQLTimeStamp;
        case ptBool: return fdtBoolean;
        case ptUnknown:
        case ptNone: return fdtString;  // nothing but NULLs
        default: throw EError("unsupported value type");
    }
}

void CollectRun(PyObject* run, TOCICommand& command, std::vector<TParamValues>& params, size_t row) {
    bool isDict = PyDict_Check(run);
    if (size_t(isDict ? PyDict_GET_SIZE(run) : PySequence_Fast_GET_SIZE(run)) != params.size())
        throw EError("incorrect number of parameter values");
    if (!isDict) {
        for (size_t i = 0; i < params.size(); ++i) params[i].Values[row] = PySequence_Fast_GET_ITEM(run, Py_ssize_t(i));
        return;
    }
    PyObject *key, *value;
    for (Py_ssize_t position = 0; PyDict_Next(run, &position, &key, &value);) {
        std::string_view name = PyUnicode_Check(key) ? Utf8(key) : std::string_view();
        int index = command.Params().FindParamIndex(name);
        if (index < 0) throw EError(Format("parameter `%s` not found", name));
        // Names that differ in letter case only would leave another parameter without a value.
        PyObject*& place = params[size_t(index)].Values[row];
        if (place) throw EError("incorrect number of parameter values");
        place = value;
    }
}

void ApplyInputSizes(std::vector<TParamValues>& params, PyObject* inputSizes) {
    if (size_t(PyTuple_GET_SIZE(inputSizes)) != params.size())
        throw EError(Format("incorrect number of inputsizes, expected %d", params.size()));
    for (size_t i = 0; i < params.size(); ++i) {
        PyObject* size = PyTuple_GET_ITEM(inputSizes, Py_ssize_t(i));
        switch (GetPythonType(size)) {
            case ptLong: {
                long length = PyLong_AsLong(size);
                if (PyErr_Occurred()) throw TPythonErrorSet();
                params[i].Kind = ptUnicode;
                params[i].Length = size_t(std::max(length, 0L));
                break;
            }
            case ptType: params[i].Kind = GetPythonTypeOfType(reinterpret_cast<PyTypeObject*>(size)); break;
            case ptNone: break;
            default: throw EError("invalid inputsize, must be an `int` or Type Object");
        }
    }
}

// The kind of the first value that isn't None decides, unless the user said it.
void Measure(TParamValues& param) {
    for (PyObject* value : param.Values) {
        TPythonType kind = GetPythonType(value);
        if (kind == ptNone) continue;
        if (kind == ptUnknown) throw EError("unsupported value type");
        if (param.Kind == ptUnknown) param.Kind = kind;
        param.Length = std::max(param.Length, BytesOf(value, kind).size());
    }
}

int64_t ToInt64(PyObject* value) {
    int overflow;
    int64_t number = PyLong_AsLongLongAndOverflow(value, &overflow);
    if (overflow) throw EError("invalid parameter value");
    if (number == -1 && PyErr_Occurred()) throw TPythonErrorSet();
    return number;
}

double ToFloat(PyObject* value) {
    double number = PyFloat_AsDouble(value);
    if (number == -1 && PyErr_Occurred()) throw TPythonErrorSet();
    return number;
}

TSQLTimeStamp ToTimeStamp(PyObject* value, TPythonType kind) {
    TSQLTimeStamp result{1899, 12, 30, 0, 0, 0, 0};  // the day of a time without one
    if (kind != ptTime) {
        result.Year = int16_t(PyDateTime_GET_YEAR(value));
        result.Month = uint16_t(PyDateTime_GET_MONTH(value));
        result.Day = uint16_t(PyDateTime_GET_DAY(value));
    }
    if (kind == ptTime) {
        result.Hour = uint16_t(PyDateTime_TIME_GET_HOUR(value));
        result.Minute = uint16_t(PyDateTime_TIME_GET_MINUTE(value));
        result.Second = uint16_t(PyDateTime_TIME_GET_SECOND(value));
        result.Fractions = uint32_t(PyDateTime_TIME_GET_MICROSECOND(value));
    } else if (kind == ptDateTime) {
        result.Hour = uint16_t(PyDateTime_DATE_GET_HOUR(value));
        result.Minute = uint16_t(PyDateTime_DATE_GET_MINUTE(value));
        result.Second = uint16_t(PyDateTime_DATE_GET_SECOND(value));
        result.Fractions = uint32_t(PyDateTime_DATE_GET_MICROSECOND(value));
    }
    return result;
}

TVariant ToVariant(PyObject* value, TPythonType kind) {
    switch (kind) {
        case ptLong: return ToInt64(value);
        case ptFloat: return ToFloat(value);
        case ptBool: return value == Py_True;
        case ptUnicode: return Utf8(value);
        case ptBytes:
        case ptBinary: {
            TByteView bytes = BytesOf(value, kind);
            return TBytes(bytes.begin(), bytes.end());
        }
        case ptDate:
        case ptTime:
        case ptDateTime: return ToTimeStamp(value, kind);
        default: throw EError("unsupported value type");
    }
}

// A value of another kind than its parameter: as exact as the converters between the two
// types are, or refused.
TVariant ConvertValue(TOCICommand& command, PyObject* value, TPythonType kind, uint16_t dataType) {
    uint16_t source = DataTypeOf(kind, 0);
    const TOnDemandConverter* converter = command.GetConverterManager().FindOnDemandConverter(source, dataType);
    if (!converter) throw EError("invalid param type");

    // The value as a converter reads it.
    uint8_t slot[sizeof(TSQLTimeStamp)] = {};
    TConvertInfo info;
    info.Source = slot;
    switch (kind) {
        case ptLong: Store<int64_t>(slot, ToInt64(value)); break;
        case ptFloat: Store<double>(slot, ToFloat(value)); break;
        case ptBool: Store<int16_t>(slot, value == Py_True ? -1 : 0); break;
        case ptDateTime: Store<TSQLTimeStamp>(slot, ToTimeStamp(value, kind)); break;
        case ptDate:
        case ptTime: {
            TSQLTimeStamp time = ToTimeStamp(value, kind);
            int32_t milliseconds =
                ((time.Hour * 60 + time.Minute) * 60 + time.Second) * 1000 + int32_t(time.Fractions / 1000);
            Store<int32_t>(slot, kind == ptDate ? DayNumber(time.Year, time.Month, time.Day) : milliseconds);
            break;
        }
        default: {
            TByteView bytes = BytesOf(value, kind);
            info.Source = bytes.data();
            info.SourceLen = int32_t(bytes.size());
        }
    }
    TBytes result(std::max<size_t>(64, size_t(info.SourceLen) * 2) + 8);
    info.Dest = result.data();
    info.DestLen = dataType == fdtFMTBCD ? 0 : int32_t(result.size()) - 8;
    if (converter->GetConverter(info) != csSuccess) throw EError("invalid parameter value");
    switch (dataType) {
        case fdtString: return std::string_view(reinterpret_cast<char*>(result.data()), size_t(info.DestLen));
        case fdtBytes: return TBytes(result.begin(), result.begin() + info.DestLen);
        case fdtInt64: return Load<int64_t>(result.data());
        case fdtFloat: return Load<double>(result.data());
        case fdtBoolean: return Load<int16_t>(result.data()) != 0;
        case fdtSQLTimeStamp: return Load<TSQLTimeStamp>(result.data());
        case fdtDate: {
            int year, month, day;
            DateOfDayNumber(Load<int32_t>(result.data()), year, month, day);
            return TSQLTimeStamp{int16_t(year), uint16_t(month), uint16_t(day), 0, 0, 0, 0};
        }
        case fdtTime: return TDateTime{Load<int32_t>(result.data()) / 86400000.0};
        default: throw EError("invalid param type");
    }
}

// REQUIRES: the value isn't None.
void StoreValue(TOCICommand& command, TOraParamDesc& param, int32_t row, PyObject* value) {
    TPythonType kind = GetPythonType(value);
    uint16_t type = param.GetDataType();
    bool isBytes = kind == ptBytes || kind == ptBinary;
    switch (type) {
        case fdtInt64:
            if (kind == ptLong) return param.SetItemInt64(row, ToInt64(value));
            break;
        case fdtFloat:
            if (kind == ptFloat) return param.SetItemFloat(row, ToFloat(value));
            break;
        case fdtString:
            if (kind == ptUnicode) return param.SetItemText(row, Utf8(value));
            break;
        case fdtBytes:
            if (isBytes) return param.SetItemBytes(row, BytesOf(value, kind));
            break;
        case fdtSQLTimeStamp:
            if (kind == ptDateTime) return param.SetItemSQLTimeStamp(row, ToTimeStamp(value, kind));
            break;
        case fdtDate:
            if (kind == ptDate) return param.SetItemDateTime(row, ToDateTime(ToTimeStamp(value, kind)));
            break;
        case fdtTime:
            if (kind == ptTime) return param.SetItemDateTime(row, ToDateTime(ToTimeStamp(value, kind)));
            break;
        case fdtBoolean:
            if (kind == ptBool) return param.SetItemValue(row, value == Py_True);
            break;
        default:
            // Large values, and the types of described parameters: the parameter converts.
            return param.SetItemValue(row, ToVariant(value, kind));
    }
    param.SetItemValue(row, ConvertValue(command, value, kind, type));
}

// The values of each parameter, with their kind and greatest length.
std::vector<TParamValues> Collect(TOCICommand& command, const TParamRows& rows, PyObject* inputSizes) {
    std::vector<TParamValues> params(command.Params().Count());
    if (inputSizes) ApplyInputSizes(params, inputSizes);
    if (rows.IsNone && params.empty()) return params;
    for (TParamValues& param : params) param.Values.resize(rows.Runs.size());
    for (size_t row = 0; row < rows.Runs.size(); ++row) CollectRun(rows.Runs[row].Get(), command, params, row);
    for (TParamValues& param : params) Measure(param);
    return params;
}

void StoreValues(TOCICommand& command, TOraParamDesc& param, const TParamValues& values) {
    param.SetArraySize(int32_t(values.Values.size()));
    param.CreateValueObjects();
    int32_t row = 0;
    for (PyObject* value : values.Values) {
        if (value == Py_None) param.SetItemNull(row, true);
        else StoreValue(command, param, row, value);
        ++row;
    }
}

TOraParamDesc& Param(TOCICommand& command, size_t index) {
    return static_cast<TOraParamDesc&>(command.Params()[index]);
}

}  // namespace

TParamRows::TParamRows(PyObject* container, bool many) : IsNone(!many && container == Py_None) {
    if (!many) {
        Runs.push_back(ReadContainer(container));
        return;
    }
    PyRef runs = ReadContainer(container, false);
    if (PyDict_Check(runs.Get())) runs = Check(PyDict_Values(runs.Get()));
    // An iterator among the items may change the list that they stand in.
    for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(runs.Get()); ++i)
        Runs.push_back(ReadContainer(PyRef::Borrow(PySequence_Fast_GET_ITEM(runs.Get(), i)).Get()));
    if (Runs.size() > INT32_MAX) throw EError("too many parameter rows");
}

int32_t BindParams(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes,
                   TOraParamDataTypeDetector& detector) {
    if (!rows) {
        // Whatever the last run left in the parameters is not for this one.
        if (!command.Params().IsEmpty()) throw EError("incorrect number of parameter values");
        return 1;
    }
    if (rows->Runs.empty()) return 0;
    std::vector<TParamValues> params = Collect(command, *rows, inputSizes);
    bool textsAreNational = !command.Connection()->HasUnicodeDatabase();
    for (size_t i = 0; i < params.size(); ++i) {
        TOraParamDesc& param = Param(command, i);
        uint16_t type = DataTypeOf(params[i].Kind, params[i].Length), subType = 0;
        if (IsLobType(type)) detector.Detect(command, param.GetName(), type, subType);
        param.SetDataType(type);
        param.SetSubDataType(subType);
        param.SetParamType(IsLobType(type) ? pdInput : pdUnknown);
        // Texts go in the national character set where the database's own can't hold them all.
        // Elsewhere they don't: compared with national texts, columns would lose their indexes.
        param.SetNational(IsNationalType(type) || IsNationalType(subType) || (type == fdtString && textsAreNational));
        param.SetSize(int32_t(std::min(params[i].Length, MaxInlineLength)));
        StoreValues(command, param, params[i]);
    }
    return int32_t(rows->Runs.size());
}

void BindArguments(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes) {
    if (!rows) return;
    std::vector<TParamValues> params = Collect(command, *rows, inputSizes);
    for (size_t i = 0; i < params.size(); ++i) {
        TOraParamDesc& param = Param(command, i);
        // A NUMBER argument has the type of a float, which doesn't hold every int.
        bool isBinary = param.GetSubDataType() == fdtBinaryFloat || param.GetSubDataType() == fdtBinaryDouble;
        if (params[i].Kind == ptLong && param.GetDataType() == fdtFloat && !isBinary) param.SetDataType(fdtNumber);
        StoreValues(command, param, params[i]);
    }
}

}  // namespace lumaris
