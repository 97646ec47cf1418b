#include "montecarlo/resample.h"

#include <cmath>
#include <limits>

#include "base/text.h"

namespace torvex {
namespace {

std::uint64_t whole_block(double length) {
    if (!(length > 1.0)) return 1;
    return length < 0x1p64 ? static_cast<std::uint64_t>(length) : std::numeric_limits<std::uint64_t>::max();
}

std::string text(SingleBars) { return "iid"; }
std::string text(FixedBlocks blocks) { return fill("moving_block(block={})", blocks.length); }
std::string text(RandomBlocks blocks) { return fill("stationary(mean_block={})", blocks.mean_length); }

}  // namespace

Result<ResampleScheme> parse_scheme(std::string_view name, double block) {
    if (name == "iid") return SingleBars();
    if (name == "moving-block" || name == "moving_block") return FixedBlocks{whole_block(block)};
    if (name == "stationary") return RandomBlocks{block};
    return refuse(fill("unknown scheme `{}` (expected iid | moving-block | stationary)", name));
}

std::string text(const ResampleScheme& scheme) {
    return std::visit([](auto form) { return text(form); }, scheme);
}

Resampler::Resampler(std::uint64_t bars, const ResampleScheme& scheme, std::uint64_t seed)
    : bars_(bars), random_(seed) {
    if (const auto* blocks = std::get_if<FixedBlocks>(&scheme))
        block_ = std::max<std::uint64_t>(blocks->length, 1);
    if (const auto* blocks = std::get_if<RandomBlocks>(&scheme)) {
        restart_chance_ = 1.0 / std::fmax(blocks->mean_length, 1.0);
    }
}

}  // namespace torvex
