// Notifies the reputation network's client of new proxy settings and after standby.
#include "bl/core/logic.h"
#include "bl/network/proxy.h"
#include "tuva/host/power.h"
#include "tuva/host/reputation_network.h"
#include "tuva/host/service_settings.h"

namespace bl::network {
namespace {

using namespace product_platform;
using tuva::result_t;

class ZephNetworkSettingsNotification final
    : public Logic<ZephNetworkSettingsNotification, Listens<tuva::ISettingsChangedEvent>,
                   Follows<tuva::ISystemPowerEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xFFF824B3};
    static constexpr char kName[] = "ZephNetworkSettingsNotification";

    explicit ZephNetworkSettingsNotification(Context given) : Logic(std::move(given)) {
        const auto settings = tuva::Get<tuva::ISettingsChangedSubscription>(*context().locator);
        tuva::Check(KeepSubscription<tuva::ISettingsChangedEvent>(
            settings->SubscribeToService(kProxySettingsService, SinkOf<tuva::ISettingsChangedEvent>()),
            *settings, &tuva::ISettingsChangedSubscription::Unsubscribe));
    }

    result_t OnSettingsChanged(tuva::ClassId, std::uint32_t, const tuva::any_struct_t&) override {
        return tuva::sOk;
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override {
        TUVA_TRACE(tracer(), 700) << "Proxy settings changed";
        return Notify();
    }

    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemWakedUp() override { return Notify(); }
    result_t OnSystemShutdown() override { return tuva::sOk; }

private:
    result_t Notify() {
        TUVA_TRACE(tracer(), 700) << "Perform Zeph notification";
        return Guarded([&] {
            std::ignore =
                tuva::Get<tuva::IZephNetworkNotification>(*context().locator)->OnNetworkSettingsChanged();
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kZephNetworkSettingsNotification =
    LogicRegistryRecord::Of<ZephNetworkSettingsNotification>();

}  // namespace bl::network
