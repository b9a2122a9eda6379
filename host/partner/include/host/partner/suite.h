// The partner suite, a separate program: world.Get<Suite>().
//
// The product finds it through Windows Installer, its libraries, its service, and two named events.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "bl/partner/hux_suite.h"
#include "host/framework/thread_pool.h"

namespace host::partner {

inline constexpr char16_t kSuiteService[] = u"hux";

struct SuiteSetup {
    std::uint32_t tierId = 290;
    std::uint32_t featureId = 1;
    // Subscribers are notified when these change.
    vesp::HuxAntiBannerState antiBanner = vesp::HuxAntiBannerState::Unsupported;
    vesp::HuxAntiTrackingState antiTracking = vesp::HuxAntiTrackingState::Unsupported;
    // The product is notified when it has registered, and of every change.
    bool allowsWiFiProtection = true;

    // These simulate other versions and failures.
    std::set<tuva::InterfaceId> missingQueries;  // interfaces that the facade lacks
    bool loaderPublishesObjects = false;
    std::string authorizationData = vesp::kDefaultAuthorizationData;  // expected from the product
    tuva::result_t registration = tuva::sOk;                          // a failure rejects the product
};

// The product's requests to the suite.
struct SuiteLog {
    int registrations = 0;
    std::vector<std::uint32_t> windows;
    std::vector<vesp::HuxEvent> events;
};

class Suite {
public:
    Suite();
    ~Suite();

    // --- Service
    void Start();
    void Stop();    // notifies the product
    void Vanish();  // simulates a crash
    bool IsRunning();
    bool IsProductRegistered();

    void RequestSync();
    void RequestReinit();

    void Change(const std::function<void(SuiteSetup&)>& change);
    SuiteSetup setup();
    SuiteLog log();

    // Calls the product on a thread of the suite, and waits for the result. Returns 0x80000063 if no product
    // is registered. `call` must keep nothing from the product.
    tuva::result_t CallProduct(const std::function<tuva::result_t(vesp::IVespFacade&)>& call);

    // --- For the host
    // Starts an installed suite with the machine. Further calls do nothing until `NoteReboot`.
    void Boot();
    void NoteReboot();
    // Waits until the suite's threads and the product's connection thread are idle.
    bool AwaitIdle(Deadline deadline);

private:
    friend class RemoteSide;
    friend class PartnerFacade;
    struct Session;
    class Registration;
    using Run = std::uint64_t;  // a run of the service; 0: none

    Run CurrentRun();
    tuva::result_t Register(Run run, vesp::IVespFacade& product,
                            tuva::InterfacePtr<tuva::IObject>& registration);
    std::shared_ptr<Session> CurrentSession();
    // Returns null if the service was stopped, or no product was registered.
    std::shared_ptr<Session> EndRun(bool crashed);
    void TellWiFiPermission(Session& session);
    void Post(std::function<void()> job);

    std::mutex mutex_;
    SuiteSetup setup_;
    SuiteLog log_;
    Run run_ = 0, lastRun_ = 0;
    bool booted_ = false;
    std::weak_ptr<Session> session_;      // owned by its registration
    std::weak_ptr<Session> lostSession_;  // lost in a crash unnoticed by the product

    const tuva::InterfacePtr<ThreadPoolFactory> pools_;
    tuva::InterfacePtr<tuva::IThreadPool> worker_;
};

}  // namespace host::partner
