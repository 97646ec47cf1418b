// DrawdownSegment and the functions over several of them.
#include "python/src/metrics/metric_classes.h"

namespace torvex::python {
namespace {

// The class row has no constructor, so this text is meant for reading and not for evaluating.
std::string write(const DrawdownSegment& segment) {
    return fill(
        "DrawdownSegment(peak_bar={}, trough_bar={}, depth_ratio={}, duration_bars={}, underwater_bars={})",
        segment.peak_bar, segment.trough_bar, segment.depth_ratio, segment.duration_bars,
        segment.underwater_bars);
}
// Pickle stores the module, the function name and these five values, and calls that function to
// load the segment again. The name must match the entry in drawdown_functions, and the order must
// be that in which rebuild takes the values. Renaming or reordering either would also break
// pickles that are already stored.
Ref reduce(const DrawdownSegment& segment) {
    return rebuilt_in("torvex.metrics", "_rebuild_drawdown_segment", segment.peak_bar, segment.trough_bar,
                      segment.depth_ratio, segment.duration_bars, segment.underwater_bars);
}
DrawdownSegment rebuild(Arguments& arguments) {
    // Filled field by field, one take a statement, because the arguments are consumed in sequence.
    // The sequence is that of reduce.
    DrawdownSegment segment;
    segment.peak_bar = arguments.take<std::uint64_t>();
    segment.trough_bar = arguments.take<std::uint64_t>();
    segment.depth_ratio = arguments.take<double>();
    segment.duration_bars = arguments.take<std::uint64_t>();
    segment.underwater_bars = arguments.take<std::uint64_t>();
    return segment;
}

// Turns a member of Drawdowns into a Python function over a list of segments:
// of_segments<&Drawdowns::deepest> becomes `max_drawdown`. The return type follows the member, so
// a fraction, a count or an optional number all pass through. Plain auto returns a copy, and so
// nothing refers to the temporary Drawdowns afterwards.
template <auto number>
auto of_segments(Arguments& arguments) {
    return std::invoke(number, Drawdowns(arguments.take<std::vector<DrawdownSegment>>()));
}
double share_of_time(Arguments& arguments) {
    // Stands apart from of_segments because it needs a second argument, the length of the whole
    // curve. Segments with 3 and 2 bars below their peaks in a curve of 20 bars make 5 / 20 =
    // 0.25.
    const Drawdowns drawdowns(arguments.take<std::vector<DrawdownSegment>>());
    return drawdowns.share_of_time(arguments.take<std::uint64_t>());
}

}  // namespace

template <>
const ClassRow& class_row<DrawdownSegment>() {
    // An example for the five fields: the curve 100, 90, 80, 95, 101 has one segment with peak_bar
    // 0, trough_bar 2, depth_ratio (100 - 80) / 100 = 0.2, duration_bars 2 and underwater_bars 3,
    // as the bars at 90, 80 and 95 lie below the peak.
    static const ClassRow row = {
        .name = "DrawdownSegment",
        .doc =
            "A stretch of an equity curve below an earlier peak: down to its lowest point, and on until the curve\n"
            "exceeds the peak or ends. `drawdown_segments` finds them.",
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the segment.")},
        .properties = {property<&DrawdownSegment::peak_bar>("peak_bar", "Bar index of the pre-drawdown peak."),
                       property<&DrawdownSegment::trough_bar>("trough_bar", "Bar index of the deepest point."),
                       property<&DrawdownSegment::depth_ratio>(
                           "depth_ratio", "`(peak - trough) / peak`, in fractional form; always non-negative."),
                       property<&DrawdownSegment::duration_bars>("duration_bars",
                                                                 "Peak-to-trough distance in bars."),
                       property<&DrawdownSegment::underwater_bars>(
                           "underwater_bars", "Bars strictly below the peak in this segment.")},
        .slots = {repr<write>()},
        .module = "torvex.metrics",
        .advice = "`metrics.drawdown_segments` finds them in an equity curve",
    };
    return row;
}

// The first entry is there for pickle, which looks it up by name in the module; it must stay
// although no user calls it.
Functions drawdown_functions() {
    return {
        function<"_rebuild_drawdown_segment",
                 "peak_bar, trough_bar, depth_ratio, duration_bars, underwater_bars", rebuild>(
            "How pickle rebuilds a `DrawdownSegment`."),
        function<"max_drawdown", "segments", of_segments<&Drawdowns::deepest>>(
            "The deepest drawdown, as a fraction of its peak. 0.0 for no segments."),
        function<"max_drawdown_duration", "segments", of_segments<&Drawdowns::longest>>(
            "The most bars that a segment spent below its peak. 0 for no segments."),
        function<"average_drawdown", "segments", of_segments<&Drawdowns::average_depth>>(
            "The mean depth of the segments, as a fraction. None for no segments."),
        function<"average_drawdown_duration", "segments", of_segments<&Drawdowns::average_duration>>(
            "The mean number of bars that a segment spent below its peak. None for no segments."),
        function<"drawdown_count", "segments", of_segments<&Drawdowns::count>>("How many segments there are."),
        function<"time_in_drawdown_ratio", "segments, total_bars", share_of_time>(
            "The share of bars spent below a peak, as a fraction of `total_bars`. 0.0 for no bars."),
    };
}

}  // namespace torvex::python
