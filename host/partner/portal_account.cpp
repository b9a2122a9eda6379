/*
 * Lets the product use the suite's portal account. `SignIn` stores the login among the registry
 * values of Hux and tells a connected product about it; `SuiteCredentials` reads that login on
 * request and has the portal issue a token. An account that the product accepts as a candidate
 * comes back as an offer, which `OfferedAccount` reads and `RegisterWithOffer` takes up. The
 * registry value is the only state that links these steps, so it must be written before the
 * product is told.
 */
#include "portal_account.h"

#include "bl/partner/other_product_registration.h"
#include "bl/portal/registration.h"
#include "host/console/console.h"
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "host/portal/portal_client.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/text.h"

namespace host::partner {
namespace {

using tuva::result_t;
using vx_product::id;

// Lies under the values key of Hux, so removing the suite also signs it out.
constexpr char16_t kAccountValue[] = u"PortalAccount";
constexpr std::chrono::seconds kPatience{10};

// The suite stores only the login. It gets a new token for each request.
class SuiteCredentials final : public tuva::Implements<IOtherProductCredentialsProvider> {
public:
    explicit SuiteCredentials(Host& host)
        : server_(host.Get<PortalServer>()), client_(host.Get<PortalClient>()) {}

    result_t GetCredentials(tuva::vector_t<OtherProductCredentials>& credentials) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            credentials.clear();
            const auto login = GetProductValue(id::Hux, kAccountValue);
            const auto token = login ? server_.IssueToken(*login) : std::nullopt;
            // Covers both a suite that isn't signed in and a login for which the portal issues no
            // token. The list was cleared before, so the caller gets an empty one and no stale
            // entry.
            if (!token) return;
            credentials.push_back(
                {.serviceId = static_cast<std::uint32_t>(product_platform::PortalApplicationId::Hux),
                 .accountId = tuva::string16_t(*login),
                 .text1 = token->text});
        });
    }

    // Expects an entry in the form that `GetCredentials` produces, with the token in `text1`.
    result_t Register(const OtherProductCredentials& credentials) override {
        return client_.RegisterByToken(credentials.accountId, credentials.text1.view());
    }

private:
    PortalServer& server_;
    PortalClient& client_;
};

struct OfferTeller final : Teller<ITolkVespOtherProductRegistrationEvents> {
    using Teller::Teller;
    result_t OnCompatibleProductFound(std::u16string_view account) override {
        return Tell("Partner suite: account " + Narrow(account) + " found.");
    }
};

auto Registration(Console& console) {
    return tuva::Get<ITolkVespOtherProductRegistration>(*console.host.locator);
}

// Returns an empty text if there is none.
tuva::string16_t OfferedAccount(Console& console) {
    tuva::string16_t account;
    // Any result but `sOk` means that the answer isn't known yet, so this compares exactly. The
    // second call follows the wait, and only a failure there is an error; an empty account is a
    // valid answer.
    if (Registration(console)->GetCompatibleProductAccount(account) == tuva::sOk) return account;
    console.host.Settle(kPatience);  // the first call has started a search
    Require(Registration(console)->GetCompatibleProductAccount(account), "the product doesn't respond");
    return account;
}

}  // namespace

void ServeCredentials(Host& host) {
    host.Serve<SuiteCredentials>();
}

void TellOfOffers(Console& console) {
    console.Listen<OfferTeller>();
}

void SignIn(Console& console, Suite& suite, std::string_view login) {
    Require(suite.IsRunning(), "the suite's service is stopped");
    tuva::string16_t account;
    // The conversion must come first, because it fills `account`. The token is requested only to
    // learn whether the portal knows the login, and is discarded.
    Require(Succeeded(tuva::text::Utf8ToUtf16(login, account)) &&
                console.host.Get<PortalServer>().IssueToken(account),
            "the portal has no account " + std::string(login));
    // Stored before the event below, since the product may ask for the credentials as soon as it
    // hears of the sign-in, and `GetCredentials` reads this value.
    SetProductValue(id::Hux, kAccountValue, account);
    console.Say("The partner suite is signed in as " + std::string(login) + ".");

    // A disconnected product finds the account when `OfferedAccount` asks for it.
    std::ignore = suite.CallProduct(
        [](vesp::IVespFacade& product) { return product.OnEvent(vesp::SuiteEvent::TolkConnected); });
    console.host.Settle(kPatience);
    // An offer of a different account counts as no offer of this one.
    console.Say(OfferedAccount(console) == account
                    ? "The product offers to use this account; \"partner register\" accepts the offer."
                    : "The product doesn't offer to use this account.");
}

void RegisterWithOffer(Console& console) {
    const tuva::string16_t account = OfferedAccount(console);
    Require(!account.empty(), "the product offers no account");
    const result_t result = Registration(console)->RegisterWithOtherProductAccount(account);
    // Tested before the general check, which would report this case with a less helpful message.
    Require(result != tuva::eAlreadyDone, "the product is already signed in or signing in");
    Require(result, "the registration can't be started");
    // The registration has only started here; its outcome isn't awaited.
    console.Say("The product is registering with the account " + Narrow(account) + ".");
}

}  // namespace host::partner
