#include "constructors/constructors.h"

namespace torvex::python {

template <BarField field>
AnySource bar_field(Arguments&) {
    return Chain<Candle, double>(CandleField(field));
}
template AnySource bar_field<BarField::close>(Arguments&);

AnySource identity(Arguments&) { return Chain<double, double>(Identity<double>()); }
AnySource value_source(Arguments& arguments) { return arguments.take<double>(); }

}  // namespace torvex::python
