// Python classes over C++ values, written as one table for each class:
//
//     const ClassRow candle = {
//         .name = "Candle",
//         .doc = "A single OHLCV bar.",
//         .constructor = constructor<"open, high, low, close, volume", make>(),
//         .methods = {method<"typical", "", typical>("The typical price.")},
//         .properties = {property<open>("open")},
//         .slots = {repr<write>()},
//     };
//
// Methods are functions of the value: `const T&` shares the object for the call, `T&` takes it alone. Members
// of the value serve as well: property<&Candle::open>("open").
#pragma once

#include <functional>

#include "python/src/toolkit/objects.h"

namespace torvex::python {

// The documentation of something callable. The interpreter shows its first line as the signature, and keeps the
// pointer for good.
const char* documented(std::string_view name, std::string_view parameters, std::string_view prose);

// Calls a C++ function and makes a Python object of what it returns.
template <class Action>
PyObject* returned(Action action) {
    if constexpr (std::is_void_v<decltype(action())>) {
        action();
        return none().release();
    } else {
        return to_python(action()).release();
    }
}

// A signature holds Python objects. It is never destroyed, because the interpreter is gone when statics are.
inline const Signature& signature_of(std::string function, std::string_view parameters) {
    return *new Signature(std::move(function), parameters);
}

template <class Function>
struct MethodOf;
template <class R, class T, class... Rest>
struct MethodOf<R (*)(const T&, Rest...)> {
    using Value = T;
    using Use = Shared<T>;
};
template <class R, class T, class... Rest>
struct MethodOf<R (*)(T&, Rest...)> {
    using Value = T;
    using Use = Exclusive<T>;
};
template <class Member, class T>
struct MethodOf<Member T::*> {
    using Value = T;
    using Use = Shared<T>;
};
template <class R, class T>
struct MethodOf<R (T::*)()> {
    using Value = T;
    using Use = Exclusive<T>;
};

template <auto function>
decltype(auto) invoke_method(auto& value, Arguments& arguments) {
    if constexpr (requires { function(value, arguments); }) {
        return function(value, arguments);
    } else {
        return std::invoke(function, value);
    }
}

template <Name name, Name parameters, auto function>
PyObject* call_method(PyObject* self, PyObject* const* values, Py_ssize_t count, PyObject* keywords) {
    using Method = MethodOf<decltype(function)>;
    static const Signature& signature =
        signature_of(fill("{}.{}", class_row<typename Method::Value>().name, name.text), parameters.text);
    Arguments arguments(signature, values, count, keywords);
    const typename Method::Use use(self);
    return returned([&] { return invoke_method<function>(*use, arguments); });
}

// The interpreter calls functions of this shape through a pointer of another.
inline PyCFunction as_c_function(auto* function) {
    return reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(function));
}

template <Name name, Name parameters, auto function>
Callable method(std::string_view prose) {
    using Value =
        std::remove_reference_t<decltype(*std::declval<typename MethodOf<decltype(function)>::Use>())>;
    using Given = decltype(invoke_method<function>(std::declval<Value&>(), std::declval<Arguments&>()));
    const std::string_view written = parameters.text;
    const std::string with_self = written.empty() ? "$self" : "$self, " + std::string(written);
    return {{name.text, as_c_function(&Boundary<call_method<name, parameters, function>>::call),
             METH_FASTCALL | METH_KEYWORDS, documented(name.text, with_self, prose)},
            type_text<Given>};
}

template <auto build>
using GivenBy = decltype(build(std::declval<Arguments&>()));

template <Name name, Name parameters, auto build>
PyObject* call_function(PyObject*, PyObject* const* values, Py_ssize_t count, PyObject* keywords) {
    static const Signature& signature = signature_of(name.text, parameters.text);
    Arguments arguments(signature, values, count, keywords);
    return returned([&] { return build(arguments); });
}

// A function of a class that builds one of its values: Size.units(3).
template <Name name, Name parameters, auto build>
PyObject* call_builder(PyObject*, PyObject* const* values, Py_ssize_t count, PyObject* keywords) {
    using Value = GivenBy<build>;
    static const Signature& signature =
        signature_of(fill("{}.{}", class_row<Value>().name, name.text), parameters.text);
    Arguments arguments(signature, values, count, keywords);
    return returned([&] { return build(arguments); });
}

template <Name name, Name parameters, auto build>
Callable builder(std::string_view prose) {
    return {{name.text, as_c_function(&Boundary<call_builder<name, parameters, build>>::call),
             METH_FASTCALL | METH_KEYWORDS | METH_STATIC, documented(name.text, parameters.text, prose)},
            type_text<GivenBy<build>>};
}

// A function of the module.
template <Name name, Name parameters, auto build>
Callable function(std::string_view prose) {
    return {{name.text, as_c_function(&Boundary<call_function<name, parameters, build>>::call),
             METH_FASTCALL | METH_KEYWORDS, documented(name.text, parameters.text, prose)},
            type_text<GivenBy<build>>};
}

// Functions that belong together.
using Functions = std::vector<Callable>;

template <auto read>
PyObject* call_getter(PyObject* self, void*) {
    const Shared<typename MethodOf<decltype(read)>::Value> use(self);
    return returned([&] { return std::invoke(read, *use); });
}

template <auto read>
std::string type_read_by() {
    return type_text<decltype(std::invoke(read,
                                          std::declval<const typename MethodOf<decltype(read)>::Value&>()))>();
}

template <auto read>
Property property(const char* name, const char* prose = nullptr) {
    return {{name, &Boundary<call_getter<read>>::call, nullptr, prose, nullptr}, type_read_by<read>};
}

template <auto write>
int call_setter(PyObject* self, PyObject* value, void*) {
    if (!value) raise(PyExc_AttributeError, "can't delete attribute");
    const typename MethodOf<decltype(write)>::Use use(self);
    write(*use, value);
    return 0;
}

// A property that can be set; `write` is given the new value as it came.
template <auto read, auto write>
Property property(const char* name, const char* prose) {
    return {{name, &Boundary<call_getter<read>>::call, &Boundary<call_setter<write>>::call, prose, nullptr},
            type_read_by<read>};
}

// A name that other libraries have, for a class that has none such: whoever reads it is told what takes its place.
Property absent(const char* name, const char* advice);

// --- slots ------------------------------------------------------------------------------------------------

// A slot with the interpreter's own signature for it; the function may throw.
template <auto function>
PyType_Slot slot(int which) {
    return {which, reinterpret_cast<void*>(&Boundary<function>::call)};
}

template <Name parameters, auto make>
PyObject* call_constructor(PyTypeObject* type, PyObject* values, PyObject* keywords) {
    using Value = decltype(make(std::declval<Arguments&>()));
    static const Signature& signature = signature_of(class_row<Value>().name, parameters.text);
    Arguments arguments(signature, values, keywords);
    return new_object<Value>(make(arguments), type).release();
}

// Calling the class builds its value from the arguments.
template <Name parameters, auto make>
Constructor constructor() {
    return {parameters.text, &Boundary<call_constructor<parameters, make>>::call};
}

// Values are compared by what `key` reads of them. No object of another class equals one, or can be ordered
// with it.
template <auto key>
PyObject* call_comparison(PyObject* self, PyObject* other, int operation) {
    using Value = typename MethodOf<decltype(key)>::Value;
    if (!is_instance<Value>(other)) {
        if (operation == Py_EQ || operation == Py_NE) return to_python(operation == Py_NE).release();
        return Ref::to(Py_NotImplemented).release();
    }
    const Shared<Value> left(self), right(other);
    const auto order = std::invoke(key, *left) <=> std::invoke(key, *right);
    // From Py_LT to Py_GE.
    const bool holds[] = {(order < 0), (order <= 0), (order == 0), (order != 0), (order > 0), (order >= 0)};
    return to_python(holds[operation]).release();
}

template <auto key>
PyType_Slot comparison() {
    return slot<call_comparison<key>>(Py_tp_richcompare);
}

template <auto write>
PyObject* call_text(PyObject* self) {
    const Shared<typename MethodOf<decltype(write)>::Value> use(self);
    return to_python(write(*use)).release();
}

template <auto write>
PyType_Slot repr() {
    return slot<call_text<write>>(Py_tp_repr);
}

template <auto count>
Py_ssize_t call_length(PyObject* self) {
    return static_cast<Py_ssize_t>(count(*Shared<typename MethodOf<decltype(count)>::Value>(self)));
}

template <auto count>
PyType_Slot length() {
    return slot<call_length<count>>(Py_mp_length);
}

// An iterator over the strings or values of a new list.
template <auto list>
PyObject* call_iterator(PyObject* self) {
    const Shared<typename MethodOf<decltype(list)>::Value> use(self);
    return Ref::owned(PyObject_GetIter(to_python(list(*use)).get())).release();
}

template <auto list>
PyType_Slot iterator() {
    return slot<call_iterator<list>>(Py_tp_iter);
}

// For members that refer to what the user gave, or are null. The garbage collector follows them, since they may
// lead back to the object: a class of the user keeps a strategy whose rules are methods of that class.
template <auto... members>
int call_traverse(PyObject* self, visitproc visit, void* argument) {
    using Value = std::common_type_t<typename MethodOf<decltype(members)>::Value...>;
    const Value& value = reinterpret_cast<Object<Value>*>(self)->value;
    for (PyObject* held : {reinterpret_cast<PyObject*>(Py_TYPE(self)), (value.*members).get()...}) {
        if (const int answer = held ? visit(held, argument) : 0) return answer;
    }
    return 0;
}

template <auto... members>
PyType_Slot traverse() {
    return slot<call_traverse<members...>>(Py_tp_traverse);
}

// The pair that pickle calls to build the object again: the class and its arguments.
template <class T, class... Values>
Ref rebuilt_by_class(const Values&... arguments) {
    return tuple_of(Ref::to(reinterpret_cast<PyObject*>(class_of<T>())), tuple_of(arguments...));
}
// The same through a function of a module.
template <class... Values>
Ref rebuilt_in(const char* module, const char* function, const Values&... arguments) {
    return tuple_of(attribute(import(module).get(), function), tuple_of(arguments...));
}
template <class... Values>
Ref rebuilt_by(const char* function, const Values&... arguments) {
    return rebuilt_in("torvex", function, arguments...);
}

}  // namespace torvex::python
