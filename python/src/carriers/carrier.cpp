#include "python/src/carriers/carrier.h"

namespace torvex::python {

Root common_root(std::initializer_list<Root> operands) {
    Root common = Root::constant;
    for (const Root root : operands) {
        if (root == common || root == Root::constant) continue;
        const bool bars = common <= Root::atom && root <= Root::atom;
        if (common != Root::constant && !bars) {
            raise(
                PyExc_TypeError,
                "cannot combine indicators rooted in different domains — both operands must be rooted in the same "
                "domain (candle / identity / snapshot)");
        }
        common = bars ? Root::atom : root;
    }
    return common == Root::constant ? Root::atom : common;
}

}  // namespace torvex::python
