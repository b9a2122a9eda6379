#include "host/process/host.h"

#include "bl/core/lifecycle.h"
#include "host/process/before_logics.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"

namespace host {

using product_platform::IBlCoreService;
using tuva::result_t;

namespace {

constexpr std::chrono::milliseconds kLook{200};  // interval for checking whether a wait must end early

}  // namespace

Host::Host(const Module& module, Packages packages, World& world, const HostOptions& options)
    : packages(packages),
      world(world),
      announcedTraceLevel(options.announceTraces ? options.traceLevel : 0),
      tracer(tuva::Make<Tracer>(options.traceFile, options.traceLevel)),
      locator(tuva::Make<ServiceLocator>()),
      environment(tuva::Make<Environment>(kEnvironmentKey)),
      pools(tuva::Make<ThreadPoolFactory>()),
      timer(tuva::Make<Timer>(pools)),
      storages(
          std::make_unique<PersistentStorages>(tuva::string16_t(PathIn(kDataFolder, kStoragesName)), tracer)),
      module_(module),
      isInterrupted_(options.isInterrupted) {
    tuva::InstallModuleTracer(tracer);
    winapi::Machine::Current().modules().SetSelf(tuva::string16_t(kProductFolder) + u"\\bl_vesp.dll");
    try {
        Install();
        AddServices(options);
        locator->SetModule(module_.getObjectFactory);  // stored settings may contain the module's records
        TakeStep(&Package::serve);
        TakeStep(&Package::defineSettings);
    } catch (...) {
        Close();
        throw;
    }
    winapi::Machine::Current().accounts().OnSessionChange([this](winapi::DWORD code, winapi::DWORD session) {
        sessions->Fire(&tuva::ISessionChangeEvent::OnSessionChange, static_cast<std::uint8_t>(code), session);
    });
}

Host::~Host() {
    try {
        Stop();
    } catch (const std::exception& error) {
        TUVA_TRACE(tracer.get(), 300) << "The stop failed: " << error.what();
    }
    winapi::Machine::Current().accounts().OnSessionChange(nullptr);
    Close();
}

void Host::Install() {
    winapi::Files& files = winapi::Machine::Current().files();
    // Before the first installation, any user could have put files there that the service would trust.
    if (!files.Exists(kProductFolder))
        for (const char16_t* folder : {kCompanyDataRoot, kDataRoot, kDataFolder, kRegistrationFolder})
            RemoveFolderOfUser(folder);
    files.MakeFolder(kProductFolder);
    InstallFolder(kDataRoot, Readers::Users);  // user interfaces use it to detect each other
    InstallFolder(kDataFolder, Readers::Administrators);
    for (const Package* package : packages)
        for (const auto& [name, value] : package->variables) InstallVariable(name, value);
    for (const Package* package : packages)
        if (package->install) package->install();
}

void Host::TakeStep(void (*Package::*step)(Host&)) {
    for (const Package* package : packages)
        if (package->*step) (package->*step)(*this);
}

void Host::Close() {
    locator->Close();  // first, because remaining objects of the module use the rest
    objects_.Clear();
    framework.reset();
    winapi::Machine::Current().EndOwnProcess();
    tuva::InstallModuleTracer(nullptr);
}

void Host::Start() {
    ost::error_t loaded = ost::sOk;
    module_.main(&framework->root(), ost::kLoadPlugin, loaded);
    loaded_ = true;
    Require(Succeeded(loaded), "the module refused to load");
    for (const auto& step : Get<BeforeLogics>().steps) step();
    TakeStep(&Package::beforeStart);

    Require(tuva::GetInterfaceNoThrow(*locator, core_), "the module has no product service");
    Require(core_->Init(&framework->taskManager()), "the product's core didn't start");
    Require(ost_tuva::OstrelErrorToTuvaResult(framework->StartProduct(this)),
            "the product's logics didn't start");
    running_ = true;
    TakeStep(&Package::afterStart);
}

void Host::Stop() {
    if (!std::exchange(loaded_, false)) return;
    running_ = false;
    framework->EnableSchedules(false);       // due schedules of the module now wait for the next start
    for (const Package* package : packages)  // their failures don't prevent the stop
        if (package->beforeStop)
            std::ignore = tuva::Guarded(tracer.get(), [&] { package->beforeStop(*this); });
    if (serviceControl->afterStop() == ServiceControl::AfterStop::Reboot)
        power->Fire(&tuva::ISystemPowerEvents::OnSystemShutdown);
    framework->StopProduct();
    // After a failed start, there may be no product object to notify the core.
    if (core_) core_->DestroyLogic();
    core_.reset();
    // Finished tasks may not have released their objects yet.
    timer->AwaitDue(std::chrono::steady_clock::now() + std::chrono::seconds(10));
    std::ignore = locator->FreeUnusedServices();
    const result_t unloadable = module_.canUnload();
    ost::error_t unloaded = ost::sOk;
    module_.main(&framework->root(), ost::kUnloadPlugin, unloaded);
    const result_t profilesStored =
        ost_tuva::OstrelErrorToTuvaResult(framework->taskManager().FlushSettings());
    Require(storages->Flush(), "the last changes can't be saved");
    Require(profilesStored, "the last changes of the tasks can't be saved");
    Require(unloadable == tuva::sOk, "the module left objects behind after the stop");
}

std::size_t Host::CountLogics() const {
    return core_ ? core_->CountLogics() : 0;
}

bool Host::Settle(std::chrono::milliseconds atMost) {
    const Deadline deadline = std::chrono::steady_clock::now() + atMost;
    const auto await = [&](const auto& isIdle) {
        for (;;) {
            const Deadline look = std::min(deadline, std::chrono::steady_clock::now() + kLook);
            if (isIdle(look)) return true;
            if (look == deadline || IsInterrupted()) return false;
        }
    };
    const auto awaitTimer = [&] { return await([&](Deadline look) { return timer->AwaitDue(look); }); };
    // Repeat, because tasks make schedules due, and schedules add tasks.
    for (;;) {
        const std::uint64_t added = pools->tasksAdded();
        if (!awaitTimer() || !await([&](Deadline look) { return framework->AwaitDue(look); })) return false;
        for (const Package* package : packages)
            if (package->settle && !await([&](Deadline look) { return package->settle(*this, look); }))
                return false;
        if (!awaitTimer()) return false;
        if (pools->tasksAdded() == added) return true;
    }
}

}  // namespace host
