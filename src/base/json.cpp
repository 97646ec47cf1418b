#include "base/json.h"

#include <cmath>
#include <cstdio>

#include "base/text.h"

namespace torvex {
namespace {

const Json kNull;

void write_text(std::string_view text, std::string& out) {
    out += '"';
    for (const char character : text) {
        switch (character) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\r':
                out += "\\r";
                break;
            case '\t':
                out += "\\t";
                break;
            default:
                if (static_cast<unsigned char>(character) < 0x20) {
                    char escape[8];
                    std::snprintf(escape, sizeof escape, "\\u%04x", character);
                    out += escape;
                } else {
                    out += character;
                }
        }
    }
    out += '"';
}

void write(const Json& json, std::string& out) {
    if (const auto* boolean = json.boolean()) {
        out += *boolean ? "true" : "false";
    } else if (const auto* integer = json.unsigned_integer()) {
        out += std::to_string(*integer);
    } else if (const auto* negative = json.negative_integer()) {
        out += std::to_string(*negative);
    } else if (const auto* real = json.real()) {
        out += torvex::json(*real);
    } else if (const auto* text = json.text()) {
        write_text(*text, out);
    } else if (const auto* list = json.list()) {
        out += '[';
        for (const Json& item : *list) {
            if (&item != list->data()) out += ',';
            write(item, out);
        }
        out += ']';
    } else if (const auto* object = json.object()) {
        out += '{';
        for (const auto& [key, value] : *object) {
            if (out.back() != '{') out += ',';
            write_text(key, out);
            out += ':';
            write(value, out);
        }
        out += '}';
    } else {
        out += "null";
    }
}

template <class T>
bool same(const T* left, const T* right) {
    return left == right || (left && right && *left == *right);
}

}  // namespace

Json::Json(double value) {
    if (std::isfinite(value)) value_ = value;
}

const Json& Json::operator[](std::string_view key) const {
    if (const Object* members = object()) {
        if (const auto member = members->find(key); member != members->end()) return member->second;
    }
    return kNull;
}

Json Json::unshared() const {
    if (text()) return *text();
    if (list()) {
        List items;
        items.reserve(list()->size());
        for (const Json& item : *list()) items.push_back(item.unshared());
        return items;
    }
    if (object()) {
        Object members;
        for (const auto& [key, value] : *object()) members.emplace_hint(members.end(), key, value.unshared());
        return members;
    }
    return *this;
}

std::string Json::write() const {
    std::string text;
    torvex::write(*this, text);
    return text;
}

bool operator==(const Json& left, const Json& right) {
    if (left.value_.index() != right.value_.index()) return false;
    if (left.text()) return same(left.text(), right.text());
    if (left.list()) return same(left.list(), right.list());
    if (left.object()) return same(left.object(), right.object());
    return left.value_ == right.value_;
}

}  // namespace torvex
