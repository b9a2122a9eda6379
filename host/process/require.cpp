#include "host/process/require.h"

#include "tuva/exception.h"
#include "tuva/hex.h"
#include "tuva/host/http.h"
#include "tuva/text.h"

namespace host {
namespace {

using namespace network_services;

std::string MissingService(const tuva::exception& error) {
    const tuva::any_value_t* const id = error.FindProperty("tuva.iid");
    const std::uint32_t* const number = id ? std::get_if<std::uint32_t>(id) : nullptr;
    return number ? "the service " + std::string(tuva::FormatHex32(*number)) + " is missing"
                  : "a service is missing";
}

}  // namespace

std::string PlainWords(tuva::result_t result) {
    constexpr std::pair<tuva::result_t, const char*> kWords[] = {
        {tuva::eProhibited, "that isn't allowed, or only with the right password"},
        {eInvalidPeerCertificate, "the server's certificate is refused"},
        {eInvalidUrl, "this is no URL"},
        {eCouldntResolveProxy, "the machine doesn't know the proxy's name"},
        {eCouldntResolveHost, "the machine doesn't know the server's name"},
        {eCouldntConnect, "there is no connection"},
        {eTooManyRedirects, "the redirects don't end"},
        {eSslConnectError, "the server speaks no TLS"},
        {eProxyConnectForbidden, "the proxy forbids this server"},
        {eProxyConnectNoAuth, "the proxy got no login that it takes"},
        {eProxyConnectOther, "the proxy doesn't reach the server"},
        {eUnsupportedProtocol, "only http and https are spoken"},
        {eUnexpectedNetworkError, "the answer is damaged or cut short"},
    };
    for (const auto& [known, words] : kWords)
        if (known == result) return words;
    const std::string_view text = tuva::GetResultCodeText(result);
    return text == "Unknown result code" ? "the error " + std::string(tuva::FormatHex32(Code(result)))
                                         : std::string(text);
}

std::string PlainWords(const std::exception& error) {
    std::string words;
    if (const auto* const own = dynamic_cast<const tuva::exception*>(&error)) {
        // Qualified, because the description of a result's exception ends with the code in digits.
        if (const auto* const described = dynamic_cast<const tuva::Exception*>(own))
            words = tuva::text::Utf16ToUtf8(described->Exception::GetDescription());
        if (dynamic_cast<const tuva::GetInterfaceException*>(own)) words = MissingService(*own);
        if (const tuva::result_t result = own->GetResultCode();
            result != tuva::eExceptionHasNoResultCode && result != tuva::eInterfaceNotSupported)
            words.append(words.empty() ? "" : ": ").append(PlainWords(result));
    } else {
        words = error.what();
    }
    return words.empty() ? "a check has failed" : words.substr(0, words.find('\n'));
}

}  // namespace host
