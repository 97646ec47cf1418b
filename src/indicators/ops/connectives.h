// The connectives of two boolean chains, and the equality of two chains of texts.
#pragma once

#include "indicators/ops/pointwise.h"
#include "market/shared_text.h"

namespace torvex {

struct AndOp : Pointwise {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left && right; }
};

struct OrOp : Pointwise {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left || right; }
};

struct XorOp : Pointwise {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left != right; }
};

struct StrEqOp : Pointwise {
    using Step = bool(SharedText, SharedText);
    bool push(const SharedText& left, const SharedText& right) const { return left == right; }
};

struct StrNeOp : Pointwise {
    using Step = bool(SharedText, SharedText);
    bool push(const SharedText& left, const SharedText& right) const { return !(left == right); }
};

}  // namespace torvex
