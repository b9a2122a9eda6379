#include "host/process/package.h"

#include "agreements.h"
#include "bl/agreements/statistic_send_task.h"
#include "host/process/host.h"
#include "host/process/settings.h"

namespace host::agreements {
namespace {

using namespace licensing::agreements;

// Runs the task that sends the history of the user's answers. Failures are only traced.
class StatisticsTask {
public:
    explicit StatisticsTask(Host& host) : host_(host) {}

    void Start() {
        tuva::result_t started = tuva::GetInterfaceNoThrow(*host_.locator, task_);
        if (Succeeded(started)) started = task_->Start(nullptr, nullptr);
        if (Succeeded(started)) return;
        TUVA_TRACE(host_.tracer.get(), 300) << "The statistics task did not start: " << started;
    }
    void Stop() {
        if (const auto task = std::exchange(task_, {}))
            std::ignore = TUVA_TRY(host_.tracer.get(), task->Stop());
    }

private:
    Host& host_;
    tuva::InterfacePtr<IStatisticSendTask> task_;
};

constexpr Variable kVariables[] = {{u"Doc", kDocumentsFolder}};

void DefineSettings(Host& host) {
    DefineSettingsObject(
        *host.locator, *host.services,
        {kAgreementsManagerName, kAgreementsManagerClass, tuva::any_struct_t(DefaultSettings())},
        &IAgreementsManagerInit::Init, &IAgreementsManagerReset::ResetSettings);
}

const Command kCommands[] = {kListAgreements, kChangeAgreement, kEulaCommand};

}  // namespace

extern const Package kPackage{
    .variables = kVariables,
    .install = Install,
    .defineSettings = DefineSettings,
    .beforeStart = TakeStagedAnswers,
    .afterStart = [](Host& host) { host.Get<StatisticsTask>().Start(); },
    .beforeStop = [](Host& host) { host.Get<StatisticsTask>().Stop(); },
    .subject = "Agreements",
    .commands = kCommands,
};

}  // namespace host::agreements
