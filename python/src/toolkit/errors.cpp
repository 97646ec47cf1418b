#include "python/src/toolkit/errors.h"

#include <algorithm>
#include <new>

#include "base/text.h"
#include "python/src/toolkit/convert.h"
#include "python/src/toolkit/lock.h"

namespace torvex::python {
namespace {

struct StoppedByPython : Stopped {
    StoppedByPython(const std::string& text, const Ref& exception) : Stopped(text), cause(exception) {}
    KeptRef cause;
};

struct ErrorClassRow {
    const char* name;
    const char* doc;
};
constexpr ErrorClassRow kErrorClasses[] = {
    {"torvex.TorvexError",
     "Base class for every error condition torvex raises.\n\n"
     "Subclasses `ValueError`, so existing `except ValueError` handlers are unaffected. Catch this to mean "
     "\"torvex refused something\" without caring which layer did."},
    {"torvex.SpecError",
     "A strategy or cost document that parses but cannot be used.\n\n"
     "Raised by `load_spec`, `optimize`, and every `run`/`evaluate` that builds a document first: an unknown "
     "`!get` column, a slot handed the wrong type, `!portfolio_book` outside a portfolio. The message carries "
     "the spec layer's `!tag > ` breadcrumb, so the path to the offending node is in the text."},
    {"torvex.WalletError",
     "An order or account operation the wallet refused.\n\n"
     "Insufficient funds, a short on a spot account, a debit that would take the balance negative, or a live "
     "venue's REST failure. Distinct from `SpecError` because it is a property of the account at this moment, "
     "not of the strategy — the same order may well succeed on the next bar."},
    {"torvex.FetchError",
     "A data provider would not serve the request.\n\n"
     "An unknown symbol, a cadence the venue does not publish, a rate limit, a transport failure. Raised only "
     "once the provider has been consulted; a malformed `since=` string is a plain `ValueError`, since torvex "
     "rejects that before any request goes out."},
};

PyObject* panic_class() {
    static PyObject* const type = PyErr_NewExceptionWithDoc(
        "torvex.PanicException",
        "torvex broke one of its own promises: a fault of the module, not of its input.", PyExc_BaseException,
        nullptr);
    return type;
}

void set_error(PyObject* type, std::string_view message) {
    if (!type) return;  // its creation has raised
    PyObject* text = PyUnicode_DecodeUTF8(message.data(), static_cast<Py_ssize_t>(message.size()), "replace");
    if (!text) return;
    PyErr_SetObject(type, text);
    Py_DECREF(text);
}

// Many messages are stated in the words of a command line, which has flags where a function has keywords. This tells which.
std::string keywords_for_flags(std::string_view message) {
    static constexpr std::string_view keywords[] = {
        "params",        "grid",   "best_by",      "panel_axis",
        "risk_aversion", "smooth", "smooth_scale", "smooth_min_support"};
    std::vector<std::string> found;
    for (std::size_t at = message.find("--"); at != message.npos; at = message.find("--", at)) {
        at += 2;
        const std::size_t end = message.find_first_not_of("abcdefghijklmnopqrstuvwxyz-", at);
        std::string flag(message.substr(at, end - at));
        std::ranges::replace(flag, '-', '_');
        if (flag == "pooled") flag = "panel_axis";
        const std::string keyword = fill("`{}=`", flag);
        if (std::ranges::count(keywords, flag) && !std::ranges::count(found, keyword)) found.push_back(keyword);
    }
    return found.empty() ? "" : fill("in Python: {}", joined(found, ", "));
}

}  // namespace

void add_note(const std::string& note) {
    Ref exception = take_exception();
    probed(PyObject_CallMethod(exception.get(), "add_note", "s", note.c_str()));
    restore_exception(std::move(exception));
}

void add_advice(const std::function<std::string()>& advise) {
    Ref exception = take_exception();
    const std::string advice = advise();
    restore_exception(std::move(exception));
    if (!advice.empty()) add_note(advice);
}

void warn(const std::string& text) { checked(PyErr_WarnEx(PyExc_UserWarning, text.c_str(), 1)); }
void warn_each(const std::vector<std::string>& texts) { std::ranges::for_each(texts, warn); }

bool are_warnings_raised() {
    const Ref filters = iterator_over(attribute(import("warnings").get(), "filters").get());
    while (const Ref filter = next_item(filters)) {
        if (text_of(Ref::owned(PySequence_GetItem(filter.get(), 0)).get()) == "error") return true;
    }
    return false;
}

void raise(PyObject* type, std::string_view message) {
    set_error(type, message);
    throw PythonError();
}

void raise_with_notes(PyObject* type, std::string_view message, const std::vector<std::string>& notes) {
    set_error(type, message);
    for (const std::string& note : notes) add_note(note);
    const bool names_keywords =
        std::ranges::any_of(notes, [](const std::string& note) { return note.starts_with("in Python: "); });
    const std::string keywords = names_keywords ? "" : keywords_for_flags(message);
    if (!keywords.empty()) add_note(keywords);
    throw PythonError();
}

Ref take_exception() {
    PyObject *type, *value, *traceback;
    PyErr_Fetch(&type, &value, &traceback);
    PyErr_NormalizeException(&type, &value, &traceback);
    if (traceback) PyException_SetTraceback(value, traceback);
    Py_XDECREF(type);
    Py_XDECREF(traceback);
    return Ref::owned(value);
}

void restore_exception(Ref exception) {
    PyObject* value = exception.release();
    PyErr_Restore(Ref::to(reinterpret_cast<PyObject*>(Py_TYPE(value))).release(), value,
                  PyException_GetTraceback(value));
}

void note_argument(std::string_view argument) { add_note(fill("while processing '{}'", argument)); }

void stop_run(std::string_view place) {
    Ref exception = take_exception();
    std::string text = "<exception str() failed>";
    try {
        text = text_of(Ref::owned(PyObject_Str(exception.get())).get());
    } catch (const PythonError&) {
        const bool is_interruption = !PyErr_ExceptionMatches(PyExc_Exception);
        const Ref failure = take_exception();
        if (is_interruption) exception = failure;
    }
    throw StoppedByPython(fill("{}: {}: {}", place, type_name_of(exception.get()), text), exception);
}

void raise_current_exception() noexcept {
    try {
        throw;
    } catch (const PythonError&) {
    } catch (const StoppedByPython& stop) {
        Ref cause = Ref::to(stop.cause.get());
        if (PyErr_GivenExceptionMatches(cause.get(), PyExc_Exception)) {
            set_error(PyExc_ValueError, stop.what());
            Ref exception = take_exception();
            PyException_SetCause(exception.get(), cause.release());
            restore_exception(std::move(exception));
        } else {
            restore_exception(std::move(cause));
        }
    } catch (const Stopped& stop) {
        set_error(PyExc_ValueError, stop.what());
        if (!stop.note.empty()) add_note(stop.note);
    } catch (const std::bad_alloc&) {
        PyErr_NoMemory();
    } catch (const std::exception& failure) {
        set_error(panic_class(), failure.what());
    }
}

void discard_exception() {
    if (!PyErr_ExceptionMatches(PyExc_Exception)) throw PythonError();
    PyErr_Clear();
}

Ref probed(PyObject* returned) {
    if (!returned) return discard_exception(), Ref();
    return Ref::owned(returned);
}

bool offers(PyObject* object, const char* name) {
    return static_cast<bool>(
        probed(PyObject_GetAttrString(reinterpret_cast<PyObject*>(Py_TYPE(object)), name)));
}

PyObject* error_class(ErrorClass which) {
    static PyObject* classes[std::size(kErrorClasses)] = {};
    const auto index = static_cast<std::size_t>(which);
    if (!classes[index]) {
        PyObject* base = index == 0 ? PyExc_ValueError : error_class(ErrorClass::TorvexError);
        const auto& [name, doc] = kErrorClasses[index];
        classes[index] = Ref::owned(PyErr_NewExceptionWithDoc(name, doc, base, nullptr)).release();
    }
    return classes[index];
}

}  // namespace torvex::python
