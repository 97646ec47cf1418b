// An immutable text that copies share: overlay cells and stream names.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace torvex {

class SharedText {
public:
    SharedText() : SharedText(std::string()) {}
    explicit SharedText(std::string text) : text_(std::make_shared<const std::string>(std::move(text))) {}

    const std::string& str() const { return *text_; }
    bool is_same_object(const SharedText& other) const { return text_ == other.text_; }

    friend bool operator==(const SharedText& left, const SharedText& right) {
        return left.text_ == right.text_ || *left.text_ == *right.text_;
    }

private:
    std::shared_ptr<const std::string> text_;
};

}  // namespace torvex
