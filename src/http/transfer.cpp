#include "http/transfer.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "base/text.h"
#include "base/version.h"
#include "http/address.h"

namespace torvex::http {
namespace {

constexpr int kMostRedirects = 10;

// From where libcurl takes the addresses of proxies.
constexpr const char* kProxies[] = {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"};

// Whether a text holds a part of the login of a proxy. libcurl quotes an address that it can't read, and takes what
// follows a letter that should have been escaped for a host or a port.
bool tells_login(std::string_view text) {
    for (const char* name : kProxies) {
        const char* set = std::getenv(name);
        const std::string_view address = set ? set : "";
        const std::size_t scheme = address.find("://"), end = address.rfind('@');
        if (end == address.npos) continue;
        for (std::size_t at = scheme < end ? scheme + 3 : 0; at < end;) {
            const std::size_t next = address.find_first_of(":/?#@", at);
            if (next > at && text.contains(address.substr(at, next - at))) return true;
            at = next + 1;
        }
    }
    return false;
}

bool is_control(char character) {
    const auto byte = static_cast<unsigned char>(character);
    return (byte < 0x20 && character != '\t') || byte == 0x7F;
}

}  // namespace

Status Transfer::send(void* connections, const Settings& settings) {
    const auto address = Address::of(url_);
    if (!address) return network_error("the address is no http or https address with a host");
    if (redirects_ > 0 && address->server != server_) std::erase_if(headers_, std::mem_fn(&Header::is_secret));
    server_ = address->server;
    response_ = {.url = address->shown};
    has_head_ = false;
    received_ = 0;
    if (Status written = write_headers(); !written) return written;

    const Libcurl& curl = *Libcurl::get();
    handle_ = curl.easy_init();
    const auto set = [&](CURLoption option, auto value) { curl.easy_setopt(handle_, option, value); };
    set(CURLOPT_URL, url_.c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    // Filters in front of some servers turn away who gives no name. A header of the request's own goes first.
    static const std::string agent = fill("torvex/{}", kVersion);
    set(CURLOPT_USERAGENT, agent.c_str());
    set(CURLOPT_HTTPHEADER, lines_);
    set(CURLOPT_HEADERFUNCTION, take_head);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // a proxy's answer is none of the server
    set(CURLOPT_WRITEFUNCTION, take_body);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_ERRORBUFFER, error_);
    set(CURLOPT_CONNECTTIMEOUT, long{settings.connecting.count()});
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // bytes a second
    set(CURLOPT_LOW_SPEED_TIME, long{settings.silence.count()});
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // or cancelling would wait until the system has looked up the name
    if (settings.only_http_1 || is_sent_once_) set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    if (is_sent_once_) {
        set(CURLOPT_FRESH_CONNECT, 1L);
        set(CURLOPT_FORBID_REUSE, 1L);
    }
    if (!body_.empty()) {
        set(CURLOPT_POSTFIELDS, body_.c_str());
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body_.size()));
    }

    connections_ = connections;
    if (!handle_ || curl.multi_add_handle(connections_, handle_) != CURLM_OK) throw std::bad_alloc();
    return {};
}

Status Transfer::write_headers() {
    for (const auto& [name, value, is_secret] : headers_) {
        if (std::ranges::any_of(value, is_control)) {
            return network_error(fill("the header {} holds a control character", name));
        }
        // libcurl takes a name with nothing behind its colon for a header to leave out.
        const std::string line = name + (trimmed(value).empty() ? ";" : ": " + value);
        lines_ = Libcurl::get()->slist_append(lines_, line.c_str());
    }
    return {};
}

void Transfer::cancel() {
    const Libcurl* curl = Libcurl::get();
    if (handle_) {
        curl->multi_remove_handle(connections_, handle_);
        curl->easy_cleanup(std::exchange(handle_, nullptr));
    }
    if (lines_) curl->slist_free_all(std::exchange(lines_, nullptr));
}

Result<Response> Transfer::take_answer(CURLcode code) {
    if (redirects_ > kMostRedirects) return network_error("too many redirects");
    const Libcurl& curl = *Libcurl::get();
    long status = 0;
    curl.easy_getinfo(handle_, CURLINFO_RESPONSE_CODE, &status);
    response_.status = static_cast<int>(status);
    // libcurl takes half a head for a whole one.
    if (code == CURLE_OK && !has_head_) return network_error("the answer breaks off within its head");
    if (code == CURLE_OK) return std::move(response_);

    const std::string reason = reason_of(code);
    if (!has_head_ || code == CURLE_OPERATION_TIMEDOUT) return network_error(reason);
    response_.broken = reason;
    response_.body.clear();
    return std::move(response_);
}

std::string Transfer::reason_of(CURLcode code) const {
    if (received_ > kMostBytes) return fill("the answer is longer than {} MB", kMostBytes >> 20);
    if (*error_ && !tells_login(error_)) return error_;
    const std::string reason = Libcurl::get()->easy_strerror(code);
    if (code != CURLE_COULDNT_RESOLVE_PROXY) return reason;
    return reason + " (letters such as # and / in a proxy's password are written as %23 and %2F)";
}

bool Transfer::follow_redirect() {
    if (!body_.empty() || is_sent_once_) return false;
    char* address = nullptr;
    Libcurl::get()->easy_getinfo(handle_, CURLINFO_REDIRECT_URL, &address);
    if (!address || ++redirects_ > kMostRedirects) return false;
    url_ = address;
    cancel();
    return true;
}

// libcurl calls these two, and gives the transfer up when they do not take everything.
std::size_t Transfer::take_head(char* text, std::size_t, std::size_t size, void* of) noexcept try {
    Transfer& transfer = *static_cast<Transfer*>(of);
    if (!transfer.takes(size)) return 0;
    std::vector<Header>& headers = transfer.response_.headers;
    const std::string_view line = trimmed({text, size});
    const std::size_t colon = line.find(':');
    if (line.starts_with("HTTP/")) {
        headers.clear();  // one head can follow another: 100 Continue comes before the answer
        transfer.has_head_ = false;
    } else if (line.empty()) {
        transfer.has_head_ = true;  // some headers can still follow the body
    } else if (colon != std::string_view::npos) {
        headers.push_back({std::string(line.substr(0, colon)), std::string(trimmed(line.substr(colon + 1)))});
    }
    return size;
} catch (const std::bad_alloc&) {
    return 0;
}
std::size_t Transfer::take_body(char* data, std::size_t, std::size_t size, void* of) noexcept try {
    Transfer& transfer = *static_cast<Transfer*>(of);
    if (!transfer.takes(size)) return 0;
    transfer.response_.body.append(data, size);
    return size;
} catch (const std::bad_alloc&) {
    return 0;
}

}  // namespace torvex::http
