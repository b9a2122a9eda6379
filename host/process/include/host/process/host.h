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
    std::uint32_t traceLevel = 700;                              // of the trace file; 0 turns it off
    std::function<void()> onStopRequest = {};                    // the product requests a stop; on any thread
    std::function<bool()> isInterrupted = [] { return false; };  // the user stopped waiting; on any thread
    bool announceTraces = true;  // false: the product doesn't know of the file and doesn't warn about it
};

// Requires a winapi::Machine. Tests can change its services before Start.
class Host {
public:
    Host(const Module& module, Packages packages, World& world, const HostOptions& options);
    ~Host();  // stops the product

    // Reads lines "Name=value" with the packages' options and any %Variable%. Ignores a missing file. Throws
    // std::runtime_error.
    void ReadSettingsFile(const std::filesystem::path& file);
    std::filesystem::path settingsFolder;  // of the last settings file; base of its relative paths

    // Starts the product. Throws if a step fails.
    void Start();
    // Stops the product. Throws if changes can't be stored, or if objects of the module remain.
    void Stop();
    bool isRunning() const { return running_; }
    std::size_t CountLogics() const;

    // Waits until the product's tasks, due timers, and due schedules have run. Returns false if that takes
    // longer, or if the user stops waiting.
    bool Settle(std::chrono::milliseconds atMost);
    bool IsInterrupted() const { return isInterrupted_(); }

    // Returns a folder's object of this type. It is destroyed after the product, and before the members
    // below.
    template <class T>
    T& Get() {
        return objects_.Get<T>(*this);
    }
    // Also provides the object to the module, under all its interfaces: Serve<Events<INewsEvents>>().
    template <class T>
    T& Serve() {
        locator->AddAll(tuva::InterfacePtr<T>(&Get<T>()));
        return Get<T>();
    }

    const Packages packages;
    World& world;
    const std::uint32_t announcedTraceLevel;  // of the first trace channel, for this run

    // Services of the frameworks.
    const tuva::InterfacePtr<Tracer> tracer;
    const tuva::InterfacePtr<ServiceLocator> locator;
    const tuva::InterfacePtr<Environment> environment;
    const tuva::InterfacePtr<ThreadPoolFactory> pools;
    const tuva::InterfacePtr<Timer> timer;
    const std::unique_ptr<PersistentStorages> storages;
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;  // for the host; each folder uses its own node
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
