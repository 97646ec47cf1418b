#include <nlohmann/json.hpp>
#include <optional>

#include "base/json.h"
#include "base/text.h"

namespace torvex {
namespace {

// Deep enough for the state of the deepest indicator chain, whose nodes save one level each or two, and shallow
// enough to walk the value on the stack of any thread.
constexpr std::size_t kDeepest = 5000;

// Fills our value from the events of the library's parser, which neither recurses nor builds a value itself.
class Builder : public nlohmann::json_sax<nlohmann::json> {
public:
    bool null() override { return add({}); }
    bool boolean(bool value) override { return add(value); }
    bool number_integer(std::int64_t value) override { return add(value); }
    bool number_unsigned(std::uint64_t value) override { return add(value); }
    bool number_float(double value, const std::string&) override { return add(value); }
    bool string(std::string& value) override { return add(std::move(value)); }
    bool binary(binary_t&) override { return false; }

    bool start_object(std::size_t) override { return open(true); }
    bool start_array(std::size_t) override { return open(false); }
    bool key(std::string& name) override {
        if (open_.back().members.contains(name)) return fail(fill("duplicate field `{}`", name));
        open_.back().key = std::move(name);
        return true;
    }
    bool end_object() override { return close(); }
    bool end_array() override { return close(); }

    bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception& error) override {
        const std::string_view message = error.what();  // "[json.exception.parse_error.101] parse error at ..."
        return fail(std::string(message.substr(message.find("] ") + 2)));
    }

    Result<Json> take() && {
        if (refusal_) return refuse(std::move(*refusal_));
        return std::move(whole_);
    }

private:
    struct Level {
        bool is_object;
        Json::Object members;
        Json::List items;
        std::string key;
    };

    bool open(bool is_object) {
        if (open_.size() == kDeepest) return fail("recursion limit exceeded");
        open_.push_back({is_object, {}, {}, {}});
        return true;
    }
    bool close() {
        Level level = std::move(open_.back());
        open_.pop_back();
        return add(level.is_object ? Json(std::move(level.members)) : Json(std::move(level.items)));
    }
    bool add(Json value) {
        if (open_.empty()) {
            whole_ = std::move(value);
        } else if (open_.back().is_object) {
            open_.back().members.emplace(std::move(open_.back().key), std::move(value));
        } else {
            open_.back().items.push_back(std::move(value));
        }
        return true;
    }
    bool fail(std::string reason) {
        refusal_ = std::move(reason);
        return false;
    }

    std::vector<Level> open_;
    Json whole_;
    std::optional<std::string> refusal_;
};

}  // namespace

Result<Json> parse_json(std::string_view text) {
    Builder builder;
    nlohmann::json::sax_parse(text.begin(), text.end(), &builder);
    return std::move(builder).take();
}

}  // namespace torvex
