#include "python/src/sources/asking.h"

#include "python/src/toolkit/interrupt.h"

namespace torvex::python {
namespace {

template <class Ask>
auto answer_of(const Provider& provider, Ask ask) {
    SweepInterrupt interrupt;
    auto answer = [&] {
        const LockReleased released;
        http::Transfers transfers(provider.client, [&] { return interrupt.look(); });
        return ask(transfers);
    }();
    interrupt.raise_if_interrupted();
    if (!answer) raise(error_class(ErrorClass::FetchError), answer.error().text());
    return std::move(*answer);
}

}  // namespace

FetchArguments FetchArguments::take(Arguments& arguments) {
    const auto symbol = arguments.take<std::string_view>(), interval = arguments.take<std::string_view>(),
               since = arguments.take<std::string_view>();
    const auto until = arguments.take<std::optional<std::string_view>>();
    const auto output = arguments.take<std::string_view>();
    Wanted wanted = value_or_raise(Wanted::from_words(symbol, interval, since, until));
    return {std::move(wanted), FrameKind(output)};
}

Ref fetch_frame(const Provider& provider, FetchArguments arguments) {
    auto& [wanted, kind] = arguments;
    kind.import_library();
    const Series series =
        answer_of(provider, [&](http::Transfers& transfers) { return provider.bars(wanted, transfers); });
    warn_each(series.doubts);
    return kind.frame_of(series);
}

std::vector<std::string> list_tickers(const Provider& provider) {
    return answer_of(provider, [&](http::Transfers& transfers) { return provider.tickers(transfers); });
}

}  // namespace torvex::python
