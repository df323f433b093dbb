// What kind of value a Python object is, and containers of values as plain ones.
#pragma once

#include <string_view>

#include "python/PyRef.h"

namespace lumaris {

// The place says what a kind is good for: ptLong to ptBool are what parameters may be, and those
// from ptNaN on have no subclasses.
enum TPythonType : uint8_t {
    ptUnknown,
    ptNone,
    ptType,
    ptLong,
    ptFloat,
    ptUnicode,
    ptBytes,
    ptBinary,
    ptDate,
    ptTime,
    ptDateTime,
    ptBool,
    ptTuple,
    ptList,
    ptDict,
    ptArray,
    ptDbType,
    ptDescription,
    ptCallable,
    ptSpecific,
    ptNaN,
    ptInfinity,
    ptNegInfinity,
    ptObject,
};

TPythonType GetPythonType(PyObject* value);
TPythonType GetPythonTypeOfType(PyTypeObject* type);  // subclasses count as their base

// Imports the modules whose types are told apart here.
void InitKinds();

// The text of a str in place. A str without a UTF-8 form (lone surrogates) raises the
// interpreter's error.
std::string_view Utf8(PyObject* text);

// An int's decimal digits as a str. No Python code runs, also for subclasses such as an Enum's. EError
// "invalid parameter value" for one of more than about 8,900 digits.
PyRef Digits(PyObject* number);

// Values given in any container as a tuple, list or dict: these as they are, other mappings
// and iterables read into one, any other value alone in one. EError "unsupported value type"
// for an object that is none of these, and for a set where the order counts. Reading runs
// Python code, which may change or close anything; reading the result runs none.
PyRef ReadContainer(PyObject* container, bool inOrder = true);

}  // namespace lumaris
