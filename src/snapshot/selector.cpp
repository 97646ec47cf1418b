#include "snapshot/selector.h"

#include "base/text.h"

namespace torvex {

std::string Selector::debug() const {
    return fill("Selector { symbol: {}, stream: {} }",
                symbol ? fill("Some({})", quoted(symbol->str())) : "None",
                stream ? fill("Some(StreamId({}))", quoted(stream->str())) : "None");
}

}  // namespace torvex
