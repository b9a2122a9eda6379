// Registers the product with the credentials that a downloader has left. If the portal has an agreement, this
// isn't automatic: another component must request it.
#include "bl/agreements/agreements_service.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_id.h"
#include "bl/core/product_sync_data.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/automatic_registration.h"
#include "bl/product/product_information.h"
#include "tuva/host/portal_client.h"
#include "tuva/windows/environment.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using agreements::IAgreementsService;
using tolk::ITolkClient;
using tuva::result_t;

// Two events lead to a registration by itself: the end of a setup and the delayed start. Whichever
// comes second calls RegisterByItself, which checks the product and the agreement. A request
// through RegisterWithPreinstalledCredentials goes straight to Register and skips those two
// checks, but not the ones in Register.
class TolkPreinstalledCredentialsRegistration final
    : public Logic<
          TolkPreinstalledCredentialsRegistration,
          Requires<IBl, ITolkAutomaticRegistration, ITolkPreinstalledUserCredentials,
                   IProductInformationProvider, IProductSyncData>,
          MayUse<IFeatureFlags>, Uses<ITolkClient, IAgreementsService>,
          Publishes<ITolkPreinstalledCredentialsRegistration>,
          CreatedBy<IPostInstallEvent, IPostMigrateEvent, IPostOsUpgradeEvent, IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xBA589F5F};
    static constexpr char kName[] = "TolkPreinstalledCredentialsRegistration";

    explicit TolkPreinstalledCredentialsRegistration(Context context) : Logic(std::move(context)) {
        // In init mode, the flow is announced as planned before the setup event arrives. Outside
        // it, the credentials aren't even read here, and the flow starts as idle.
        SetState(Get<IBl>().IsInitMode() && HasCredentials() ? FlowState::Planned : FlowState::Idle);
    }

    result_t RegisterWithPreinstalledCredentials() override {
        return Guarded([&] { Register(); });
    }

    // Does one of two things: ends the registration if that was asked for and the product is
    // connected without an accepted agreement, or else removes the credentials, so that a later
    // Register finds no secret.
    result_t DiscardRegistration(bool unregister) override {
        return Guarded([&] {
            return unregister && IsConnectedWithoutAgreement() ? Get<ITolkClient>().Unregister()
                                                               : Credentials().Clear();
        });
    }

    // Both answers are success codes, so a caller must compare with 0: a "no" is 1 and passes a
    // test for success.
    result_t IsRegistrationAvalible() override {
        return Guarded(
            [&] { return HasCredentials() || IsConnectedWithoutAgreement() ? tuva::sOk : tuva::sFalse; });
    }

    // An existing connection wins over stored credentials. With neither, the method returns 0 and
    // leaves `login` as it was, so success alone doesn't mean that there is a login.
    result_t GetRegistrationLogin(tuva::string16_t& login, bool& fromPreinstalled) override {
        fromPreinstalled = false;
        return Guarded([&] {
            if (IsConnectedWithoutAgreement()) return Get<ITolkClient>().GetAccountLogin(login);
            if (HasCredentials()) {
                login = AccountLogin();
                fromPreinstalled = true;
            }
            return tuva::sOk;
        });
    }

    // --- Setup and delayed start, in either order

    result_t OnPostInstall(InstallReason reason) override {
        TUVA_TRACE(tracer(), 700) << "OnPostInstall reason: " << static_cast<std::uint32_t>(reason);
        return OnPostSetup();
    }
    result_t OnPostMigrate() override {
        TUVA_TRACE(tracer(), 700) << "OnPostMigrate";
        return OnPostSetup();
    }
    result_t OnPostOsUpgrade() override {
        TUVA_TRACE(tracer(), 700) << "OnPostOsUpgrade";
        return OnPostSetup();
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            startedDelayed_ = true;
            // Each side sets its own flag before it tests the other's, under the same lock, so two
            // simultaneous events can't both conclude that the other one is still to come.
            if (!afterSetup_) return;
            // Registering calls the portal's client and other logics, which shouldn't happen with
            // the lock held.
            lock.unlock();
            RegisterByItself();
        });
    }

private:
    ITolkPreinstalledUserCredentials& Credentials() { return Get<ITolkPreinstalledUserCredentials>(); }
    tuva::string16_t AccountLogin() { return ProductStateLock(Get<IProductSyncData>())->accountLogin; }

    void SetState(FlowState state) {
        std::ignore = Get<ITolkAutomaticRegistration>().SetFlowState(kPreinstalledCredentialsFlow, state);
    }

    result_t OnPostSetup() {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            afterSetup_ = true;
            // Keep the lock, so that the delayed start can't register before this.
            if (HasCredentials()) SetState(FlowState::Planned);
            if (!startedDelayed_) return;
            lock.unlock();
            RegisterByItself();
        });
    }

    // Does nothing for the products listed here, for those with a unified application ID, or if
    // the portal's agreement is known. The flow's state then stays as it was, so credentials found
    // by OnPostSetup remain planned for a component that requests the registration.
    void RegisterByItself() {
        const ProductId product = ProductIdFromProductType(
            tuva::GetEnvironmentString(context().environment.get(), u"%ProductType%"));
        const bool skipped = product == ProductId::MarloPc || product == ProductId::Zozazid ||
                             Get<IProductInformationProvider>().UseUnifiedAppId();
        if (!skipped && !IsAgreementKnown()) Register();
    }

    void Register() {
        FlowState scenario = FlowState::Idle;
        // The startup scenario has priority: while it is planned or running, this returns without
        // touching the credentials or the state of its own flow. If its state can't be read,
        // registration goes on.
        if (Succeeded(Get<ITolkAutomaticRegistration>().GetFlowState(kStartupScenarioFlow, scenario)) &&
            scenario != FlowState::Idle)
            return;
        if (IsRegistered()) return GiveUp("product is already registered");

        const tuva::string16_t login = AccountLogin();
        tuva::string8_t userId;
        tuva::sensitive_string8_t secret;
        std::ignore = Credentials().GetPreinstalledUserId(userId);
        std::ignore = Credentials().GetOneTimeRegistrationSharedSecret(secret);
        // The results of both reads are ignored because a failed read of the secret leaves it
        // empty, which ends the attempt here.
        if (secret.empty()) return GiveUp("cannot find required parameters");

        // Set before the call, because the event that ends a successful flow could come before the
        // call returns.
        SetState(FlowState::InProcess);
        const result_t result = Get<ITolkClient>().RegisterByOneTimePassword(login, userId, secret.view());
        // No event will end this flow, and it would block others.
        if (Failed(result)) SetState(FlowState::Idle);
        // Leaves the method on failure, so the credentials stay for another attempt. They are
        // cleared only after a success, when the one-time secret has been used.
        tuva::Check(result);
        TUVA_TRACE(tracer(), 700) << "tolk registration from downloader succeeded";
        std::ignore =
            TraceFailure(tracer(), Credentials().Clear(), "Get<ITolkPreinstalledUserCredentials>()->Clear()");
    }

    void GiveUp(const char* reason) {
        TUVA_TRACE(tracer(), 700) << "tolk registration from downloader: " << reason;
        SetState(FlowState::Idle);
    }

    // Needs both values: a user ID without a secret, or a value that can't be read, counts as no
    // credentials.
    bool HasCredentials() {
        tuva::string8_t userId;
        tuva::sensitive_string8_t secret;
        return Succeeded(Credentials().GetPreinstalledUserId(userId)) && !userId.empty() &&
               Succeeded(Credentials().GetOneTimeRegistrationSharedSecret(secret)) && !secret.empty();
    }

    bool IsRegistered() {
        tolk::ConnectionStatus status{};
        tuva::Check(Get<ITolkClient>().GetConnectionStatus(status));
        // Every status but `Unregistered` counts, so a product that is registered but not
        // connected at the moment doesn't register again.
        return status != tolk::ConnectionStatus::Unregistered;
    }

    bool IsAgreementKnown() {
        const result_t known = Get<IAgreementsService>().IsAgreementKnown(agreements::kMyNorvane);
        TUVA_TRACE(tracer(), 700) << "MyN agreement availability result: "
                                  << tuva::trace::WriteHex32{Code(known)};
        tuva::Check(known);
        // Other success codes mean that the agreement isn't known. A failure has already left
        // through the check above, so it is never taken for a "no".
        return known == tuva::sOk;
    }

    // True if the product is registered and the known agreement has any answer but 0 for its
    // acceptance. For example, a registered product with the answer 1 gives true; an unregistered
    // one gives false without asking for the acceptance.
    bool IsConnectedWithoutAgreement() {
        if (!IsAgreementKnown()) {
            TUVA_TRACE(tracer(), 700) << "Acceptance of MyN not available";
            return false;
        }
        const bool answer = IsRegistered() && Get<IAgreementsService>().IsAgreementAccepted(
                                                  agreements::kMyNorvane) != tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "ConnectionStatus == " << answer;
        return answer;
    }

    // Guarded by `generalLock_`:
    bool afterSetup_ = false;
    bool startedDelayed_ = false;
};

}  // namespace

extern const LogicRegistryRecord kTolkPreinstalledCredentialsRegistration =
    LogicRegistryRecord::Of<TolkPreinstalledCredentialsRegistration>();

}  // namespace bl::portal
