#include "python/Binding.h"

#include <algorithm>
#include <cmath>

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

constexpr size_t MaxCallMemory = 16 << 20;  // of the values that are bound for one call
constexpr size_t MaxKeptMemory = 1 << 20;   // and of what a statement keeps of them

// The values of one parameter, borrowed from the rows.
struct TParamValues {
    std::string_view Name;
    const TParamRows* Rows = nullptr;
    TPythonType Kind = ptUnknown;
    size_t Length = 0;        // of the longest text or bytes
    bool IsNational = false;  // texts that go in the national character set, unless their column is known
    std::vector<PyObject*> Values;
    std::vector<bool> Long;  // which values exceed MaxInlineLength on their way; empty: none
    bool IsLong(size_t row) const { return !Long.empty() && Long[row]; }

    // Raises the exception that is being handled, with a note that tells the value it is about.
    [[noreturn]] void RaiseFor(size_t row) const {
        RaiseWithNote(Format("The value of parameter `%s`%s is of type `%s`", Name,
                             Rows->IsMany ? Format(" in rows[%d]", row) : std::string(),
                             Py_TYPE(Values[row])->tp_name));
    }
};

[[noreturn]] void RaiseInvalidValue() { throw EError("invalid parameter value"); }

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

// The keys of the last dict, in its order, and the parameters that they name. The next one is mostly
// alike.
using TKeys = std::vector<std::pair<PyObject*, size_t>>;

void CollectRun(PyObject* run, TOCICommand& command, std::vector<TParamValues>& params, size_t row, TKeys& keys) {
    bool isDict = PyDict_Check(run);
    if (size_t(isDict ? PyDict_GET_SIZE(run) : PySequence_Fast_GET_SIZE(run)) != params.size())
        throw EError("incorrect number of parameter values");
    if (!isDict) {
        for (size_t i = 0; i < params.size(); ++i) params[i].Values[row] = PySequence_Fast_GET_ITEM(run, Py_ssize_t(i));
        return;
    }
    PyObject *key, *value;
    for (size_t i = keys.size(); i < params.size(); ++i) keys.emplace_back(nullptr, i);
    auto last = keys.begin();
    for (Py_ssize_t position = 0; PyDict_Next(run, &position, &key, &value); ++last) {
        if (key != last->first) {
            std::string_view name = PyUnicode_Check(key) ? Utf8(key) : std::string_view();
            int index = command.Params().FindParamIndex(name, last->second);
            if (index < 0) throw EError(Format("parameter `%s` not found", name));
            *last = {key, size_t(index)};
        }
        // Names that differ in letter case only would leave another parameter without a value.
        PyObject*& place = params[last->second].Values[row];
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

bool IsBytes(TPythonType kind) { return kind == ptBytes || kind == ptBinary; }
bool IsDate(TPythonType kind) { return kind == ptDate || kind == ptTime || kind == ptDateTime; }

bool IsNumber(TPythonType kind) { return kind == ptBool || kind == ptLong || kind == ptFloat; }

bool FitsInt64(double number) { return number == std::trunc(number) && std::abs(number) < 0x1p63; }

// Whether a number has just this text: "-2.25", but not "007", which may be a code.
bool IsTextOfNumber(std::string_view text) {
    if (text.starts_with('-')) text.remove_prefix(1);
    const size_t point = std::min(text.find('.'), text.size());
    const std::string_view whole = text.substr(0, point), places = text.substr(std::min(point + 1, text.size()));
    return !whole.empty() && (whole == "0" || whole[0] != '0') && (point == text.size() || !places.empty()) &&
           !places.ends_with('0') && (std::string(whole) += places).find_first_not_of("0123456789") == text.npos;
}

// The kind for the values of both, which the first one decides but for kinds that hold less
// than the other. What would change a value is refused.
TPythonType CommonKind(TPythonType a, TPythonType b, PyObject* value) {
    if (a == b || (IsBytes(a) && IsBytes(b))) return a;
    if (IsDate(a) && IsDate(b)) return ptDateTime;
    if (a == ptBool && IsNumber(b)) return b;
    if (a == ptLong && b == ptFloat && !FitsInt64(PyFloat_AS_DOUBLE(value))) return b;
    if (IsBytes(a) != IsBytes(b) || (IsDate(a) && IsNumber(b)) || (IsNumber(a) && IsDate(b))) RaiseInvalidValue();
    if (IsNumber(a) && b == ptUnicode && !IsTextOfNumber(Utf8(value))) RaiseInvalidValue();
    return a;
}

bool FitsAsNational(PyObject* text) { return 2 * Utf16Length(Utf8(text)) <= MaxInlineLength; }

// Texts go in the national character set where the database's own can't hold them all. Elsewhere,
// and when they are ASCII, they don't: compared with national texts, columns would lose their indexes.
void ChooseCharset(TOCICommand& command, TParamValues& param) {
    auto isOther = [](PyObject* value) { return PyUnicode_Check(value) && !PyUnicode_IS_ASCII(value); };
    if (param.Kind != ptUnicode || std::ranges::none_of(param.Values, isOther)) return;
    param.IsNational = !command.Connection()->HasUnicodeDatabase();
    if (!param.IsNational || param.Length <= MaxInlineLength / 2) return;
    for (size_t row = 0; row < param.Values.size(); ++row) {
        PyObject* value = param.Values[row];
        if (!PyUnicode_Check(value) || FitsAsNational(value)) continue;
        param.Long.resize(param.Values.size());
        param.Long[row] = true;
    }
}

// A text may be long as UTF-8 only. Where it would travel as a LOB to a column that is none, at two
// round trips a row, it counts as short: as a national text it fits.
void SpareLobs(TOCICommand& command, TOraParamDataTypeDetector& detector, TParamValues& param) {
    if (!param.IsNational || param.Long.empty()) return;
    auto typeFor = [&](size_t length) {
        uint16_t type = fdtOraClob, subType = 0;
        detector.Detect(command, std::string(param.Name), length, type, subType);
        return type;
    };
    if (typeFor(0) != fdtString || !IsLobType(typeFor(param.Length))) return;
    for (size_t row = 0; row < param.Values.size(); ++row) {
        PyObject* value = param.Values[row];
        if (param.Long[row] && PyUnicode_Check(value) && FitsAsNational(value)) param.Long[row] = false;
    }
}

// Finds the kind that fits all values, unless the user said it, and the greatest length. Empty
// texts and bytes are NULL and fit every kind.
void Measure(TParamValues& param) {
    const bool isGiven = param.Kind != ptUnknown;
    TPythonType empty = ptUnknown;
    size_t row = 0;
    try {
        for (; row < param.Values.size(); ++row) {
            PyObject* value = param.Values[row];
            if (value == param.Rows->NotATime.Get()) RaiseInvalidValue();
            TPythonType kind = GetPythonType(value);
            if (kind == ptNone) continue;
            if (kind < ptLong || kind > ptBool) throw EError("unsupported value type");
            size_t length = BytesOf(value, kind).size();
            if (!length && (kind == ptUnicode || IsBytes(kind))) {
                empty = kind;
                continue;
            }
            if (param.Kind == ptUnknown) param.Kind = kind;
            else if (!isGiven && kind != param.Kind) param.Kind = CommonKind(param.Kind, kind, value);
            param.Length = std::max(param.Length, length);
            if (length > MaxInlineLength) {
                param.Long.resize(param.Values.size());
                param.Long[row] = true;
            }
        }
    } catch (...) { param.RaiseFor(row); }
    if (param.Kind == ptUnknown) param.Kind = empty;
}

int64_t ToInt64(PyObject* value) {
    int overflow;
    int64_t number = PyLong_AsLongLongAndOverflow(value, &overflow);
    if (overflow) RaiseInvalidValue();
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
    if (dataType == fdtBoolean) {
        // A number that is no truth value would become one.
        double number = kind == ptLong ? double(ToInt64(value)) : kind == ptFloat ? ToFloat(value) : 0;
        if (kind == ptUnicode && !TryToDouble(Utf8(value), number)) number = 0;
        if (number != 0 && number != 1) RaiseInvalidValue();
    }
    TBytes result(std::max<size_t>(64, size_t(info.SourceLen) * 2) + 8);
    info.Dest = result.data();
    info.DestLen = dataType == fdtFMTBCD ? 0 : int32_t(result.size()) - 8;
    if (converter->GetConverter(info) != csSuccess) RaiseInvalidValue();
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

// Whole numbers up to this one are floats, all of them.
constexpr int64_t MaxExactFloat = int64_t(1) << 53;

bool IsBinaryFloat(const TOraParamDesc& param) {
    return param.GetSubDataType() == fdtBinaryFloat || param.GetSubDataType() == fdtBinaryDouble;
}

// Floats travel as NUMBERs, which can be infinite but know no NaN and nothing from 1e126 on; those
// for a described BINARY_FLOAT or BINARY_DOUBLE travel as they are.
double CheckFloat(const TOraParamDesc& param, double number) {
    if (std::abs(number) < 1e126 || std::isinf(number) || IsBinaryFloat(param)) return number;
    RaiseInvalidValue();
}

// REQUIRES: the value isn't None.
void StoreValue(TOCICommand& command, TOraParamDesc& param, int32_t row, PyObject* value) {
    TPythonType kind = GetPythonType(value);
    uint16_t type = param.GetDataType();
    switch (type) {
        case fdtInt64:
            if (kind == ptLong || kind == ptBool) return param.SetItemInt64(row, ToInt64(value));
            if (kind == ptFloat) {
                double number = ToFloat(value);
                if (!FitsInt64(number)) RaiseInvalidValue();
                return param.SetItemInt64(row, int64_t(number));
            }
            break;
        case fdtFloat:
            if (kind == ptFloat) return param.SetItemFloat(row, CheckFloat(param, ToFloat(value)));
            if (kind == ptLong || kind == ptBool) {
                int64_t number = ToInt64(value);
                if (number < -MaxExactFloat || number > MaxExactFloat) RaiseInvalidValue();
                return param.SetItemFloat(row, double(number));
            }
            break;
        case fdtString:
            if (kind == ptUnicode) return param.SetItemText(row, Utf8(value));
            break;
        case fdtBytes:
            if (IsBytes(kind)) return param.SetItemBytes(row, BytesOf(value, kind));
            break;
        case fdtSQLTimeStamp:
            if (IsDate(kind)) return param.SetItemSQLTimeStamp(row, ToTimeStamp(value, kind));
            break;
        case fdtDate:
            if (kind == ptDate) return param.SetItemDateTime(row, ToDateTime(ToTimeStamp(value, kind)));
            break;
        case fdtTime:
            if (kind == ptTime) return param.SetItemDateTime(row, ToWholeMilliseconds(ToTimeStamp(value, kind)));
            break;
        case fdtBoolean:
            if (kind == ptBool) return param.SetItemValue(row, value == Py_True);
            break;
        default: break;
    }
    if (kind == ptUnicode || IsBytes(kind)) {
        const TByteView bytes = BytesOf(value, kind);
        if (bytes.empty()) return param.SetItemNull(row, true);
        if (IsLobType(type) || IsLongType(type)) {
            auto& blob = static_cast<TBlob&>(*param.GetItemObject(row));
            if (kind == ptUnicode) blob.SetAsString(AsText(bytes));
            else blob.SetAsBytes(bytes);
            return param.SetItemNull(row, false);
        }
    }
    // All digits, however many.
    if (kind == ptLong && (IsTextType(type) || IsLobType(type) || IsLongType(type)))
        return param.SetItemValue(row, Utf8(Digits(value).Get()));
    // The types of described parameters: the parameter converts.
    const bool converts = type != fdtInt64 && type != fdtFloat && type != fdtString && type != fdtBytes &&
                          type != fdtSQLTimeStamp && type != fdtDate && type != fdtTime && type != fdtBoolean;
    if (kind == ptFloat && std::isnan(ToFloat(value))) RaiseInvalidValue();  // also for texts: nobody wants a "NAN"
    TVariant converted = converts ? ToVariant(value, kind) : ConvertValue(command, value, kind, type);
    if (type == fdtFloat && std::abs(CheckFloat(param, converted.AsDouble())) >= MaxExactFloat && kind == ptUnicode &&
        !IsBinaryFloat(param) && Utf8(value).find_first_not_of("-0123456789") == std::string_view::npos)
        RaiseInvalidValue();  // as the same number would be
    param.SetItemValue(row, converted);
}

// Digits that a NUMBER holds, all of them.
bool IsPlainNumber(PyObject* text) {
    constexpr auto longest = 38;
    return PyUnicode_Check(text) && Utf8(text).find_first_not_of("-.0123456789") == std::string_view::npos &&
           std::ranges::count_if(Utf8(text), [](char c) { return c >= '0'; }) <= longest;
}

// The values of each parameter, with their kind and greatest length.
std::vector<TParamValues> Collect(TOCICommand& command, const TParamRows& rows, PyObject* inputSizes) {
    std::vector<TParamValues> params(command.Params().Count());
    if (inputSizes) ApplyInputSizes(params, inputSizes);
    if (rows.IsNone && params.empty()) return params;
    for (size_t i = 0; i < params.size(); ++i) {
        params[i].Name = command.Params()[i].GetName();
        params[i].Rows = &rows;
        params[i].Values.resize(rows.Runs.size());
    }
    TKeys keys;
    for (size_t row = 0; row < rows.Runs.size(); ++row) CollectRun(rows.Runs[row].Get(), command, params, row, keys);
    for (TParamValues& param : params) {
        Measure(param);
        ChooseCharset(command, param);
    }
    return params;
}

void StoreValues(TOCICommand& command, TOraParamDesc& param, const TParamValues& values, size_t first, size_t end) {
    param.SetArraySize(int32_t(end - first));
    param.CreateValueObjects();
    size_t row = first;
    try {
        for (; row < end; ++row) {
            PyObject* value = values.Values[row];
            if (value == Py_None) param.SetItemNull(int32_t(row - first), true);
            else StoreValue(command, param, int32_t(row - first), value);
        }
    } catch (...) { values.RaiseFor(row); }
}

TOraParamDesc& Param(TOCICommand& command, size_t index) {
    return static_cast<TOraParamDesc&>(command.Params()[index]);
}

}  // namespace

TParamRows::TParamRows(PyObject* container, bool many) : IsMany(many), IsNone(!many && container == Py_None) {
    PyRef runs;
    try {
        runs = ReadContainer(container, !many);
    } catch (const EError&) {
        RaiseWithNote(Format("The %s are of type `%s`", many ? "rows" : "parameters", Py_TYPE(container)->tp_name));
    }
    if (!many) {
        Runs.push_back(std::move(runs));
        FindNotATime();
        return;
    }
    if (PyDict_Check(runs.Get())) runs = Check(PyDict_Values(runs.Get()));
    // An iterator among the items may change the list that they stand in.
    for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(runs.Get()); ++i) {
        PyRef run = PyRef::Borrow(PySequence_Fast_GET_ITEM(runs.Get(), i));
        try {
            Runs.push_back(ReadContainer(run.Get()));
        } catch (const EError&) { RaiseWithNote(Format("rows[%d] is of type `%s`", i, Py_TYPE(run.Get())->tp_name)); }
    }
    if (Runs.size() > INT32_MAX) throw EError("too many parameter rows");
    FindNotATime();
}

void TParamRows::FindNotATime() {
    // Comparing runs code of the value's class, which may change what it stands in.
    auto isNotATime = [&](PyObject* value) {
        // The interpreter's own types are static ones.
        if (!(Py_TYPE(value)->tp_flags & Py_TPFLAGS_HEAPTYPE)) return false;
        if (!IsDate(GetPythonType(value))) return false;
        PyRef kept = PyRef::Borrow(value);
        const int differs = PyObject_IsTrue(Check(PyObject_RichCompare(value, value, Py_NE)).Get());
        Check(differs);
        if (differs) NotATime = std::move(kept);
        return differs != 0;
    };
    for (const PyRef& run : Runs) {
        PyObject* value;
        if (PyDict_Check(run.Get())) {
            for (Py_ssize_t position = 0; PyDict_Next(run.Get(), &position, nullptr, &value);)
                if (isNotATime(value)) return;
        } else {
            for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(run.Get()); ++i)
                if (isNotATime(PySequence_Fast_GET_ITEM(run.Get(), i))) return;
        }
    }
}

struct TParamBatch::TParam : TParamValues {
    size_t CallLength = 0;  // of the longest value that the call takes, LOBs apart
    bool IsText() const { return Kind == ptUnicode || IsBytes(Kind); }
};

TParamBatch::TParamBatch(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes,
                         TOraParamDataTypeDetector& detector)
    : command_(command), detector_(detector) {
    if (!rows) {
        // Whatever the last run left in the parameters is not for this one.
        if (!command.Params().IsEmpty()) throw EError("incorrect number of parameter values");
        return;
    }
    runs_ = int32_t(rows->Runs.size());
    if (!runs_) return;
    for (TParamValues& values : Collect(command, *rows, inputSizes)) {
        SpareLobs(command, detector, values);
        params_.push_back({std::move(values), 0});
    }
}

TParamBatch::~TParamBatch() {
    if (!isLarge_) return;
    for (auto& param : command_.Params()) {
        try {
            param->Reset();
        } catch (...) {  // it keeps its memory
        }
    }
}

// Behind the last run that the next call takes.
size_t TParamBatch::EndOfCall(size_t first) {
    const size_t all = size_t(runs_);
    constexpr size_t otherSize = 16;  // roughly, of a number or a date
    const bool anyLong = std::ranges::any_of(params_, [](const TParam& param) { return !param.Long.empty(); });
    size_t width = 0;  // of a run in the arrays, whose slots are as long as the longest value
    for (TParam& param : params_)
        width += param.CallLength = param.IsText() ? std::min(param.Length, MaxInlineLength) : otherSize;
    if (!anyLong && all * width <= MaxCallMemory) {
        isLarge_ = all * width > MaxKeptMemory;
        return all;
    }

    auto needsLobs = [&](size_t run) {
        return anyLong && std::ranges::any_of(params_, [&](const TParam& param) { return param.IsLong(run); });
    };
    auto lengthOf = [](const TParam& param, size_t run) {
        PyObject* value = param.Values[run];
        return param.IsText() ? BytesOf(value, GetPythonType(value)).size() : 0;
    };
    width = 0;
    for (TParam& param : params_) width += param.CallLength = param.IsText() ? 0 : otherSize;
    const bool lobs = needsLobs(first);
    size_t lobBytes = 0, end = first;
    for (; end < all && needsLobs(end) == lobs; ++end) {
        size_t wider = width, more = lobBytes;
        for (const TParam& param : params_) {
            const size_t length = lengthOf(param, end);
            if (param.IsLong(end)) more += length;
            else if (length > param.CallLength) wider += length - param.CallLength;
        }
        if (end > first && (end + 1 - first) * wider + more > MaxCallMemory) break;
        lobBytes = more;
        if (std::exchange(width, wider) == wider) continue;
        for (TParam& param : params_)
            if (!param.IsLong(end)) param.CallLength = std::max(param.CallLength, lengthOf(param, end));
    }
    isLarge_ = isLarge_ || (end - first) * width + lobBytes > MaxKeptMemory;
    return end;
}

int32_t TParamBatch::BindNext() {
    if (next_ == runs_) return 0;
    const size_t first = size_t(next_), end = EndOfCall(first);
    for (size_t i = 0; i < params_.size(); ++i) BindParam(i, first, end);
    next_ = int32_t(end);
    return int32_t(end - first);
}

void TParamBatch::BindParam(size_t index, size_t first, size_t end) {
    const TParam& values = params_[index];
    TOraParamDesc& param = Param(command_, index);
    const bool isLong = !values.Long.empty() && std::find(values.Long.begin() + first, values.Long.begin() + end,
                                                          true) != values.Long.begin() + end;
    const size_t inlineLength = values.IsText() ? values.CallLength : 0;
    uint16_t type = DataTypeOf(values.Kind, isLong ? MaxInlineLength + 1 : 0), subType = 0;
    const bool isKnown = IsLobType(type) && detector_.Detect(command_, param.GetName(), values.Length, type, subType);
    const bool isNational = values.IsNational && !isKnown;
    if (isNational && IsLobType(type)) subType = fdtNClob;
    param.SetDataType(type);
    param.SetSubDataType(subType);
    param.SetParamType(IsLobType(type) ? pdInput : pdUnknown);
    param.SetNational(isNational || IsNationalType(type) || IsNationalType(subType));
    param.SetSize(int32_t(inlineLength));
    StoreValues(command_, param, values, first, end);
}

void BindArguments(TOCICommand& command, const TParamRows* rows, PyObject* inputSizes) {
    if (!rows) return;
    std::vector<TParamValues> params = Collect(command, *rows, inputSizes);
    for (size_t i = 0; i < params.size(); ++i) {
        TOraParamDesc& param = Param(command, i);
        // A NUMBER argument has the type of a float, which doesn't hold every int, nor all digits of a text.
        const bool isExact =
            params[i].Kind == ptLong || (params[i].Kind == ptUnicode && IsPlainNumber(params[i].Values[0]));
        if (isExact && param.GetDataType() == fdtFloat && !IsBinaryFloat(param)) param.SetDataType(fdtNumber);
        StoreValues(command, param, params[i], 0, params[i].Values.size());
    }
}

}  // namespace lumaris
