#include "http/address.h"

#include <memory>

#include "base/text.h"
#include "http/libcurl.h"

namespace torvex::http {
namespace {

std::string part(CURLU* url, CURLUPart which, unsigned flags = 0) {
    const Libcurl& curl = *Libcurl::get();
    char* text = nullptr;
    if (curl.url_get(url, which, &text, flags) != CURLUE_OK) return {};
    const std::unique_ptr<char, decltype(curl.free)> owned(text, curl.free);
    return text;
}

}  // namespace

std::optional<Address> Address::of(const std::string& url) {
    // libcurl would guess at a host after fewer slashes, or more.
    const std::size_t host = url.find("://") + 3;
    if (host == std::string::npos + 3 || url.substr(host, 1) == "/" || url.contains('\0')) return {};

    const Libcurl& curl = *Libcurl::get();
    const std::unique_ptr<CURLU, decltype(curl.url_cleanup)> parts(curl.url(), curl.url_cleanup);
    if (curl.url_set(parts.get(), CURLUPART_URL, url.c_str(), CURLU_PATH_AS_IS) != CURLUE_OK) return {};
    const std::string scheme = part(parts.get(), CURLUPART_SCHEME);
    if (scheme != "http" && scheme != "https") return {};

    curl.url_set(parts.get(), CURLUPART_USER, nullptr, 0);
    curl.url_set(parts.get(), CURLUPART_PASSWORD, nullptr, 0);
    return Address{fill("{}://{}:{}", scheme, part(parts.get(), CURLUPART_HOST),
                        part(parts.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT)),
                   part(parts.get(), CURLUPART_URL)};
}

}  // namespace torvex::http
