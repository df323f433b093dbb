// What kind of value a Python object is, and containers of parameters as plain lists.
#pragma once

#include <string>
#include <vector>

#include "python/PyRef.h"

namespace lumaris {

enum TPythonType : uint8_t {
    ptUnknown, ptNone, ptType, ptLong, ptFloat, ptUnicode, ptBytes, ptBinary, ptDate, ptTime, ptDateTime,
    ptBool, ptTuple, ptList, ptDict, ptArray, ptDbType, ptDescription, ptCallable, ptIterator, ptSpecific,
    ptNaN, ptInfinity, ptNegInfinity, ptObject,
};

TPythonType GetPythonType(PyObject* value);
TPythonType GetPythonTypeOfType(PyTypeObject* type);  // subclasses count as their base

// Imports the modules whose types are told apart here.
void InitKinds();

// The text of a str in place. A str without a UTF-8 form (lone surrogates) raises the
// interpreter's error.
std::string_view Utf8(PyObject* text);

// The parameters given to a statement, whatever container holds them: a tuple, list,
// dict, array.array or iterator; any other value is a sequence of one. Holds a reference
// to every item.
struct TPythonSequence {
    explicit TPythonSequence(PyObject* container);

    TPythonType Kind;
    std::vector<PyRef> Items;
    std::vector<std::string> Names;  // of a dict's items, else empty
};

}  // namespace lumaris
