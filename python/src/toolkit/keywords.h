// The arguments of a function that has many. Each is written once, as the signature shows it, and beside its type:
//
//     using Asked = Keywords<Keyword<"bars, *", PyObject*>, Keyword<"cash=1.0", double>>;
//     const Asked asked(arguments);
//     asked.get<"cash">()
#pragma once

#include <tuple>

#include "python/src/toolkit/classes.h"

namespace torvex::python {

template <Name written, class T>
struct Keyword {
    using Type = T;
    static constexpr std::string_view text = written.text;
    static constexpr std::string_view name = text.substr(0, text.find_first_of("=,"));
};

template <class... Rows>
class Keywords {
public:
    // Objects are lent by the caller, as in `Arguments`.
    explicit Keywords(Arguments& arguments) : values_{taken<typename Rows::Type>(arguments)...} {}

    // A name that no row has does not compile.
    template <Name name>
    const auto& get() const {
        constexpr std::size_t place = std::ranges::find(names, name.text) - names.begin();
        return std::get<place>(values_);
    }

    static consteval auto signature() {
        char text[(Rows::text.size() + ...) + 2 * sizeof...(Rows)] = {};
        char* end = text;
        for (const std::string_view row : {Rows::text...}) {
            if (end != text) end = std::ranges::copy(std::string_view(", "), end).out;
            end = std::ranges::copy(row, end).out;
        }
        return Name(text);
    }

private:
    static constexpr std::array names{Rows::name...};

    template <class T>
    static T taken(Arguments& arguments) {
        if constexpr (std::is_same_v<T, PyObject*>) {
            return arguments.take_object();
        } else {
            return arguments.take<T>();
        }
    }

    std::tuple<typename Rows::Type...> values_;
};

}  // namespace torvex::python
