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
        {tuva::eProhibited, "this isn't allowed, or only with the right password"},
        {eInvalidPeerCertificate, "the server's certificate is rejected"},
        {eInvalidUrl, "this isn't a valid URL"},
        {eCouldntResolveProxy, "the machine can't resolve the proxy's name"},
        {eCouldntResolveHost, "the machine can't resolve the server's name"},
        {eCouldntConnect, "can't connect"},
        {eTooManyRedirects, "there are too many redirects"},
        {eSslConnectError, "the TLS connection can't be established"},
        {eProxyConnectForbidden, "the proxy blocks this server"},
        {eProxyConnectNoAuth, "the proxy got no valid login"},
        {eProxyConnectOther, "the proxy can't reach the server"},
        {eUnsupportedProtocol, "only http and https are supported"},
        {eUnexpectedNetworkError, "the response is damaged or incomplete"},
    };
    for (const auto& [known, words] : kWords)
        if (known == result) return words;
    const std::string_view text = tuva::GetResultCodeText(result);
    return text == "Unknown result code" ? "error " + std::string(tuva::FormatHex32(Code(result)))
                                         : std::string(text);
}

std::string PlainWords(const std::exception& error) {
    std::string words;
    if (const auto* const own = dynamic_cast<const tuva::exception*>(&error)) {
        // Qualified, because the override in ResultCodeException appends the numeric code.
        if (const auto* const described = dynamic_cast<const tuva::Exception*>(own))
            words = tuva::text::Utf16ToUtf8(described->Exception::GetDescription());
        if (dynamic_cast<const tuva::GetInterfaceException*>(own)) words = MissingService(*own);
        if (const tuva::result_t result = own->GetResultCode();
            result != tuva::eExceptionHasNoResultCode && result != tuva::eInterfaceNotSupported)
            words.append(words.empty() ? "" : ": ").append(PlainWords(result));
    } else {
        words = error.what();
    }
    return words.empty() ? "a check failed" : words.substr(0, words.find('\n'));
}

}  // namespace host
