#include "wallet/paper/working_orders.h"

#include "wallet/opening.h"

namespace torvex {
namespace {

constexpr std::string_view kPending[] = {"Target", "Sized"};

template <class Order>
Json save_values(const Order& order) {
    Json::List values;
    each_saved(order, [&](const char*, Json saved) { values.push_back(std::move(saved)); });
    return values;
}

template <class Order>
Status load_values(const Variant& variant, Pending& pending) {
    if (!variant.content) return refuse_bare_name("tuple variant");
    const Json::List* values = variant.content->list();
    if (!values) return refuse(invalid_type(*variant.content, "tuple variant"));
    if (values->empty()) return refuse(invalid_type(Json(), Order::name));
    Order order{};
    Status status = load_list(*values, order);
    if (status) pending = order;
    return status;
}

Reached sets_off_stop(bool is_long) { return is_long ? Reached::falling : Reached::rising; }
Reached sets_off_take_profit(bool is_long) { return sets_off_stop(!is_long); }

std::optional<Fired> fired(const ExitLevels& levels, const Candle& bar, const Guarded& guarded) {
    const auto fire = [&](const std::optional<double>& level, OrderKind kind, double position, auto sets_off) {
        if (!level || is_flat(position)) return std::optional<Fired>();
        return price_at_level(*level, sets_off(position > 0.0), bar).transform([&](double price) {
            return Fired{kind, price, position};
        });
    };
    const auto first = fire(levels.stop, OrderKind::stop, guarded.by_stop, sets_off_stop);
    if (first) return first;
    return fire(levels.take_profit, OrderKind::take_profit, guarded.by_take_profit, sets_off_take_profit);
}

}  // namespace

Json Pending::save() const {
    return Json::Object{{std::string(kPending[index()]),
                         std::visit([](const auto& order) { return save_values(order); }, *this)}};
}

Status Pending::load(const Json& saved) {
    const Result<Variant> variant = load_variant(saved, kPending);
    if (!variant) return std::unexpected(variant.error());
    return variant->index == 0 ? load_values<TargetOrder>(*variant, *this)
                               : load_values<SizedOrder>(*variant, *this);
}

std::optional<double> price_at_level(double level, Reached reached, const Candle& bar) {
    if (reached == Reached::falling) {
        if (!(bar.low <= level + touch(level))) return std::nullopt;
        return std::fmin(level, opening(bar));
    }
    if (!(bar.high >= level - touch(level))) return std::nullopt;
    return std::fmax(level, opening(bar));
}

std::optional<Fired> fired(const ProtectiveOrders& orders, const Candle& bar, const Guarded& guarded) {
    const auto level = [](const ProtectiveOrder& order) { return order.trigger; };
    return fired({orders.stop.transform(level), orders.take_profit.transform(level)}, bar, guarded);
}
std::optional<Fired> fired(const GuardedHolding& part, const Candle& bar) {
    return fired(part.levels, bar, {part.units, part.units});
}

void drop_ended(ProtectiveOrders& orders, OrderId filled, const Guarded& before, const Guarded& after,
                double close_before) {
    const Candle last{close_before, close_before, close_before, close_before, 0.0};
    const auto drop = [&](std::optional<ProtectiveOrder>& order, double was, double is, auto sets_off) {
        if (!order || is_flat(was)) return;
        const bool has_turned = was * is < 0.0;
        if (is_flat(is) ||
            (has_turned && (order->id < filled || price_at_level(order->trigger, sets_off(is > 0.0), last)))) {
            order.reset();
        }
    };
    drop(orders.stop, before.by_stop, after.by_stop, sets_off_stop);
    drop(orders.take_profit, before.by_take_profit, after.by_take_profit, sets_off_take_profit);
}

}  // namespace torvex
