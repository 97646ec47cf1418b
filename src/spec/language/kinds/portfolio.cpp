// Documents of several strategies on one account.
#include "portfolio/portfolio.h"

#include "spec/document/rewrite.h"
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"

namespace torvex {
namespace {

constexpr WrittenField kChildFields[] = {{"name", FieldType::label, {}, {}},
                                         {"group", FieldType::label, {}, {}},
                                         {"strategy", FieldType::child_strategy, Omitted::required, {}},
                                         kNotes};
constexpr RecordRow kChild{"PortfolioChildSpec", kChildFields, "portfolio_child", true};
constexpr WrittenField kFields[] = {
    {"children", FieldType::children, Omitted::required, {}, Slot::none, &kChild},
    {"weights", FieldType::weights, {}, {}},
    {"rebalance_on", FieldType::node, {}, {}},
    {"rebalance_policy", FieldType::policy, {}, {}},
    kNotes};

using Records = std::vector<RecordPtr>;

std::unexpected<Refusal> refuse_build(std::string_view why) {
    return refuse(fill("PortfolioSpec::build: {}", why));
}

// --- names ------------------------------------------------------------------------------------------------

std::string name_of(const Records& children, std::size_t row) {
    const std::string* given = children[row]->scalar("name").text();
    return given ? *given : fill("child_{}", row);
}

Status check_names(const Records& children) {
    std::set<std::string> names;
    std::vector<std::string> repeated;
    for (std::size_t row = 0; row < children.size(); ++row) {
        const std::string name = name_of(children, row);
        const bool is_stand_in = name.empty() && children[row]->is_open();
        if (!names.insert(name).second && !is_stand_in) repeated.push_back(in_quotes(name));
    }
    if (repeated.empty()) return {};
    return refuse(fill(
        "duplicate child name(s) after defaulting: [{}] — every child's resolved `name:` (or the auto-generated "
        "`child_<index>` fallback) must be unique across the portfolio",
        joined(repeated, ", ")));
}

// --- weights ----------------------------------------------------------------------------------------------

// A number for all children, or one for each.
const Json* constant_in(const Json& weights) {
    const auto* tag = sole_member(weights);
    return tag && tag->first == "value" ? &tag->second : nullptr;
}

// By which the capital is shared out at first.
Result<std::vector<double>> opening_weights(const Json& weights, std::size_t children) {
    std::vector<double> numbers;
    if (const Json* constant = constant_in(weights)) {
        (void)load(constant->list() ? *constant : Json(Json::List{*constant}), numbers);
    }
    if (!std::ranges::all_of(numbers, is_weight)) return refuse_build("`weights:` must be non-negative");
    const bool is_any = std::ranges::any_of(numbers, [](double weight) { return weight > 0.0; });
    return is_any && numbers.size() == children ? numbers : std::vector(children, 1.0);
}

// Of every list its number for the child. In a check it may not have one yet.
Result<Json> weight_of(std::size_t row, std::size_t children, const Json& weights) {
    return rewritten(weights, [&](std::string_view tag, const Json& body, const Place&) -> Replacement {
        if (tag != "value" || !body.list()) return std::nullopt;
        const Json::List& numbers = *body.list();
        if (numbers.size() != children) {
            return refuse_build(fill("{} weights for {} children", numbers.size(), children));
        }
        return Json::Object{{"value", hole_in(numbers[row]) ? Json(1.0) : numbers[row]}};
    });
}

// What the slots of the weights are given.
Params slots_of(const Records& children, std::size_t row, const std::vector<Json>& roots) {
    Params slots{{"CHILD_INDEX", std::uint64_t{row}}};
    const Json &name = children[row]->scalar("name"), &group = children[row]->scalar("group");
    if (!name.is_null()) slots.emplace("CHILD_NAME", name);
    if (!group.is_null()) slots.emplace("CHILD_GROUP", group);
    if (roots.size() == 1) slots.emplace("SYM", *picked_symbols(roots).begin());
    return slots;
}

// The chain of one child's weight, which may read the books of the child and of the portfolio, and the series of a
// child that trades a single one.
Result<Source> share_of(const Records& children, std::size_t row, const Json& weights, BuildContext context) {
    const std::vector<Json> roots = roots_of(*children[row]->record("strategy"));
    if (roots.size() == 1) context.root = roots[0];
    context.slots = slots_of(children, row, roots);
    const Result<Json> weight = weight_of(row, children.size(), weights);
    if (!weight) return std::unexpected(weight.error());
    Builder builder(std::move(context));
    Result<NodePtr> expression = builder.filled(*weight);
    if (expression) return builder.typed<double>(**expression);
    return within(fill("PortfolioSpec::build: weight_share template failed for child '{}' (index {}): ",
                       name_of(children, row), row),
                  Result<Source>(std::unexpected(std::move(expression.error()))));
}

// --- the whole --------------------------------------------------------------------------------------------

Status check(const Record& document) {
    const Records& children = document.records("children");
    const Json& weights = document.scalar("weights");
    if (children.empty()) return refuse_build("`children:` must have at least one entry");
    const bool is_read = document.is_written("rebalance_on") || weights.is_null() || constant_in(weights);
    if (is_read) return check_names(children);
    Status unread = refuse_build(
        "`weights:` is a non-constant expression but `rebalance_on:` is omitted, so it would never be read — weight "
        "expressions are consulted only on a rebalance-fire, and the portfolio would run the equal-split seed and "
        "drift with P&L. Give it a cadence (`rebalance_on: !every 28`), or write `rebalance_on: !never` to state that "
        "the drift is intended");
    return within_key("weights", std::move(unread));
}

// A book for each part of the capital.
Result<std::vector<Joint<Book>>> books_over(const std::vector<double>& capital) {
    std::vector<Joint<Book>> books;
    for (const double part : capital) {
        Result<Joint<Book>> book = book_over(part);
        if (!book) return std::unexpected(std::move(book.error()));
        books.push_back(std::move(*book));
    }
    return books;
}

Result<Children> build_children(const Records& children, const std::vector<Joint<Book>>& books,
                                const BuildContext& context) {
    Children built;
    for (std::size_t row = 0; row < children.size(); ++row) {
        BuiltStrategy strategy = build_strategy(*children[row]->record("strategy"),
                                                {.columns = context.columns,
                                                 .book = books[row],
                                                 .known = context.known,
                                                 .refused_a_stand_in = context.refused_a_stand_in,
                                                 .count = context.count});
        if (!strategy) {
            return std::unexpected(std::move(strategy.error())
                                       .within_key("strategy")
                                       .within_key(fill("[{}]", row))
                                       .within_key("children"));
        }
        built.emplace_back(name_of(children, row), std::move(*strategy));
    }
    return built;
}

Result<MovingWeights> build_weights(const Records& children, const Json& weights,
                                    const std::vector<Joint<Book>>& books, BuildContext context) {
    MovingWeights moving;
    for (std::size_t row = 0; row < children.size() && !weights.is_null(); ++row) {
        context.book = books[row];
        Result<Source> share = share_of(children, row, weights, context);
        if (!share) return std::unexpected(std::move(share.error()).within_key("weights"));
        moving.push_back(std::move(*share));
    }
    return moving;
}

BuiltStrategy build(const Record& document, BuildContext context) {
    if (Status status = check(document); !status) return std::unexpected(std::move(status.error()));
    context.portfolio_book = context.book;
    const Records& children = document.records("children");
    const Json& weights = document.scalar("weights");

    Result<std::vector<double>> opening = opening_weights(weights, children.size());
    if (!opening) return within_key("weights", std::move(opening));
    auto books = books_over(split(context.book->equity(), *opening));
    if (!books) return within_key("weights", std::move(books));
    Result<Children> built = build_children(children, *books, context);
    if (!built) return std::unexpected(std::move(built.error()));
    Result<MovingWeights> moving = build_weights(children, weights, *books, context);
    if (!moving) return std::unexpected(std::move(moving.error()));
    Result<Signal> rebalance = gate_of(document, context, constant_signal(false));
    if (!rebalance) return std::unexpected(std::move(rebalance.error()));

    const NodePtr& policy = document.node("rebalance_policy");
    const bool is_largest_first = policy && policy->tag().name == "largest_first";
    return std::make_unique<Portfolio>(
        context.book, std::move(*built),
        Portfolio::Setup{.weights = std::move(*opening),
                         .moving_weights = std::move(*moving),
                         .rebalance = std::move(*rebalance),
                         .scale_down = is_largest_first ? largest_first : proportional});
}

}  // namespace

constexpr StrategyRow kPortfolioRow{{"PortfolioSpec", kFields, "portfolio", true}, build};

}  // namespace torvex
