// Offers another product's portal account until it is used, and registers with it on request.
//
// generalLock_ is held during calls to the portal, so that no search replaces the account between its check
// and its use. These calls don't come back here.
#include "bl/partner/other_product_registration.h"

#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_sync_data.h"
#include "bl/partner/other_product_connected.h"
#include "bl/portal/automatic_registration.h"
#include "bl/portal/registration.h"
#include "tuva/host/portal_client.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tuva::result_t;

using Subscribers = tuva::EventSource<ITolkVespOtherProductRegistrationEventsSubscription>;

// FNV-1a of the bytes, low byte first. Stored, so it must not change.
std::uint64_t HashOf(std::u16string_view accountId) {
    std::uint64_t hash = 0xCBF29CE484222325;
    for (const char16_t unit : accountId)
        for (const int byte : {unit & 0xFF, unit >> 8}) hash = (hash ^ byte) * 0x100000001B3;
    return hash;
}

class TolkVespOtherProductRegistration final
    : public Logic<
          TolkVespOtherProductRegistration,
          Requires<ITolkAutomaticRegistration, ITolkAutomaticRegistrationNotifications, ITolkRegistration,
                   IProductSyncData>,
          MayUse<IHuxVespIntegrationPolicy>, Uses<tolk::ITolkClient, IOtherProductCredentialsProvider>,
          Publishes<ITolkVespOtherProductRegistration, Subscribers, IOtherProductConnectedNotification>,
          Listens<ITolkConnectionStatusEvent>, CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x06C0BA8C};
    static constexpr char kName[] = "TolkVespOtherProductRegistration";

    explicit TolkVespOtherProductRegistration(Context context) : Logic(std::move(context)) { SetIdle(); }

    result_t RegisterWithOtherProductAccount(std::u16string_view accountId) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (IsAlreadyRegistered()) return tuva::eAlreadyDone;
            if (IsUsed(accountId)) return tuva::eAccessDenied;
            if (!found_ || found_->accountId != accountId) return tuva::eNotFound;
            Register(*found_);
            return tuva::sOk;
        });
    }

    result_t MarkAccountUsed(std::u16string_view accountId) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            found_.reset();
            return Remember(accountId);
        });
    }

    result_t GetCompatibleProductAccount(tuva::string16_t& accountId) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (!found_) return PlanSearch(), tuva::sFalse;
            accountId = found_->accountId;
            return tuva::sOk;
        });
    }

    result_t OnTolkConnected() override {
        TUVA_TRACE(tracer(), 700) << "Other product connected to TOLK";
        return Guarded([&] { PlanSearch(); });
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] { tuva::Check(Logic::Subscribe<ITolkConnectionStatusEvent>()); });
    }

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        TUVA_TRACE(tracer(), 700) << "OnConnectionStatusChanged: " << status;
        if (status != ConnectionStatus::Connected) return tuva::sOk;
        return Guarded([&] {
            const auto accountId = TakeConnectedOffer();
            if (!accountId) return tuva::sOk;
            ProductStateWriteLock(Get<IProductSyncData>())->SetAccountLogin(*accountId);
            return Get<ITolkAutomaticRegistrationNotifications>().ShowAutoRegisterNotification(*accountId);
        });
    }

private:
    ITolkAutomaticRegistration& Flows() { return Get<ITolkAutomaticRegistration>(); }
    void SetIdle() { std::ignore = Flows().SetFlowState(kOtherProductFlow, FlowState::Idle); }

    bool IsAlreadyRegistered() {
        ConnectionStatus status{};
        tuva::Check(Get<tolk::ITolkClient>().GetConnectionStatus(status));
        if (status == ConnectionStatus::Unregistered) return false;
        TUVA_TRACE(tracer(), 700) << "tolk registration from other product: product is already registered";
        SetIdle();
        return true;
    }

    // --- Used accounts, guarded by generalLock_

    bool IsUsed(std::u16string_view accountId) const {
        return std::ranges::count(used_.Get().usedCredentials, HashOf(accountId),
                                  &UsedAutoRegistrationCredentials::userAccountHash) != 0;
    }

    result_t Remember(std::u16string_view accountId) {
        if (IsUsed(accountId)) return tuva::sFalse;
        UsedAutoRegistrationCredentialsList list = used_;
        list.usedCredentials.push_back({HashOf(accountId)});
        return used_.Set(list);
    }

    // --- Searching

    void PlanSearch() {
        PushTask([this] {
            FlowState preinstalled = FlowState::Idle;
            std::ignore = Flows().GetFlowState(kPreinstalledCredentialsFlow, preinstalled);
            if (preinstalled != FlowState::Idle) return;

            std::unique_lock lock(generalLock_);
            if (!SearchCompatibleProducts()) return;
            const tuva::string16_t accountId = found_->accountId;
            lock.unlock();
            TUVA_TRACE(tracer(), 700) << "Notify about compatible product, accountId = " << accountId;
            Subscribers::Fire(&ITolkVespOtherProductRegistrationEvents::OnCompatibleProductFound, accountId);
        });
    }

    bool SearchCompatibleProducts() {
        if (IsAlreadyRegistered()) return false;
        if (auto* const policy = Find<IHuxVespIntegrationPolicy>();
            policy && policy->IsIntegrationUnsupported())
            return false;
        tuva::vector_t<PortalApplicationId> products;
        tuva::Check(Get<ITolkRegistration>().GetRegistrationProducts(products));
        if (products.empty()) {
            SetIdle();
            TUVA_TRACE(tracer(), 700) << "Compatible products not found";
            return false;
        }

        found_.reset();
        tuva::vector_t<OtherProductCredentials> all;
        tuva::Check(Get<IOtherProductCredentialsProvider>().GetCredentials(all));
        for (const PortalApplicationId product : products) {
            const auto credentials = std::ranges::find(all, static_cast<std::uint32_t>(product),
                                                       &OtherProductCredentials::serviceId);
            if (credentials == all.end()) continue;
            TUVA_TRACE(tracer(), 700) << "Found compatible product, accountId = " << credentials->accountId;
            if (!found_ && !IsUsed(credentials->accountId)) found_ = *credentials;
        }
        return found_.has_value();
    }

    // --- Registering

    void Register(const OtherProductCredentials& credentials) {
        auto& provider = Get<IOtherProductCredentialsProvider>();
        TUVA_TRACE(tracer(), 700) << "tolk registration from other product: using credentials form serviceId "
                                  << credentials.serviceId;
        tuva::Check(Flows().SetFlowState(kOtherProductFlow, FlowState::InProcess));
        const result_t result = provider.Register(credentials);
        // No portal event will end the flow, which would block all others.
        if (Failed(result)) SetIdle();
        tuva::Check(result);
    }

    // Any connection ends the offer. Returns the offered account if it is the connected one.
    std::optional<tuva::string16_t> TakeConnectedOffer() {
        std::scoped_lock lock(generalLock_);
        auto& client = Get<tolk::ITolkClient>();
        const auto offer = std::exchange(found_, std::nullopt);
        tuva::string16_t accountId;
        if (Failed(client.GetAccountLogin(accountId))) return std::nullopt;
        std::ignore = Remember(accountId);
        if (!offer || offer->accountId != accountId) return std::nullopt;
        TUVA_TRACE(tracer(), 700) << "Connected using creds from product " << offer->serviceId;
        return accountId;
    }

    // Guarded by generalLock_:
    std::optional<OtherProductCredentials> found_;
    PersistentParam<UsedAutoRegistrationCredentialsList> used_{*this, "TolkAutoRegisterCredentials"};
};

}  // namespace

extern const LogicRegistryRecord kTolkVespOtherProductRegistration =
    LogicRegistryRecord::Of<TolkVespOtherProductRegistration>();

}  // namespace bl::partner
