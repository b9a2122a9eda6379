#include "host/http/failures.h"

#include "host/process/require.h"
#include "tuva/host/http.h"

namespace host::http {

std::string WordFailure(tuva::result_t result) {
    if (result == network_services::eCouldntConnect)
        return "can't connect; requests reach only servers with a Route in host.ini";
    return result == tuva::eOperationTimeout ? "the server doesn't respond" : PlainWords(result);
}

}  // namespace host::http
