// The portal's own side: it keeps the accounts, and checks passwords, tokens and one-time passwords.
//
//   host.Get<PortalServer>().Change([](PortalSetup& setup) { setup.registerMs = 2000; });
#pragma once

#include <functional>
#include <mutex>

#include "host/portal/portal_setup.h"
#include "tuva/host/portal_accounts.h"

namespace host {

class Host;

// What entitles a product to register in an account, once. To register without one it needs no secret.
struct PortalTicket {
    enum class Kind { Token, OneTimePassword, Anonymous };

    Kind kind;
    tuva::string8_t userId;  // of a one-time password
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

    // Throws std::runtime_error for accounts that can't be; nothing has changed then.
    void Change(const std::function<void(PortalSetup&)>& change);
    template <class Member>
    Member Read(Member PortalSetup::* member) const {
        std::scoped_lock lock(mutex_);
        return setup_.*member;
    }

    // For who is signed in already; empty when there is no such account.
    std::optional<tolk::AuthenticationToken> IssueToken(std::u16string_view login);
    std::optional<PortalTicket> IssueOneTimePassword(std::u16string_view login);

    bool IsGood(const PortalTicket& ticket) const;
    // The registration in the account that claims the id, if one does.
    std::optional<PortalRegistration> FindClaim(std::string_view anonymousId) const;
    // What the set-up has planned for the next one, else success.
    tuva::result_t TakeMessageResult();
    PortalMoveResult TakeMoveResult();

    // Hands the registration to `keep`, under the server's lock. The ticket is spent only when that succeeds.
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
    std::vector<PortalTicket> tokens_;  // that are not spent yet
    SpentPasswords& spent_;
};

}  // namespace host
