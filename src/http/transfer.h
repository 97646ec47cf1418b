// One request on its way through libcurl, and wherever the server redirects it.
#pragma once

#include "base/error.h"
#include "http/client.h"
#include "http/libcurl.h"
#include "http/message.h"

namespace torvex::http {

class Transfer {
public:
    explicit Transfer(Request request)
        : url_(request.url()),
          headers_(std::move(request.headers)),
          body_(std::move(request.body)),
          is_sent_once_(request.is_sent_once) {}
    Transfer(const Transfer&) = delete;
    ~Transfer() { cancel(); }

    // libcurl's, while the request is under way.
    CURL* handle() const { return handle_; }

    Status send(void* connections, const Settings& settings);
    void cancel();

    // What came of it, given how libcurl says that it ended.
    Result<Response> take_answer(CURLcode code);

    // Turns to the address that the answer names, if it names one.
    bool follow_redirect();

private:
    static constexpr std::size_t kMostBytes = 64 << 20;  // several times what any provider sends

    Status write_headers();
    std::string reason_of(CURLcode code) const;
    bool takes(std::size_t more) { return (received_ += more) <= kMostBytes; }
    static std::size_t take_head(char* text, std::size_t, std::size_t size, void* of) noexcept;
    static std::size_t take_body(char* data, std::size_t, std::size_t size, void* of) noexcept;

    std::string url_;
    std::vector<Header> headers_;
    std::string body_;
    bool is_sent_once_;
    std::string server_;
    int redirects_ = 0;

    CURL* handle_ = nullptr;
    void* connections_ = nullptr;
    curl_slist* lines_ = nullptr;
    char error_[CURL_ERROR_SIZE] = "";
    std::size_t received_ = 0;
    bool has_head_ = false;
    Response response_;
};

}  // namespace torvex::http
