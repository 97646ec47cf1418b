// load_spec(): the text of a document becomes a strategy that runs.
#include <algorithm>
#include <ranges>

#include "python/src/spec/documents.h"
#include "python/src/strategies/resumable_run.h"
#include "python/src/toolkit/json.h"
#include "spec/document/open_params.h"
#include "spec/document/written_text.h"

namespace torvex::python {
namespace {

// take_document loads the text and settles its kind and values, and StrategyDocument::read makes
// the strategy of them. given is not const because its text moves into the result, which may
// happen only after the read, since a failure is raised against that text.
StrategySpec load_spec(Arguments& arguments) {
    GivenDocument given = take_document(arguments);
    StrategyDocument document =
        value_or_spec_error(StrategyDocument::read(given.loaded, given.kind, given.params), given.written);
    // The text stays with the document because a run can still fail on it: report_of raises its
    // errors against the same text.
    return {std::move(document), std::move(given.written)};
}

// --- StrategySpec -----------------------------------------------------------------------------------------

std::string_view kind(const StrategySpec& spec) { return kind_name(spec.document.kind()); }
const Json& meta(const StrategySpec& spec) { return spec.document.meta(); }
std::vector<std::string> reads(const StrategySpec& spec) {
    // A named copy, so that both iterators below belong to one set. The list is therefore sorted
    // and free of repeats.
    const std::set<std::string> symbols = spec.document.reads();
    return {symbols.begin(), symbols.end()};
}
std::string write(const StrategySpec& spec) { return fill("StrategySpec(kind='{}')", kind(spec)); }

// Joins the blueprint of the document with its text. The class row below hands this function to
// with_resumable_runs.
Resumable resumable(const StrategySpec& spec) { return {blueprint_of(spec.document), spec.written}; }

}  // namespace

// Decides what the text may import. The defaults build on each other: with neither directory given
// both are ".", with base_dir "a" alone both are "a", and with import_root "lib" alone the base is
// "." and the root "lib".
WrittenText written_text(std::string_view text, const std::optional<std::string>& base_dir, bool imports,
                         const std::optional<std::string>& import_root) {
    // base_dir and import_root make no difference here, even if they were given.
    if (!imports) return WrittenText(text, std::nullopt);
    const std::string base = base_dir.value_or(".");
    return WrittenText(text, ImportAccess{base, import_root.value_or(base)});
}

// The first half of load_spec and check_spec: the arguments become a loaded document of a known
// kind, with its values. The steps depend on each other, since detection reads the loaded
// document, and open_params needs that document and its kind. Failures leave by an exception, so a
// document that is returned has its fields filled.
GivenDocument take_document(Arguments& arguments) {
    // These calls have to keep the order of the names in kDocumentParameters.
    const auto text = arguments.take<std::string_view>();
    PyObject* params = arguments.take_object();
    const auto base_dir = arguments.take<std::optional<std::string>>();
    const auto kind = arguments.take<std::string_view>();
    const auto imports = arguments.take<bool>();
    const auto import_root = arguments.take<std::optional<std::string>>();

    GivenDocument document{written_text(text, base_dir, imports, import_root), params_of(params)};
    Result<Json> loaded = document.written.load("(inline)");
    // The prefix tells the stage that failed; check_spec puts another one before the errors of its
    // own stage.
    if (!loaded) loaded = within("loading strategy: ", std::move(loaded));
    // The error is raised against document.written, which is why the text is put into the document
    // before it is loaded.
    document.loaded = value_or_spec_error(std::move(loaded), document.written);
    // A kind that the caller names skips detection. The kind is looked at after loading, so a
    // fault in the text is reported before an unknown kind.
    const std::optional<DocumentKind> named = kind == "auto" ? detect_kind(document.loaded) : kind_named(kind);
    if (!named) {
        raise(PyExc_ValueError,
              fill("unknown strategy kind `{}` (expected auto/single/pairs/basket/multi/portfolio)", kind));
    }
    document.kind = *named;
    const auto keys = document.params | std::views::keys;
    // std::ranges::includes needs sorted ranges, which sets are. With values for A, B and C and
    // the placeholders A and B, each placeholder has its value, and nothing is said about C. With
    // values for A and C, B goes without one, so warn_of_unread is called and names C as the
    // likely slip. A document without placeholders goes there too.
    const std::set<std::string> names(keys.begin(), keys.end()),
        read = open_params(document.loaded, document.kind);
    // The same values may serve several documents. A misspelt name leaves a placeholder without its own.
    if (read.empty() || !std::ranges::includes(names, read))
        warn_of_unread(names, document.loaded, document.kind);
    return document;
}

// names is a copy, which is cut down to the names without a placeholder while the caller's set
// stays whole.
void warn_of_unread(std::set<std::string> names, const Json& loaded, DocumentKind kind) {
    const std::set<std::string> read = open_params(loaded, kind);
    std::erase_if(names, [&](const std::string& name) { return read.contains(name); });
    // take_document also calls this where no values were given, or where a placeholder was left
    // open but the given values are read. No name is left then, and there is nothing to warn of.
    if (names.empty()) return;
    // The separator closes one pair of backquotes and opens the next, so several names come out
    // quoted one by one although the format has a single pair.
    warn(fill("no placeholder of the document reads `{}`, so its values make no difference. {}",
              joined(names, "`, `"),
              read.empty() ? "The document has no placeholders."
                           : fill("Its placeholders are `{}`.", joined(read, "`, `"))));
}

// What follows text is keyword-only. The defaults are in kDocumentParameters, so take_document
// sees "auto" where the caller named no kind.
Functions load_functions() {
    return {
        function<"load_spec", kDocumentParameters, load_spec>(
            "Read the text of a strategy document, which is YAML.\n\n"
            "    trend = load_spec(\"\"\"\n"
            "        root: BTC\n"
            "        long:\n"
            "          enter: !gt {lhs: close, rhs: !sma {period: !param SLOW}}\n"
            "          exit: !lt {lhs: close, rhs: !sma {period: !param SLOW}}\n"
            "        \"\"\", params={\"SLOW\": 50})\n"
            "    report = trend.run(PaperWallet(10_000.0), [{\"BTC\": candle} for candle in candles])\n\n"
            "`long` and `short` say when to `enter` and when to `exit`, and at which prices a `stop_loss` and\n"
            "a `take_profit` rest: `!mul {lhs: entry, rhs: 0.95}` is 5 % below the entry, 0.95 alone the price 0.95.\n"
            "Both rest from the bar after the entry on. So nothing closes a position on the bar that opens it, and a tight stop is\n"
            "often carried out a bar later than one thinks.\n"
            "`peak` and `trough` are the highest and the lowest price since the entry, but for the newest bar: a stop that\n"
            "trails `peak` follows a bar late, and one that trails `!max {lhs: peak, rhs: high}` at once.\n"
            "`!crosses_above` enters once, on the bar of the crossing; `!gt` enters anew after a stop. `sizing` is the\n"
            "share of the account that an entry is for, and `rebalance_on` brings a position back to it. `meta` holds\n"
            "notes of your own. Ready-made strategies are documents too: `!ma_crossover {root: BTC, fast: 10, slow: 50}`,\n"
            "`!buy_and_hold`, `!rsi_reversal`, `!donchian_breakout` and `!keltner_breakout`.\n"
            "`spec_tags` names all that expressions say, and `spec_grammar` tells about each.\n\n"
            "Without `root:` the rules are those of each symbol in the bars, or in a `universe`: `!any_of [BTC, ETH]`, or\n"
            "`!all_of`, which wants all of them on every bar. What reads no other series reads the symbol's own, and\n"
            "`!slot SYM` is its name. A document with `left` and `right` trades their spread, by the rules under\n"
            "`long_spread` and `short_spread`. One with a `selection` is a basket, which holds the symbols with the best\n"
            "and the worst `score`:\n\n"
            "    momentum = load_spec(\"\"\"\n"
            "        selection: !top_bottom {longs: 2, shorts: 2}\n"
            "        score: !roc {period: 20}\n"
            "        sizing: 0.1\n"
            "        rebalance_on: !every 20\n"
            "        \"\"\")\n\n"
            "A portfolio has `children`, which share the account:\n\n"
            "    both = load_spec(\"\"\"\n"
            "        children:\n"
            "          - {name: trend, strategy: !ma_crossover {root: BTC, fast: 10, slow: 50}}\n"
            "          - {name: ether, strategy: !buy_and_hold {root: ETH}}\n"
            "        weights: !fixed [2, 1]\n"
            "        rebalance_on: !every 60\n"
            "        \"\"\")\n\n"
            "What `rebalance_on` gives to one of them stays cash until it enters anew or resizes by a `rebalance_on` of its\n"
            "own. `!buy_and_hold` does neither; `{root: ETH, long: {enter: true}, rebalance_on: !every 5}` does.\n\n"
            "Its `weights` may be an expression, too. That reads the `equity` or the `drawdown` of each child, or of the whole\n"
            "with `{source: portfolio_book}`, and `!slot CHILD_NAME` and `!slot CHILD_INDEX` tell the children apart.\n\n"
            "`params` gives the placeholders their values; a name that the text lacks gets a warning. A placeholder may have\n"
            "a type and a default: `!param {key: DAYS, type: integer, default: 20}`. `!import` reads files from\n"
            "`base_dir`, or else the current directory, and none outside `import_root`, or else `base_dir`; with\n"
            "`imports=False` it is refused. The keys of a document tell its kind, unless `kind` does: a document without\n"
            "`root:` can be read as \"single\", and trades the symbol that `params` calls SYMBOL.\n\n"
            "What `equity`, `!drawdown_throttle` and `!fractional_kelly` read is the strategy's own book, which knows no\n"
            "commissions. The notes of a `SpecError` say where the fault is, and how to write what was meant."),
    };
}

// The methods are those of run_methods with the resumable ones added. The functions behind them
// take the spec by const reference, so several runs can start from one spec.
template <>
const ClassRow& class_row<StrategySpec>() {
    static const ClassRow row = {
        .name = "StrategySpec",
        .doc = "A strategy document that `load_spec` has read. It never changes, and every run begins anew.",
        .methods = with_resumable_runs<resumable>(run_methods()),
        .properties =
            {property<kind>(
                 "kind",
                 "\"single\", which presets are too, \"pairs\", \"basket\", \"multi\" or \"portfolio\"."),
             property<meta>("meta", "The document's own notes, or None."),
             property<reads>("reads", "The symbols that its expressions `!pick`, beside those it trades.")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
