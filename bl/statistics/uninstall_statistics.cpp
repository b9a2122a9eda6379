// Prepares reports for all outcomes of the product's removal. The removal process sends the right one: the
// product no longer can.
#include <functional>

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/custom_build_info.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/partner/bundle_storage.h"
#include "bl/product/machine_id.h"
#include "bl/product/product_locale.h"
#include "bl/statistics/os_fields.h"
#include "bl/statistics/uninstall_packet.h"
#include "bl/vpn_features/product_info_provider.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using licensing::agreements::AgreementAcceptanceFact;
using licensing::agreements::IAcceptanceFactChangedEvent;
using statistics::ZephUninstallPacketGenerator;
using tuva::result_t;
using tuva::string8_t;
using tuva::text::Cast;

constexpr struct {
    std::string_view name;  // of the stored packet
    std::uint32_t category, code;
} kOutcomes[] = {
    {"SuccessUninstallStat", 0, 0},
    {"CancelUninstallStat", 1, 1602},  // canceled by the user
    {"FailUninstallStat", 9, 1603},    // fatal error of the installer
};

class UninstallStatisticsSaver {
public:
    using Store = std::function<void(std::string_view name, const string8_t& packet)>;

    UninstallStatisticsSaver(tuva::IServiceLocator& locator, IMachineId& machineId,
                             ICustomBuildInfoProvider& builds)
        : own_(locator, "uninst_stat_saver"), machineId_(machineId), builds_(builds) {}

    // Throws if a packet can't be created; those before it are stored. The lock is also held while reading
    // the agreements, so that an earlier call can't store outdated answers.
    void Save(std::string_view localization, const ZephUninstallPacketGenerator& generator,
              const Store& store) {
        std::scoped_lock lock(mutex_);
        UninstallEvent event = Describe(localization);
        tuva::Guid machine;
        tuva::Check(tuva::Get<IBinaryMachineId>(*own_.locator)->GetMachineId(machine));
        const std::uint8_t bundle = GetBundleType();
        for (const auto& [name, category, code] : kOutcomes) {
            event.errorCategory = category;
            event.errorCode = code;
            store(name, generator.Generate(event, machine, bundle));
        }
    }

private:
    tuva::ITracer* tracer() const { return own_.tracer.get(); }

    UninstallEvent Describe(std::string_view localization) const {
        const auto environment = tuva::Get<tuva::IEnvironment>(*own_.locator);
        const string8_t gdpr = tuva::GetEnvironmentString(environment.get(), "%UseGDPR%");
        if (gdpr.empty()) throw tuva::CheckFailedException() << "UseGDPR flag is empty, skip statistics";

        UninstallEvent event;
        event.localization = localization;
        event.zivaId = tuva::GetEnvironmentValue(environment.get(), "%ZivaId%");
        tuva::string16_t machine;
        if (Succeeded(TUVA_TRY(tracer(), machineId_.GetMachineId(machine))))
            event.machineId = Cast<string8_t>(machine);
        std::ignore = TUVA_TRY(tracer(), builds_.GetApplicationId(event.applicationId));
        statistics::DescribeOs(*own_.locator, tracer(), event);
        if (gdpr != "1" || agreements::IsNamedAgreementAccepted(*own_.locator, agreements::kMarketing))
            Identify(*environment, event);
        return event;
    }

    // Adds IDs that identify the user.
    void Identify(tuva::IEnvironment& environment, UninstallEvent& event) const {
        tuva::string16_t installation;
        tuva::Check(
            tuva::Get<vesp::IVespProductInfoProvider>(*own_.locator)->GetInstallationId(installation));
        const tuva::Guid id = tuva::GuidFromString(Cast<string8_t>(installation));
        event.installationId.assign(id.begin(), id.end());
        if (const string8_t visitor = tuva::GetEnvironmentString(&environment, "%WebVisitorId%");
            !visitor.empty())
            event.webVisitorId = tuva::GuidFromString(visitor);
    }

    // Returns 0, standalone, unless another type is stored.
    std::uint8_t GetBundleType() const {
        std::uint32_t type = 0;
        tuva::Get<IBundleStandaloneStorage>(*own_.locator)->GetInstallationType(type);
        return static_cast<std::uint8_t>(type);
    }

    const tuva::ObjectEnvironment own_;
    IMachineId& machineId_;
    ICustomBuildInfoProvider& builds_;
    std::mutex mutex_;
};

class PrepareUninstallStatistics final
    : public Logic<PrepareUninstallStatistics,
                   Requires<ICustomBuildInfoProvider, IProductHotfix, IProductLocaleManager>,
                   Uses<IMachineId>, Follows<IAcceptanceFactChangedEvent>, CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xA14155FC};
    static constexpr char kName[] = "PrepareUninstallStatistics";

    using Logic::Logic;

    result_t OnAcceptanceFactChanged(const AgreementAcceptanceFact&) override {
        return Guarded([&] { Prepare(); });
    }
    // In a new installation, the license agreement is accepted before this logic can receive the event.
    result_t OnStartupDelayed() override {
        return Guarded([&] { PushTask([this] { Prepare(); }); });
    }

private:
    void Prepare() {
        tuva::IServiceLocator& locator = *context().locator;
        if (!agreements::IsEulaAccepted(locator)) return;
        string8_t localization;
        tuva::Check(Get<IProductLocaleManager>().GetLocale(localization));
        tuva::string16_t hotfix;
        tuva::Check(Get<IProductHotfix>().GetLastHotfixName(hotfix));
        saver_.Save(localization, ZephUninstallPacketGenerator(locator, hotfix),
                    [&](std::string_view name, const string8_t& base64Packet) {
                        PersistentParam<string8_t, InTraces::Hidden> persistentParam(*this, {"", name});
                        std::ignore = TUVA_TRY(tracer(), persistentParam.Set(base64Packet));
                    });
    }

    UninstallStatisticsSaver saver_{*context().locator, Get<IMachineId>(), Get<ICustomBuildInfoProvider>()};
};

}  // namespace

extern const LogicRegistryRecord kPrepareUninstallStatistics =
    LogicRegistryRecord::Of<PrepareUninstallStatistics>();

}  // namespace bl::statistics
