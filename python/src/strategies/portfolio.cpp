#include "portfolio/portfolio.h"

#include "python/src/strategies/builders.h"
#include "python/src/strategies/many_symbols.h"

namespace torvex::python {
namespace {

using Builder = PortfolioBuilder;

Builder make(Arguments&) { return {}; }

template <class Child>
BuildStrategy build_as(PyObject* child) {
    if (!is_instance<Child>(child)) return nullptr;
    return [builder = *Shared<Child>(child)](double equity) { return builder.build(equity); };
}

Builder add(const Builder& self, Arguments& arguments) {
    const std::string name(arguments.take<std::string_view>());
    PyObject* child = arguments.take_object();
    for (const auto& [taken, build] : self.children) {
        if (taken == name) raise(PyExc_ValueError, fill("Portfolio.add: duplicate child name `{}`", name));
    }
    if (is_instance<Builder>(child)) {
        raise(
            PyExc_ValueError,
            "Portfolio.add: a Portfolio cannot be a child of a Portfolio — an inner portfolio's account is never "
            "priced. Flatten the children into one portfolio, or run them separately.");
    }
    BuildStrategy build;
    for (const auto build_as_class : {build_as<SingleAssetBuilder>, build_as<PairsBuilder>,
                                      build_as<BasketBuilder>, build_as<MultiAssetBuilder>}) {
        if (!build) build = build_as_class(child);
    }
    if (!build) {
        raise(
            PyExc_ValueError,
            "Portfolio.add: strategy must be a Strategy, PairsStrategy, BasketStrategy or MultiAssetStrategy");
    }
    Builder changed = self;
    changed.children.push_back({name, std::move(build)});
    return changed;
}

Builder weights(const Builder& self, Arguments& arguments) {
    auto weights = arguments.take<std::vector<double>>();
    const auto is_weight = [](double weight) { return weight >= 0.0 && std::isfinite(weight); };
    if (!std::ranges::all_of(weights, is_weight)) {
        raise(PyExc_ValueError, "Portfolio.weights: weights must be non-negative");
    }
    Builder changed = self;
    changed.weights = std::move(weights);
    return changed;
}

Builder rebalance_policy(const Builder& self, Arguments& arguments) {
    const auto policy = arguments.take<std::string_view>();
    Builder changed = self;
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

std::string write(const Builder& self) {
    return fill("Portfolio(children=[{}])",
                joined(self.children | std::views::transform(&Builder::Child::name), ", "));
}

}  // namespace

std::unique_ptr<Strategy> PortfolioBuilder::build(double equity) const {
    if (children.empty()) raise(PyExc_ValueError, "Portfolio.run: add at least one child strategy first");
    const std::vector<double> weights = this->weights.value_or(std::vector(children.size(), 1.0));
    if (weights.size() != children.size()) {
        raise(PyExc_ValueError,
              fill("Portfolio.weights: {} weights for {} children", weights.size(), children.size()));
    }
    if (std::ranges::all_of(weights, [](double weight) { return weight == 0.0; })) {
        raise(PyExc_ValueError, "Portfolio.weights: weights must not sum to zero");
    }
    if (!(equity > 0.0)) {
        raise(PyExc_ValueError, "PortfolioBuilder::with_initial_equity: equity must be strictly positive");
    }
    const std::vector<double> shares = split(equity, weights);
    Children built;
    for (std::size_t i = 0; i < children.size(); ++i) {
        built.emplace_back(children[i].name, children[i].build(shares[i]));
    }
    return std::make_unique<Portfolio>(
        book_over(equity), std::move(built),
        Portfolio::Setup{.weights = weights, .rebalance = rebalance, .scale_down = scale_down});
}

template <>
const ClassRow& class_row<PortfolioBuilder>() {
    static const ClassRow row = {
        .name = "Portfolio",
        .doc =
            "Several strategies on one account.\n\n"
            "    both = Portfolio().add(\"trend\", trend).add(\"pair\", pair).weights([2, 1]).rebalance_on(monthly())\n"
            "    report = both.run(PaperWallet(10_000.0), snapshots)\n"
            "    report.attribution.equity  # what each of them was worth, bar by bar\n\n"
            "Each strategy trades its part of the capital as if that were an account of its own. What they want of one symbol\n"
            "goes to the account as one order, and what one of them sells while another buys changes hands between them, at\n"
            "the next open and free of commission. Of their stops on a symbol, and likewise of their take-profits, the one\n"
            "that the price reaches first rests on the account. A position that others outweigh on the other side has\n"
            "neither meanwhile.\n\n"
            "A portfolio never changes: each method gives a new one, and every run begins anew.",
        .constructor = constructor<"", make>(),
        .methods =
            {method<"add", "name, strategy", add>(
                 "Add a `Strategy`, `PairsStrategy`, `BasketStrategy` or `MultiAssetStrategy` under a name of its own."),
             method<"weights", "weights", weights>(
                 "Share the capital out by these weights, one for each strategy in the order in which they were added.\n"
                 "Without them all have the same."),
             method<"rebalance_on", "signal", rebalance_on<Builder>>(
                 "Bring the capital back to the weights on the bars where `signal` is true, such as `every(20)`. Otherwise\n"
                 "each strategy keeps what it earns."),
             method<"rebalance_policy", "policy", rebalance_policy>(
                 "How a strategy that must give up more than its cash makes its positions smaller: \"proportional\" takes the\n"
                 "same share off each, \"largest_first\" closes the largest first."),
             run_method<Builder>()},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
