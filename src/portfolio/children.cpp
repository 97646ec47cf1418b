#include "portfolio/children.h"

namespace torvex {
namespace {

// The states of a list that has so many items.
Result<const Json::List*> states(std::string_view key, const Json& saved, std::size_t count,
                                 std::string_view items) {
    const Json::List* list = saved.list();
    if (!list) return refuse(fill("{}: expected an array, got {}", key, saved.write()));
    if (list->size() == count) return list;
    return refuse(fill("{}: state has {}{}, this document has {}", key, list->size(), items, count));
}

}  // namespace

void Children::each_rule(const TellRule& tell) const {
    for (const PortfolioChild& child : *this) {
        const bool is_awaited = !child.strategy->is_ready();
        torvex::each_rule(*child.strategy, [&](RuleFacts rule) {
            if (is_awaited) rule.child = &child.name;
            tell(rule);
        });
    }
}
void MovingWeights::each_rule(const TellRule& tell) const {
    for (const Source& share : *this) tell({.shape = share->shape(), .readiness = share->readiness()});
}

void Children::keep_only_what_is_read() {
    for (PortfolioChild& child : *this) child.strategy->keep_only_what_is_read();
}
void Children::join_run(RunCells& cells) {
    for (PortfolioChild& child : *this) child.strategy->join_run(cells);
}
void Children::clear() {
    for (PortfolioChild& child : *this) child.strategy->reset();
}

Json Children::save() const {
    Json::List states;
    for (const auto& [name, strategy, has_bar] : *this) {
        states.push_back(Json::Object{{"name", name}, {"state", strategy->save_state()}});
    }
    return states;
}

Status Children::load(const Json& saved) {
    const Result<const Json::List*> states = torvex::states("children", saved, size(), " children");
    if (!states) return std::unexpected(states.error());
    for (std::size_t i = 0; i < size(); ++i) {
        const auto& [name, strategy, has_bar] = (*this)[i];
        const Json& child = (**states)[i];
        const std::string* saved_name = child["name"].text();
        if (!saved_name || *saved_name != name) {
            return refuse(
                fill("children[{}]: state is for child `{}` but this document has `{}` at that position", i,
                     saved_name ? *saved_name : "", name));
        }
        if (Status status = strategy->load_state(child["state"]); !status) {
            return within(fill("children[{}] `{}` > ", i, name), std::move(status));
        }
    }
    return {};
}

void MovingWeights::join_run(RunCells& cells) {
    for (Source& share : *this) share.join_run(cells);
}
void MovingWeights::clear() {
    for (Source& share : *this) share.clear();
}
Json MovingWeights::save() const { return save_items(*this); }

Status MovingWeights::load(const Json& saved) {
    const Result<const Json::List*> states = torvex::states("share_indicators", saved, size(), "");
    if (!states) return std::unexpected(states.error());
    for (std::size_t i = 0; i < size(); ++i) {
        if (Status status = (*this)[i].load((**states)[i]); !status) {
            return within(fill("share_indicators[{}] > ", i), std::move(status));
        }
    }
    return {};
}

}  // namespace torvex
