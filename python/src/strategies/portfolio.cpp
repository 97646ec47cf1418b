#include "portfolio/portfolio.h"

#include "python/src/strategies/builders.h"
#include "python/src/strategies/many_symbols.h"

namespace torvex::python {
namespace {

using Builder = PortfolioBuilder;

Builder make(Arguments&) { return {}; }

// What can be a child.
struct ChildClass {
    bool (*has)(PyObject* child);
    std::unique_ptr<Strategy> (*build)(PyObject* child, double equity);
    std::set<std::string> (*trades)(PyObject* child);
};
template <class Child>
constexpr ChildClass child_class = {
    is_instance<Child>, [](PyObject* child, double equity) { return Shared<Child>(child)->build(equity); },
    [](PyObject* child) { return Shared<Child>(child)->trades(); }};
constexpr ChildClass kChildClasses[] = {child_class<SingleAssetBuilder>, child_class<PairsBuilder>,
                                        child_class<BasketBuilder>, child_class<MultiAssetBuilder>};

const ChildClass* class_of_child(PyObject* child) {
    const auto found =
        std::ranges::find_if(kChildClasses, [&](const ChildClass& row) { return row.has(child); });
    return found == std::end(kChildClasses) ? nullptr : found;
}

std::vector<Ref> children_of(const Builder& self) {
    return self.children ? items_of(self.children.get()) : std::vector<Ref>();
}

std::string take_name(Arguments& arguments) {
    PyObject* name = arguments.take_object();
    if (class_of_child(name)) {
        raise_with_notes(
            PyExc_TypeError, fill("'{}' object is not an instance of 'str'", type_name_of(name)),
            {"the name comes first: `Portfolio().add(\"trend\", trend)`", "while processing 'name'"});
    }
    return std::string(argument_as<std::string_view>(name, "name"));
}

Builder add(const Builder& self, Arguments& arguments) {
    const std::string name = take_name(arguments);
    PyObject* child = arguments.take_object();
    if (std::ranges::find(self.names, name) != self.names.end()) {
        raise(PyExc_ValueError, fill("Portfolio.add: duplicate child name `{}`", name));
    }
    if (is_instance<Builder>(child)) {
        raise(
            PyExc_ValueError,
            "Portfolio.add: a Portfolio cannot be a child of a Portfolio — an inner portfolio's account is never "
            "priced. Flatten the children into one portfolio, or run them separately.");
    }
    if (!class_of_child(child)) {
        raise(
            PyExc_ValueError,
            "Portfolio.add: strategy must be a Strategy, PairsStrategy, BasketStrategy or MultiAssetStrategy");
    }
    Builder changed = copy_to_change(self);
    changed.names.push_back(name);
    std::vector<Ref> children = children_of(self);
    children.push_back(Ref::to(child));
    changed.children = to_python(children);
    return changed;
}

Builder weights(const Builder& self, Arguments& arguments) {
    auto weights = arguments.take<std::vector<double>>();
    if (!std::ranges::all_of(weights, is_weight)) {
        raise(PyExc_ValueError, "Portfolio.weights: weights must be non-negative");
    }
    Builder changed = copy_to_change(self);
    changed.weights = std::move(weights);
    return changed;
}

Builder rebalance_policy(const Builder& self, Arguments& arguments) {
    const auto policy = arguments.take<std::string_view>();
    Builder changed = copy_to_change(self);
    if (policy == "proportional") {
        changed.scale_down = proportional;
    } else if (policy == "largest_first") {
        changed.scale_down = largest_first;
    } else {
        raise(PyExc_ValueError,
              fill("Portfolio.rebalance_policy: expected 'proportional' or 'largest_first', got '{}'", policy));
    }
    return changed;
}

std::string write(const Builder& self) { return fill("Portfolio(children=[{}])", joined(self.names, ", ")); }

}  // namespace

std::unique_ptr<Strategy> PortfolioBuilder::build(double equity) const {
    fate.use();
    if (names.empty()) raise(PyExc_ValueError, "Portfolio.run: add at least one child strategy first");
    const std::vector<double> weights = this->weights.value_or(std::vector(names.size(), 1.0));
    if (weights.size() != names.size()) {
        raise(PyExc_ValueError,
              fill("Portfolio.weights: {} weights for {} children", weights.size(), names.size()));
    }
    if (std::ranges::all_of(weights, [](double weight) { return weight == 0.0; })) {
        raise(PyExc_ValueError, "Portfolio.weights: weights must not sum to zero");
    }
    if (!(equity > 0.0)) {
        raise(PyExc_ValueError, "PortfolioBuilder::with_initial_equity: equity must be strictly positive");
    }
    const std::vector<double> shares = split(equity, weights);
    const std::vector<Ref> objects = children_of(*this);
    Children built;
    for (std::size_t i = 0; i < names.size(); ++i) {
        PyObject* child = objects[i].get();
        built.emplace_back(names[i], class_of_child(child)->build(child, shares[i]));
    }
    return std::make_unique<Portfolio>(
        book_over(equity), std::move(built),
        Portfolio::Setup{.weights = weights, .rebalance = rebalance, .scale_down = scale_down});
}

std::set<std::string> PortfolioBuilder::trades() const {
    std::set<std::string> symbols;
    for (const Ref& child : children_of(*this)) symbols.merge(class_of_child(child.get())->trades(child.get()));
    return symbols;
}

template <>
const ClassRow& class_row<PortfolioBuilder>() {
    static const ClassRow row = {
        .name = "Portfolio",
        .doc =
            "Several strategies on one account.\n\n"
            "    both = Portfolio().add(\"trend\", trend).add(\"pair\", pair).weights([2, 1]).rebalance_on(every(20))\n"
            "    report = both.run(PaperWallet(10_000.0), snapshots)\n"
            "    report.attribution.equity  # what each of them was worth, bar by bar\n\n"
            "Each strategy trades its part of the capital as if that were an account of its own. All begin together, once the\n"
            "signals and sizes of every one are stable; but nobody waits for those of a `MultiAssetStrategy` or a\n"
            "`BasketStrategy`, which begin symbol by symbol. What they want of one symbol goes to the account as one order, and\n"
            "what one of them sells while another buys changes hands between them, at the next open and free of commission.\n"
            "Their stops and take-profits fill as they would alone. A real account has room for one of each on a symbol: the one\n"
            "that the price reaches first, and none for a position that others outweigh on the other side. What a strategy holds\n"
            "that has lost all its capital is closed, and it trades again once a rebalance gives it some.\n\n"
            "A portfolio never changes: each method gives a new one, and every run begins anew.",
        .constructor = constructor<"", make>(),
        .methods = with_resumable_runs<resumable<Builder>>(
            {method<"add", "name, strategy", add>(
                 "Add a `Strategy`, `PairsStrategy`, `BasketStrategy` or `MultiAssetStrategy` under a name of its own.\n\n"
                 "Over bars of several symbols the rules of each name the series that they read, `close(pick(\"A\"))`: `close()`\n"
                 "alone stops the run."),
             method<"weights", "weights", weights>(
                 "Share the capital out by these weights, one for each strategy in the order in which they were added.\n"
                 "Without them all have the same."),
             method<"rebalance_on", "signal", rebalance_on<Builder>>(
                 "Bring the capital back to the weights on the bars where `signal` is true, such as `every(20)` or\n"
                 "`monthly()`. Otherwise each strategy keeps what it earns.\n\n"
                 "What a strategy is given stays cash until its next entry, or until it resizes by a `rebalance_on` of its own:\n"
                 "`buy_and_hold(\"BTC\")` never does, and `buy_and_hold(\"BTC\").rebalance_on(every(5))` within five bars. With the\n"
                 "same `signal` as the portfolio they invest at once what others give in cash, and a period late what others have\n"
                 "to sell for first. Fixed shares, such as 60 % and 40 %, are a `MultiAssetStrategy`; see its `rebalance_on`."),
             method<"rebalance_policy", "policy", rebalance_policy>(
                 "How a strategy that must give up more than it has in cash or may borrow makes its positions smaller:\n"
                 "\"proportional\" takes the same share off each, \"largest_first\" closes the largest first."),
             run_method<Builder>()}),
        .slots = {repr<write>(), traverse<&Builder::children>()},
    };
    return row;
}

}  // namespace torvex::python
