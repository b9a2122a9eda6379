#include "host/process/package.h"

#include "bl/agreements/agreements_service.h"
#include "bl/agreements/statistic_send_task.h"
#include "host/console/console.h"
#include "stand_in.h"

namespace host::agreements {
namespace {

using namespace bl::agreements;

// Sends the history of the user's answers. The product works without it, and a module need not have it.
class StatisticsTask {
public:
    explicit StatisticsTask(Host& host) : host_(host) {}

    void Start() {
        tuva::result_t started = tuva::GetInterfaceNoThrow(*host_.locator, task_);
        if (started == tuva::eInterfaceNotSupported) return;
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
    tuva::InterfacePtr<licensing::agreements::IStatisticSendTask> task_;
};

void SayOrChangeEula(Console& console, Arguments arguments) {
    tuva::IServiceLocator& locator = *console.host.locator;
    if (!arguments.empty() &&
        Failed(tuva::Get<IAgreementsService>(locator)->SetAgreementAccepted(kEula, arguments[0] == "accept")))
        throw std::runtime_error("that can't be stored");
    console.Say(IsEulaAccepted(locator) ? "The licence agreement is accepted."
                                        : "The licence agreement is not accepted.");
}

constexpr Command kCommands[] = {
    {"eula", "[accept|revoke]", "says or changes whether the licence agreement is accepted", SayOrChangeEula,
     "The installation has accepted it. Without it no balloon shows, and the VPN doesn't connect."},
};

}  // namespace

extern const Package kPackage{
    .serve = [](Host& host) { AddAgreementsStandIn(*host.locator, *host.storage); },
    .afterStart = [](Host& host) { host.Get<StatisticsTask>().Start(); },
    .beforeStop = [](Host& host) { host.Get<StatisticsTask>().Stop(); },
    .subject = "Agreements",
    .commands = kCommands,
};

}  // namespace host::agreements
