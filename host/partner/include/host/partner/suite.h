// The maker's security suite, a program of its own beside the product: world.Get<Suite>().
//
// The product finds it only as it would find a real one: through Windows Installer, the libraries in its
// folder, its service and two named events.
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
    // Subscribers are told of changes to these two.
    vesp::HuxAntiBannerState antiBanner = vesp::HuxAntiBannerState::Unsupported;
    vesp::HuxAntiTrackingState antiTracking = vesp::HuxAntiTrackingState::Unsupported;
    // The product is told when it has registered, and of every change.
    bool allowsWiFiProtection = true;

    // Other versions, and what goes wrong.
    std::set<tuva::InterfaceId> missingQueries;  // of its facade
    bool loaderPublishesObjects = false;
    std::string authorizationData = vesp::kDefaultAuthorizationData;  // that it expects
    tuva::result_t registration = tuva::sOk;                          // a failure refuses it
};

// What the product has asked of it.
struct SuiteLog {
    int registrations = 0;
    std::vector<std::uint32_t> windows;
    std::vector<vesp::HuxEvent> events;
};

class Suite {
public:
    Suite();
    ~Suite();

    // --- Its service
    void Start();
    void Stop();    // in order: the product is told first
    void Vanish();  // as in a crash
    bool IsRunning();
    bool IsProductRegistered();

    void RequestSync();
    void RequestReinit();

    void Change(const std::function<void(SuiteSetup&)>& change);
    SuiteSetup setup();
    SuiteLog log();

    // Calls the product on a thread of the suite, and answers when that has returned; 0x80000063 while no
    // product is registered. What the call gets of the product must not outlive it.
    tuva::result_t CallProduct(const std::function<tuva::result_t(vesp::IVespFacade&)>& call);

    // --- For the host
    // An installed suite runs when the machine has started. Does nothing until the next NoteReboot.
    void Boot();
    void NoteReboot();
    // Returns when neither its threads nor the product's one that waits for it have anything to do.
    bool AwaitIdle(Deadline deadline);

private:
    friend class RemoteSide;
    friend class PartnerFacade;
    struct Session;
    class Registration;
    using Run = std::uint64_t;  // of its service; 0: none

    Run CurrentRun();
    tuva::result_t Register(Run run, vesp::IVespFacade& product,
                            tuva::InterfacePtr<tuva::IObject>& registration);
    std::shared_ptr<Session> CurrentSession();
    // Null when it wasn't running, or no product was registered.
    std::shared_ptr<Session> EndRun(bool crashed);
    void TellWiFiPermission(Session& session);
    void Post(std::function<void()> job);

    std::mutex mutex_;
    SuiteSetup setup_;
    SuiteLog log_;
    Run run_ = 0, lastRun_ = 0;
    bool booted_ = false;
    std::weak_ptr<Session> session_;      // its registration owns it
    std::weak_ptr<Session> lostSession_;  // in a crash, of which the product knows nothing yet

    const tuva::InterfacePtr<ThreadPoolFactory> pools_;
    tuva::InterfacePtr<tuva::IThreadPool> worker_;
};

}  // namespace host::partner
