// What a fetch returns: a frame of polars or pandas, or a dict of lists.
#pragma once

#include "python/src/toolkit/convert.h"
#include "sources/series.h"

namespace torvex::python {

class FrameKind {
public:
    // "polars", "pandas", "numpy" or "dict", in any case.
    explicit FrameKind(std::string_view name);

    // Imports the library, so that a missing one is found before anything is fetched.
    void import_library();

    // A column of times, those of the prices if there are any, and the provider's further ones.
    Ref frame_of(const Series& series) const;

private:
    std::string library_;  // empty for a dict
    Ref module_;
};

}  // namespace torvex::python
