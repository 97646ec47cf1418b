// Tags are built by makers, and their rows name them: made<make::sma>.
//
// A maker is a function whose parameters say what it is given: fields of the node, each the first one that suits
// and is not taken yet, and the position, the book or the builder besides. What it makes may be a refusal. An
// operator then goes over expressions, which are fields before all others. A row whose fields are not just those
// that its maker takes does not compile.
#pragma once

#include <functional>
#include <tuple>

#include "indicators/makers.h"
#include "runtime/leaves/constant.h"
#include "spec/language/builder.h"

namespace torvex {

// --- parameters -------------------------------------------------------------------------------------------

// What a parameter of each type is given. `suits` tells the fields that it can be given, if any.
template <class Parameter>
struct Given;

template <FieldType... types>
struct GivenOf {
    static constexpr bool suits(const WrittenField& field) { return ((field.type == types) || ...); }
};
// A value that is always there.
template <FieldType... types>
struct GivenAlways {
    static constexpr bool suits(const WrittenField& field) {
        return GivenOf<types...>::suits(field) && field.omitted.meaning != Omitted::absent;
    }
};

template <>
struct Given<std::uint64_t> : GivenAlways<FieldType::positive_uint> {
    static std::uint64_t take(const FieldValue& value, Builder&) {
        return *std::get<Json>(value).unsigned_integer();
    }
};
template <>
struct Given<double> : GivenAlways<FieldType::number> {
    static double take(const FieldValue& value, Builder&) { return *std::get<Json>(value).real(); }
};
template <>
struct Given<Tolerance> : GivenOf<FieldType::number> {
    static Tolerance take(const FieldValue& value, Builder&) {
        const double* epsilon = std::get<Json>(value).real();
        return epsilon ? Tolerance::of(*epsilon) : Tolerance();
    }
};
template <>
struct Given<const Json&> : GivenOf<FieldType::literal> {
    static auto take(const FieldValue& value, Builder&) { return std::cref(std::get<Json>(value)); }
};
template <>
struct Given<const std::string&> : GivenAlways<FieldType::str> {
    static auto take(const FieldValue& value, Builder&) { return std::cref(*std::get<Json>(value).text()); }
};
template <>
struct Given<const std::string*> : GivenOf<FieldType::str, FieldType::symbol, FieldType::frequency> {
    static const std::string* take(const FieldValue& value, Builder&) { return std::get<Json>(value).text(); }
};

// An expression that gives a type. Where none names a series, the one is read that the document trades.
template <class Out>
struct Given<Chain<Snapshot, Out>> {
    static constexpr bool suits(const WrittenField& field) {
        const auto types = admitted(field.slot);
        return GivenAlways<FieldType::node>::suits(field) && types.size() == 1 && types[0] == payload_type<Out>;
    }
    static Result<Chain<Snapshot, Out>> take(const FieldValue& value, Builder& builder) {
        return builder.typed<Out>(*std::get<NodePtr>(value));
    }
};
template <>
struct Given<Chain<Snapshot, Atom>> {
    static constexpr bool suits(const WrittenField& field) {
        return field.type == FieldType::node && field.slot == Slot::atom;
    }
    static Result<Chain<Snapshot, Atom>> take(const FieldValue& value, Builder& builder) {
        return builder.series(Written::pointer<NodePtr>(value));
    }
};
template <>
struct Given<AnyChain> : GivenAlways<FieldType::node> {
    static Result<AnyChain> take(const FieldValue& value, Builder& builder) {
        return builder.expression(*std::get<NodePtr>(value));
    }
};
// The same, with the tag that it was written under.
struct TaggedChain {
    AnyChain chain;
    std::string_view tag;
};
template <>
struct Given<TaggedChain> : GivenAlways<FieldType::node> {
    static Result<TaggedChain> take(const FieldValue& value, Builder& builder) {
        const Node& node = *std::get<NodePtr>(value);
        Result<AnyChain> chain = builder.expression(node);
        if (!chain) return std::unexpected(std::move(chain.error()));
        return TaggedChain{std::move(*chain), node.tag().name};
    }
};
// The maker builds these itself.
template <>
struct Given<const NodePtr&> : GivenOf<FieldType::node> {
    static auto take(const FieldValue& value, Builder&) { return std::cref(Written::pointer<NodePtr>(value)); }
};
template <>
struct Given<const std::vector<NodePtr>&> : GivenAlways<FieldType::node_list> {
    static auto take(const FieldValue& value, Builder&) {
        return std::cref(std::get<std::vector<NodePtr>>(value));
    }
};
template <>
struct Given<const std::vector<RecordPtr>&> : GivenAlways<FieldType::record_list> {
    static auto take(const FieldValue& value, Builder&) {
        return std::cref(std::get<std::vector<RecordPtr>>(value));
    }
};

template <>
struct Given<ShadowRun> : GivenAlways<FieldType::strategy> {
    static Result<ShadowRun> take(const FieldValue& value, Builder& builder);
};
// The book that is named, or else the strategy's.
template <>
struct Given<Joint<Book>> {
    static constexpr bool suits(const WrittenField& field) {
        return field.type == FieldType::node && field.slot == Slot::none;
    }
    static Result<Joint<Book>> take(const FieldValue& value, Builder& builder) {
        return builder.book(Written::pointer<NodePtr>(value));
    }
};
template <>
struct Given<Joint<Position>> {
    static Result<Joint<Position>> take(Builder& builder) { return builder.position(); }
};
template <>
struct Given<Builder&> {
    static auto take(Builder& builder) { return std::ref(builder); }
};

template <class Parameter>
concept TakesField = requires {
    &Given<Parameter>::suits;
};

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
using Unwrapped = decltype(as_result(std::declval<Made>()))::value_type;

// --- fields -----------------------------------------------------------------------------------------------

// What was made of a field, whose name the refusal tells. Makers that build their expressions themselves say so.
template <class T>
Result<T> in_field(std::string_view name, Result<T> made) {
    if (!made) made = within_key(name, std::move(made));
    return made;
}

// The parameters that take fields, as the rows of tags want them.
template <class... Parameters>
constexpr auto fields_for(std::type_identity<std::tuple<Parameters...>>) {
    std::array<bool (*)(const WrittenField&), (0 + ... + std::size_t{TakesField<Parameters>})> suits{};
    std::size_t count = 0;
    [[maybe_unused]] const auto add = [&]<class Parameter>(std::type_identity<Parameter>) {
        if constexpr (TakesField<Parameter>) suits[count++] = Given<Parameter>::suits;
    };
    (add(std::type_identity<Parameters>()), ...);
    return suits;
}

// Hands the fields out, one parameter after another. Where they are written by their names, refusals tell these.
class Fields {
public:
    Fields(const Written& written, const Places& places, Builder& builder, bool are_named = true)
        : written_(written), next_(places.begin()), builder_(builder), are_named_(are_named) {}

    // What parameters of these types are given, up to the first refusal.
    template <class... Parameters>
    auto take_all(std::type_identity<std::tuple<Parameters...>>) {
        std::tuple<std::optional<decltype(take<Parameters>())>...> taken;
        Status status;
        const auto take_one = [&]<class Parameter>(auto& place, std::type_identity<Parameter>) {
            place = take<Parameter>();
            if (!*place) status = std::unexpected(std::move(place->error()));
            return status.has_value();
        };
        return std::apply(
            [&](auto&... place) -> Result<std::tuple<typename decltype(take<Parameters>())::value_type...>> {
                (void)(take_one(place, std::type_identity<Parameters>()) && ...);
                if (!status) return std::unexpected(std::move(status.error()));
                return std::tuple(std::move(**place)...);
            },
            taken);
    }

private:
    template <class Parameter>
    auto take() {
        if constexpr (TakesField<Parameter>) {
            const std::size_t field = *next_++;
            auto taken = as_result(Given<Parameter>::take(written_.values()[field], builder_));
            if (!taken && are_named_) taken = within_key(written_.fields()[field].name, std::move(taken));
            return taken;
        } else {
            return as_result(Given<Parameter>::take(builder_));
        }
    }

    const Written& written_;
    Places::const_iterator next_;
    Builder& builder_;
    bool are_named_;
};

// --- chains -----------------------------------------------------------------------------------------------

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

inline AnyChain finished(AnyChain chain, std::tuple<>, std::size_t) { return chain; }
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
template <class Made>
struct SourcesFor {
    using type = std::tuple<>;
};
template <class Out, class... Ins>
struct SourcesFor<std::unique_ptr<Operator<Out, Ins...>>> {
    using type = std::tuple<Chain<Snapshot, Ins>...>;
};

// --- makers -----------------------------------------------------------------------------------------------

template <auto maker>
struct MakerOf;
template <class Made, class... Parameters, Made (*maker)(Parameters...)>
struct MakerOf<maker> {
    using Sources = SourcesFor<Unwrapped<Made>>::type;
    using Others = std::tuple<Parameters...>;

    static constexpr auto parameters = fields_for(
        std::type_identity<decltype(std::tuple_cat(std::declval<Sources>(), std::declval<Others>()))>());

    template <std::size_t line>
    static Result<AnyChain> build(const Node& node, Builder& builder) {
        Fields fields(node, node.tag().places, builder, node.form().shape == Form::map);
        auto sources = fields.take_all(std::type_identity<Sources>());
        if (!sources) return std::unexpected(std::move(sources.error()));
        auto others = fields.take_all(std::type_identity<Others>());
        if (!others) return std::unexpected(std::move(others.error()));
        auto made = as_result(std::apply(maker, std::move(*others)));
        if (!made) return std::unexpected(std::move(made.error()));
        return finished(std::move(*made), std::move(*sources), line);
    }
};

// `line` is the one that the tag reads, of what gives several.
template <auto maker, std::size_t line = 0>
inline constexpr Maker made{MakerOf<maker>::template build<line>, MakerOf<maker>::parameters, true};

}  // namespace torvex
