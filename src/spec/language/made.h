// Most tags are an indicator's maker and nothing else, and their rows say so: made<make::sma>.
//
// A maker is given what its parameters ask for: an expression, a whole number or a real, each the next of its
// kind among the fields, or the position or the book that the node reads. What it makes may be a refusal. An
// operator then goes over the expressions of the node.
#pragma once

#include <tuple>

#include "indicators/makers.h"
#include "runtime/leaves/constant.h"
#include "spec/language/builder.h"

namespace torvex {

// The fields of a node, taken one after another.
class Fields {
public:
    Fields(const Node& node, Builder& builder) : node_(node), builder_(builder) {}

    // Values for parameters of these types, up to the first refusal.
    template <class... T>
    Result<std::tuple<T...>> take_all() {
        std::tuple<std::optional<T>...> taken;
        Status status;
        const auto fill_place = [&]<class One>(std::optional<One>& place) {
            Result<One> one = take(std::type_identity<One>());
            if (one) {
                place = std::move(*one);
            } else {
                status = std::unexpected(std::move(one.error()));
            }
            return status.has_value();
        };
        std::apply([&](auto&... place) { (void)(fill_place(place) && ...); }, taken);
        if (!status) return std::unexpected(std::move(status.error()));
        return std::apply([](auto&... place) { return std::tuple<T...>(std::move(*place)...); }, taken);
    }

private:
    template <class T>
    using As = std::type_identity<T>;

    Result<std::uint64_t> take(As<std::uint64_t>) {
        return *std::get<Json>(next(FieldType::positive_uint)).unsigned_integer();
    }
    Result<double> take(As<double>) { return *std::get<Json>(next(FieldType::number)).real(); }
    Result<Tolerance> take(As<Tolerance>) {
        const double* epsilon = std::get<Json>(next(FieldType::number)).real();
        return epsilon ? Tolerance::of(*epsilon) : Tolerance();
    }
    Result<Joint<Position>> take(As<Joint<Position>>) { return builder_.context().position; }
    Result<Joint<Book>> take(As<Joint<Book>>) { return builder_.book(expression()); }
    Result<ShadowRun> take(As<ShadowRun>);
    Result<Chain<Snapshot, Atom>> take(As<Chain<Snapshot, Atom>>) { return builder_.series(expression()); }
    template <class Out>
    Result<Chain<Snapshot, Out>> take(As<Chain<Snapshot, Out>>) {
        return builder_.typed<Out>(*expression());
    }

    const NodePtr& expression() { return std::get<NodePtr>(next(FieldType::node)); }
    const Node::Value& next(FieldType type);

    const Node& node_;
    Builder& builder_;
    std::array<bool, Form::most_fields> is_taken_{};
};

// Compiled once for each signature, in made.cpp.
template <class Out, class... Ins>
Chain<Snapshot, Out> over_expressions(std::unique_ptr<Operator<Out, Ins...>> op,
                                      Chain<Snapshot, Ins>... sources);

// The same value on every bar.
template <class T>
Chain<Snapshot, T> always(T value) {
    return Constant<Snapshot, T>(std::move(value));
}

// One line of what gives several.
Chain<Snapshot, double> line_of(Chain<Snapshot, Lines> lines, std::size_t line);

// --- what a maker made ------------------------------------------------------------------------------------

template <class T>
Result<T> as_result(T made) {
    return made;
}
template <class T>
Result<T> as_result(Result<T> made) {
    return made;
}

template <class Made>
struct Unwrapped {
    using type = Made;
};
template <class T>
struct Unwrapped<Result<T>> {
    using type = T;
};

template <class Out>
AnyChain finished(Chain<Snapshot, Out> chain, std::tuple<>, std::size_t line) {
    if constexpr (std::is_same_v<Out, Lines>) {
        return line_of(std::move(chain), line);
    } else {
        return chain;
    }
}
template <class Out, class... Ins>
AnyChain finished(std::unique_ptr<Operator<Out, Ins...>> op, std::tuple<Chain<Snapshot, Ins>...> sources,
                  std::size_t line) {
    return finished(
        std::apply([&](auto&... source) { return over_expressions(std::move(op), std::move(source)...); },
                   sources),
        {}, line);
}

// The expressions that an operator goes over. A chain has its own already.
template <class Out>
Result<std::tuple<>> sources_for(Fields&, std::type_identity<Chain<Snapshot, Out>>) {
    return std::tuple<>();
}
template <class Out, class... Ins>
auto sources_for(Fields& fields, std::type_identity<std::unique_ptr<Operator<Out, Ins...>>>) {
    return fields.take_all<Chain<Snapshot, Ins>...>();
}

template <class Made, class... Parameters>
Result<AnyChain> made_by(Made (*maker)(Parameters...), Fields fields, std::size_t line) {
    auto sources = sources_for(fields, std::type_identity<typename Unwrapped<Made>::type>());
    if (!sources) return std::unexpected(std::move(sources.error()));
    auto parameters = fields.take_all<Parameters...>();
    if (!parameters) return std::unexpected(std::move(parameters.error()));
    auto made = as_result(std::apply(maker, std::move(*parameters)));
    if (!made) return std::unexpected(std::move(made.error()));
    return finished(std::move(*made), std::move(*sources), line);
}

// The build function of a tag. `line` is the one that the tag reads, of what gives several.
template <auto maker, std::size_t line = 0>
Result<AnyChain> made(const Node& node, Builder& builder) {
    return made_by(maker, Fields(node, builder), line);
}

}  // namespace torvex
