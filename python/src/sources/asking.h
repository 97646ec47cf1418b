// How Python asks a provider: with the interpreter lock released, until Ctrl-C, and with a FetchError for what
// fails.
#pragma once

#include "python/src/sources/frame.h"
#include "python/src/toolkit/objects.h"
#include "sources/provider.h"

namespace torvex::python {

// The arguments of a fetch from `symbol` on. Bad ones raise before anything is sent.
struct FetchArguments {
    Wanted wanted;
    FrameKind kind;

    static FetchArguments take(Arguments& arguments);
};

Ref fetch_frame(const Provider& provider, FetchArguments arguments);
std::vector<std::string> list_tickers(const Provider& provider);

}  // namespace torvex::python
