#include "python/Binding.h"

#include <optional>

#include "base/Text.h"
#include "oracle/Lob.h"
#include "python/DateTime.h"
#include "python/Errors.h"
#include "python/Kinds.h"
#include "python/Types.h"
#include "typemap/ConverterManager.h"

namespace lumaris {

namespace {

constexpr size_t MaxInlineLength = 4000;  // bytes; longer texts and bytes travel as LOBs

// The values of one parameter, a reference to each held until they are bound.
struct TParamValues {
    TPythonType Kind = ptUnknown;
    size_t Length = 0;  // of the longest text or bytes
    std::vector<PyRef> Values;
};

TPythonType KindOf(PyObject* value) {
    // The exact types first: most values have one.
    PyTypeObject* type = Py_TYPE(value);
    if (value == Py_None) return ptNone;
    if (type == &PyLong_Type) return ptLong;
    if (type == &PyUnicode_Type) return ptUnicode;
    if (type == &PyFloat_Type) return ptFloat;
    return GetPythonType(value);
}

TByteView BytesOf(PyObject* value, TPythonType kind) {
    switch (kind) {
        case ptUnicode: return AsBytes(Utf8(value));
        case ptBytes: return {reinterpret_cast<const uint8_t*>(PyBytes_AS_STRING(value)), size_t(PyBytes_GET_SIZE(value))};
        case ptBinary: return AsBytes(BinaryValue(value));
        default: return {};
    }
}

uint16_t DataTypeOf(TPythonType kind, size_t length) {
    switch (kind) {
        case ptLong: return fdtInt64;
        case ptFloat: return fdtFloat;
        case ptUnicode: return length <= MaxInlineLength ? uint16_t(fdtString) : uint16_t(fdtOraClob);
        case ptBytes: case ptBinary: return length <= MaxInlineLength ? uint16_t(fdtBytes) : uint16_t(fdtOraBlob);
        case ptDate: return fdtDate;
        case ptTime: return fdtTime;
        case ptDateTime: return fdtSQLTimeStamp;
        case ptBool: return fdtBoolean;
        case ptUnknown: case ptNone: return fdtString;  // nothing but NULLs
        default: throw EError("unsupported value type");
    }
}

// A container of a run may be any; tuples and lists are read in place.
class TRun {
public:
    explicit TRun(PyObject* container) {
        if (PyTuple_CheckExact(container) || PyList_CheckExact(container)) {
            items_ = PySequence_Fast_ITEMS(container);
            Count = size_t(PySequence_Fast_GET_SIZE(container));
        } else {
            sequence_.emplace(container);
            Count = sequence_->Items.size();
        }
    }
    PyObject* Item(size_t index) const { return items_ ? items_[index] : sequence_->Items[index].Get(); }
    const std::string* Name(size_t index) const {
        return sequence_ && sequence_->Kind == ptDict ? &sequence_->Names[index] : nullptr;
    }
    size_t Count;

private:
    PyObject** items_ = nullptr;
    std::optional<TPythonSequence> sequence_;
};

void CollectRun(const TRun& run, TOCICommand& command, std::vector<TParamValues>& params, size_t row) {
    if (run.Count != params.size()) throw EError("incorrect number of parameter values");
    for (size_t i = 0; i < run.Count; ++i) {
        size_t index = i;
        if (const std::string* name = run.Name(i)) {
            int found = command.Params().FindParamIndex(*name);
            if (found < 0) throw EError(Format("parameter `%s` not found", *name));
            index = size_t(found);
        }
        params[index].Values[row] = PyRef::Borrow(run.Item(i));
    }
}

void ApplyInputSizes(std::vector<TParamValues>& params, PyObject* inputSizes) {
    TPythonSequence sizes(inputSizes);
    if (sizes.Items.size() != params.size()) throw EError(Format("incorrect number of inputsizes, expected %d", params.size()));
    for (size_t i = 0; i < params.size(); ++i) {
        PyObject* size = sizes.Items[i].Get();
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
    for (const PyRef& value : param.Values) {
        if (!value) continue;
        TPythonType kind = KindOf(value.Get());
        if (kind == ptNone) continue;
        if (kind == ptUnknown) throw EError("unsupported value type");
        if (param.Kind == ptUnknown) param.Kind = kind;
        param.Length = std::max(param.Length, BytesOf(value.Get(), kind).size());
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
    if (kind == ptTime)
        return {1899, 12, 30, uint16_t(PyDateTime_TIME_GET_HOUR(value)), uint16_t(PyDateTime_TIME_GET_MINUTE(value)),
                uint16_t(PyDateTime_TIME_GET_SECOND(value)), uint32_t(PyDateTime_TIME_GET_MICROSECOND(value))};
    TSQLTimeStamp result{int16_t(PyDateTime_GET_YEAR(value)), uint16_t(PyDateTime_GET_MONTH(value)),
                         uint16_t(PyDateTime_GET_DAY(value)), 0, 0, 0, 0};
    if (kind == ptDateTime) {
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
        case ptBytes: case ptBinary: {
            TByteView bytes = BytesOf(value, kind);
            return TBytes(bytes.begin(), bytes.end());
        }
        case ptDate: case ptTime: case ptDateTime: return ToTimeStamp(value, kind);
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
        case ptDate: case ptTime: {
            TSQLTimeStamp time = ToTimeStamp(value, kind);
            int32_t milliseconds = ((time.Hour * 60 + time.Minute) * 60 + time.Second) * 1000 + int32_t(time.Fractions / 1000);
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
    TPythonType kind = KindOf(value);
    uint16_t type = param.GetDataType();
    bool isBytes = kind == ptBytes || kind == ptBinary;
    switch (type) {
        case fdtInt64: if (kind == ptLong) return param.SetItemInt64(row, ToInt64(value)); break;
        case fdtFloat: if (kind == ptFloat) return param.SetItemFloat(row, ToFloat(value)); break;
        case fdtString: if (kind == ptUnicode) return param.SetItemText(row, Utf8(value)); break;
        case fdtBytes: if (isBytes) return param.SetItemBytes(row, BytesOf(value, kind)); break;
        case fdtSQLTimeStamp: if (kind == ptDateTime) return param.SetItemSQLTimeStamp(row, ToTimeStamp(value, kind)); break;
        case fdtDate: if (kind == ptDate) return param.SetItemDateTime(row, ToDateTime(ToTimeStamp(value, kind))); break;
        case fdtTime: if (kind == ptTime) return param.SetItemDateTime(row, ToDateTime(ToTimeStamp(value, kind))); break;
        case fdtBoolean: if (kind == ptBool) return param.SetItemValue(row, value == Py_True); break;
        default:
            // Large values, and the types of described parameters: the parameter converts.
            return param.SetItemValue(row, ToVariant(value, kind));
    }
    param.SetItemValue(row, ConvertValue(command, value, kind, type));
}

}  // namespace

int32_t BindParams(TOCICommand& command, PyObject* container, bool many, PyObject* inputSizes, bool described) {
    size_t count = command.Params().Count();
    std::vector<TParamValues> params(count);
    if (inputSizes) ApplyInputSizes(params, inputSizes);

    size_t runs = 1;
    if (many) {
        TPythonSequence containers(container);
        runs = containers.Items.size();
        if (runs == 0) return 0;
        if (runs > INT32_MAX) throw EError("too many parameter rows");
        for (TParamValues& param : params) param.Values.resize(runs);
        for (size_t row = 0; row < runs; ++row) CollectRun(TRun(containers.Items[row].Get()), command, params, row);
    } else {
        for (TParamValues& param : params) param.Values.resize(1);
        // `execute(sql, None)` means no parameters, where there are none.
        if (container == Py_None && count == 0) return 1;
        CollectRun(TRun(container), command, params, 0);
    }

    for (size_t i = 0; i < count; ++i) {
        auto& param = static_cast<TOraParamDesc&>(command.Params()[i]);
        TParamValues& values = params[i];
        Measure(values);
        if (!described) {
            uint16_t type = DataTypeOf(values.Kind, values.Length);
            param.SetDataType(type);
            param.SetParamType(IsLobType(type) ? pdInput : pdUnknown);
            param.SetNational(false);
            param.SetSize(int32_t(std::min(values.Length, MaxInlineLength)));
        }
        param.SetArraySize(int32_t(runs));
        param.CreateValueObjects();
        for (size_t row = 0; row < runs; ++row) {
            PyObject* value = values.Values[row].Get();
            if (!value || value == Py_None) param.SetItemNull(int32_t(row), true);
            else StoreValue(command, param, int32_t(row), value);
        }
    }
    return int32_t(runs);
}

}  // namespace lumaris
