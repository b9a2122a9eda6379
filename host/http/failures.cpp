#include "host/http/failures.h"

#include "tuva/host/http.h"

namespace host::http {

using namespace network_services;
using tuva::result_t;

std::string WordFailure(result_t result) {
    constexpr std::pair<result_t, const char*> kWords[] = {
        {eInvalidPeerCertificate, "the server's certificate is refused"},
        {eInvalidUrl, "this is no URL"},
        {eCouldntResolveProxy, "the machine doesn't know the proxy's name"},
        {eCouldntResolveHost, "the machine doesn't know the server's name"},
        {eCouldntConnect, "there is no connection; requests go only where a Route of host.ini leads"},
        {eTooManyRedirects, "the redirects don't end"},
        {eSslConnectError, "the server speaks no TLS"},
        {eProxyConnectForbidden, "the proxy forbids this server"},
        {eProxyConnectNoAuth, "the proxy got no login that it takes"},
        {eProxyConnectOther, "the proxy doesn't reach the server"},
        {eUnsupportedProtocol, "only http and https are spoken"},
        {eUnexpectedNetworkError, "the answer is damaged or cut short"},
        {tuva::eOperationTimeout, "the server doesn't answer"},
    };
    for (const auto& [known, words] : kWords)
        if (known == result) return words;
    return std::string(tuva::GetResultCodeText(result));
}

}  // namespace host::http
