#include "python/src/strategies/builders.h"

namespace torvex::python {

Joint<Book> book_over(double equity) {
    if (!(equity > 0.0)) raise(PyExc_ValueError, "initial_equity must be strictly positive");
    return Joint(Book(equity));
}

std::set<std::string> required_by(const Universe& universe) {
    std::set<std::string> symbols;
    for (const Symbol& symbol : universe.required()) symbols.insert(symbol.str());
    return symbols;
}

}  // namespace torvex::python
