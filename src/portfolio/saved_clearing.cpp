#include <algorithm>

#include "base/numbers.h"
#include "portfolio/clearing.h"

namespace torvex {
namespace {

// Whether a state has as many children as there are, and names no others.
bool fits(const Clearing& state, std::size_t children) {
    const auto is_owner = [&](std::uint64_t row) { return row <= children; };  // the last is nobody
    const auto is_known = [&](const auto& entry) {
        const auto& [symbol, flow] = entry;
        return flow.symbol == symbol && std::ranges::all_of(flow.moves, is_owner, &Move::row);
    };
    return state.nobody() == children && state.triggers.size() == state.ledgers.size() &&
           state.dues.size() == children && state.least_cash.size() == children &&
           state.moved.size() == children && std::ranges::all_of(state.waiting, is_known) &&
           std::ranges::all_of(state.crossed, is_known) &&
           std::ranges::all_of(state.resting, is_owner, &GuardedHolding::owner);
}

// A state also lists the children by the ids of what they wait for. The moves tell the same, so the list is not
// kept; but one that makes no sense is that of a damaged state.
Status check_owners(const Json& saved, std::size_t children) {
    std::map<std::string, std::uint64_t> owners;
    if (Status status = load(saved, owners); !status) return status;
    for (const auto& [id, row] : owners) {
        if (!parse_digits(id, 10)) return refuse(invalid_value(id, "u64"));
        if (row >= children) return refuse(invalid_value(row, fill("one of {} children", children)));
    }
    return {};
}

}  // namespace

// What is nobody's is saved by itself: so older builds know it.
Json Clearing::save() const {
    Json::Object saved, owners;
    (void)each_field(saved_fields(), [&](const auto& field) -> Status {
        saved.emplace(field.name, torvex::save(this->*field.member));
        return {};
    });
    saved["ledgers"] = torvex::save(std::vector(ledgers.begin(), ledgers.end() - 1));
    saved["protective"] = torvex::save(std::vector(triggers.begin(), triggers.end() - 1));
    saved.emplace("unclaimed", torvex::save(ledgers.back()));
    for (const SymbolTable<Flow>* flows : {&waiting, &crossed}) {
        for (const auto& [symbol, flow] : *flows) {
            for (const Move& move : flow.moves) {
                if (move.row != nobody()) owners.emplace(std::to_string(move.id.number), move.row);
            }
        }
    }
    saved.emplace("owners", std::move(owners));
    return saved;
}

Status Clearing::load(const Json& saved) {
    if (Status object = expect_state_object(saved); !object)
        return within("portfolio inner: ", std::move(object));
    Clearing read = *this;
    read.is_closing = false;
    Status status = each_field(saved_fields(), [&](const auto& field) -> Status {
        if (!is_written(saved, field.name)) return {};
        Status status = torvex::load(saved[field.name], read.*field.member);
        return status ? std::move(status) : within(fill("{}: ", field.name), std::move(status));
    });
    if (!status) return status;
    // Older states keep apart what a rebalance of their last bar has left.
    std::vector<double> owing;
    if (is_written(saved, "owing")) status = torvex::load(saved["owing"], owing);
    if (!status) return within("owing: ", std::move(status));
    if (!owing.empty()) read.dues = std::move(owing);
    if (is_written(saved, "owners")) status = check_owners(saved["owners"], nobody());
    if (!status) return within("owners: ", std::move(status));
    if (is_written(saved, "ledgers")) read.ledgers.emplace_back();
    if (is_written(saved, "protective")) read.triggers.emplace_back();
    if (is_written(saved, "unclaimed")) status = torvex::load(saved["unclaimed"], read.ledgers.back());
    if (!status) return within("unclaimed: ", std::move(status));
    if (!fits(read, nobody())) return refuse(fill("the state is not one of these {} children", nobody()));
    // Older states keep what the children trade with each other among the orders.
    read.waiting.erase_if([&](const Flow& flow) {
        const bool is_crossed = !flow.order && is_flat(flow.delta);
        if (is_crossed) read.crossed[flow.symbol] = flow;
        return is_crossed;
    });
    *this = std::move(read);
    return {};
}

}  // namespace torvex
