/*
 * Replaces each import in a document with the content of the file it names, and does the same
 * inside that file. For one import, load reads the directive, pins the file, checks its real path
 * against the root and the files being imported, and only then reads, parses and counts it. The
 * parsed value goes back through expanded with its own directory as the base, and with_params then
 * fills its placeholders. One Importer serves a whole call, so its totals and its stack of open
 * imports span the entire tree.
 */
#include "spec/document/imports.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

#include "base/text.h"
#include "spec/document/brief.h"
#include "spec/document/placeholders.h"
#include "spec/document/yaml.h"

namespace torvex {
namespace {

// --- files ------------------------------------------------------------------------------------------------

std::unexpected<Refusal> refused_by_system() { return refuse(std::strerror(errno)); }

// A file that is pinned before anything is asked of it, and read where it was pinned: no link that is swapped
// in the meantime leads elsewhere. Pinning opens nothing, so no pipe blocks and no device notices.
class PinnedFile {
public:
    // O_PATH gives a descriptor that names the file but cannot read it. A failed open leaves -1,
    // which real_path turns into the system's reason, so it has to be asked before another call
    // changes errno.
    explicit PinnedFile(const std::string& path) : pin_(open(path.c_str(), O_PATH | O_CLOEXEC)) {}
    PinnedFile(const PinnedFile&) = delete;
    ~PinnedFile() {
        if (pin_ >= 0) close(pin_);
    }

    // Without links.
    Result<std::string> real_path() const {
        char path[4096];
        // The link under /proc names the file that the descriptor holds, with the links on the way
        // resolved. readlink adds no ending zero, so the length delimits the text.
        const ssize_t length = pin_ < 0 ? -1 : readlink(handle().c_str(), path, sizeof path);
        return length < 0 ? Result<std::string>(refused_by_system()) : std::string(path, length);
    }
    Result<std::string> text() const {
        struct stat status;
        if (fstat(pin_, &status) != 0) return refused_by_system();
        // Has to come before the stream opens the file: a pipe would block there until somebody
        // writes to it.
        if (!S_ISREG(status.st_mode)) return refuse("not a regular file");
        if (std::cmp_greater(status.st_size, kMostLetters))
            return refuse(fill("a document holds at most {} letters", kMostLetters));
        std::ifstream file(handle(), std::ios::binary);
        std::string text;
        // The last piece is usually short, which makes read fail although letters arrived. Testing
        // gcount instead keeps that rest: 5000 letters come as 4096 and then 904.
        for (char piece[4096]; file.read(piece, sizeof piece), file.gcount() > 0;)
            text.append(piece, file.gcount());
        return file.is_open() && !file.bad() ? text : Result<std::string>(refused_by_system());
    }

private:
    std::string handle() const { return fill("/proc/self/fd/{}", pin_); }

    int pin_;
};

// Both paths have to be free of links. The letter after the directory decides: `/srv/ab` begins
// with `/srv/a`, but `b` follows, so it is outside. `/` needs its own case, since no second slash
// follows it.
bool is_within(std::string_view path, std::string_view directory) {
    return directory == "/" || path == directory ||
           (path.starts_with(directory) && path[directory.size()] == '/');
}

// --- directives -------------------------------------------------------------------------------------------

struct Directive {
    std::string path;
    // Empty when the directive has no `params`. An empty mapping still counts as given and goes
    // through with_params.
    std::optional<Params> params;
};

Result<Directive> parse(const Json& body) {
    if (body.text()) return Directive{*body.text(), {}};
    if (!body.object()) {
        return refuse(
            fill("!import takes a file path (`!import signals/breakout.yml`) or an object (`!import { path: …, "
                 "params: { … } }`), got {}",
                 brief(body)));
    }
    if (!body["path"].text()) {
        return refuse(
            "!import object form needs a string `path` field (`!import { path: signals/breakout.yml, params: "
            "{ … } }`)");
    }
    Directive directive{*body["path"].text(), {}};
    // Asks for the key and not the value, so that `params: null` is refused instead of being taken
    // for absent.
    if (body.object()->contains("params")) {
        const Json& params = body["params"];
        if (!params.object())
            return refuse(fill("!import `params` must be a mapping of NAME: value, got {}", brief(params)));
        directive.params = *params.object();
    }
    for (const auto& [key, value] : *body.object()) {
        if (key == "path" || key == "params") continue;
        return refuse(
            fill("!import object form only recognises `path` and `params`, got unknown key `{}`", key));
    }
    return directive;
}

// Reading a file takes as long as reading so many values.
constexpr std::size_t kValuesPerFile = 100;

class Importer {
public:
    Importer(const std::string& root, ImportedFiles& files) : root_(root), files_(files) {}

    // The value with every import in place. Paths in it begin at `base`.
    Result<Json> expanded(const Json& value, const std::string& base, const Place& place) {
        const Replace replace = [&](std::string_view name, const Json& body, const Place& here) -> Replacement {
            if (name != "import") return std::nullopt;
            Result<Json> imported = load(body, base, here);
            if (!imported) return std::unexpected(imported.error());
            return std::move(*imported);
        };
        return rewritten(value, replace, place);
    }

private:
    Result<Json> load(const Json& body, const std::string& base, const Place& place) {
        const Result<Directive> directive = parse(body);
        if (!directive) return std::unexpected(directive.error());
        const std::string& path = directive->path;
        const std::string asked = imported_path(base, path);

        const PinnedFile file(asked);
        Result<std::string> real = file.real_path();
        if (!real) return within(fill("!import {}: reading `{}`: ", path, asked), std::move(real));
        // Judges the real path, so a link inside the root that leads out of it is refused before
        // any content is read.
        if (Status allowed = check_place(path, *real); !allowed) return std::unexpected(allowed.error());
        Result<std::string> text = file.text();
        if (!text) return within(fill("!import {}: reading `{}`: ", path, *real), std::move(text));
        Result<Json> parsed = parse_yaml(*text, *real);
        if (!parsed) return within(fill("!import {}: parsing `{}`: ", path, *real), std::move(parsed));
        // Only compose compares the totals with the limits, so these additions go before it. A
        // file that holds a single number adds 101 values.
        values_ += kValuesPerFile;
        letters_ += text->size();
        // An entry already there for the same path keeps its first text. The letters are counted
        // above because the text may be moved away here.
        files_.try_emplace(asked, *real, std::move(*text));
        if (Status status = compose(*parsed, place.depth); !status) return std::unexpected(status.error());

        // Real paths reveal a cycle however the file is spelled. Popping afterwards lets two
        // neighbours import the same file.
        being_imported_.push_back(*real);
        // Paths inside begin beside the file itself, not beside a link that led to it.
        Result<Json> whole = expanded(*parsed, directory_of(*real), place);
        being_imported_.pop_back();
        if (!whole || !directive->params) return whole;
        return with_params(*whole, *directive->params, base, place);
    }

    Status check_place(const std::string& path, const std::string& real) const {
        const Result<std::string> root = PinnedFile(root_).real_path();
        if (!root) {
            return refuse(fill("!import {}: resolving import root `{}`: {}", path, root_, root.error().text()));
        }
        if (!is_within(real, *root))
            return refuse(fill("!import {}: `{}` is outside the import root `{}`", path, real, *root));
        // With a, b and c being imported, another b gives `b -> c -> b`; a is left out, as it is
        // not part of the circle.
        const auto first = std::ranges::find(being_imported_, real);
        if (first == being_imported_.end()) return {};
        std::vector<std::string> cycle(first, being_imported_.end());
        cycle.push_back(real);
        return refuse(fill("!import cycle: {}", joined(cycle, " -> ")));
    }

    // Gives the placeholders of an imported document the values that the directive has for them. The others
    // wait for the importing document's own.
    Result<Json> with_params(const Json& imported, Params params, const std::string& base, const Place& place) {
        // The values were written in the importing document, so their imports begin at its base.
        // They are expanded once, before they are put in place.
        for (auto& [name, value] : params) {
            Result<Json> whole = expanded(value, base, place);
            if (!whole) return whole;
            value = std::move(*whole);
        }
        const Replace replace = [&](std::string_view name, const Json& body, const Place& here) -> Replacement {
            if (name != "param") return std::nullopt;
            Replacement value = given_value(body, params);
            if (!value || !*value) return value;
            // Counted at every place where it is put: a list of 50 numbers used by three
            // placeholders adds 153 values.
            if (Status status = compose(**value, here.depth); !status) return std::unexpected(status.error());
            return value;
        };
        return rewritten(imported, replace, place);
    }

    // Counts a value that becomes part of the document, at the depth where it is put. Files that are small by
    // themselves can add up without end.
    Status compose(const Json& value, std::size_t depth) {
        if (depth > kDeepestDocument) {
            return refuse(fill(
                "!import: the composed document nests more than {} levels deep. Each file is bounded on its "
                "own by the YAML parser, but splicing them together is not — and the passes that follow "
                "(`!param` substitution, the typed parse, the build) each recurse over the whole tree. "
                "Flatten the import chain.",
                kDeepestDocument));
        }
        // Counts the value itself, then its parts one level deeper: `{a: [1, xy]}` adds four
        // values and three letters.
        if (++values_ > kMostValues)
            return refuse(fill("!import: the composed document holds more than {} values", kMostValues));
        if (value.text()) letters_ += value.text()->size();
        if (letters_ > kMostLetters)
            return refuse(fill("!import: the composed document holds more than {} letters", kMostLetters));
        Status status;
        // Keeps the latest status and stops all_of at the first refusal, which is then returned.
        const auto add = [&](const Json& part) { return (status = compose(part, depth + 1)).has_value(); };
        const auto add_member = [&](const auto& member) {
            letters_ += member.first.size();
            return add(member.second);
        };
        if (value.list()) (void)std::ranges::all_of(*value.list(), add);
        if (value.object()) (void)std::ranges::all_of(*value.object(), add_member);
        return status;
    }

    const std::string& root_;
    ImportedFiles& files_;
    std::vector<std::string> being_imported_;  // real paths, the outermost first
    std::size_t values_ = 0, letters_ = 0;     // of the composed document, and read for it
};

}  // namespace

std::string imported_path(const std::string& directory, const std::string& path) {
    // An absolute path replaces the directory: `/lib` and `/etc/a.yml` give `/etc/a.yml`.
    return std::filesystem::path(directory) / path;
}
std::string directory_of(const std::string& path) { return std::filesystem::path(path).parent_path(); }

Result<Json> with_imports(const Json& document, const ImportAccess& access, ImportedFiles& files) {
    return Importer(access.root, files).expanded(document, access.base, {});
}

}  // namespace torvex
