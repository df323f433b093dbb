// The DB-API exceptions, and the border that no C++ exception crosses.
#pragma once

#include <exception>
#include <string>

#include "python/PyRef.h"

namespace lumaris {

// Thrown when the interpreter's error is set already: the entry point only has to
// return its failure value.
struct TPythonErrorSet {};

// Creates the exception classes; false with the interpreter's error set.
bool CreateExceptions();
// Adds them to the module; false with the interpreter's error set.
bool AddExceptions(PyObject* module);
// The class of that name ("DatabaseError"), borrowed.
PyObject* ExceptionClass(std::string_view name);

// Sets the interpreter's error. The class of the name with "Ora" in front is taken where
// there is one, so an "OperationalError" arrives as OraOperationalError. An instance
// made from an EQVError has the attribute `error_code`, the code as decimal text.
void SetError(const char* name, const std::string& message);
void SetError(const char* name, const std::exception& error);

// Sets the error and throws TPythonErrorSet.
[[noreturn]] void Raise(const char* name, const std::string& message);
[[noreturn]] void Raise(PyObject* errorClass, const std::string& message);

// Raises the exception that is being handled as the interpreter's error, with a line that tracebacks
// show beneath its message. REQUIRES: a catch clause.
[[noreturn]] void RaiseWithNote(const std::string& note);

// Throws when a call of the interpreter failed; passes on its result otherwise.
inline PyRef Check(PyObject* newReference) {
    if (!newReference) throw TPythonErrorSet();
    return PyRef::Steal(newReference);
}
inline void Check(int status) {
    if (status < 0) throw TPythonErrorSet();
}

// Every entry point runs its body in here. An exception becomes the interpreter's error
// of the class `name`, and `failure` is returned.
template <class TResult, class TBody>
TResult Guard(const char* name, TResult failure, TBody&& body) noexcept {
    try {
        return body();
    } catch (const TPythonErrorSet&) {
    } catch (const std::exception& error) { SetError(name, error); } catch (...) {
        SetError(name, "unknown error");
    }
    return failure;
}
template <class TBody>
PyObject* Guard(const char* name, TBody&& body) noexcept {
    return Guard(name, static_cast<PyObject*>(nullptr), std::forward<TBody>(body));
}

}  // namespace lumaris
