// Notifies subscribers of facts in the order of Push. Only one thread delivers at a time, including what
// others push meanwhile.
#include <list>

#include "bl/agreements/acceptance_events.h"
#include "bl/core/package.h"
#include "diagnostics.h"
#include "tuva/event_list.h"

namespace licensing::agreements {
namespace {

using tuva::result_t;

class AcceptanceFactChangedEventDispatcher final
    : public tuva::Implements<IAgreementChangedEventsSubscription, IAcceptanceFactEventQueue> {
public:
    static constexpr tuva::ClassId kClassId{0xF65AF14B};

    explicit AcceptanceFactChangedEventDispatcher(tuva::IServiceLocator& locator) : own_(locator) {}

    result_t Subscribe(IAcceptanceFactChangedEvent* sink) override { return sinks_.Subscribe(sink); }
    result_t Unsubscribe(IAcceptanceFactChangedEvent* sink) override { return sinks_.Remove(sink); }
    result_t UnsubscribeAndWait(IAcceptanceFactChangedEvent* sink) override {
        return sinks_.RemoveAndWait(sink);
    }

    result_t Push(std::span<const AgreementAcceptanceFact> facts) override {
        return Guard(own_.tracer.get(), "AcceptanceFactChangedEventDispatcher::Push", [&] {
            Queue copies(facts.begin(), facts.end());
            std::scoped_lock lock(queueLock_);
            queue_.splice(queue_.end(), copies);
        });
    }

    // Nothing here throws, and Fire catches exceptions of sinks. So `dispatching_` is always reset.
    result_t Dispatch() override {
        std::unique_lock lock(queueLock_);
        if (std::exchange(dispatching_, true)) return tuva::sOk;
        while (!queue_.empty()) {
            const Queue batch = std::exchange(queue_, {});
            lock.unlock();
            for (const AgreementAcceptanceFact& fact : batch)
                sinks_.Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged, fact);
            lock.lock();
        }
        dispatching_ = false;
        return tuva::sOk;
    }

private:
    using Queue = std::list<AgreementAcceptanceFact>;  // adding a batch can't fail halfway

    const tuva::ObjectEnvironment own_;
    tuva::EventList<IAcceptanceFactChangedEvent> sinks_;
    std::mutex queueLock_;  // guards the rest
    Queue queue_;
    bool dispatching_ = false;
};

}  // namespace

extern const product_platform::ServiceObject kEventDispatcher =
    product_platform::ServiceObject::Of<AcceptanceFactChangedEventDispatcher>();

}  // namespace licensing::agreements
