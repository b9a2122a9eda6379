// Reads the location settings from the registry, and watches them while there are subscribers.
#include "bl/wifi/wlan_access_limitation.h"

#include "bl/core/package.h"
#include "bl/core/thread_pool.h"
#include "tuva/host/registry_notifier.h"
#include "tuva/host/wlan.h"
#include "tuva/letter_case.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/system.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace network_services;
using tuva::result_t;
using tuva::windows::RegKey;
using Sink = IWlanAccessLimitationEvents;
using Interfaces = tuva::Implements<IWlanAccessLimitation, IWlanAccessLimitationEventsSubscription>;

// Older builds get the stub, which never reports a limitation.
constexpr std::uint32_t kFirstLimitingBuild = 22000;
// Relative to the local machine's root key. StartWatches cuts it at the last backslash to find the
// parent.
constexpr std::u16string_view kPolicyKey = u"SOFTWARE\\Policies\\Microsoft\\Windows\\LocationAndSensors";
constexpr std::u16string_view kConsentKey =
    u"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\location";

// Serves systems below the limiting build. It accepts sinks and forgets them, so Unsubscribe
// succeeds even for a sink that was never added, where the full class returns an error.
class WlanAccessLimitationStub final : public Interfaces {
public:
    result_t GetLimitationReason(WlanLimitationReason& reason) override {
        reason = WlanLimitationReason::None;
        return tuva::sOk;
    }
    result_t Subscribe(Sink*) override { return tuva::sOk; }
    result_t Unsubscribe(Sink*) override { return tuva::sOk; }
};

// Answers direct questions from the registry and the connection enumeration. For subscribers, a
// registry callback queues a task, the task works out the reason again, and the sinks are called
// only if it differs from the last one delivered. Subscribing itself delivers nothing.
class WlanAccessLimitation final : public Interfaces {
public:
    static constexpr tuva::ClassId kClassId{0x1FC9A1C5};

    // The pool has at most one thread, so tasks run one after another and sinks hear the reasons
    // in order.
    explicit WlanAccessLimitation(tuva::IServiceLocator& locator)
        : wlan_(tuva::Get<IWlanInfoProvider>(locator)),
          notifier_(tuva::Get<tuva::IRegistryChangeNotifier>(locator)),
          pool_(CreateThreadPool(locator, {0, 1, 0xFFFFFFFF, 0, false})),
          tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    // Ends the watches first, because they add the tasks.
    ~WlanAccessLimitation() override {
        watches_.clear();
        // Queued tasks are dropped, but a running one still uses the members, so it has to finish
        // before they are destroyed.
        std::ignore = pool_->CancelQueuedTasks();
        std::ignore = pool_->WaitForAllTasks();
    }

    result_t GetLimitationReason(WlanLimitationReason& reason) override {
        // An exception becomes a result code, and then the caller's reason stays as it was.
        return tuva::Guarded(tracer(), [&] { reason = FindReason(); });
    }

    result_t Subscribe(Sink* sink) override {
        // The sink is added before the watches start, so it doesn't miss a change that comes right
        // after. If they can't start, it is removed again below.
        if (const result_t added = sinks_.Subscribe(sink); Failed(added)) return added;
        const result_t result = tuva::Guarded(tracer(), [&] {
            std::scoped_lock lock(watchLock_);
            // Makes room first, so that adding the sink can't fail once the watches run. Otherwise
            // they could be left running without a subscriber.
            subscribers_.reserve(subscribers_.size() + 1);
            // Only the first subscriber starts watches. If that throws, the member is never
            // assigned and stays empty.
            if (subscribers_.empty()) watches_ = StartWatches();
            subscribers_.push_back(sink);
        });
        if (Failed(result)) std::ignore = sinks_.Remove(sink);
        return result;
    }

    result_t Unsubscribe(Sink* sink) override {
        const result_t result = sinks_.Remove(sink);
        if (result != tuva::sOk) TUVA_TRACE(tracer(), 300) << "Unsubscribe: result = " << result;
        // A result of 1 only means that a call to the sink is still running, so remove the sink anyway.
        std::scoped_lock lock(watchLock_);
        // Removes one entry only. A sink that subscribed twice keeps the watches alive until its
        // second Unsubscribe, and an unknown sink changes nothing.
        if (const auto known = std::ranges::find(subscribers_, sink); known != subscribers_.end())
            subscribers_.erase(known);
        if (subscribers_.empty()) watches_.clear();
        return result;
    }

private:
    // Members are destroyed in reverse order, so the registration has to stay declared after the
    // key.
    struct Watch {
        RegKey key;
        tuva::InterfacePtr<tuva::IRegistryWatch> registration;  // must end before the key is closed
    };

    tuva::ITracer* tracer() const { return tracer_.get(); }

    // --- The reason

    WlanLimitationReason FindReason() {
        WlanLimitationReason reason = WlanLimitationReason::None;
        // The registry comes first, so the location settings win over a prohibition and the
        // enumeration is skipped when either one applies. Errors of the enumeration other than
        // eProhibited count as no limitation.
        if (IsDisabledByPolicy() || IsConsentDenied()) {
            reason = WlanLimitationReason::LocationDisabled;
        } else if (WlanConnections unused;
                   wlan_->EnumerateConnections(WlanFilter::All, unused) == tuva::eProhibited) {
            reason = WlanLimitationReason::WlanProhibited;
        }
        TUVA_TRACE(tracer(), 700) << "Wlan access limitation : " << static_cast<std::uint32_t>(reason);
        return reason;
    }

    bool IsDisabledByPolicy() {
        // Any number except 0 disables location, and a missing key or value reads as 0.
        return Read(kPolicyKey, u"DisableLocation", &tuva::windows::QueryRegistryDword) != 0;
    }

    bool IsConsentDenied() {
        // Compares the full length without regard to case: "dENY" matches, "Denying" doesn't, and
        // neither does the empty string of a failed read.
        return std::ranges::equal(Read(kConsentKey, u"Value", &tuva::windows::QueryRegistryValue),
                                  std::u16string_view(u"Deny"), tuva::text::SameIgnoreAsciiCase);
    }

    // Returns 0 or an empty string on failure.
    template <class Value>
    Value Read(std::u16string_view path, std::u16string_view name,
               winapi::LSTATUS (*query)(winapi::HKEY, std::u16string_view, Value&)) {
        RegKey key;
        // The 64-bit view is requested explicitly, so a 32-bit process reads the same keys as a
        // 64-bit one.
        if (Failed(TraceFailure(
                tracer(), key.OpenForRead(winapi::HKEY_LOCAL_MACHINE, path, winapi::KEY_WOW64_64KEY),
                "tuva::windows::OpenRegistryKey(key, (( HKEY ) (ULONG_PTR)((LONG)0x80000002) ), keyPath, "
                "((((0x00020000L)) | (0x0001) | (0x0008) | (0x0010)) & (~(0x00100000L))) | (0x0100))")))
            return {};
        Value value{};
        if (Failed(TraceFailure(tracer(),
                                tuva::windows::ResultCodeFromSystemError(query(key.get(), name, value)),
                                "tuva::windows::QueryRegistryValue(key, valueName, value)")))
            return {};
        TUVA_TRACE(tracer(), 800) << "Read registry " << path << " value '" << name << "' = " << value;
        return value;
    }

    // --- Changes of the reason

    // Watches the parent of a missing key. Throws if a watch fails, and then keeps none.
    std::vector<Watch> StartWatches() {
        std::vector<Watch> watches;
        for (const auto& [path, name] :
             {std::pair(kConsentKey, "consent store"), {kPolicyKey, "local policy"}}) {
            // The values lie directly in the key, so its subkeys needn't be watched.
            if (AddWatch(watches, path, false)) continue;
            TUVA_TRACE(tracer(), 500) << "Failed to subscribe " << name << " value";
            // For the policy this gives SOFTWARE\Policies\Microsoft\Windows. The subtree is
            // included so that creating the missing key, and later changes inside it, are noticed.
            // If the parent is missing too, the key goes without a watch and the subscription
            // still succeeds.
            if (AddWatch(watches, path.substr(0, path.rfind(u'\\')), true)) continue;
            TUVA_TRACE(tracer(), 300) << "Failed to subscribe " << name << " key";
        }
        return watches;
    }

    // Returns false if the key doesn't exist.
    bool AddWatch(std::vector<Watch>& watches, std::u16string_view path, bool subtree) {
        Watch watch;
        const result_t opened =
            watch.key.Open(winapi::HKEY_LOCAL_MACHINE, path, winapi::KEY_NOTIFY | winapi::KEY_WOW64_64KEY);
        // Only a missing key leads to the fallback. Other errors, such as denied access, throw and
        // end the whole subscription.
        if (opened == tuva::eFileNotFound || opened == tuva::eNotFound) return false;
        tuva::Check(opened);
        // The callback uses this object, which is why the destructor ends the watches before
        // anything else.
        tuva::Check(notifier_->Watch(watch.registration, watch.key.get(), subtree,
                                     winapi::REG_NOTIFY_CHANGE_NAME | winapi::REG_NOTIFY_CHANGE_LAST_SET,
                                     [this] { OnKeyChanged(); }));
        watches.push_back(std::move(watch));
        return true;
    }

    void OnKeyChanged() {
        // Only queues the work. Ending a watch waits for its callback, so a sink that unsubscribed
        // from within the callback would wait for itself.
        tuva::Check(pool_->AddTask(MakeTask([this] { return NotifyIfChanged(), 0; }).get()));
    }

    void NotifyIfChanged() {
        // Reads the current state instead of the change, so several quick changes that end in the
        // same reason cause one event.
        const WlanLimitationReason reason = FindReason();
        // Nothing is delivered at first, so the first change is reported even if the reason is
        // None. The value also outlives the subscribers: a later one doesn't hear a reason that
        // was already delivered.
        if (delivered_ == reason) return;
        sinks_.Fire(&Sink::OnFunctionalityLimitationReasonChanged, reason);
        // Stored after the calls, so if they throw, the next change tries again.
        delivered_ = reason;
    }

    const tuva::InterfacePtr<IWlanInfoProvider> wlan_;
    const tuva::InterfacePtr<tuva::IRegistryChangeNotifier> notifier_;
    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    // Makes the calls to the sinks, while subscribers_ only decides how long the watches live.
    // Subscribe and Unsubscribe have to keep the two in step.
    tuva::EventList<Sink> sinks_;
    std::optional<WlanLimitationReason> delivered_;  // used only on the pool's single thread

    // Held while watches start and end. Ending them waits for their callbacks, which must not lock it.
    std::mutex watchLock_;
    // The pointers are only compared and never followed. A sink appears once for each
    // subscription.
    std::vector<const Sink*> subscribers_;
    // Can be empty despite subscribers, when neither the keys nor their parents exist.
    std::vector<Watch> watches_;
};

// The choice is made once, when the service is created: build 22000 gets the full class and 21999
// the stub.
ServiceObject::Object CreateForThisSystem(tuva::IServiceLocator& locator) {
    if (tuva::system::IsWindowsBuildAtLeast(kFirstLimitingBuild))
        return ServiceObject::Create<WlanAccessLimitation>(locator);
    return tuva::InterfacePtr<IWlanAccessLimitation>(tuva::Make<WlanAccessLimitationStub>());
}

}  // namespace

// The creator may return either class, so callers can rely on the shared interfaces only.
extern const ServiceObject kWlanAccessLimitation =
    ServiceObject::Of<WlanAccessLimitation>(CreateForThisSystem);

}  // namespace bl::wifi
