// Asks the host to write its reports to the disk: after the installation, after each start, when an update
// starts, and at the stop unless the diagnostic mode is off. The stop waits for the last request.
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/updater/updater_events.h"
#include "tuva/host/system_info.h"

namespace bl::system {
namespace {

using namespace product_platform;
using tuva::result_t;
using ::updater::IUpdateProcessEvents;

class FlushReportdb final
    : public Logic<FlushReportdb, WithPipeline, Uses<tuva::ISystemInfoProvider>,
                   Listens<IUpdateProcessEvents>,
                   CreatedBy<IPostInstallEvent, IStartupDelayedEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xF8C0D26F};
    static constexpr char kName[] = "FlushReportdb";
    using Logic::Logic;

    result_t OnPostInstall(InstallReason) override { return Flush(); }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            tuva::Check(Subscribe<IUpdateProcessEvents>());
            return Flush();
        });
    }

    result_t OnUpdateStarted() override { return Flush(); }
    result_t OnComponentsUpdating(const ::updater::ComponentUpdate&) override { return tuva::sOk; }
    result_t OnUpdateFinished(bool) override { return tuva::sOk; }

    result_t OnGoingToStop() override {
        auto* const system = Find<tuva::ISystemInfoProvider>();
        std::uint32_t diagnosticMode = 0;
        if (system && Succeeded(system->GetDiagnosticMode(diagnosticMode)) && diagnosticMode == 0)
            return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Flush on going to stop";
        return Flush();
    }

private:
    result_t Flush() {
        TUVA_TRACE(tracer(), 700) << "Flush reportdb async";
        return PushSequentialTask([this] {
            TUVA_TRACE(tracer(), 700) << "Flush reportdb";
            std::ignore = context().container->sysSendMsg(ost::MessageClass::Reports, ost::kFlushReports);
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kFlushReportdb = LogicRegistryRecord::Of<FlushReportdb>();

}  // namespace bl::system
