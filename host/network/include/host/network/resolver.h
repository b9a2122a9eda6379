// Resolves the names that the machine's network knows.
#pragma once

#include "tuva/host/network.h"

namespace host {

class HostResolver final : public tuva::Implements<tuva::IHostResolver, tuva::ISystemHostResolver> {
public:
    // The machine uses no DNS servers.
    tuva::result_t RefreshDnsServersList() override { return tuva::sOk; }
    tuva::result_t ResolveHost(std::string_view name, tuva::vector_t<tuva::string8_t>& addresses) override;
    tuva::result_t Resolve(std::u16string_view name, tuva::vector_t<tuva::string8_t>& addresses) override;
};

}  // namespace host
