// The arithmetic of an indicator, apart from the chains it reads.
//
// A core is a small value type that is pushed one value a bar. It knows nothing of bars, roots or saved states:
//
//     struct Diff {
//         using Step = double(double);  // what it gives, and what it takes from each source
//         std::optional<double> previous;
//
//         MaybeReal push(double x) {  // called on the bars where every source has a value
//             const auto before = std::exchange(previous, x);
//             return before ? MaybeReal(x - *before) : MaybeReal();
//         }
//         Readiness readiness(Readiness source) const { return source.then(1); }
//         static constexpr auto fields() { return std::tuple{state("previous", &Diff::previous)}; }
//     };
//
// A core whose push takes Maybe values is pushed on every bar of its sources and sees the gaps. On a bar that lacks the
// series of a source nothing is pushed. push never throws: what needs room reserves it when the core is built. The
// members below are for the cores that differ:
//
//     sources       the names of its sources in the saved state           {"source"} or {"lhs", "rhs"}
//     lines         the names of the lines that a core of Lines gives
//     reads_time    reads nothing of atoms but their time                 false
//     reads_more    kReadsColumns, where it reads them                    0
//     reads_volume  reads that of its bars                                false
//     ignores_tiny  takes what hardly varies for constant                 false
//     built_of()    how many bars it counts off to build one              0
//     spans         what its values lie between                           everything
//     keeps_value   a bar without input leaves value() as it was          false: it clears value()
//     fills_gaps    is pushed on bars that lack a source, too             false
//     saves_value   value() is part of the saved state                    true
//     loads_null    null loads too, as states were written before         false
//     value()       the core keeps its own value; nothing else is saved for it
//     push_all()    takes whole slices in which nothing is missing, once it is_full(): the same bits
//     clear()       what a reset brings back, where that is not a zero in each field
//     loaded()      called after a load, for what the saved fields leave open
//     stages()      the fields that are operators over the same sources, and save them in their own states
#pragma once

#include <functional>

#include "base/fields.h"
#include "base/text.h"
#include "runtime/chain.h"

namespace torvex {

using LineNames = std::span<const char* const>;
using SourceStates = std::span<const Json>;
using LoadSource = std::function<Status(std::size_t source, const Json& saved)>;

// A core behind one interface, whatever its type: compiled once, and then put over chains of any root.
template <class Out, class... Ins>
class Operator {
public:
    virtual ~Operator() = default;
    virtual Maybe<Out> push(Maybe<Ins>... inputs) = 0;
    // Real outputs may lie where the inputs of one source lie.
    virtual void push_slice(std::size_t count, Slice<Ins>... inputs, RoomOf<Out> outputs) = 0;
    virtual Maybe<Out> value() const = 0;
    virtual Readiness readiness(Readiness sources) const = 0;
    virtual void reset() = 0;
    virtual Json save(SourceStates sources) const = 0;
    virtual Status load(const Json& saved, const LoadSource& load_source) = 0;
    virtual std::unique_ptr<Operator> clone() const = 0;

    // The names of the lines, if it gives Lines.
    virtual LineNames lines() const { return {}; }

    virtual bool reads_time() const { return false; }
    virtual std::uint8_t reads_more() const { return 0; }
    virtual bool reads_volume() const { return false; }
    virtual bool ignores_tiny() const { return false; }
    virtual std::uint64_t built_of() const { return 0; }
    virtual Range range() const { return {}; }
    virtual bool fills_gaps() const { return false; }
    virtual bool lags() const { return false; }  // value() stays as it was on some bars
};

template <class Step>
struct OperatorFor;
template <class Out, class... Ins>
struct OperatorFor<Out(Ins...)> {
    using type = std::unique_ptr<Operator<Out, Ins...>>;
};
// OperatorOf<double(Candle)> gives a real for each candle.
template <class Step>
using OperatorOf = typename OperatorFor<Step>::type;

template <class Core, std::size_t count>
consteval auto source_names() {
    if constexpr (requires { Core::sources; }) {
        return Core::sources;
    } else if constexpr (count == 1) {
        return std::array{"source"};
    } else if constexpr (count == 2) {
        return std::array{"lhs", "rhs"};
    }
}

template <class Core, class Out, class... Ins>
class CoreOperator final : public Operator<Out, Ins...> {
public:
    explicit CoreOperator(Core core) : core_(std::move(core)) {}
    const Core& core() const { return core_; }

    Maybe<Out> push(Maybe<Ins>... inputs) override {
        return step(core_, value_, inputs...) ? value_ : without(inputs...);
    }

    // Flattened, so that a local core can live in registers for the whole slice.
    [[gnu::flatten]] void push_slice(std::size_t count, Slice<Ins>... inputs, RoomOf<Out> outputs) override {
        Core core = std::move(core_);
        if constexpr (requires { core.push_all(inputs..., outputs); }) {
            if (count && core.is_full() && (are_there(inputs) && ...)) {
                core.push_all(inputs..., outputs);
                core_ = std::move(core);
                value_ = outputs[count - 1];
                return;
            }
        }
        std::size_t newest = count;
        for (std::size_t i = 0; i < count; ++i) {
            auto&& output = outputs[i];
            if (step(core, output, inputs[i]...)) {
                newest = i;
            } else {
                output = without(inputs[i]...);
            }
        }
        core_ = std::move(core);
        if (newest < count) value_ = outputs[newest];
    }

    Maybe<Out> value() const override {
        if constexpr (has_own_value) {
            return core_.value();
        } else {
            return value_;
        }
    }
    Readiness readiness(Readiness sources) const override {
        if constexpr (requires { core_.readiness(sources); }) {
            return core_.readiness(sources);
        } else {
            return sources.then(0);
        }
    }
    void reset() override {
        value_ = {};
        if constexpr (has_stages) {
            (void)each_field(Core::stages(), [&](const auto& stage) -> Status {
                (core_.*stage.member).reset();
                return {};
            });
        }
        if constexpr (requires { core_.clear(); }) {
            core_.clear();
        } else if constexpr (Described<Core>) {
            clear_fields(core_);
        }
    }
    std::unique_ptr<Operator<Out, Ins...>> clone() const override {
        return std::make_unique<CoreOperator>(*this);
    }
    LineNames lines() const override {
        if constexpr (requires { Core::lines; }) {
            return Core::lines;
        } else {
            return {};
        }
    }

    bool reads_time() const override {
        return requires { requires Core::reads_time; };
    }
    std::uint8_t reads_more() const override {
        if constexpr (requires { Core::reads_more; }) return Core::reads_more;
        return reads_time() ? kReadsTime : 0;
    }
    bool reads_volume() const override {
        if constexpr (requires { core_.reads_volume(); }) return core_.reads_volume();
        return requires { requires Core::reads_volume; };
    }
    bool ignores_tiny() const override {
        return requires { requires Core::ignores_tiny; };
    }
    std::uint64_t built_of() const override {
        if constexpr (requires { core_.built_of(); }) return core_.built_of();
        return 0;
    }
    Range range() const override {
        if constexpr (requires { Core::spans; }) return Core::spans;
        return {};
    }
    bool fills_gaps() const override { return does_fill_gaps; }
    bool lags() const override { return sizeof...(Ins) > 0 && (keeps_value || has_own_value); }

    Json save(SourceStates sources) const override {
        Json::Object state;
        save_sources(sources, state);
        if constexpr (Described<Core>) save_fields(core_, state);
        if constexpr (saves_value) save_value(state);
        if constexpr (saves_reading) save_reading(value_, state);
        return state;
    }
    Status load(const Json& saved, const LoadSource& load_source) override {
        if constexpr (requires { requires Core::loads_null; }) {
            if (saved.is_null()) return {};
        }
        if (Status status = expect_state_object(saved); !status) return status;
        if (Status status = load_sources(saved, load_source); !status) return status;
        if constexpr (Described<Core>) {
            if (Status status = load_fields(saved, core_); !status) return status;
        }
        if constexpr (requires { core_.loaded(); }) core_.loaded();
        if constexpr (saves_value) return load_value(saved);
        if constexpr (saves_reading) load_reading(saved, value_);
        return {};
    }

private:
    static constexpr auto names = source_names<Core, sizeof...(Ins)>();
    static constexpr bool has_stages = requires { Core::stages(); };
    static constexpr bool has_own_value = requires(const Core& core) { core.value(); };
    static constexpr bool keeps_value = requires { requires Core::keeps_value; };
    static constexpr bool does_fill_gaps = sizeof...(Ins) == 0 || requires { requires Core::fills_gaps; };
    static constexpr bool saves_value = !has_own_value && !requires { requires !Core::saves_value; };

    static constexpr bool saves_reading = !has_own_value && !saves_value && is_reading<Out>;

    // Whether a bar lacks the series of a source. A signal that reads false without its bar is only missing where the
    // other one is, too.
    static bool lacks_source(const Maybe<Ins>&... inputs) {
        return ((!inputs && lacks_bar(inputs)) || ...) || (lacks_bar(inputs) && ...);
    }
    static Maybe<Out> without(const Maybe<Ins>&... inputs) {
        return lacks_source(inputs...) ? Maybe<Out>(no_bar) : Maybe<Out>();
    }

    // Whether there is a new value, or else the output is left as it was.
    static bool step(Core& core, auto& output, const Maybe<Ins>&... inputs) {
        constexpr bool reads_signals = (std::is_same_v<Ins, bool> || ...);
        if constexpr (!does_fill_gaps && (reads_signals || requires { core.push(inputs...); })) {
            if (lacks_source(inputs...)) [[unlikely]] {
                output = no_bar;
                return true;
            }
        }
        if constexpr (requires { core.push(inputs...); }) {
            output = core.push(inputs...);
        } else if ((inputs && ...)) {
            output = core.push(*inputs...);
        } else if (keeps_value) {
            return false;
        } else {
            output = without(inputs...);
        }
        return true;
    }

    void save_sources(SourceStates sources, Json::Object& state) const {
        if constexpr (has_stages) {
            (void)each_field(Core::stages(), [&](const auto& stage) -> Status {
                state.emplace(stage.name, (core_.*stage.member).save(sources));
                return {};
            });
        } else {
            for (std::size_t i = 0; i < sources.size(); ++i) state.emplace(names[i], sources[i]);
        }
    }
    Status load_sources(const Json& saved, const LoadSource& load_source) {
        if constexpr (has_stages) {
            return each_field(Core::stages(), [&](const auto& stage) -> Status {
                Status status = (core_.*stage.member).load(saved[stage.name], load_source);
                if (!status) return within_child(stage.name, std::move(status));
                return {};
            });
        } else {
            for (std::size_t i = 0; i < names.size(); ++i) {
                Status status = load_source(i, saved[names[i]]);
                if (!status) return within_child(names[i], std::move(status));
            }
            return {};
        }
    }

    void save_value(Json::Object& state) const {
        if constexpr (std::is_same_v<Out, Lines>) {
            for (std::size_t i = 0; i < Core::lines.size(); ++i) {
                state.emplace(Core::lines[i], value_ ? torvex::save((*value_)[i]) : Json());
            }
        } else {
            state.emplace("value", value_ ? torvex::save(*value_) : Json());
        }
    }
    Status load_value(const Json& saved) {
        if constexpr (std::is_same_v<Out, Lines>) {
            Lines lines{};
            bool whole = true;
            for (std::size_t i = 0; i < Core::lines.size(); ++i) {
                std::optional<double> line;
                Status status = torvex::load(saved[Core::lines[i]], line);
                if (!status) return within_field(Core::lines[i], std::move(status));
                whole &= line.has_value();
                lines.value[i] = line.value_or(0.0);
            }
            value_ = whole ? Maybe<Lines>(lines) : Maybe<Lines>();
            return {};
        } else {
            std::optional<Out> value;
            Status status = torvex::load(saved["value"], value);
            if (!status) return within_field("value", std::move(status));
            value_ = std::move(value);
            return {};
        }
    }

    Core core_;
    Maybe<Out> value_{};
};

// A core inside another core.
template <class Core, class Step = typename Core::Step>
struct StageOf;
template <class Core, class Out, class... Ins>
struct StageOf<Core, Out(Ins...)> {
    using type = CoreOperator<Core, Out, Ins...>;
};
template <class Core>
using Stage = typename StageOf<Core>::type;

// The operator of a core; an operator is its own.
template <class Core, class Out, class... Ins>
std::unique_ptr<Operator<Out, Ins...>> make_operator(Core core, Out (*)(Ins...)) {
    return std::make_unique<CoreOperator<Core, Out, Ins...>>(std::move(core));
}
template <class Core>
auto make_operator(Core core) {
    return make_operator(std::move(core), static_cast<typename Core::Step*>(nullptr));
}
template <class Out, class... Ins>
std::unique_ptr<Operator<Out, Ins...>> make_operator(std::unique_ptr<Operator<Out, Ins...>> op) {
    return op;
}

}  // namespace torvex
