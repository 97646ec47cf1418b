// Python objects that hold a C++ value, their use for the time of one call, and the arguments of calls. A call
// that comes back into an object that is in use raises instead of reading half a change.
#pragma once

#include <new>

#include "python/src/toolkit/convert.h"
#include "python/src/toolkit/signature.h"

namespace torvex::python {

// How many calls use an object now: any number that read it, or one that changes it.
class Uses {
public:
    bool share() { return count_ >= 0 && ++count_; }
    void end_share() { --count_; }
    bool take() { return count_ == 0 && --count_; }
    void end_take() { count_ = 0; }

private:
    int count_ = 0;
};

template <class T>
struct Object {
    PyObject_HEAD Uses uses;
    T value;
};

struct Constructor {
    const char* parameters;
    newfunc call;
};

// What help() ends with: the class of what comes back. It is asked for once all rows are there.
struct Callable : PyMethodDef {
    std::string (*type)();
};
struct Property : PyGetSetDef {
    std::string (*type)();
};
// The interpreter's own entry for one, which is kept for good.
PyMethodDef entry_of(const Callable& callable);
PyGetSetDef entry_of(const Property& property);

// A class without a constructor cannot be called from Python.
struct ClassRow {
    const char* name;
    const char* doc;
    std::optional<Constructor> constructor = {};
    std::vector<Callable> methods = {};
    std::vector<Property> properties = {};
    std::vector<PyType_Slot> slots = {};
    const char* module = "torvex";
    const char* advice = nullptr;  // a note for who passes something else: where one comes from
};

// Each class specialises this with its row: template <> const ClassRow& class_row<Candle>();
template <class T>
const ClassRow& class_row() = delete;

// `refuse` is called for a class without a constructor.
PyTypeObject* make_class(const ClassRow& row, std::size_t object_size, destructor dealloc, newfunc refuse);

[[noreturn]] void raise_not_constructible(const ClassRow& row);
template <class T>
PyObject* refuse_construction(PyTypeObject*, PyObject*, PyObject*) {
    raise_not_constructible(class_row<T>());
}

template <class T>
void dealloc(PyObject* self) {
    if (PyObject_GC_IsTracked(self)) PyObject_GC_UnTrack(self);
    reinterpret_cast<Object<T>*>(self)->value.~T();
    PyTypeObject* type = Py_TYPE(self);
    reinterpret_cast<freefunc>(PyType_GetSlot(type, Py_tp_free))(self);
    Py_DECREF(type);
}

// The class, made when it is first asked for.
template <class T>
PyTypeObject* class_of() {
    static PyTypeObject* const type =
        make_class(class_row<T>(), sizeof(Object<T>), dealloc<T>, &Boundary<refuse_construction<T>>::call);
    return type;
}

template <class T>
bool is_instance(PyObject* object) {
    return PyObject_TypeCheck(object, class_of<T>());
}

template <class T>
Object<T>& object_of(PyObject* object) {
    if (!is_instance<T>(object)) raise_not_instance(object, class_row<T>().name, class_row<T>().advice);
    return *reinterpret_cast<Object<T>*>(object);
}

template <class T>
Ref new_object(T value, PyTypeObject* type = class_of<T>()) {
    static_assert(std::is_nothrow_move_constructible_v<T>, "an object without its value could not be dropped");
    Ref object = Ref::owned(PyType_GenericAlloc(type, 0));
    auto* fresh = reinterpret_cast<Object<T>*>(object.get());
    new (&fresh->uses) Uses();
    new (&fresh->value) T(std::move(value));
    return object;
}

// --- use of an object for one call ------------------------------------------------------------------------

template <class T>
class Shared {
public:
    explicit Shared(PyObject* object) : object_(&object_of<T>(object)), held_(Ref::to(object)) {
        if (!object_->uses.share()) raise(PyExc_RuntimeError, "Already mutably borrowed");
    }
    Shared(Shared&& other) noexcept
        : object_(std::exchange(other.object_, nullptr)), held_(std::move(other.held_)) {}
    Shared& operator=(Shared&&) = delete;
    ~Shared() {
        if (object_) object_->uses.end_share();
    }
    const T& operator*() const { return object_->value; }
    const T* operator->() const { return &object_->value; }

private:
    Object<T>* object_;
    Ref held_;
};

template <class T>
class Exclusive {
public:
    explicit Exclusive(PyObject* object) : object_(&object_of<T>(object)) {
        if (!object_->uses.take()) raise(PyExc_RuntimeError, "Already borrowed");
    }
    Exclusive(const Exclusive&) = delete;
    ~Exclusive() { object_->uses.end_take(); }
    T& operator*() const { return object_->value; }

private:
    Object<T>* object_;  // the caller of a method holds the object
};

// An argument that must be an instance of a class is read as Shared<T>, or copied as T.
template <class T>
struct From<Shared<T>> {
    static Shared<T> convert(PyObject* object) { return Shared<T>(object); }
};
template <class T>
requires requires { class_row<T>(); }
struct From<T> {
    static T convert(PyObject* object) { return *Shared<T>(object); }
};

template <class T>
requires requires { class_row<T>(); }
struct To<T> {
    static std::string type() { return class_row<T>().name; }
    static Ref convert(const T& value) { return new_object<T>(value); }
};

// --- arguments --------------------------------------------------------------------------------------------

// Reads the arguments of a call one by one, in the order of the signature.
class Arguments : public BoundArguments {
public:
    using BoundArguments::BoundArguments;

    template <class T>
    T take() {
        const std::size_t position = next_++;
        return argument_as<T>((*this)[position], signature().parameters()[position].name);
    }
    // For a parameter whose default the signature writes as "...".
    template <class T>
    T take_or(T omitted) {
        return (*this)[next_] ? take<T>() : (++next_, omitted);
    }
    // The argument as it came: for conversions that have errors of their own.
    PyObject* take_object() { return (*this)[next_++]; }

private:
    std::size_t next_ = 0;
};

}  // namespace torvex::python
