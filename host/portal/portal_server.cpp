#include "host/portal/portal_server.h"

#include <algorithm>

#include "host/portal/portal_operation.h"
#include "host/process/host.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/guid.h"
#include "tuva/text.h"

namespace host {
namespace {

using tolk::IOperationController;
using tuva::InterfacePtr;
using tuva::result_t;

template <class Member, class Value>
const PortalAccount* FindAccount(const PortalSetup& setup, Member member, const Value& value) {
    const auto found = std::ranges::find(setup.accounts, value, member);
    return found == setup.accounts.end() ? nullptr : &*found;
}

auto FindSecret(auto& tickets, const PortalTicket& wanted) {
    return std::ranges::find_if(tickets, [&](const PortalTicket& ticket) {
        return ticket.secret.view() == wanted.secret.view() &&
               (wanted.kind == PortalTicket::Kind::Token || ticket.userId == wanted.userId);
    });
}

PortalRegistration RegistrationIn(const PortalAccount& account) {
    return {account.login, account.userId, account.login};
}

void CheckAccounts(const PortalSetup& setup) {
    for (const PortalAccount& account : setup.accounts) {
        Require(!account.login.empty(), "a portal account has no login");
        const std::string name = "the portal account " + Narrow(account.login);
        tuva::Guid id;
        Require(Succeeded(tuva::GuidFromString(account.userId, id)), name + " needs a GUID as its userId");
        Require(FindAccount(setup, &PortalAccount::login, account.login) == &account &&
                    FindAccount(setup, &PortalAccount::userId, account.userId) == &account,
                name + " has the same login or userId as another account");
    }
}

// Runs an operation that calls back before it returns.
template <class Answer>
result_t AnswerAtOnce(tuva::IObject* callback, InterfacePtr<IOperationController>& controller,
                      Answer answer) {
    controller.reset();
    if (!callback) return tuva::eInvalidArgument;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const auto operation = tuva::Make<PortalOperation>([&] { std::ignore = answer(); });
        operation->Finish();
        controller = operation;
    });
}

}  // namespace

// Outlives the service: each start reads the setup again, but spent passwords stay invalid.
struct PortalServer::SpentPasswords {
    std::vector<PortalTicket> tickets;
};

class PortalServer::Session final : public tuva::Implements<tolk::ISignInSession> {
public:
    explicit Session(PortalServer* server) : server_(server) {}

    // Ignores captcha answers, because it shows no captchas. So accounts that demand one can't log in.
    result_t Login(const tolk::Credentials& credentials, std::string_view, tolk::ILoginCallback* callback,
                   InterfacePtr<IOperationController>& controller) override {
        return AnswerAtOnce(callback, controller, [&] {
            tolk::AuthenticationToken token;
            const result_t result = server_->CheckLogin(credentials, token);
            if (result == tuva::sOk) return callback->OnLoginSucceeded(token);
            if (result == tolk::sSecretCodeRequired) return callback->OnSecretCodeRequired();
            return result == tolk::eCaptchaRequired ? callback->OnCaptchaError(result)
                                                    : callback->OnCredentialsError(result);
        });
    }

private:
    const InterfacePtr<PortalServer> server_;
};

PortalServer::PortalServer(Host& host) : spent_(host.world.Get<SpentPasswords>()) {}

void PortalServer::Change(const std::function<void(PortalSetup&)>& change) {
    std::scoped_lock lock(mutex_);
    PortalSetup changed = setup_;
    change(changed);
    CheckAccounts(changed);
    setup_ = std::move(changed);
}

result_t PortalServer::GetEntries(tuva::vector_t<TolkSourceEntry>& entries) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        entries.clear();
        std::scoped_lock lock(mutex_);
        for (const auto& [kind, name, value] : setup_.entries) entries.push_back({kind, name, value});
    });
}

// --- Tokens -------------------------------------------------------------------------------------------

result_t PortalServer::CreateSignInSession(tolk::ISignInSessionCallback* callback,
                                           InterfacePtr<IOperationController>& controller) {
    return AnswerAtOnce(callback, controller, [&] {
        return callback->OnSessionCreated(tuva::sOk, {}, tuva::Make<Session>(this).get());
    });
}

result_t PortalServer::CheckLogin(const tolk::Credentials& credentials, tolk::AuthenticationToken& token) {
    tuva::string16_t login;
    if (Failed(tuva::text::Utf8ToUtf16(credentials.login, login))) return eWrongCredentials;
    std::scoped_lock lock(mutex_);
    const PortalAccount* const account = FindAccount(setup_, &PortalAccount::login, login);
    if (account && account->demandsCaptcha) return tolk::eCaptchaRequired;
    if (!account || account->password != credentials.password.view()) return eWrongCredentials;
    if (account->demandsSecretCode) return tolk::sSecretCodeRequired;
    token = NewToken(*account);
    return tuva::sOk;
}

std::optional<tolk::AuthenticationToken> PortalServer::IssueToken(std::u16string_view login) {
    std::scoped_lock lock(mutex_);
    const PortalAccount* const account = FindAccount(setup_, &PortalAccount::login, login);
    return account ? std::optional(NewToken(*account)) : std::nullopt;
}

tolk::AuthenticationToken PortalServer::NewToken(const PortalAccount& account) {
    tuva::string8_t text = tuva::FormatGuid(tuva::NewGuid());
    const tuva::WipeAtEnd wipe(text);
    tokens_.push_back({PortalTicket::Kind::Token, account.userId, tuva::sensitive_string8_t(text)});
    return {tokens_.back().secret};
}

std::optional<PortalTicket> PortalServer::IssueOneTimePassword(std::u16string_view login) {
    std::scoped_lock lock(mutex_);
    const PortalAccount* const account = FindAccount(setup_, &PortalAccount::login, login);
    if (!account) return std::nullopt;
    setup_.oneTimePasswords.push_back({account->userId, tuva::FormatGuid(tuva::NewGuid())});
    return PortalTicket{PortalTicket::Kind::OneTimePassword, account->userId,
                        tuva::sensitive_string8_t(setup_.oneTimePasswords.back().password)};
}

// --- Registrations ------------------------------------------------------------------------------------

const PortalAccount* PortalServer::AccountOf(const PortalTicket& ticket) const {
    if (ticket.kind == PortalTicket::Kind::Token) {
        const auto token = FindSecret(tokens_, ticket);
        return token == tokens_.end() ? nullptr : FindAccount(setup_, &PortalAccount::userId, token->userId);
    }
    const bool issued = std::ranges::any_of(setup_.oneTimePasswords, [&](const PortalOneTimePassword& known) {
        return known.userId == ticket.userId && known.password == ticket.secret.view();
    });
    if (!issued || FindSecret(spent_.tickets, ticket) != spent_.tickets.end()) return nullptr;
    return FindAccount(setup_, &PortalAccount::userId, ticket.userId);
}

result_t PortalServer::Redeem(const PortalTicket& ticket,
                              const std::function<result_t(const PortalRegistration&)>& keep) {
    std::scoped_lock lock(mutex_);
    if (const result_t planned = std::exchange(setup_.nextRegistration, tuva::sOk); Failed(planned))
        return planned;
    if (ticket.kind == PortalTicket::Kind::Anonymous)
        return keep({.userId = tuva::FormatGuid(tuva::NewGuid()), .anonymous = true});
    const PortalAccount* const account = AccountOf(ticket);
    if (!account) return eInvalidTicket;
    if (const result_t kept = keep(RegistrationIn(*account)); Failed(kept)) return kept;
    if (ticket.kind == PortalTicket::Kind::Token) {
        tokens_.erase(FindSecret(tokens_, ticket));
    } else {
        spent_.tickets.push_back(ticket);
    }
    return tuva::sOk;
}

bool PortalServer::IsGood(const PortalTicket& ticket) const {
    std::scoped_lock lock(mutex_);
    return AccountOf(ticket) != nullptr;
}

std::optional<PortalRegistration> PortalServer::FindClaim(std::string_view anonymousId) const {
    std::scoped_lock lock(mutex_);
    const auto claim = std::ranges::find(setup_.anonymousIds, anonymousId, &PortalAnonymousId::id);
    if (claim == setup_.anonymousIds.end()) return std::nullopt;
    const PortalAccount* const account = FindAccount(setup_, &PortalAccount::login, claim->login);
    return account ? std::optional(RegistrationIn(*account)) : std::nullopt;
}

// --- Planned failures ---------------------------------------------------------------------------------

result_t PortalServer::TakeMessageResult() {
    std::scoped_lock lock(mutex_);
    return std::exchange(setup_.nextMessage, tuva::sOk);
}

PortalMoveResult PortalServer::TakeMoveResult() {
    std::scoped_lock lock(mutex_);
    if (setup_.nextMoves.empty()) return {};
    const PortalMoveResult next = setup_.nextMoves.front();
    setup_.nextMoves.erase(setup_.nextMoves.begin());
    return next;
}

}  // namespace host
