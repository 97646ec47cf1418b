#include <algorithm>

#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

constexpr std::string_view kKinds[] = {"units", "funds_frac", "value_frac", "position_frac"};

template <Size::Kind kind>
Size make(Arguments& arguments) {
    return {kind, arguments.take<double>()};
}

std::string_view kind(const Size& size) { return kKinds[static_cast<std::size_t>(size.kind)]; }
std::string write(const Size& size) { return fill("Size.{}({})", kind(size), size.number); }
Ref reduce(const Size& size) { return rebuilt_by("_rebuild_size", kind(size), size.number); }

}  // namespace

Ref rebuild_size(Arguments& arguments) {
    const auto kind = arguments.take<std::string_view>();
    const auto number = arguments.take<double>();
    const auto known = std::ranges::find(kKinds, kind);
    if (known == std::end(kKinds)) {
        raise(PyExc_ValueError, fill("_rebuild_size: unknown kind {}", in_quotes(kind)));
    }
    return to_python(Size{static_cast<Size::Kind>(known - kKinds), number});
}

template <>
const ClassRow& class_row<Size>() {
    using enum Size::Kind;
    static const ClassRow row = {
        .name = "Size",
        .doc =
            "How much to trade: units, or a share of what there is when the order fills. It is never negative.\n\n"
            "`set` and `set_limit` take a bare number for units. `set_stop` and `set_take_profit` want a `Size`.",
        .methods =
            {builder<"units", "units", make<units>>("An absolute number of units."),
             builder<"funds_frac", "fraction", make<funds_fraction>>(
                 "A fraction of the available cash, converted to units at the price. It comes on top of what is held on that side:\n"
                 "with 5 units held, buying for half of the cash buys more."),
             builder<"value_frac", "fraction", make<value_fraction>>(
                 "A fraction of the account's equity, converted to units at the price: 1.0 is all-in, and "
                 "turns a position round cleanly."),
             builder<"position_frac", "fraction", make<position_fraction>>(
                 "A fraction of what is held of the symbol."),
             method<"__reduce__", "", reduce>("How pickle rebuilds the size.")},
        .properties = {property<kind>("kind", "The name of the constructor that made the size."),
                       property<&Size::number>("value", "The number it was given.")},
        .slots = {repr<write>()},
        .advice = "`Size.units(3)` is a number of units",
    };
    return row;
}

}  // namespace torvex::python
