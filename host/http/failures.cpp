#include "host/http/failures.h"

#include "host/process/require.h"
#include "tuva/host/http.h"

namespace host::http {

std::string WordFailure(tuva::result_t result) {
    if (result == network_services::eCouldntConnect)
        return "there is no connection; requests go only where a Route of host.ini leads";
    return result == tuva::eOperationTimeout ? "the server doesn't answer" : PlainWords(result);
}

}  // namespace host::http
