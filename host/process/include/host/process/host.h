// The service process: its services, the older framework, and the product that runs on them.
#pragma once

#include <filesystem>
#include <memory>

#include "host/framework/environment.h"
#include "host/framework/events.h"
#include "host/framework/persistent_storage.h"
#include "host/framework/service_locator.h"
#include "host/framework/service_manager.h"
#include "host/framework/system_services.h"
#include "host/framework/timer.h"
#include "host/framework/tracer.h"
#include "host/ostrel/ostrel.h"
#include "host/process/module.h"
#include "host/process/objects.h"
#include "host/process/package.h"
#include "tuva/host/power.h"
#include "tuva/host/sessions.h"

namespace product_platform {
struct IBlCoreService;
}

namespace host {

struct HostOptions {
    std::filesystem::path traceFile;
    std::uint32_t traceLevel = 700;            // of that file; 0: none
    std::function<void()> onStopRequest = {};  // the product wants its service to end; on any thread
    std::function<bool()> isInterrupted = [] { return false; };  // the user waits no longer; on any thread
    bool announceTraces = true;  // false: the product does not learn of that file, and warns nobody
};

// Needs a winapi::Machine. A test changes its services before Start.
class Host {
public:
    Host(const Module& module, Packages packages, World& world, const HostOptions& options);
    ~Host();  // stops the product

    // Lines "Name=value", the options of the packages and any %Variable%; the file may be missing. Throws
    // std::runtime_error.
    void ReadSettingsFile(const std::filesystem::path& file);
    std::filesystem::path settingsFolder;  // of the last such file: its relative paths count from there

    // Starts the product; throws std::runtime_error that says which step failed.
    void Start();
    // Ends it in order. Afterwards no object of the module is left, or this throws.
    void Stop();
    bool isRunning() const { return running_; }
    std::size_t CountLogics() const;  // that live

    // Returns when the product's tasks, due timers and due schedules have run; false when that takes longer,
    // or the user waits no longer.
    bool Settle(std::chrono::milliseconds atMost);
    bool IsInterrupted() const { return isInterrupted_(); }

    // A folder's object of this type. It ends after the product, and before the members below.
    template <class T>
    T& Get() {
        return objects_.Get<T>(*this);
    }
    // The same, and the module finds it under all its interfaces: Serve<Events<INewsEvents>>().
    template <class T>
    T& Serve() {
        locator->AddAll(tuva::InterfacePtr<T>(&Get<T>()));
        return Get<T>();
    }

    const Packages packages;
    World& world;
    const std::uint32_t announcedTraceLevel;  // at which the first trace channel is on for this run

    // The services of the frameworks.
    const tuva::InterfacePtr<Tracer> tracer;
    const tuva::InterfacePtr<ServiceLocator> locator;
    const tuva::InterfacePtr<Environment> environment;
    const tuva::InterfacePtr<ThreadPoolFactory> pools;
    const tuva::InterfacePtr<Timer> timer;
    const std::unique_ptr<PersistentStorages> storages;
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;  // of the host's own values: a folder takes a node
    tuva::InterfacePtr<ServiceManager> services;
    tuva::InterfacePtr<NumberedValueStore> values;
    tuva::InterfacePtr<SystemInfoProvider> systemInfo;
    tuva::InterfacePtr<Events<tuva::ISystemPowerEvents>> power;
    tuva::InterfacePtr<Events<tuva::ISessionChangeEvent>> sessions;
    tuva::InterfacePtr<ServiceControl> serviceControl;
    std::unique_ptr<OstrelFramework> framework;

private:
    void Install();
    void AddServices(const HostOptions& options);  // services.cpp
    void TakeStep(void (*Package::*step)(Host&));
    void Close();

    const Module module_;
    const std::function<bool()> isInterrupted_;
    OwnedObjects objects_;
    tuva::InterfacePtr<product_platform::IBlCoreService> core_;
    bool loaded_ = false;
    std::atomic<bool> running_ = false;
};

}  // namespace host
