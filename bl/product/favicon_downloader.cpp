#include <algorithm>

#include "bl/core/package.h"
#include "bl/http/http_client.h"
#include "bl/network/charset_utils.h"
#include "bl/product/favicon.h"
#include "tuva/letter_case.h"
#include "tuva/limited_body.h"
#include "tuva/text.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

constexpr std::size_t kLargestPage = 4 << 20, kLargestIcon = 1 << 20;
constexpr std::string_view kBlanks = " \t\n\v\f\r";

std::string_view TrimLeft(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

// Removes the first name="value" from a tag's attributes. Returns false if there is none.
bool TakeAttribute(std::string_view& rest, std::string_view& name, std::string_view& value) {
    rest = TrimLeft(rest);
    if (rest.empty()) return false;
    const std::size_t end = std::min(rest.find_first_of(" \t\n\v\f\r=", 1), rest.size());
    name = rest.substr(0, end);
    value = {};
    rest = TrimLeft(rest.substr(end));
    if (!rest.starts_with('=')) return true;
    rest = TrimLeft(rest.substr(1));
    const bool quoted = rest.starts_with('"') || rest.starts_with('\'');
    const std::string_view stop = quoted ? rest.substr(0, 1) : kBlanks;
    rest.remove_prefix(quoted);
    value = rest.substr(0, rest.find_first_of(stop));
    rest.remove_prefix(std::min(value.size() + quoted, rest.size()));
    return true;
}

// Returns the icon's address as written in the page, or an empty text.
std::string_view FindIconLink(std::string_view page) {
    const string8_t lower = text::ToLowerAscii(page);
    constexpr std::string_view kTag = "<link";
    for (std::size_t tag = 0, end; (tag = lower.find(kTag, tag)) != lower.npos; tag = end) {
        tag += kTag.size();
        end = page.find('>', tag);
        if (end == page.npos) break;
        std::string_view attributes = page.substr(tag, end - tag), name, value, address;
        bool isIcon = false;
        while (TakeAttribute(attributes, name, value)) {
            if (text::EqualsIgnoreCase(name, "href")) address = value;
            if (text::EqualsIgnoreCase(name, "rel"))
                isIcon = std::ranges::any_of(text::Split(value, kBlanks), [](std::string_view word) {
                    return text::EqualsIgnoreCase(word, "icon");
                });
        }
        if (isIcon && !address.empty()) return address;
    }
    return {};
}

// Converts a link to UTF-8, and decodes "&amp;". Returns an empty text if it can't.
string8_t Decode(std::string_view text, std::string_view charset) {
    string16_t wide;
    const bool isLatin =
        text::EqualsIgnoreCase(charset, "iso-8859-1") || text::EqualsIgnoreCase(charset, "windows-1252");
    const bool isUtf8 = charset.empty() || text::EqualsIgnoreCase(charset, "utf-8");
    const bool isPlain = std::ranges::all_of(text, [](char c) { return c > ' ' && c < '\x7F'; });
    if (isLatin) {
        for (const char c : text) wide += static_cast<unsigned char>(c);
    } else if (!(isUtf8 || isPlain) || Failed(text::Utf8ToUtf16(text, wide))) {
        return {};
    }
    const string8_t encoded = text::Utf16ToUtf8(wide);
    string8_t decoded;
    for (std::string_view rest = encoded; !rest.empty(); rest.remove_prefix(1)) {
        decoded += rest.front();
        if (rest.starts_with("&amp;")) rest.remove_prefix(4);
    }
    return decoded;
}

// Returns the absolute address of a link on the page `base`.
string8_t Resolve(std::string_view base, std::string_view link) {
    const std::size_t scheme = base.find("://"), host = scheme + 3;
    if (scheme == base.npos) throw ResultCodeException(network_services::eInvalidUrl);
    const std::size_t path = std::min(base.find_first_of("/?#", host), base.size());
    if (link.starts_with("//")) return string8_t(base.substr(0, host - 2)).append(link);
    if (link.starts_with('/')) return string8_t(base.substr(0, path)).append(link);
    // A colon before any slash ends a scheme. The client refuses unsupported ones.
    if (link.substr(0, link.find_first_of("/?#")).find(':') != link.npos) return string8_t(link);
    const std::string_view folders = base.substr(path, base.find_first_of("?#", path) - path);
    const std::size_t last = folders.rfind('/');
    return string8_t(base.substr(0, path))
        .append(last == folders.npos ? "/" : folders.substr(0, last + 1))
        .append(link);
}

bool IsPage(std::string_view contentType) {
    return contentType.find("text/html") != contentType.npos;
}

string8_t FindIcon(std::string_view pageUrl, std::string_view contentType, std::string_view page) {
    string8_t link;
    if (IsPage(contentType)) {
        std::string charset = charset_utils::GetCharsetFromContentType(contentType);
        std::erase(charset, '"');
        if (charset.empty() && !page.empty()) charset = charset_utils::GetCharsetFromHtmlMeta(page);
        link = Decode(FindIconLink(page), charset);
    }
    return Resolve(pageUrl, link.empty() ? "/favicon.ico" : std::string_view(link));
}

class FaviconDownloader final : public Implements<IFaviconDownloader> {
public:
    static constexpr ClassId kClassId{0xC21C60BF};

    explicit FaviconDownloader(IServiceLocator& locator)
        : tracer_(Get<ITracer>(locator)), client_(locator, network_services::kDefaultHttpClient, true) {}

    result_t Download(std::u16string_view page, IFaviconCallback* callback) override {
        if (!callback) return eInvalidArgument;
        return Guarded(tracer_.get(), [&] {
            const auto body = Make<LimitedBody>(kLargestPage);
            client_.Get(
                page, body.get(),
                [this, body, callback = InterfacePtr(callback)](result_t result, const string8_t& type,
                                                                const string16_t& url) {
                    const result_t started = Guarded(tracer_.get(), [&] {
                        // The site may have an icon even without this page.
                        if (result != eUnspecifiedError) Check(result);
                        DownloadIcon(FindIcon(text::Utf16ToUtf8(url), type, body->text), callback);
                    });
                    if (Failed(started)) std::ignore = callback->OnFavicon(started, {});
                },
                [](auto...) {});
        });
    }

private:
    void DownloadIcon(const string8_t& url, const InterfacePtr<IFaviconCallback>& callback) {
        const auto body = Make<LimitedBody>(kLargestIcon);
        client_.Get(
            text::Cast<string16_t>(url), body.get(),
            [body, callback](result_t result, const string8_t& type, const string16_t&) {
                if (Succeeded(result) && IsPage(type))
                    result = eUnspecifiedError;  // got a page instead of an icon
                vector_t<std::uint8_t> icon;
                if (Succeeded(result)) icon.assign(body->text.begin(), body->text.end());
                std::ignore = callback->OnFavicon(result, icon);
            },
            [](auto...) {});
    }

    const InterfacePtr<ITracer> tracer_;
    HttpClient client_;  // last member: its destructor waits for the callbacks
};

}  // namespace

extern const ServiceObject kFaviconDownloader = ServiceObject::Of<FaviconDownloader>().ForEachCaller();

}  // namespace bl::product
