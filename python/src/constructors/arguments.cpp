#include "python/src/constructors/arguments.h"

namespace torvex::python {

Chain<Atom, double> require_candle_source(AnySource source) {
    const Root root = root_of(source);
    if (root == Root::identity || root == Root::snapshot) {
        raise(
            PyExc_TypeError,
            "this indicator reads OHLC bars internally, so its source must be candle-rooted (e.g. close()), not "
            "identity- or snapshot-rooted");
    }
    return under<Atom>(std::move(source));
}

}  // namespace torvex::python
