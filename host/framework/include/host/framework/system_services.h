// Information about the machine, control of the product's Windows service, and registry notifications.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "host/framework/tracer.h"
#include "tuva/host/registry_notifier.h"
#include "tuva/host/restart_control.h"
#include "tuva/host/service_control.h"
#include "tuva/host/storage.h"
#include "tuva/host/system_info.h"

namespace host {

// Holds three classes that share no state with each other. SystemInfoProvider keeps a few answers
// that its constructor or the host sets, and returns the rest on request. ServiceControl passes a
// stop request from the thread that makes it to the thread that waits in AwaitStopRequest, which
// then learns from afterStop() what must follow. RegistryChangeNotifier hands out watches, and
// keeps what they need in a shared worker.
class SystemInfoProvider final : public tuva::Implements<tuva::ISystemInfoProvider> {
public:
    // Compares the Windows version with the one that the last start stored.
    explicit SystemInfoProvider(tuva::IStorage& storage);

    tuva::result_t GetDiagnosticMode(std::uint32_t& mode) override;
    tuva::result_t GetActiveSessions(tuva::vector_t<tuva::ActiveSessionInfo>& sessions) override;
    tuva::result_t IsOsVerChanged(bool& changed) override;
    tuva::result_t GetOsBitness(std::uint32_t& bitness, bool& is64) override;
    tuva::result_t IsOsBuildChanged(bool& changed) override;
    tuva::result_t GetOsEdition(std::uint32_t& edition, std::uint32_t& editionEx) override;
    tuva::result_t GetAdditionalSystemId(tuva::string16_t& id) override;

    void SetDiagnosticMode(std::uint32_t mode) { diagnosticMode_ = mode; }
    void SetAdditionalSystemId(std::u16string_view id);

private:
    // Plain bools are enough only while nothing writes them after the constructor, because other
    // threads may read them.
    bool versionChanged_ = false;
    bool buildChanged_ = false;
    std::atomic<std::uint32_t> diagnosticMode_ = 0;
    std::mutex mutex_;
    // Has no value until an id is set, which differs from an id that is an empty string.
    std::optional<tuva::string16_t> additionalSystemId_;
};

class ServiceControl final : public tuva::Implements<tuva::IServiceControl, tuva::IRestartControl> {
public:
    enum class AfterStop { Nothing, Restart, Reboot };

    // `onStopRequest` is called on the thread that requests the stop, and must not stop the product there.
    explicit ServiceControl(std::u16string_view service, std::function<void()> onStopRequest = {});

    tuva::result_t SetAutoStartMode(bool automatic) override;
    tuva::result_t GetRunMode(std::uint32_t& mode) override;
    tuva::result_t ReportStopPending() override;
    tuva::result_t StopService() override;
    tuva::result_t RestartService() override;
    tuva::result_t RebootOs() override;

    void SetRunMode(std::uint32_t mode) { runMode_ = mode; }
    // Returns at once if the request came before the call. Storing true doesn't wake a thread that
    // already waits here: the code that stores it must also notify the atomic.
    void AwaitStopRequest() const { stopRequested_.wait(false); }
    // Nothing is also the initial value, so it doesn't tell whether a stop was requested.
    AfterStop afterStop() const { return afterStop_; }  // for the code that runs the service

private:
    void Update() const;

    const std::u16string service_;
    const std::function<void()> onStopRequest_;
    std::atomic<std::uint32_t> runMode_ = 0;
    std::atomic<bool> stopping_ = false;
    std::atomic<bool> stopRequested_ = false;
    std::atomic<AfterStop> afterStop_ = AfterStop::Nothing;
};

class RegistryChangeNotifier final : public tuva::Implements<tuva::IRegistryChangeNotifier> {
public:
    RegistryChangeNotifier();
    ~RegistryChangeNotifier() override;

    tuva::result_t Watch(tuva::InterfacePtr<tuva::IRegistryWatch>& watch, winapi::HKEY key, bool subtree,
                         std::uint32_t filter, std::function<void()> callback) override;
    tuva::result_t Unwatch(tuva::IRegistryWatch* watch) override;

private:
    class Registration;
    struct Worker;

    // Shared ownership keeps the worker alive while anyone else still holds it, even after the
    // notifier is gone.
    const std::shared_ptr<Worker> worker_;
};

}  // namespace host
