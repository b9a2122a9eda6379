// Checks at each start whether Windows is still supported, and finishes an adaptation that the installer has
// marked as done.
#include "bl/system/os_upgrade.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/reboot_manager.h"
#include "bl/notifications/balloons.h"
#include "tuva/bool_text.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/os_support.h"

namespace bl::system {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::YesOrNo;

constexpr std::uint32_t kAdaptationEventId = 2410, kAdaptationEventKind = 3;

result_t Answer(bool yes) {
    return yes ? tuva::sOk : tuva::sFalse;
}

class OsUpgrade final
    : public Logic<OsUpgrade, Requires<IBl, IBalloonQueue, IProductRunInfo>,
                   Uses<tuva::IOsSupportService, tuva::IAdaptationObserver, tuva::IEventReportWriter>,
                   Serves<IOsUpgrade>, Answers<IOsUpgradeSetup>, CreatedBy<IProductReadyEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kOsUpgradeClass;
    static constexpr char kName[] = "OsUpgrade";
    using Logic::Logic;

    result_t IsAdaptationRequired() override { return tuva::sFalse; }
    result_t StartAdaptation() override { return tuva::eNotImplemented; }
    result_t IsLimitedNotificationRequired() override { return Answer(showLimitedNotification_); }
    result_t ResetLimitedNotification() override {
        showLimitedNotification_ = false;
        return tuva::sOk;
    }
    result_t IsSilentAdaptationRebootNeeded() override { return Answer(adaptationNeedsReboot_); }

    result_t EnableSystemAuditReport(bool enable) override {
        reportEnabled_ = enable;
        return tuva::sOk;
    }

    result_t OnProductReady() override {
        return Guarded([&] {
            if (!adaptationDone_ && Get<IBl>().IsStartAfterReboot()) adaptationNeedsReboot_ = false;
            CheckSupport();
        });
    }

private:
    void CheckSupport() {
        const bool supported = IsSystemSupported();
        const bool wasSupported = systemSupported_;
        const bool adapted = adaptationDone_;
        StartupType start{};
        Get<IBl>().GetStartKind(start);
        const bool firstStart = start == StartupType::FirstStartAfterInstall;
        TUVA_TRACE(tracer(), 700) << "Is system supported: " << YesOrNo(supported)
                                  << ", was system supported: " << YesOrNo(wasSupported)
                                  << ", limited notification required: " << YesOrNo(showLimitedNotification_)
                                  << ", is adaptation done: " << YesOrNo(adapted)
                                  << ", is first start after install: " << YesOrNo(firstStart);

        if (adapted) FinishAdaptation();
        // Without an adaptation, don't notify users again, or if they installed the product on an unsupported
        // system.
        if (supported || adapted || (wasSupported && !firstStart)) showLimitedNotification_ = !supported;
        systemSupported_ = supported;
        if (adapted && supported && reportEnabled_) ReportAdaptation();
    }

    // Returns true unless the host says otherwise.
    bool IsSystemSupported() {
        auto* const support = Find<tuva::IOsSupportService>();
        std::uint32_t flags = 0;
        return !support || Failed(support->GetFlags(flags)) ||
               (flags & tuva::IOsSupportService::kSupportedMask) != 0;
    }

    void FinishAdaptation() {
        Get<IProductRunInfo>().SetRebootsSinceInstall(0);
        if (auto* const observer = Find<tuva::IAdaptationObserver>())
            std::ignore = observer->OnAdaptationFinished();
        adaptationDone_ = false;
    }

    void ReportAdaptation() {
        auto* const reports = Find<tuva::IEventReportWriter>();
        if (!reports) {
            tuva::Check(Get<IBalloonQueue>().Push(kAdaptationFinishedNotification,
                                                  tuva::any_struct_t(AdaptationFinished()), 0, {}));
            return;
        }
        const tuva::SystemAuditBaseReport report{
            {.eventId = kAdaptationEventId, .kind = kAdaptationEventKind, .time = tuva::DateTime::Now()}};
        TUVA_TRACE(tracer(), 700) << "SystemAuditBaseReport notification. WriteReport";
        std::ignore = TUVA_TRY(tracer(), reports->WriteReport(tuva::any_struct_t(report).view()));
    }

    // The installer sets the first two.
    PersistentParam<bool> adaptationDone_{*this, {"", "SilentAdaptationDone"}};
    PersistentParam<bool> adaptationNeedsReboot_{*this, {"", "SilentAdaptationNeedReboot"}};
    PersistentParam<bool> showLimitedNotification_{*this, {"", "ShouldShowLimitedNotification"}};
    PersistentParam<bool> systemSupported_{*this, {"", "IsSystemSupported"}};
    std::atomic<bool> reportEnabled_ = false;
};

}  // namespace

extern const LogicRegistryRecord kOsUpgrade = LogicRegistryRecord::Of<OsUpgrade>();

}  // namespace bl::system
