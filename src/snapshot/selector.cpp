#include "snapshot/selector.h"

#include "base/text.h"

namespace torvex {

std::string Selector::debug() const {
    return fill("Selector { symbol: {}, stream: {} }",
                symbol ? fill("Some({})", in_quotes(symbol->str())) : "None",
                stream ? fill("Some(StreamId({}))", in_quotes(stream->str())) : "None");
}

}  // namespace torvex
