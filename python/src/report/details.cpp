#include "python/src/report/details.h"

#include <tuple>

#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// --- values to tuples -------------------------------------------------------------------------------------

Ref pickled(const Rejected& rejected) {
    const auto& [id, symbol, error, kind] = rejected.rejection;
    return tuple_of(rejected.bar, id.number, symbol.str(), text(error), text(kind));
}
Ref pickled(const ChildFill& fill) { return tuple_of(fill.child, fill.bar, fill.fill, fill.crossed); }
Ref pickled(const OpenPosition& leg) { return tuple_of(leg.symbol.str(), leg.units, leg.entry_price); }
Ref pickled(const CarryCoverage& coverage) { return tuple_of(coverage.wanted, coverage.seen); }
template <class T>
Ref pickled(const std::vector<T>& values) {
    std::vector<Ref> tuples;
    for (const T& value : values) tuples.push_back(pickled(value));
    return to_python(tuples);
}
Ref pickled(const Attribution& attribution) {
    return tuple_of(attribution.names, pickled(attribution.fills), attribution.equity, attribution.moved);
}
template <class T>
Ref pickled(const std::optional<T>& value) {
    return value ? pickled(*value) : none();
}

// --- and back ---------------------------------------------------------------------------------------------

template <class... Parts>
std::tuple<Parts...> parts_of(PyObject* tuple) {
    const std::vector<Ref> items = items_of(tuple);
    if (items.size() != sizeof...(Parts)) {
        raise(PyExc_ValueError,
              fill("_rebuild_run_report: expected {} values, got {}", sizeof...(Parts), items.size()));
    }
    auto item = items.begin();
    return {From<Parts>::convert((item++)->get())...};
}
template <class Read>
auto each(const Ref& list, Read read) {
    std::vector<decltype(read(list.get()))> values;
    for (const Ref& item : items_of(list.get())) values.push_back(read(item.get()));
    return values;
}

WalletError parse_error(std::string_view message) {
    constexpr auto last = static_cast<std::uint8_t>(WalletError::venue_failure);
    for (std::uint8_t i = 0; i <= last; ++i) {
        if (text(static_cast<WalletError>(i)) == message) return static_cast<WalletError>(i);
    }
    raise(PyExc_ValueError, fill("_rebuild_run_report: unknown error {}", in_quotes(message)));
}

Rejected rejected(PyObject* tuple) {
    const auto [bar, id, symbol, error, kind] =
        parts_of<std::uint64_t, std::uint64_t, Symbol, std::string, std::string>(tuple);
    return {bar, {{id}, symbol, parse_error(error), parse_kind(kind)}};
}
ChildFill child_fill(PyObject* tuple) {
    const auto [child, bar, order, crossed] = parts_of<std::uint64_t, std::uint64_t, Fill, bool>(tuple);
    return {child, bar, order, crossed};
}
OpenPosition open_leg(PyObject* tuple) {
    const auto [symbol, units, entry_price] = parts_of<Symbol, double, double>(tuple);
    return {symbol, units, entry_price};
}
Attribution attribution(PyObject* tuple) {
    std::vector<Ref> items = items_of(tuple);
    if (items.size() == 3)
        items.push_back(to_python(std::vector<double>()));  // an older one knows of no capital
    auto [names, fills, equity, moved] =
        parts_of<std::vector<std::string>, Ref, std::vector<double>, std::vector<double>>(
            to_python(items).get());
    moved.resize(equity.size());
    return {std::move(names), each(fills, child_fill), std::move(equity), std::move(moved)};
}
CarryCoverage carry_coverage(PyObject* tuple) {
    const auto [wanted, seen] = parts_of<std::uint64_t, std::uint64_t>(tuple);
    return {wanted, seen};
}

}  // namespace

Ref pickled_details(const RunReport& report) {
    return tuple_of(pickled(report.rejections), pickled(report.attribution), pickled(report.carry_coverage),
                    pickled(report.open_positions), report.bars_a_year);
}

void unpickle_details(PyObject* details, RunReport& report) {
    std::vector<Ref> items = items_of(details);
    if (items.size() == 4) items.push_back(none());  // an older one knows nothing of the year
    const auto [rejections, children, coverage, legs, year] =
        parts_of<Ref, Ref, Ref, Ref, std::optional<double>>(to_python(items).get());
    report.rejections = each(rejections, rejected);
    if (children.get() != Py_None) report.attribution = attribution(children.get());
    if (coverage.get() != Py_None) report.carry_coverage = carry_coverage(coverage.get());
    report.open_positions = each(legs, open_leg);
    report.bars_a_year = year;
}

}  // namespace torvex::python
