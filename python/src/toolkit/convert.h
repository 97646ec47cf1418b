// Values between Python and C++.
//
//     From<T>::convert(object)   reads an argument, or raises as the interpreter's own conversions do
//     to_python(value)           makes the Python object of a value
//     type_text<T>()             the class of that object, as help() and editors show it
#pragma once

#include <algorithm>
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "market/shared_text.h"
#include "python/src/toolkit/errors.h"
#include "runtime/maybe.h"

namespace torvex::python {

// The text of a str, valid as long as the object; any other object raises.
std::string_view text_of(PyObject* object);
bool is_text(PyObject* object);

[[noreturn]] void raise_not_instance(PyObject* object, std::string_view class_name,
                                     const char* advice = nullptr);
std::string type_name_of(PyObject* object);

// A text as a template argument.
template <std::size_t size>
struct Name {
    char text[size];
    consteval Name(const char (&written)[size]) { std::copy_n(written, size, text); }
};

// --- from Python ------------------------------------------------------------------------------------------

template <class T>
struct From;

// A failed conversion keeps its own error and gets a note that names the argument.
template <class T>
T argument_as(PyObject* object, std::string_view name) {
    try {
        return From<T>::convert(object);
    } catch (const PythonError&) {
        note_argument(name);
        throw;
    }
}

// What an object can be read as, or nothing, for callers with an error of their own.
template <class T>
std::optional<T> converted(PyObject* object) {
    try {
        return From<T>::convert(object);
    } catch (const PythonError&) {
        discard_exception();
        return std::nullopt;
    }
}

// Only a bool, also one of numpy: numbers are none.
template <>
struct From<bool> {
    static bool convert(PyObject* object);
};
template <>
struct From<double> {
    static double convert(PyObject* object);
};
template <>
struct From<std::uint64_t> {
    static std::uint64_t convert(PyObject* object);
};
template <>
struct From<std::int64_t> {
    static std::int64_t convert(PyObject* object);
};
template <>
struct From<std::string_view> {
    static std::string_view convert(PyObject* object) { return text_of(object); }
};
// None is no value.
template <class T>
struct From<std::optional<T>> {
    static std::optional<T> convert(PyObject* object) {
        if (object == Py_None) return std::nullopt;
        return From<T>::convert(object);
    }
};

// An iterator over an object; null for one that cannot be iterated.
Ref iterator_over(PyObject* object);
// The next of the items that an iterator gives; null after the last.
Ref next_item(const Ref& iterator);

// The entries of a dict as (key, value) tuples, one at a time. The next one raises if the dict was changed.
struct Entries {
    Ref iterator;
};
template <>
struct From<Entries> {
    static Entries convert(PyObject* object);
};

// Any sequence but a str, read by iterating it once.
std::vector<Ref> items_of(PyObject* sequence);
template <class T>
struct From<std::vector<T>> {
    static std::vector<T> convert(PyObject* object) {
        std::vector<T> values;
        for (const Ref& item : items_of(object)) values.emplace_back(From<T>::convert(item.get()));
        return values;
    }
};
template <>
struct From<std::string> {
    static std::string convert(PyObject* object) { return std::string(text_of(object)); }
};

// The elements themselves.
template <>
struct From<Ref> {
    static Ref convert(PyObject* object) { return Ref::to(object); }
};

// --- to Python --------------------------------------------------------------------------------------------

template <class T>
struct To;

template <class T>
Ref to_python(const T& value) {
    return To<std::decay_t<T>>::convert(value);
}

// "float", "list[Fill]" or "str | None". Empty where it depends on the value.
template <class T>
std::string type_text() {
    if constexpr (std::is_void_v<T>) {
        return "None";
    } else if constexpr (requires { To<std::decay_t<T>>::type(); }) {
        return To<std::decay_t<T>>::type();
    } else {
        return {};
    }
}
std::string or_none(std::string type);

inline Ref none() { return Ref::to(Py_None); }

template <class... Values>
Ref tuple_of(const Values&... values) {
    return Ref::owned(PyTuple_Pack(sizeof...(Values), to_python(values).get()...));
}

// A new list of what `make` makes for each position.
template <class Make>
Ref list_of(std::size_t size, Make make) {
    Ref list = Ref::owned(PyList_New(static_cast<Py_ssize_t>(size)));
    for (std::size_t i = 0; i < size; ++i) {
        checked(PyList_SetItem(list.get(), static_cast<Py_ssize_t>(i), make(i).release()));
    }
    return list;
}

template <>
struct To<Ref> {
    static Ref convert(const Ref& object) { return object; }
};
// An object of a class that its function knows: RefTo<"dict">.
template <Name name>
struct RefTo : Ref {
    RefTo(Ref object) : Ref(std::move(object)) {}
};
template <Name name>
struct To<RefTo<name>> {
    static std::string type() { return name.text; }
    static Ref convert(const Ref& object) { return object; }
};
template <>
struct To<bool> {
    static std::string type() { return "bool"; }
    static Ref convert(bool value) { return Ref::to(value ? Py_True : Py_False); }
};
template <>
struct To<double> {
    static std::string type() { return "float"; }
    static Ref convert(double value) { return Ref::owned(PyFloat_FromDouble(value)); }
};
template <std::integral T>
struct To<T> {
    static std::string type() { return "int"; }
    static Ref convert(T value) {
        if constexpr (std::is_signed_v<T>) return Ref::owned(PyLong_FromLongLong(value));
        return Ref::owned(PyLong_FromUnsignedLongLong(value));
    }
};
template <std::convertible_to<std::string_view> T>
struct To<T> {
    static std::string type() { return "str"; }
    static Ref convert(std::string_view text) {
        return Ref::owned(PyUnicode_FromStringAndSize(text.data(), static_cast<Py_ssize_t>(text.size())));
    }
};
template <>
struct To<SharedText> {
    static std::string type() { return "str"; }
    static Ref convert(const SharedText& text) { return to_python(text.str()); }
};
template <>
struct To<MaybeReal> {
    static std::string type() { return or_none("float"); }
    static Ref convert(MaybeReal value) { return value ? to_python(*value) : none(); }
};
template <>
struct To<MaybeBool> {
    static std::string type() { return or_none("bool"); }
    static Ref convert(MaybeBool value) { return value ? to_python(*value) : none(); }
};
template <class T>
struct To<std::optional<T>> {
    static std::string type() { return or_none(type_text<T>()); }
    static Ref convert(const std::optional<T>& value) { return value ? to_python(*value) : none(); }
};
// A value that is lent, or null for none.
template <class T>
requires(!std::same_as<T, char>) struct To<const T*> {
    static std::string type() { return or_none(type_text<T>()); }
    static Ref convert(const T* value) { return value ? to_python(*value) : none(); }
};
template <class... Alternatives>
struct To<std::variant<Alternatives...>> {
    static Ref convert(const std::variant<Alternatives...>& value) {
        return std::visit([](const auto& alternative) { return to_python(alternative); }, value);
    }
};
template <class T>
struct To<std::vector<T>> {
    static std::string type() {
        const std::string item = type_text<T>();
        return item.empty() ? "list" : "list[" + item + "]";
    }
    static Ref convert(const std::vector<T>& values) {
        return list_of(values.size(), [&](std::size_t i) { return to_python(values[i]); });
    }
};

}  // namespace torvex::python
