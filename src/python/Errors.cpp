/*
 * Builds the module's exception classes and turns C++ exceptions into the interpreter's error. One
 * static table holds the classes: CreateExceptions fills it, AddExceptions publishes them, and
 * ExceptionClass finds one by its short name. CreateExceptions has to run first, since until then
 * a lookup yields null and SetError falls back on ImportError. SetError only records an error,
 * while Raise and RaiseWithNote also throw TPythonErrorSet, by which Guard knows that the error is
 * set already.
 */
#include "python/Errors.h"

#include <new>

#include "base/Errors.h"

namespace lumaris {

namespace {

struct TExceptionInfo {
    const char* Name;  // qualified
    const char* Base;  // nullptr: the interpreter's Exception
    const char* Doc;
    PyObject* Class = nullptr;

    // Cuts off the 7 characters of "oracle.", so "oracle.DataError" gives "DataError". The view
    // runs to the end of the literal, so its data() is null-terminated, as AddExceptions needs.
    std::string_view ShortName() const { return std::string_view(Name).substr(7); }
};

// A base must stand above the classes derived from it: CreateExceptions goes from top to bottom
// and looks the base up among those already made.
TExceptionInfo exceptions[] = {
    {"oracle.Warning", nullptr, "Exception raised for important warnings."},
    {"oracle.Error", nullptr, "The base class of all errors of this module."},
    {"oracle.InterfaceError", "Error",
     "Exception raised for errors in the use of the module rather than of the database."},
    {"oracle.DatabaseError", "Error", "Exception raised for errors related to the database."},
    {"oracle.DataError", "DatabaseError", "Exception raised for errors caused by the processed data."},
    {"oracle.OperationalError", "DatabaseError",
     "Exception raised for errors related to the operation of the database."},
    {"oracle.IntegrityError", "DatabaseError",
     "Exception raised when the relational integrity of the database is affected."},
    {"oracle.InternalError", "DatabaseError", "Exception raised when the database meets an internal error."},
    {"oracle.ProgrammingError", "DatabaseError", "Exception raised for programming errors."},
    {"oracle.NotSupportedError", "DatabaseError",
     "Exception raised when a method or feature is used that the database does not support."},
    {"oracle.OraOperationalError", "OperationalError",
     "Exception raised for errors related to the operation of the database."},
};

// "DataError" has no "Ora" twin and is found under its own name. A name outside the table, such as
// "ImportError" from PyInit_oracle, gets the last line's class.
PyObject* ClassForError(const char* name) {
    if (PyObject* special = ExceptionClass(std::string("Ora") + name)) return special;
    if (PyObject* plain = ExceptionClass(name)) return plain;
    return PyExc_ImportError;
}

}  // namespace

bool CreateExceptions() {
    for (TExceptionInfo& info : exceptions) {
        // A class made by an earlier call stays, so code that refers to it still catches errors
        // raised after a second import.
        if (info.Class) continue;
        PyObject* base = info.Base ? ExceptionClass(info.Base) : PyExc_Exception;
        info.Class = PyErr_NewExceptionWithDoc(info.Name, info.Doc, base, nullptr);
        if (!info.Class) return false;
    }
    return true;
}

bool AddExceptions(PyObject* module) {
    for (const TExceptionInfo& info : exceptions)
        if (PyModule_AddObjectRef(module, info.ShortName().data(), info.Class) < 0) return false;
    return true;
}

PyObject* ExceptionClass(std::string_view name) {
    for (const TExceptionInfo& info : exceptions)
        if (info.ShortName() == name) return info.Class;
    return nullptr;
}

void SetError(const char* name, const std::string& message) { PyErr_SetString(ClassForError(name), message.c_str()); }

void SetError(const char* name, const std::exception& error) {
    if (dynamic_cast<const std::bad_alloc*>(&error)) {
        PyErr_NoMemory();
        return;
    }
    PyObject* errorClass = ClassForError(name);
    // Server texts may hold bytes that are no UTF-8.
    PyRef text =
        PyRef::Steal(PyUnicode_DecodeUTF8(error.what(), Py_ssize_t(std::string_view(error.what()).size()), "replace"));
    // The instance is made here so that error_code can be attached before it is raised. Where a
    // step fails, the return leaves that step's own error set.
    PyRef instance = text ? PyRef::Steal(PyObject_CallOneArg(errorClass, text.Get())) : PyRef();
    if (!instance) return;
    if (auto coded = dynamic_cast<const EQVError*>(&error)) {
        PyRef code = PyRef::Steal(PyUnicode_FromFormat("%d", coded->ErrorCode()));
        if (!code || PyObject_SetAttrString(instance.Get(), "error_code", code.Get()) < 0) return;
    }
    PyErr_SetObject(errorClass, instance.Get());
}

void RaiseWithNote(const std::string& note) {
    try {
        throw;
    } catch (const TPythonErrorSet&) {
    } catch (const std::exception& error) { SetError("OperationalError", error); }
    // The error is taken off while add_note runs, since Python code must not be called with one
    // set. If add_note fails, only the note is lost.
    PyRef error = PyRef::Steal(PyErr_GetRaisedException());
    if (error && !PyRef::Steal(PyObject_CallMethod(error.Get(), "add_note", "s", note.c_str()))) PyErr_Clear();
    PyErr_SetRaisedException(error.Release());
    throw TPythonErrorSet();
}

void Raise(const char* name, const std::string& message) {
    SetError(name, message);
    throw TPythonErrorSet();
}

void Raise(PyObject* errorClass, const std::string& message) {
    PyErr_SetString(errorClass, message.c_str());
    throw TPythonErrorSet();
}

}  // namespace lumaris
