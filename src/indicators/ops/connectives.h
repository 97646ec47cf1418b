// The connectives of two boolean chains, and the equality of two chains of texts.
#pragma once

#include "indicators/ops/combine.h"
#include "market/shared_text.h"

namespace torvex {

struct AndOp : Combine {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left && right; }
};

struct OrOp : Combine {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left || right; }
};

struct XorOp : Combine {
    using Step = bool(bool, bool);
    bool push(bool left, bool right) const { return left != right; }
};

struct StrEqOp : Combine {
    using Step = bool(SharedText, SharedText);
    bool push(const SharedText& left, const SharedText& right) const { return left == right; }
};

struct StrNeOp : Combine {
    using Step = bool(SharedText, SharedText);
    bool push(const SharedText& left, const SharedText& right) const { return !(left == right); }
};

}  // namespace torvex
