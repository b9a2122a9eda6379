// The machine's proxies: host.world.Get<Proxies>().
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "tuva/host/proxy.h"

namespace host {

class Proxies {
public:
    using Address = network_services::ProxyTarget;
    using Verdict = network_services::CredentialsVerdict;

    // The proxy in the system settings; initially none.
    std::optional<Address> systemProxy() const;
    void SetSystemProxy(std::optional<Address> proxy);

    void DemandLogin(const Address& proxy, std::u16string_view user, std::u16string_view password);
    // Returns `Valid` for proxies that require no login.
    Verdict Check(const Address& proxy, std::u16string_view user, std::u16string_view password) const;

private:
    struct Login {
        tuva::string16_t user;
        tuva::sensitive_string16_t password;
    };

    mutable std::mutex mutex_;
    std::optional<Address> systemProxy_;
    std::map<tuva::string16_t, Login> logins_;  // keys from NameOf
};

// Returns "host:port" in lowercase.
tuva::string16_t NameOf(const Proxies::Address& proxy);

}  // namespace host
