#include "python/src/strategies/builders.h"

namespace torvex::python {

Joint<Book> book_over(double equity) {
    if (!(equity > 0.0)) raise(PyExc_ValueError, "initial_equity must be strictly positive");
    return Joint(Book(equity));
}

}  // namespace torvex::python
