// Queues balloons until a user interface fetches them.
//
// Settings, subscribers, and balloon owners are foreign code, which never runs under the lock. It gets
// copies, and removed entries go to a list declared before the lock, to be destroyed after unlocking.
#include <list>
#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/ui_sessions.h"
#include "constants.h"
#include "elapsed.h"
#include "tray_choice.h"
#include "tuva/host/sessions.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

struct Entry {
    Balloon balloon;
    tuva::InterfacePtr<tuva::IObject> owner;
    tuva::DateTime pushed;
    std::uint64_t number = 0;  // ascending in a queue
    bool offered = false;      // a client has already looked at it
};
using Queue = std::list<Entry>;

// Besides each client's queue, there are two queues with IDs that no client has.
constexpr UiSessionId kCommonQueue = UiSessionId::Invalid;  // for the first active client that asks
constexpr UiSessionId kDefaultQueue = UiSessionId::Any;     // for the first client that connects

bool IsClient(UiSessionId queue) {
    return queue != kCommonQueue && queue != kDefaultQueue;
}

class BalloonQueue final
    : public Logic<
          BalloonQueue, Requires<pp::IUiSessionsProvider, INotificationSettings>, Serves<IBalloonQueue>,
          Publishes<tuva::EventSource<IBalloonUiQueue>>, Listens<IUiSessionEvents, tuva::ISessionChangeEvent>,
          CreatedBy<IShouldShowNotificationsEvent, IUINotificationDecisionChangedEvent, IGoingToStopEvent>,
          Fires<IBalloonEvent, IBalloonPoppedEvent, IBalloonMergeEvent>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x6B2D083F};
    static constexpr char kName[] = "BalloonQueue";

    explicit BalloonQueue(Context context) : Logic(std::move(context)) {
        tuva::Check(Logic::Subscribe<IUiSessionEvents>());
        std::ignore = Logic::Subscribe<tuva::ISessionChangeEvent>();
    }

    result_t Push(std::uint32_t notificationId, const tuva::any_struct_t& params, std::uint32_t displayType,
                  const ToastInfo& toast) override {
        return Guarded(
            [&] { return PushBalloon({notificationId, params, displayType, kCommonQueue, toast}, nullptr); });
    }
    result_t PushBalloon(const Balloon& balloon, tuva::IObject* owner) override;
    result_t RemoveByToastTag(std::string_view tag) override;

    result_t Pop(const UiState& client, Balloon& balloon, tuva::InterfacePtr<tuva::IObject>& owner) override;
    result_t GetCount(UiSessionId client, std::uint32_t& count) override;

    result_t OnUiConnected(const UiSessionInfo& ui) override;
    result_t OnUiDisconnected(const UiSessionInfo& ui) override;
    // User interfaces in this session may now fetch from the common queue.
    result_t OnSessionChange(std::uint8_t code, std::uint64_t) override {
        const bool connected = code == tuva::kSessionConsoleConnect || code == tuva::kSessionRemoteConnect;
        return connected ? AnnounceLater() : tuva::sOk;
    }
    result_t OnShouldShowNotifications(bool) override { return AnnounceLater(); }
    result_t OnUINotificationDecisionChanged() override { return AnnounceLater(); }
    result_t OnGoingToStop() override;

private:
    using Clients = tuva::EventSource<IBalloonUiQueue>;

    [[nodiscard]] std::unique_lock<std::recursive_mutex> LockWithClients();
    // Call these three under generalLock_.
    void AddClient(UiSessionId client);
    Queue* FindQueue(UiSessionId id);
    std::vector<UiSessionId> Route(UiSessionId target);

    void Add(Entry entry);
    void Shrink(UiSessionId queue);
    bool Merge(UiSessionId queue, Queue neighbours);
    void Remove(std::string_view tag);

    std::optional<Entry> PopFrom(UiSessionId queue, UiSessionId client);
    std::optional<Entry> Offer(UiSessionId queue, std::uint64_t after);
    Queue Take(UiSessionId queue, std::uint64_t number);
    bool IsWanted(const Entry& entry);
    bool IsHeldBack(const Balloon& balloon);

    result_t AnnounceLater();

    std::map<UiSessionId, Queue> queues_{{kCommonQueue, {}}, {kDefaultQueue, {}}};  // empty after the stop
    std::uint64_t lastNumber_ = 0;
    std::atomic<bool> stopped_ = false;
};

// --- Clients ------------------------------------------------------------------------------------------

// Adds queues for all connected clients, even if their OnUiConnected is still to come. Calls the provider
// under the lock, so that no client disconnects unnoticed before the list is used.
std::unique_lock<std::recursive_mutex> BalloonQueue::LockWithClients() {
    auto& provider = Get<pp::IUiSessionsProvider>();
    std::unique_lock lock(generalLock_);
    tuva::vector_t<UiSessionInfo> sessions;
    tuva::Check(provider.GetUiSessions(sessions));
    for (const UiSessionInfo& ui : sessions) AddClient(ui.guiId);
    return lock;
}

void BalloonQueue::AddClient(UiSessionId client) {
    // Only the first client finds balloons in the default queue.
    if (Queue* const waiting = FindQueue(kDefaultQueue))
        queues_[client].splice(queues_[client].end(), *waiting);
}

Queue* BalloonQueue::FindQueue(UiSessionId id) {
    const auto found = queues_.find(id);
    return found == queues_.end() ? nullptr : &found->second;
}

result_t BalloonQueue::OnUiConnected(const UiSessionInfo&) {
    return Guarded([&] {
        const auto lock = LockWithClients();
        return AnnounceLater();
    });
}

result_t BalloonQueue::OnUiDisconnected(const UiSessionInfo& ui) {
    decltype(queues_)::node_type gone;
    std::scoped_lock lock(generalLock_);
    gone = queues_.extract(ui.guiId);
    return tuva::sOk;
}

result_t BalloonQueue::OnGoingToStop() {
    stopped_ = true;
    decltype(queues_) gone;
    std::scoped_lock lock(generalLock_);
    gone.swap(queues_);
    return tuva::sOk;
}

result_t BalloonQueue::AnnounceLater() {
    return Guarded([this] {
        return PushSequentialTask([this] {
            {
                std::scoped_lock lock(generalLock_);
                if (std::ranges::all_of(queues_, [](const auto& queue) { return queue.second.empty(); }))
                    return;
            }
            Clients::Fire(&IBalloonUiSink::OnQueueNotEmpty);
        });
    });
}

// --- Pushing and removing -----------------------------------------------------------------------------

result_t BalloonQueue::PushBalloon(const Balloon& balloon, tuva::IObject* owner) {
    if (stopped_ || IsStopping()) return tuva::eNotReady;
    return Guarded([&] {
        Entry entry{balloon, tuva::InterfacePtr(owner), tuva::DateTime::Now()};
        const result_t queued =
            PushSequentialTask([this, entry = std::move(entry)]() mutable { Add(std::move(entry)); });
        return queued == tuva::sFalse ? tuva::eNotReady : queued;
    });
}

std::vector<UiSessionId> BalloonQueue::Route(UiSessionId target) {
    std::vector<UiSessionId> queues;
    if (target == UiSessionId::Any)
        for (const auto& [id, queue] : queues_)
            if (IsClient(id)) queues.push_back(id);
    // Any is also the ID of the default queue, and Invalid that of the common one.
    if (queues.empty() && FindQueue(target)) queues.push_back(target);
    return queues;
}

void BalloonQueue::Add(Entry entry) {
    std::vector<UiSessionId> full;
    bool announce = false;
    {
        const auto lock = LockWithClients();
        entry.number = ++lastNumber_;
        for (const UiSessionId id : Route(entry.balloon.target)) {
            Queue& queue = queues_[id];
            // If clients have already looked at all waiting balloons, they have stopped asking, so announce
            // this one.
            announce |= std::ranges::all_of(queue, &Entry::offered);
            queue.push_back(entry);
            if (queue.size() > kMaximumBalloons) full.push_back(id);
        }
    }
    for (const UiSessionId id : full) Shrink(id);
    if (announce) Clients::Fire(&IBalloonUiSink::OnQueueNotEmpty);
}

void BalloonQueue::Shrink(UiSessionId id) {
    Queue copy;
    {
        std::scoped_lock lock(generalLock_);
        if (const Queue* const queue = FindQueue(id)) copy = *queue;
    }
    if (copy.size() <= kMaximumBalloons) return;
    const std::uint64_t oldest = copy.front().number;
    if (Merge(id, std::move(copy))) {
        TUVA_TRACE(tracer(), 700) << "Balloon merged on overflow";
    } else if (!Take(id, oldest).empty()) {
        TUVA_TRACE(tracer(), 700) << "Oldest balloon dropped on overflow";
    }
}

bool BalloonQueue::Merge(UiSessionId id, Queue neighbours) {
    auto* const mergers = Hub<IBalloonMergeEvent>();
    if (!mergers) return false;
    const auto count = static_cast<std::uint32_t>(neighbours.size());
    for (auto first = neighbours.begin(), second = std::next(first); second != neighbours.end();
         first = second++) {
        if (!mergers->FirstAnswer(std::identity(), &IBalloonMergeEvent::Merge, first->balloon, count,
                                  second->balloon))
            continue;
        Queue merged;
        std::scoped_lock lock(generalLock_);
        Queue* const queue = FindQueue(id);
        if (!queue) return false;
        // If a client has fetched the first balloon meanwhile, keep the second, because there is room for it.
        if (const auto stored = std::ranges::find(*queue, first->number, &Entry::number);
            stored != queue->end()) {
            std::swap(stored->balloon, first->balloon);
            merged = Take(id, second->number);
        }
        return true;
    }
    return false;
}

result_t BalloonQueue::RemoveByToastTag(std::string_view tag) {
    if (tag.empty()) return tuva::sOk;
    return Guarded([&] { tuva::Check(PushSequentialTask([this, tag = std::string(tag)] { Remove(tag); })); });
}

void BalloonQueue::Remove(std::string_view tag) {
    {
        Queue removed;
        std::scoped_lock lock(generalLock_);
        for (auto& [id, queue] : queues_) {
            for (auto next = queue.begin(); next != queue.end();) {
                const auto entry = next++;
                if (entry->balloon.toast.tag == tag) removed.splice(removed.end(), queue, entry);
            }
        }
    }
    Clients::Fire(&IBalloonUiSink::OnBalloonsRemoved, tag);
    TUVA_TRACE(tracer(), 700) << "Removed balloons with toast tag '" << tag << "'";
}

// --- Popping ------------------------------------------------------------------------------------------

result_t BalloonQueue::GetCount(UiSessionId client, std::uint32_t& count) {
    return Guarded([&] {
        const auto lock = LockWithClients();
        if (!IsClient(client) || !FindQueue(client)) return tuva::eNotFound;
        count = static_cast<std::uint32_t>(queues_[client].size() + queues_[kCommonQueue].size());
        return tuva::sOk;
    });
}

result_t BalloonQueue::Pop(const UiState& client, Balloon& balloon,
                           tuva::InterfacePtr<tuva::IObject>& owner) {
    const UiSessionId id = client.guiId;
    std::uint32_t count;
    if (const result_t known = GetCount(id, count); Failed(known)) return known;
    return Guarded([&] {
        std::optional<Entry> entry = PopFrom(id, id);
        if (!entry && tuva::windows::IsSessionActive(WindowsSessionOf(id))) entry = PopFrom(kCommonQueue, id);
        if (!entry) return tuva::eNotFound;
        Logic::Fire(&IBalloonPoppedEvent::OnBalloonPopped, entry->balloon, entry->owner.get());
        TUVA_TRACE(tracer(), 700) << "UI#" << id << " pops balloon " << entry->balloon.notificationId;
        balloon = std::move(entry->balloon);
        owner = std::move(entry->owner);
        return tuva::sOk;
    });
}

std::optional<Entry> BalloonQueue::PopFrom(UiSessionId queue, UiSessionId client) {
    std::uint64_t last = 0;
    while (auto entry = Offer(queue, last)) {
        last = entry->number;
        const bool wanted = IsWanted(*entry);
        entry->balloon.target = client;
        if (wanted && IsHeldBack(entry->balloon)) continue;
        Queue taken = Take(queue, entry->number);
        if (!wanted || taken.empty()) continue;  // or another client was faster
        taken.front().balloon.target = client;
        return std::move(taken.front());
    }
    return std::nullopt;
}

std::optional<Entry> BalloonQueue::Offer(UiSessionId id, std::uint64_t after) {
    std::scoped_lock lock(generalLock_);
    Queue* const queue = FindQueue(id);
    if (!queue) return std::nullopt;
    const auto next = std::ranges::find_if(*queue, [&](const Entry& entry) { return entry.number > after; });
    if (next == queue->end()) return std::nullopt;
    next->offered = true;
    return *next;
}

// Returns the entry, if it is still in the queue.
Queue BalloonQueue::Take(UiSessionId id, std::uint64_t number) {
    Queue taken;
    std::scoped_lock lock(generalLock_);
    if (Queue* const queue = FindQueue(id)) {
        const auto entry = std::ranges::find(*queue, number, &Entry::number);
        if (entry != queue->end()) taken.splice(taken.end(), *queue, entry);
    }
    return taken;
}

bool BalloonQueue::IsWanted(const Entry& entry) {
    if (MillisecondsSince(entry.pushed) > entry.balloon.toast.timeToLive) return false;
    return UserWants(Get<INotificationSettings>(), entry.balloon.notificationId);
}

bool BalloonQueue::IsHeldBack(const Balloon& balloon) {
    auto* const deciders = Hub<IBalloonEvent>();
    return deciders && deciders->FirstAnswer(std::identity(), &IBalloonEvent::ShouldHold, balloon);
}

}  // namespace

extern const LogicRegistryRecord kBalloonQueue = LogicRegistryRecord::Of<BalloonQueue>();

}  // namespace bl::notifications
