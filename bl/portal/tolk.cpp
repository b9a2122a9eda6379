// Access to the host's portal client: starts it at the first call, pauses it while the machine sleeps, and
// copies its login to the product's state.
#include "bl/portal/tolk.h"

#include "addresses.h"
#include "application_id.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_id.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/automatic_registration.h"
#include "bl/portal/client_settings.h"
#include "tuva/host/power.h"
#include "tuva/host/ui_statistics.h"
#include "tuva/text.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tolk::ITolkClient;
using tuva::result_t;
using tuva::trace::WriteHex32;

constexpr std::uint32_t kListedEntryKind = 5;

class TolkLogic final
    : public Logic<
          TolkLogic, WithPipeline,
          Requires<IProductInformationProvider, ITolkAutomaticRegistrationNotifications,
                   IMyAccountInfoProvider>,
          MayUse<IFeatureFlags>, Uses<ITolkEntrySource, IUiStatisticsSender>,
          Serves<ITolkApplicationId, ITolkRegistration>, Publishes<ITolkEntryList, ITolk, ITolkSettings>,
          Listens<ITolkRegistrationEvents, ITolkOwnerIdChangedEvent>,
          Follows<ITolkInfrastructureUnavailableEvent, ITolkConnectionStatusEvent, tuva::ISystemPowerEvents>,
          CreatedBy<IGoingToStopEvent, ITracesEnabledEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kTolkLogicClass;
    static constexpr char kName[] = "TolkLogic";

    explicit TolkLogic(Context context) : Logic(std::move(context)) {
        if (const result_t result = Subscribe<ITolkRegistrationEvents>(); Failed(result)) {
            TUVA_TRACE(tracer(), 300)
                << "Failed to subscribe to TOLK account status events, rc = " << WriteHex32{Code(result)};
        }
        std::ignore = Subscribe<ITolkOwnerIdChangedEvent>();
    }

    // --- Client

    result_t GetConnectionStatus(ConnectionStatus& status) override {
        return Forward(&ITolkClient::GetConnectionStatus, status);
    }
    result_t RefreshAccountInfo(std::uint32_t& first, std::uint32_t& second) override {
        return Forward(&ITolkClient::RefreshAccountInfo, first, second);
    }
    result_t GetAccountLogin(tuva::string16_t& login) override {
        return Forward(&ITolkClient::GetAccountLogin, login);
    }
    result_t GetUserId(tuva::string8_t& guid) override { return Forward(&ITolkClient::GetUserId, guid); }
    result_t Reserved1() override { return Forward(&ITolkClient::Reserved1); }
    result_t Reserved2() override { return Forward(&ITolkClient::Reserved2); }
    result_t GetAnonymousState(tolk::AnonymousState& state) override {
        return Forward(&ITolkClient::GetAnonymousState, state);
    }
    result_t GetAuthToken(tuva::string16_t&) override { return tuva::eNotImplemented; }

    result_t GetSettings(TolkSettings& settings) override {
        return Guarded([&] {
            const auto client = Client();
            if (!client) return tuva::sOk;
            tuva::InterfacePtr<tolk::IClientSettings> clientSettings;
            result_t result = TraceFailure(
                tracer(), client->QueryInterface(tolk::IClientSettings::kIid, clientSettings.PutVoid()),
                "tuva::QueryInterface(facade, clientSettings.Ref())");
            if (Succeeded(result)) result = TUVA_TRY(tracer(), clientSettings->GetSettings(settings.facade));
            if (Failed(result)) return result;
            FillSingleSignOn(settings);
            return tuva::sOk;
        });
    }

    result_t GetEntries(tuva::vector_t<TolkEntry>& entries) override {
        return Guarded([&] {
            tuva::vector_t<TolkSourceEntry> all;
            tuva::Check(Get<ITolkEntrySource>().GetEntries(all));
            for (const TolkSourceEntry& entry : all)
                if (entry.kind == kListedEntryKind) entries.push_back({entry.name, entry.value});
        });
    }

    // --- Products

    result_t GetApplicationId(PortalApplicationId& own) override {
        return Guarded([&] { own = ApplicationId(); });
    }
    result_t GetApplicationId(tuva::string16_t& decimal) override {
        decimal.clear();
        return Guarded([&] { decimal = tuva::ToString16(static_cast<std::uint32_t>(ApplicationId())); });
    }

    result_t AddRegistrationProduct(PortalApplicationId product) override {
        TUVA_TRACE(tracer(), 700) << "tolk registration from other product: will try credentials from "
                                  << static_cast<std::uint32_t>(product);
        std::scoped_lock lock(generalLock_);
        return Guarded([&] { registrationProducts_.push_back(product); });
    }
    result_t GetRegistrationProducts(tuva::vector_t<PortalApplicationId>& products) override {
        std::scoped_lock lock(generalLock_);
        return Guarded([&] { products = registrationProducts_; });
    }

    // --- Events of the portal

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        TUVA_TRACE(tracer(), 700) << "OnConnectionStatusChanged: " << status;
        tuva::string16_t login;
        if (status != ConnectionStatus::Connected || Failed(GetAccountLogin(login)) || login.empty())
            return tuva::sOk;
        return SetLogin(login);
    }

    result_t OnOwnerIdChanged(std::u16string_view ownerId) override {
        TUVA_TRACE(tracer(), 700) << "Tolk owner id changed";
        return SetLogin(ownerId);
    }

    result_t OnRegistered(bool activated) override {
        if (auto* const statistics = activated ? Find<IUiStatisticsSender>() : nullptr)
            std::ignore = statistics->SendEvent("HUX.TOLK.Account.Activated");
        return tuva::sOk;
    }
    result_t OnRegistrationError(result_t) override { return tuva::sOk; }

    result_t OnTolkInfrastructureUnavailable() override {
        TUVA_TRACE(tracer(), 700) << "OnTolkInfrastructureUnavailable";
        return tuva::sOk;
    }

    // --- Lifecycle of the machine and the product

    result_t OnSystemSuspending() override {
        return PushSequentialTask([this] { Control(&ITolkControl::Pause, "pause"); });
    }
    result_t OnSystemWakedUp() override {
        return PushSequentialTask([this] { Control(&ITolkControl::Resume, "resume"); });
    }
    result_t OnSystemShutdown() override { return tuva::sOk; }

    result_t OnTracesEnabled() override {
        if (ConnectionStatus status{}; Succeeded(TUVA_TRY(tracer(), GetConnectionStatus(status)))) {
            TUVA_TRACE(tracer(), 700) << "Tolk connection state: " << status;
        }
        return tuva::sOk;
    }

    result_t OnGoingToStop() override {
        std::scoped_lock lock(clientLock_);
        client_.reset();
        return tuva::sOk;
    }

private:
    // Returns null while the product stops. The lock ensures that the client starts only once, and not after
    // OnGoingToStop.
    tuva::InterfacePtr<ITolkClient> Client() {
        std::scoped_lock lock(clientLock_);
        if (IsStopping()) return nullptr;
        if (!client_) {
            tuva::InterfacePtr<ITolkClient> client;
            tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, client));
            tuva::Check(client->Start());
            client_ = std::move(client);
        }
        return client_;
    }

    template <class... Answers>
    result_t Forward(result_t (ITolkClient::*operation)(Answers&...), Answers&... answers) {
        return Guarded([&] {
            const auto client = Client();
            return client ? (*client.*operation)(answers...) : tuva::eInvalidState;
        });
    }

    PortalApplicationId ApplicationId() {
        return GetPortalApplicationId(Get<IProductInformationProvider>(), context().environment.get());
    }

    void FillSingleSignOn(TolkSettings& settings) {
        tuva::IEnvironment* const environment = context().environment.get();
        if (!IsFeatureFlagEnabled(Find<IFeatureFlags>(), "bl.OpenIdSingleSignOn", tracer())) {
            settings.ssoUrl = kSsoPassiveUrl.Read(environment);
            settings.ssoClientId.clear();
            settings.ssoState.clear();
            return;
        }
        settings.ssoUrl = kSsoOpenIdUrl.Read(environment);
        settings.ssoClientId =
            tuva::GetEnvironmentString(environment, u"%TolkSsoClientId%",
                                       GetCurrentProductId() == ProductId::Vesp ? u"VESPWIN" : u"Z4W");
        settings.ssoState = tuva::GetEnvironmentString(environment, u"%TolkSsoOpenIdState%");
    }

    result_t SetLogin(std::u16string_view login) {
        return Guarded([&] { return Get<IMyAccountInfoProvider>().SetMyAccountLogin(login); });
    }

    void Control(result_t (ITolkControl::*operation)(), std::string_view mode) {
        tuva::InterfacePtr<ITolkControl> control;
        if (Failed(TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*context().locator, control),
                                "Can't get ITolkControl interface")))
            return;
        if (const result_t result = (*control.*operation)(); Failed(result)) {
            TUVA_TRACE(tracer(), 300)
                << "Failed processing tolk, mode(" << mode << ") res=" << WriteHex32{Code(result)};
        } else {
            TUVA_TRACE(tracer(), 700) << "TOLK has been successfully " << mode << "d";
        }
    }

    std::mutex clientLock_;
    tuva::InterfacePtr<ITolkClient> client_;
    tuva::vector_t<PortalApplicationId> registrationProducts_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kTolkLogic = LogicRegistryRecord::Of<TolkLogic>();

}  // namespace bl::portal
