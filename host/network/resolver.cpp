/*
 * Resolves host names through the simulated machine's hosts and copies the addresses into the
 * product's own string type; the UTF-16 form converts the name and delegates.
 */
#include "host/network/resolver.h"

#include "tuva/exception.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"

namespace host {

tuva::result_t HostResolver::ResolveHost(std::string_view name, tuva::vector_t<tuva::string8_t>& addresses) {
    return tuva::Guarded(nullptr, [&] {
        addresses.clear();
        for (const std::string& address : winapi::Machine::Current().network().hosts().Resolve(name))
            addresses.emplace_back(address);
        // A name without addresses is an error, so success implies at least one address.
        return addresses.empty() ? tuva::eNotFound : tuva::sOk;
    });
}

tuva::result_t HostResolver::Resolve(std::u16string_view name, tuva::vector_t<tuva::string8_t>& addresses) {
    return ResolveHost(tuva::text::Utf16ToUtf8(name), addresses);
}

}  // namespace host
