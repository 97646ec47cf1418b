// How errors cross between C++ and the interpreter.
#pragma once

#include <functional>
#include <string_view>

#include "base/error.h"
#include "python/src/toolkit/python.h"

namespace torvex::python {

// Raises in the interpreter and throws PythonError.
[[noreturn]] void raise(PyObject* type, std::string_view message);

// The same with notes, which stand below the message.
[[noreturn]] void raise_with_notes(PyObject* type, std::string_view message,
                                   const std::vector<std::string>& notes);

// Adds one to the error that the interpreter holds.
void add_note(const std::string& note);

// Adds what advise() finds out, unless it is empty. The interpreter holds no error meanwhile, and may be asked.
void add_advice(const std::function<std::string()>& advise);

// Tells the caller what he may not have meant, by a UserWarning at the line that called the module. Where he has warnings
// raised as errors it throws, so warn before anything has changed.
void warn(const std::string& text);
void warn_each(const std::vector<std::string>& texts);

// Whether he may have: what can only be told afterwards then wants a way back.
bool are_warnings_raised();

// The value of a result, or a ValueError with the refusal's text and notes.
template <class T>
T value_or_raise(Result<T> result) {
    if (!result) raise_with_notes(PyExc_ValueError, result.error().text(), result.error().notes());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Takes the exception that the interpreter holds, and raises one that was taken.
Ref take_exception();
void restore_exception(Ref exception);

// Adds "while processing '{}'" to the error that the interpreter holds.
void note_argument(std::string_view argument);

// For Python code of the user that runs inside a run: ends the run because of the exception that the
// interpreter holds. It may cross the engine and its threads. Python then sees "<place>: <class>: <text>" as an
// ordinary exception with the user's own as its cause, or an interruption as it is.
[[noreturn]] void stop_run(std::string_view place);

// Turns the C++ exception in flight into an error of the interpreter. An InvariantFailure becomes the panic
// class, which `except Exception` does not catch; what data or memory caused is an ordinary exception.
void raise_current_exception() noexcept;

// Drops the interpreter's error if it is an ordinary one, so that a probe can go on. An interruption is no
// answer to a probe: it is thrown on.
void discard_exception();

// What a probe has returned, or null where it raised an ordinary exception. PyObject_HasAttrString and its kin would take an
// interruption for an answer, too, and lose it.
Ref probed(PyObject* returned);

// Whether the class of an object has a method or a property. To ask the object itself may be slow: a series of pandas looks
// for the name among the labels of its rows.
bool offers(PyObject* object, const char* name);

// A function with the signature of `function` that the interpreter can call: no C++ exception leaves it.
template <auto function>
struct Boundary;
template <class R, class... Arguments, R (*function)(Arguments...)>
struct Boundary<function> {
    static R call(Arguments... arguments) noexcept {
        try {
            return function(arguments...);
        } catch (...) {
            raise_current_exception();
            if constexpr (std::is_pointer_v<R>) {
                return nullptr;
            } else {
                return -1;
            }
        }
    }
};

// The exception classes of the module, each created when it is first raised or registered.
enum class ErrorClass { TorvexError, SpecError, WalletError, FetchError };
PyObject* error_class(ErrorClass which);

}  // namespace torvex::python
