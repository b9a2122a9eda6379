#include "url.h"

#include <curl/curl.h>

#include "tuva/exception.h"
#include "tuva/host/http.h"
#include "tuva/text.h"

namespace host::http {
namespace {

void Valid(bool valid) {
    if (!valid) throw tuva::ResultCodeException(network_services::eInvalidUrl);
}

void SetUrl(CURLU* url, const std::string& text) {
    constexpr unsigned kLenient = CURLU_NON_SUPPORT_SCHEME | CURLU_URLENCODE | CURLU_ALLOW_SPACE;
    Valid(text.find('\0') == text.npos &&
          curl_url_set(url, CURLUPART_URL, text.c_str(), kLenient) == CURLUE_OK);
}

std::string PartOf(CURLU* url, CURLUPart part, unsigned flags = 0) {
    char* text = nullptr;
    Valid(curl_url_get(url, part, &text, flags) == CURLUE_OK);
    return std::unique_ptr<char, decltype(&curl_free)>(text, curl_free).get();
}

}  // namespace

Url Url::Parse(std::string_view text, const Url* base) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parsed(curl_url(), curl_url_cleanup);
    if (base) SetUrl(parsed.get(), base->text);
    SetUrl(parsed.get(), std::string(text));
    const std::string scheme = PartOf(parsed.get(), CURLUPART_SCHEME);
    if (scheme != "http" && scheme != "https")
        throw tuva::ResultCodeException(network_services::eUnsupportedProtocol);

    Url url{.text = PartOf(parsed.get(), CURLUPART_URL),
            .secure = scheme == "https",
            .host = PartOf(parsed.get(), CURLUPART_HOST),
            .port = static_cast<std::uint16_t>(
                std::stoi(PartOf(parsed.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT)))};
    if (url.host.starts_with('[')) url.host = url.host.substr(1, url.host.size() - 2);
    for (const CURLUPart secret : {CURLUPART_USER, CURLUPART_PASSWORD})
        curl_url_set(parsed.get(), secret, nullptr, 0);
    url.shown = PartOf(parsed.get(), CURLUPART_URL);
    tuva::string16_t wide;
    Valid(Succeeded(tuva::text::Utf8ToUtf16(url.shown, wide)));
    return url;
}

}  // namespace host::http
