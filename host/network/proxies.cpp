/*
 * Holds the system proxy and the logins that proxies demand, as the state of the simulated
 * machine. Console commands write it, and login checks read it. Each method of Proxies takes the
 * one mutex, so calls may come from several threads.
 */
#include "host/network/proxies.h"

#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace host {

// Lowercase makes the keys independent of how a host was typed: "Gate" with port 8080 gives
// "gate:8080".
tuva::string16_t NameOf(const Proxies::Address& proxy) {
    tuva::string16_t name = proxy.host + u':' + tuva::ToString16(proxy.port);
    tuva::text::ToLowerInPlace(name);
    return name;
}

std::optional<Proxies::Address> Proxies::systemProxy() const {
    std::scoped_lock lock(mutex_);
    return systemProxy_;
}

void Proxies::SetSystemProxy(std::optional<Address> proxy) {
    std::scoped_lock lock(mutex_);
    systemProxy_ = std::move(proxy);
}

void Proxies::DemandLogin(const Address& proxy, std::u16string_view user, std::u16string_view password) {
    std::scoped_lock lock(mutex_);
    // A second demand for the same host and port replaces the first.
    logins_[NameOf(proxy)] = {tuva::string16_t(user), tuva::sensitive_string16_t(password)};
}

Proxies::Verdict Proxies::Check(const Address& proxy, std::u16string_view user,
                                std::u16string_view password) const {
    std::scoped_lock lock(mutex_);
    const auto demanded = logins_.find(NameOf(proxy));
    if (demanded == logins_.end()) return Verdict::Valid;
    const Login& login = demanded->second;
    // Unlike the proxy's name, the user name is compared with regard to case.
    return login.user == user && tuva::EqualSecrets(login.password.view(), password) ? Verdict::Valid
                                                                                     : Verdict::Incorrect;
}

}  // namespace host
