#include "constructors/constructors.h"
#include "constructors/periods.h"
#include "indicators/ema.h"
#include "indicators/sma.h"

namespace torvex::python {
namespace {

// The many constructors that take a source and a period.
template <class Core>
AnySource over_period(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    check_periods({period});
    return over_handles(Core(period), std::move(source));
}

}  // namespace

AnySource sma(Arguments& arguments) { return over_period<Sma>(arguments); }
AnySource ema(Arguments& arguments) { return over_period<Ema>(arguments); }

}  // namespace torvex::python
