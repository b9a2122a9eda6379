#include "host/http/failures.h"

#include "host/process/require.h"
#include "tuva/host/http.h"

namespace host::http {

std::string WordFailure(tuva::result_t result) {
    using namespace network_services;
    if (result == tuva::eOperationTimeout) return "the server doesn't respond";
    const bool needsRoute = result == eCouldntConnect || result == eCouldntResolveHost;
    return PlainWords(result) + (needsRoute ? "; requests reach only servers with a Route in host.ini" : "");
}

}  // namespace host::http
