// The service process: its services, the older framework, and the product that runs on them.
#pragma once

#include <filesystem>
#include <memory>

#include "host/environment.h"
#include "host/events.h"
#include "host/module.h"
#include "host/ostrel.h"
#include "host/persistent_storage.h"
#include "host/service_locator.h"
#include "host/service_manager.h"
#include "host/system_services.h"
#include "host/timer.h"
#include "host/tracer.h"

namespace host {

struct HostOptions {
    std::filesystem::path traceFile;  // empty: no traces
    std::uint32_t traceLevel = 700;
};

// Needs a winapi::Machine. A test changes its services before Start.
class Host {
public:
    Host(const Module& module, const HostOptions& options);
    ~Host();  // stops the product

    // Starts the product; throws std::runtime_error that says which step failed.
    void Start();
    // Ends it in order. Afterwards no object of the module is left, or this throws.
    void Stop();
    bool isRunning() const { return running_; }

    // What a user of the console may want to make happen.
    void Suspend() { power->Fire(&tuva::ISystemPowerEvents::OnSystemSuspending); }
    void WakeUp() { power->Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp); }

    const tuva::InterfacePtr<Tracer> tracer;
    const tuva::InterfacePtr<ServiceLocator> locator;
    const tuva::InterfacePtr<Environment> environment;
    const tuva::InterfacePtr<Timer> timer;
    const std::unique_ptr<PersistentStorages> storages;
    tuva::InterfacePtr<ServiceManager> services;
    tuva::InterfacePtr<SystemInfoProvider> systemInfo;
    tuva::InterfacePtr<Events<tuva::ISystemPowerEvents>> power;
    tuva::InterfacePtr<Events<tuva::ISessionChangeEvent>> sessions;
    std::unique_ptr<OstrelFramework> framework;

private:
    void AddServices();
    void SetEnvironment();

    const Module module_;
    bool loaded_ = false;
    bool running_ = false;
};

}  // namespace host
