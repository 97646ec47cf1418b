// load_spec(): the text of a document becomes a strategy that runs.
#include "python/src/spec/runs.h"
#include "python/src/toolkit/json.h"
#include "spec/document/imports.h"

namespace torvex::python {
namespace {

StrategyDocument load_spec(Arguments& arguments) {
    const DocumentText text = take_document(arguments);
    return value_or_spec_error(StrategyDocument::read(text.loaded, text.kind, text.params), text.advice);
}

// --- StrategySpec -----------------------------------------------------------------------------------------

std::string_view kind(const StrategyDocument& spec) { return kind_name(spec.kind()); }
std::vector<std::string> reads(const StrategyDocument& spec) {
    return {spec.reads().begin(), spec.reads().end()};
}
std::string write(const StrategyDocument& spec) { return fill("StrategySpec(kind='{}')", kind(spec)); }

std::vector<PyMethodDef> spec_methods() {
    Functions methods = run_methods();
    std::ranges::copy(resumable_run_methods(), std::back_inserter(methods));
    return methods;
}

}  // namespace

DocumentText take_document(Arguments& arguments) {
    const auto text = arguments.take<std::string_view>();
    PyObject* params = arguments.take_object();
    const auto base_dir = arguments.take<std::optional<std::string>>();
    const auto kind = arguments.take<std::string_view>();
    const auto imports = arguments.take<bool>();
    const auto import_root = arguments.take<std::optional<std::string>>();

    Params values = params_of(params);
    const std::string base = base_dir.value_or(".");
    std::optional<ImportAccess> access;
    if (imports) access = {base, import_root.value_or(base)};
    Result<Json> loaded = load_document(text, "(inline)", access);
    if (!loaded) loaded = within("loading strategy: ", std::move(loaded));
    DocumentText document{value_or_spec_error(std::move(loaded)), {}, std::move(values), {}};
    const std::optional<DocumentKind> named = kind == "auto" ? detect_kind(document.loaded) : kind_named(kind);
    if (!named) {
        raise(PyExc_ValueError,
              fill("unknown strategy kind `{}` (expected auto/single/pairs/basket/multi/portfolio)", kind));
    }
    document.kind = *named;
    if (kind == "auto" && document.kind == DocumentKind::multi) {
        document.advice = " — write `root:` or pass `kind=\"single\"`";
    }
    if (document.loaded.text()) document.advice = " — pass the text of a document, not the name of its file";
    return document;
}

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
            "a `take_profit` rest. `sizing` is the share of the account that an entry is for, and `rebalance_on`\n"
            "brings a position back to it. `meta` holds notes of your own. Ready-made strategies are documents\n"
            "too: `!ma_crossover {root: BTC, fast: 10, slow: 50}`. `spec_tags` names all that expressions say.\n\n"
            "`params` gives the placeholders their values; names that the text lacks are ignored. `!import` reads\n"
            "files from `base_dir`, or else the current directory, and none outside `import_root`, or else\n"
            "`base_dir`; with `imports=False` it is refused. The keys of a document tell its kind, but one without\n"
            "`root:` needs `kind=\"single\"`."),
    };
}

template <>
const ClassRow& class_row<StrategyDocument>() {
    static const ClassRow row = {
        .name = "StrategySpec",
        .doc = "A strategy document that `load_spec` has read. It never changes, and every run begins anew.",
        .methods = spec_methods(),
        .properties = {property<kind>("kind", "\"single\", which presets are too."),
                       property<&StrategyDocument::meta>("meta", "The document's own notes, or None."),
                       property<reads>("reads",
                                       "The symbols that its expressions `!pick`, beside those it trades.")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
