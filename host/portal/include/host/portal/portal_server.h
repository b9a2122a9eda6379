// The server of the simulated portal, which stores accounts and checks credentials.
//
//   host.Get<PortalServer>().Change([](PortalSetup& setup) { setup.registerMs = 2000; });
#pragma once

#include <functional>
#include <mutex>

#include "host/portal/portal_setup.h"
#include "tuva/host/portal_accounts.h"

namespace host {

class Host;

// A one-time permission to register in an account. Anonymous registrations need no secret.
struct PortalTicket {
    enum class Kind { Token, OneTimePassword, Anonymous };

    Kind kind;
    tuva::string8_t userId;  // needed for one-time passwords
    tuva::sensitive_string8_t secret;
};

struct PortalRegistration {
    tuva::string16_t login;
    tuva::string8_t userId;
    tuva::string16_t ownerId;
    bool anonymous = false;
    TUVA_RECORD(PortalRegistration, 0x504F5210, login, userId, ownerId, anonymous)
};

class PortalServer final : public tuva::Implements<ITolkEntrySource> {
public:
    static constexpr tuva::result_t eWrongCredentials = tuva::Result(0xA2CE0002);
    static constexpr tuva::result_t eInvalidTicket = tuva::Result(0xA2CE0003);
    static constexpr tuva::result_t eUnknownId = tuva::Result(0xA2CE0004);

    explicit PortalServer(Host& host);

    tuva::result_t CreateSignInSession(tolk::ISignInSessionCallback* callback,
                                       tuva::InterfacePtr<tolk::IOperationController>& controller);
    tuva::result_t GetEntries(tuva::vector_t<TolkSourceEntry>& entries) override;

    // Throws std::runtime_error and changes nothing if an account is invalid.
    void Change(const std::function<void(PortalSetup&)>& change);
    template <class Member>
    Member Read(Member PortalSetup::* member) const {
        std::scoped_lock lock(mutex_);
        return setup_.*member;
    }

    // Both return nothing if there is no such account.
    std::optional<tolk::AuthenticationToken> IssueToken(std::u16string_view login);
    std::optional<PortalTicket> IssueOneTimePassword(std::u16string_view login);

    bool IsGood(const PortalTicket& ticket) const;
    // Returns the registration in the account that claims the ID, if any.
    std::optional<PortalRegistration> FindClaim(std::string_view anonymousId) const;
    // Return the next planned result, or success.
    tuva::result_t TakeMessageResult();
    PortalMoveResult TakeMoveResult();

    // Passes the registration to `keep`, under the server's lock. The ticket is spent only if that succeeds.
    tuva::result_t Redeem(const PortalTicket& ticket,
                          const std::function<tuva::result_t(const PortalRegistration&)>& keep);

private:
    class Session;
    struct SpentPasswords;

    tuva::result_t CheckLogin(const tolk::Credentials& credentials, tolk::AuthenticationToken& token);
    tolk::AuthenticationToken NewToken(const PortalAccount& account);
    const PortalAccount* AccountOf(const PortalTicket& ticket) const;

    mutable std::mutex mutex_;
    PortalSetup setup_;
    std::vector<PortalTicket> tokens_;  // not redeemed yet
    SpentPasswords& spent_;
};

}  // namespace host
