/*
 * Holds notifications for each connected user interface until it pops them. A plain push checks
 * the settings, then a sequential task copies the notification into the ready list of each
 * targeted queue and announces a list that was empty. Pop asks the deciders and the settings and
 * returns the first notification to show, postponing or dropping those before it. When decisions
 * change, postponed ones go through the deciders again. generalLock_ guards the map of queues, and
 * each queue's mutex guards its two lists.
 */
#include "bl/notifications/ui_notification_queue.h"

#include <list>
#include <map>

#include "bl/core/logic.h"
#include "bl/notifications/ui_sessions.h"
#include "tray_choice.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;
using enum UINotificationAction;
using Notifications = std::list<UINotification>;

std::uint32_t TypeOf(const tuva::any_struct_t& data) {
    return static_cast<std::uint32_t>(data.GetSerId());
}

struct Name {
    const UINotification& notification;
};
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, Name name) {
    const tuva::any_struct_t& data = name.notification.data;
    return out << "[" << tuva::trace::WriteHex32{TypeOf(data)} << "] " << data.descriptor()->name;
}

// Notifications that wait for one user interface.
//
// Deciders and settings are called under its lock. So a changed decision can't miss a notification that is
// just being postponed, and several threads of a user interface get notifications in order. This can't
// deadlock: outside the pipeline, only user interfaces call functions that take the lock.
//
// Handlers are released outside the lock: notifications that leave a queue go to a list declared before it.
struct ClientQueue {
    UiSessionId guiId = UiSessionId::Any;
    // Recursive, because a decider called by Pop may call Pop again on the same thread.
    std::recursive_mutex mutex;
    // Ready ones wait to be popped; postponed ones wait for a changed decision and then join the
    // end of ready.
    Notifications ready, postponed;
};
using ClientQueuePtr = std::shared_ptr<ClientQueue>;

class UINotificationQueue final
    : public Logic<UINotificationQueue, Requires<pp::IUiSessionsProvider, INotificationSettings>,
                   Serves<IUINotificationQueue>,
                   Publishes<IUINotificationClientQueues,
                             tuva::EventSource<tuva::ISubscriptionTo<IUINotificationQueueEvents>>,
                             tuva::EventSource<tuva::ISubscriptionTo<IUINotificationPopEvents>>>,
                   Follows<IUiSessionEvents>, CreatedBy<IUINotificationDecisionChangedEvent>,
                   Fires<IUINotificationDecisionEvent>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x004C7219};
    static constexpr char kName[] = "uin.UINotificationQueue";

    using Logic::Logic;
    void Shutdown() override;

    void Push(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
              UiSessionId target) override {
        PushWithId(TypeOf(data), data, handler, tag, target);
    }
    // The settings are asked about the effective id, which may differ from the type id of the
    // data. The caller isn't told of failures, as the result of Guarded is ignored.
    void PushWithId(std::uint32_t effectiveId, const tuva::any_struct_t& data, tuva::IObject* handler,
                    std::string_view tag, UiSessionId target) override {
        std::ignore = Guarded([&] {
            // Copies the tag, as the view may be gone when the task runs.
            Enqueue({data, effectiveId, tuva::string8_t(tag), tuva::InterfacePtr(handler)}, target, false);
        });
    }
    // Doesn't ask the settings when pushing; Pop still asks them before the notification is shown.
    void PushOrReplace(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                       UiSessionId target) override {
        std::ignore = Guarded([&] {
            Enqueue({data, TypeOf(data), tuva::string8_t(tag), tuva::InterfacePtr(handler)}, target, true);
        });
    }
    void Remove(std::string_view tag, UiSessionId target) override;

    result_t Pop(const UiState& client, UINotification& notification) override;
    result_t GetCount(UiSessionId client, std::uint32_t& count) override;

    result_t OnUiConnected(const UiSessionInfo& ui) override;
    result_t OnUiDisconnected(const UiSessionInfo& ui) override;
    result_t OnUINotificationDecisionChanged() override;

private:
    using QueueEvents = tuva::EventSource<tuva::ISubscriptionTo<IUINotificationQueueEvents>>;
    using PopEvents = tuva::EventSource<tuva::ISubscriptionTo<IUINotificationPopEvents>>;

    [[nodiscard]] std::unique_lock<std::recursive_mutex> LockWithClients();
    ClientQueuePtr FindClient(UiSessionId client);
    std::vector<ClientQueuePtr> QueuesOf(UiSessionId target);

    void Enqueue(UINotification notification, UiSessionId target, bool replace);
    void Add(const UINotification& notification, UiSessionId target, bool replace);
    void DecideAnew();
    void Announce();
    void TraceQueued(const UINotification& notification, const ClientQueue& queue, std::string_view what,
                     std::size_t count) const;

    using Deciders = EventsHub<IUINotificationDecisionEvent>;
    UINotificationAction Decide(Deciders* deciders, const UINotification& notification, const UiState* ui);
    bool IsWanted(std::uint32_t effectiveId);

    std::map<UiSessionId, ClientQueuePtr> clients_;
    ClientQueuePtr unclaimed_ = std::make_shared<ClientQueue>();  // for the first client that connects
};

void UINotificationQueue::Shutdown() {
    Logic::Shutdown();
    // Release handlers now, because they may refer to a logic that uses this one.
    decltype(clients_) gone;
    // Leaves a fresh queue behind, because QueuesOf hands out unclaimed_ without a null check.
    auto unclaimed = std::make_shared<ClientQueue>();
    std::scoped_lock lock(generalLock_);
    gone.swap(clients_);
    unclaimed.swap(unclaimed_);
}

// --- Clients ------------------------------------------------------------------------------------------

// Adds queues for all connected clients. Calls the provider under the lock, so that no client disconnects
// unnoticed before the list is used.
std::unique_lock<std::recursive_mutex> UINotificationQueue::LockWithClients() {
    auto& provider = Get<pp::IUiSessionsProvider>();
    std::unique_lock lock(generalLock_);
    tuva::vector_t<UiSessionInfo> sessions;
    tuva::Check(provider.GetUiSessions(sessions));
    for (const UiSessionInfo& ui : sessions) {
        if (clients_.contains(ui.guiId)) continue;
        auto queue = std::make_shared<ClientQueue>();
        // The first client inherits what was pushed while there was none, and unclaimed_ becomes
        // the new empty queue. If the provider lists A and B at first, A gets the waiting
        // notifications and B starts empty. The same happens again after the last client has left.
        if (clients_.empty()) queue.swap(unclaimed_);
        queue->guiId = ui.guiId;
        clients_.emplace(ui.guiId, std::move(queue));
    }
    return lock;
}

// Finds a client even before OnUiConnected arrives if the provider already lists it, because
// LockWithClients adds its queue. Returns null for an unknown one. The shared pointer keeps the
// queue alive if the client disconnects meanwhile.
ClientQueuePtr UINotificationQueue::FindClient(UiSessionId client) {
    const auto lock = LockWithClients();
    const auto found = clients_.find(client);
    if (found != clients_.end()) return found->second;
    TUVA_TRACE(tracer(), 500) << "Unknown client. GUI id: " << client;
    return nullptr;
}

// Lets go of generalLock_ on return, so callers lock each queue only afterwards. Locking a queue
// under generalLock_ could deadlock with a decider that calls Pop, which already holds a queue's
// mutex when FindClient takes generalLock_.
std::vector<ClientQueuePtr> UINotificationQueue::QueuesOf(UiSessionId target) {
    const auto lock = LockWithClients();
    std::vector<ClientQueuePtr> queues;
    for (const auto& [id, queue] : clients_)
        if (target == UiSessionId::Any || target == id) queues.push_back(queue);
    // Without clients, only notifications for Any are kept; one for a particular id finds no
    // queue. If a client claims this queue before the caller fills it, nothing is lost, since it
    // is the same object.
    if (clients_.empty() && target == UiSessionId::Any) queues.push_back(unclaimed_);
    return queues;
}

result_t UINotificationQueue::OnUiConnected(const UiSessionInfo& ui) {
    return Guarded([&] {
        TUVA_TRACE(tracer(), 700) << "Ui connected " << ui.guiId;
        // The task looks at the ready lists of all queues, not just the new one. QueuesOf creates
        // the queue of the new client on the way, and that queue may have inherited notifications.
        return PushSequentialTask([this] {
            const auto isWaiting = [](const ClientQueuePtr& queue) {
                std::scoped_lock lock(queue->mutex);
                return !queue->ready.empty();
            };
            TUVA_TRACE(tracer(), 700) << "Notifying clients";
            if (std::ranges::any_of(QueuesOf(UiSessionId::Any), isWaiting)) return Announce();
            TUVA_TRACE(tracer(), 700) << "Queue is empty, don't need to notify";
        });
    });
}

result_t UINotificationQueue::OnUiDisconnected(const UiSessionInfo& ui) {
    TUVA_TRACE(tracer(), 700) << "Ui disconnected " << ui.guiId;
    // Receives the queue from the map, so its notifications are released after the lock. They
    // aren't passed on to another client.
    decltype(clients_)::node_type gone;
    std::scoped_lock lock(generalLock_);
    gone = clients_.extract(ui.guiId);
    return tuva::sOk;
}

// Names no client, so a subscriber with nothing waiting gets eNotFound from Pop. Callers hold no
// queue's lock here, so another thread can pop at once.
void UINotificationQueue::Announce() {
    TUVA_TRACE(tracer(), 700) << "UI notification queue is not empty, notifying UI.";
    QueueEvents::Fire(&IUINotificationQueueEvents::OnQueueNotEmpty);
}

// --- Pushing and removing -----------------------------------------------------------------------------

void UINotificationQueue::Enqueue(UINotification notification, UiSessionId target, bool replace) {
    if (!notification.data) return;
    // Pop asks the settings again, since the user may change them while the notification waits.
    if (!replace && !IsWanted(notification.effectiveId)) {
        TUVA_TRACE(tracer(), 700) << "Notification - " << notification.tag << " is hidden, serid = "
                                  << tuva::trace::WriteHex32{TypeOf(notification.data)}
                                  << ", effective Id = " << tuva::trace::WriteHex32{notification.effectiveId}
                                  << ". skip publishing";
        return;
    }
    tuva::Check(PushSequentialTask([this, notification = std::move(notification), target, replace] {
        Add(notification, target, replace);
    }));
}

// Gives each targeted queue its own copy. With replace, all notifications of the same type in a
// queue are overwritten, and a queue without any gets a new entry.
void UINotificationQueue::Add(const UINotification& notification, UiSessionId target, bool replace) {
    bool announce = false;
    for (const ClientQueuePtr& queue : QueuesOf(target)) {
        Notifications replaced;
        std::scoped_lock lock(queue->mutex);
        for (Notifications* const waiting : {&queue->ready, &queue->postponed}) {
            for (UINotification& other : *waiting) {
                if (!replace || other.data.GetSerId() != notification.data.GetSerId()) continue;
                // The old content goes to replaced, which is declared before the lock and so
                // releases the old handler after it. The entry keeps its place and its list: a
                // postponed one stays postponed.
                std::swap(other, replaced.emplace_back(notification));
                TraceQueued(notification, *queue, "updated", waiting->size());
            }
        }
        // An update doesn't make ready any longer, so there is nothing to add or announce.
        if (!replaced.empty()) continue;
        queue->ready.push_back(notification);
        // Only an empty list that gets its first entry is announced: going from 0 to 1 counts,
        // from 2 to 3 doesn't.
        announce |= queue->ready.size() == 1;
        TraceQueued(notification, *queue, "added to the queue", queue->ready.size());
    }
    if (announce) Announce();
}

void UINotificationQueue::TraceQueued(const UINotification& notification, const ClientQueue& queue,
                                      std::string_view what, std::size_t count) const {
    TUVA_TRACE(tracer(), 700) << "Notification " << Name(notification) << " for UI '" << queue.guiId << "' "
                              << what << ", there are " << count << " items in the queue now.";
}

void UINotificationQueue::Remove(std::string_view tag, UiSessionId target) {
    // An empty tag would match every notification pushed without one.
    if (tag.empty()) return;
    std::ignore = Guarded([&] {
        // A sequential task like Add, so a removal can't overtake an earlier push.
        return PushSequentialTask([this, tag = tuva::string8_t(tag), target] {
            TUVA_TRACE(tracer(), 700) << "Removing item by tag id: " << tag;
            for (const ClientQueuePtr& queue : QueuesOf(target)) {
                Notifications removed;
                std::scoped_lock lock(queue->mutex);
                // Steps on before splicing, because the splice takes the entry and its iterator
                // into the other list.
                for (auto next = queue->ready.begin(); next != queue->ready.end();)
                    if (const auto entry = next++; entry->tag == tag)
                        removed.splice(removed.end(), queue->ready, entry);
            }
            TUVA_TRACE(tracer(), 700) << "UI notification: " << tag << " is removed";
            // Fired even if no queue held the tag, as a client may have popped the notification
            // already.
            QueueEvents::Fire(&IUINotificationQueueEvents::OnNotificationRemoved, target, tag);
        });
    });
}

// --- Deciding -----------------------------------------------------------------------------------------

bool UINotificationQueue::IsWanted(std::uint32_t effectiveId) {
    if (UserWants(Get<INotificationSettings>(), effectiveId)) return true;
    TUVA_TRACE(tracer(), 300) << "Should not shown notification " << tuva::trace::WriteHex32{effectiveId};
    return false;
}

// Returns the strictest answer of the deciders, or Show if there are none. DecideAnew passes null
// for ui, so deciders must cope with it.
UINotificationAction UINotificationQueue::Decide(Deciders* deciders, const UINotification& notification,
                                                 const UiState* ui) {
    UINotificationAction action = Show, answer = Show;
    const auto isFinal = [&](result_t) {
        // std::max needs the enum to rise from Show through Postpone to Drop. Postpone followed by
        // Show gives Postpone; a Drop ends the round, since nothing outranks it. Resetting answer
        // keeps one decider's reply from counting for the next one if that leaves it untouched.
        // The result code is ignored.
        action = std::max(action, std::exchange(answer, Show));
        return action == Drop;
    };
    if (deciders) {
        const auto countDeciders = [&] {
            std::size_t count = 0;
            deciders->Fire([&](IUINotificationDecisionEvent&) { ++count; });
            return count;
        };
        TUVA_TRACE(tracer(), 800) << "Deciding for " << Name(notification) << ", has " << countDeciders()
                                  << " deciders";
        deciders->FirstAnswer(isFinal, &IUINotificationDecisionEvent::ShouldShowNotification, notification,
                              ui, answer);
    }
    TUVA_TRACE(tracer(), 700) << "Decision for UI notification " << Name(notification) << " is "
                              << static_cast<std::uint32_t>(action);
    return action;
}

// Goes through ready from the front until one may be shown. With A, B and C ready, A postponed, B
// dropped and C shown, it returns C, keeps A in postponed and leaves ready empty. If it finds
// nothing to show, it returns eNotFound and doesn't touch the output.
result_t UINotificationQueue::Pop(const UiState& client, UINotification& notification) {
    return Guarded([&] {
        const ClientQueuePtr queue = FindClient(client.guiId);
        if (!queue) return tuva::eNotFound;
        auto* const deciders = Hub<IUINotificationDecisionEvent>();  // creates them, so before locking
        Notifications popped, dropped;
        std::unique_lock lock(queue->mutex);
        while (popped.empty() && !queue->ready.empty()) {
            // Remove it first, because a decider may also call Pop on this thread.
            Notifications next;
            next.splice(next.end(), queue->ready, queue->ready.begin());
            const UINotificationAction action = Decide(deciders, next.front(), &client);
            // The settings are asked only about a notification that the deciders would show.
            // isWanted stays true for a Drop, so the trace below names the right cause.
            const bool isWanted = action != Show || IsWanted(next.front().effectiveId);
            Notifications& destination = action == Postpone            ? queue->postponed
                                         : action == Drop || !isWanted ? dropped
                                                                       : popped;
            destination.splice(destination.end(), next);
            if (action == Postpone) {
                TUVA_TRACE(tracer(), 700)
                    << "Notification " << Name(destination.back()) << " is postponed by BL, "
                    << queue->postponed.size() << " notifications postponed for UI#" << client.guiId;
            } else if (&destination == &dropped) {
                TUVA_TRACE(tracer(), 700) << "Notification " << Name(destination.back()) << " is dropped by "
                                          << (isWanted ? "BL" : "notification settings");
            }
        }
        const std::size_t left = queue->ready.size();
        // Unlocked first, because overwriting the output may release an old handler and the event
        // runs subscribers' code.
        lock.unlock();
        if (popped.empty()) {
            TUVA_TRACE(tracer(), 700)
                << "UI#" << client.guiId << " pops notification but no notifications for it has been found.";
            return tuva::eNotFound;
        }
        notification = std::move(popped.front());
        TUVA_TRACE(tracer(), 700) << "UI#" << client.guiId << " pops notification " << Name(notification)
                                  << ", " << left << " notification left in the queue.";
        PopEvents::Fire(&IUINotificationPopEvents::OnNotificationPopped, notification, client.guiId);
        return tuva::sOk;
    });
}

result_t UINotificationQueue::GetCount(UiSessionId client, std::uint32_t& count) {
    return Guarded([&] {
        const ClientQueuePtr queue = FindClient(client);
        if (!queue) return tuva::eNotFound;
        std::scoped_lock lock(queue->mutex);
        // Counts postponed ones too, so the count can be above 0 while Pop finds nothing: 0 ready
        // and 2 postponed give 2.
        count = static_cast<std::uint32_t>(queue->ready.size() + queue->postponed.size());
        return tuva::sOk;
    });
}

result_t UINotificationQueue::OnUINotificationDecisionChanged() {
    return Guarded([this] { return PushSequentialTask([this] { DecideAnew(); }); });
}

// Moves postponed notifications that may now be shown to the end of ready, behind those already
// there. Pop asks about them once more, then with the client's UiState. Unlike Add, this announces
// them even if ready wasn't empty.
void UINotificationQueue::DecideAnew() {
    auto* const deciders = Hub<IUINotificationDecisionEvent>();
    bool announce = false;
    for (const ClientQueuePtr& queue : QueuesOf(UiSessionId::Any)) {
        Notifications dropped;
        std::scoped_lock lock(queue->mutex);
        TUVA_TRACE(tracer(), 700) << "Queue for gui " << queue->guiId << " has " << queue->postponed.size()
                                  << " postponed notifications";
        for (auto next = queue->postponed.begin(); next != queue->postponed.end();) {
            const auto entry = next++;
            const UINotificationAction action = Decide(deciders, *entry, nullptr);
            if (action == Postpone) continue;
            if (action == Drop) {
                TUVA_TRACE(tracer(), 700) << "Postponed notification " << Name(*entry) << " for UI '"
                                          << queue->guiId << "' is dropped";
            } else {
                TraceQueued(*entry, *queue, "is ready to show", queue->ready.size());
            }
            Notifications& destination = action == Drop ? dropped : queue->ready;
            destination.splice(destination.end(), queue->postponed, entry);
            announce |= action != Drop;
        }
    }
    if (announce) Announce();
}

}  // namespace

extern const LogicRegistryRecord kUINotificationQueue = LogicRegistryRecord::Of<UINotificationQueue>();

}  // namespace bl::notifications
