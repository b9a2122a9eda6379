// Notifies users of unread news: in a balloon after each start and when more news becomes unread, or hourly
// in the product's window if `isAutoOpen` is set.
#include <deque>
#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/ipm/news.h"
#include "bl/ipm/notification_center.h"
#include "bl/ipm/user_preferences.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/statistics/ipm_statistics.h"
#include "content_tag_locks.h"
#include "tuva/expect.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using namespace product_platform::ipm::notification_center;
using statistics::IIpmStatisticsSender;
using statistics::IpmStatisticAction;
using tuva::DateTime;
using tuva::result_t;
using tuva::string8_t;

constexpr std::uint32_t kRetrySendBalloons = 0x31AC85DB;
constexpr std::uint32_t kUnreadNews = 0x40020;
// One hour in DateTime ticks, the unit in which OpenInWindow compares times.
constexpr std::uint64_t kAutoOpenPause = 3600 * DateTime::kPerSecond;
constexpr std::size_t kMaximumPopped = 1000;
constexpr std::uint32_t kDashboard = 1;  // bit in `activeWindows`

// The tag is specific to the user, so removing a balloon by its tag leaves the balloons of other
// users alone.
string8_t ToastTagOf(std::string_view userSid) {
    return "HasUnreadNewsToast" + string8_t(userSid);
}

using TagLocks = std::vector<std::shared_ptr<void>>;

// Locks a balloon's items while it waits, and then until `kMaximumPopped` more balloons were shown.
struct NewsBalloonOwner final : tuva::Implements<tuva::IObject> {
    explicit NewsBalloonOwner(TagLocks locks) : locks(std::move(locks)) {}
    const TagLocks locks;
};

// Returns a pointer into the balloon's own parameters, through which Merge changes the flag. Null
// means that the balloon isn't about news, and the callers use it as that test.
bool* SilentFlagOf(const Balloon& balloon) {
    if (auto* const one = balloon.params.As<NewsBalloonItem>()) return &one->silent;
    if (auto* const several = balloon.params.As<NewsBalloonList>()) return &several->silent;
    return nullptr;
}

// One user's news as read in one cycle. The provider is kept because SendNewsBalloons asks it for
// the tags of the items.
struct UserNews {
    string8_t sid;
    UiSessionId ui;
    tuva::InterfacePtr<IIpmNewsProvider> provider;
    tuva::vector_t<GenericNewsItem> items;
};

// Most triggers queue a cycle through PostSendCycle, which reads the news of the known sessions,
// reports the unread counts and sends balloons. The queues call back later to hold, merge or drop
// what was sent, and to hand over the owners of balloons that were shown. Items are announced
// again only when a tag can be locked anew, so the lifetime of those owners decides what counts as
// new.
class IpmNewsNotificationLogic final
    : public Logic<
          IpmNewsNotificationLogic,
          Requires<IScheduler, IIpmNewsProviderFactory, IUINotificationQueue, IBalloonQueue,
                   IIpmUserPreferencesPersistentStorage, INewsNotifications, IIpmStatisticsSender,
                   pp::IUiSessionsProvider>,
          MayUse<INotificationCenter>, Listens<IIpmNewsProviderEvents, IUiSessionEvents>,
          CreatedBy<IShouldShowNotificationsEvent, IStartupDelayedEvent, IScheduledEvent, IBalloonEvent,
                    IBalloonMergeEvent, IBalloonPoppedEvent, IUINotificationDecisionEvent>,
          WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x3ED3402A};
    static constexpr char kName[] = "IpmNewsNotificationLogic";

    explicit IpmNewsNotificationLogic(Context context);

    // --- Triggers for notifications

    result_t OnStartupDelayed() override;
    result_t OnNewsChanged() override;
    result_t OnScheduledEvent(std::uint32_t id) override;
    result_t OnShouldShowNotifications(bool) override;
    result_t OnUiConnected(const UiSessionInfo& ui) override;
    result_t OnUiDisconnected(const UiSessionInfo& ui) override;

    // --- Queries from the notification queues

    bool ShouldHold(const Balloon& balloon) override;
    bool Merge(Balloon& first, std::uint32_t count, const Balloon& second) override;
    result_t OnBalloonPopped(const Balloon& balloon, tuva::IObject* owner) override;
    result_t ShouldShowNotification(const UINotification& notification, const UiState* ui,
                                    UINotificationAction& resultAction) override;

private:
    void PostSendCycle();
    std::vector<UserNews> GetNewsOfUsers();
    void TellHowManyAreUnread(const std::vector<UserNews>& users);
    bool SendNewsBalloons(const std::vector<UserNews>& users);
    void SendBalloon(const UserNews& user, tuva::vector_t<GenericNewsItem> unread, tuva::IObject* owner);
    void OpenInWindow(const GenericNewsItem& item);
    bool IsActual(const GenericNewsItem& item, UiSessionId ui);

    // Guarded by `generalLock_`
    std::map<string8_t, UiSessionId> sessions_;  // one per user
    // Stays false until OnStartupDelayed. Sessions that connect earlier are just recorded, since
    // the first cycle covers them.
    bool started_ = false;
    // The oldest is at the front. Letting go of an owner here can free its tags, after which
    // unread items may be announced again.
    std::deque<tuva::InterfacePtr<tuva::IObject>> popped_;  // owners of balloons that were shown

    const std::shared_ptr<ContentTagLocks> tags_ =
        std::make_shared<ContentTagLocks>(tuva::InterfacePtr(tracer()));
    // Guards `lastAutoOpen_`. SendNewsBalloons can run in a queued cycle and in
    // OnShouldShowNotifications at the same time, so the check and the update of the time must be
    // one step.
    std::mutex autoOpenLock_;
    // Invalid until the first item opens, which lets that item through without a pause.
    DateTime lastAutoOpen_ = DateTime::Invalid();
};

// --- Triggers for notifications -----------------------------------------------------------------------

IpmNewsNotificationLogic::IpmNewsNotificationLogic(Context context) : Logic(std::move(context)) {
    // Subscribing before the query means that a session which connects in between is still
    // reported by an event. Being told of it twice does no harm, as emplace ignores a known user.
    tuva::Check(Logic::Subscribe<IUiSessionEvents>());
    // Add the existing sessions. Events about later changes arrive after the constructor.
    tuva::vector_t<UiSessionInfo> connected;
    tuva::Check(Get<pp::IUiSessionsProvider>().GetUiSessions(connected));
    for (const UiSessionInfo& ui : connected) sessions_.emplace(ui.userSid, ui.guiId);
}

result_t IpmNewsNotificationLogic::OnUiConnected(const UiSessionInfo& ui) {
    TUVA_TRACE(tracer(), 700) << "Connected ui with userSid: " << ui.userSid;
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        // emplace keeps an existing entry, so a further session of the same user doesn't replace
        // the recorded one.
        sessions_.emplace(ui.userSid, ui.guiId);
        // The cycle takes `generalLock_` itself in GetNewsOfUsers, so here it is queued and not
        // run directly.
        if (started_) PostSendCycle();
    });
}

result_t IpmNewsNotificationLogic::OnUiDisconnected(const UiSessionInfo& ui) {
    TUVA_TRACE(tracer(), 700) << "Disconnected ui with userSid: " << ui.userSid;
    std::scoped_lock lock(generalLock_);
    sessions_.erase(ui.userSid);
    return tuva::sOk;
}

result_t IpmNewsNotificationLogic::OnStartupDelayed() {
    return Guarded([&] {
        tuva::Check(Logic::Subscribe<IIpmNewsProviderEvents>());
        // Queuing the cycle and setting the flag under one lock leaves no gap for OnUiConnected. A
        // session that connects before is in the map when the cycle reads it, and one that
        // connects after finds `started_` set and queues its own cycle.
        std::scoped_lock lock(generalLock_);
        PostSendCycle();
        started_ = true;
    });
}

// The event doesn't say whose news changed, so the cycle reads the news of each known user again.
result_t IpmNewsNotificationLogic::OnNewsChanged() {
    TUVA_TRACE(tracer(), 700) << "OnNewsChanged";
    return Guarded([&] { PostSendCycle(); });
}

result_t IpmNewsNotificationLogic::OnScheduledEvent(std::uint32_t id) {
    if (id != kRetrySendBalloons) return tuva::sOk;
    TUVA_TRACE(tracer(), 700) << "Resend outstanding ipm news notifications by schedule";
    return Guarded([&] { PostSendCycle(); });
}

// Runs in the caller and sends balloons only: the counts are not reported, and the result that
// would lead to a retry is discarded. The argument can be ignored because SendBalloon asks for the
// current state itself.
result_t IpmNewsNotificationLogic::OnShouldShowNotifications(bool) {
    return Guarded([&] { SendNewsBalloons(GetNewsOfUsers()); });
}

// Queues a full cycle as a sequential task. As long as news that opens by itself stays unread,
// each cycle schedules another one an hour later, which arrives through OnScheduledEvent. The
// chain ends with the first cycle that finds none.
void IpmNewsNotificationLogic::PostSendCycle() {
    std::ignore = PushSequentialTask([this] {
        // Counts and balloons use the same snapshot, so they agree even if the news changes during
        // the cycle.
        const std::vector<UserNews> users = GetNewsOfUsers();
        TellHowManyAreUnread(users);
        if (!SendNewsBalloons(users)) return;
        TUVA_TRACE(tracer(), 700) << "There are unread auto-open news. Schedule retry sending balloons";
        tuva::Check(Get<IScheduler>().Add(
            Schedule(kRetrySendBalloons, "RetrySendIpmNewsBalloons").OnceAfter(std::chrono::hours(1))));
    });
}

// --- Sending notifications ----------------------------------------------------------------------------

std::vector<UserNews> IpmNewsNotificationLogic::GetNewsOfUsers() {
    // Copies the sessions so that the providers, which call other components, run without the
    // lock. Sessions may come and go meanwhile, and the cycle goes on with the copy.
    std::unique_lock lock(generalLock_);
    const auto sessions = sessions_;
    lock.unlock();
    std::vector<UserNews> users;
    for (const auto& [sid, ui] : sessions) {
        UserNews user{sid, ui, {}, {}};
        // One user's damaged data must not keep the others from being notified.
        const result_t result = Guarded([&] {
            tuva::Check(Get<IIpmNewsProviderFactory>().GetIpmNewsProvider(sid, user.provider));
            tuva::Check(user.provider->GetNews(user.items));
        });
        // A user whose news can't be read is left out altogether. Their count and any waiting
        // balloon stay as they are until a later cycle.
        if (Succeeded(result)) users.push_back(std::move(user));
    }
    return users;
}

// Collects one notification per user that has news and hands them over in a single call. With five
// items of which two are read, the user's summary says three unread and `allRead` is false.
void IpmNewsNotificationLogic::TellHowManyAreUnread(const std::vector<UserNews>& users) {
    std::vector<std::any> notifications;
    for (const UserNews& user : users) {
        const auto unread =
            static_cast<std::uint32_t>(std::ranges::count(user.items, false, &GenericNewsItem::isRead));
        TUVA_TRACE(tracer(), 700) << "There are " << user.items.size() << " ipm news for user " << user.sid;
        TUVA_TRACE(tracer(), 700) << "There are " << unread << " unread and " << user.items.size() - unread
                                  << " read news for " << user.sid;
        // A waiting balloon has lost its subject once nothing is unread. This comes before the
        // test for an empty list, so it also covers a user whose news has vanished entirely.
        if (unread == 0) std::ignore = Get<IBalloonQueue>().RemoveByToastTag(ToastTagOf(user.sid));
        if (user.items.empty()) continue;
        notifications.emplace_back(
            IpmNewsNotification{.allRead = unread == 0,
                                .payload = tuva::any_struct_t(UnreadNewsSummary{unread}),
                                .userSid = user.sid});
    }
    TUVA_TRACE(tracer(), 700) << "Sending notifications to " << notifications.size() << " users";
    // The notification center is optional, and balloons are sent without it too. If it is present
    // and fails, the exception ends the cycle before SendNewsBalloons.
    if (auto* const center = Find<INotificationCenter>())
        tuva::Check(center->SetNotifications(kIpmNews, notifications));
}

// Returns true if any user has unread news that opens by itself.
bool IpmNewsNotificationLogic::SendNewsBalloons(const std::vector<UserNews>& users) {
    TUVA_TRACE(tracer(), 700) << "Send news balloons";
    bool hasUnreadAutoOpen = false;
    for (const UserNews& user : users) {
        // Holds all unread items for the balloon, whereas `locks` holds just those not yet
        // announced. With three unread items, two of them locked by an earlier balloon, a balloon
        // about all three goes out with one lock. If all three are locked, none goes out.
        tuva::vector_t<GenericNewsItem> unread;
        TagLocks locks;
        for (const GenericNewsItem& item : user.items) {
            if (item.isRead) continue;
            // Such items go to the window queue and not into a balloon. The flag is set even if
            // OpenInWindow skips the item, because that is when the retry matters.
            if (item.isAutoOpen) {
                hasUnreadAutoOpen = true;
                OpenInWindow(item);
                continue;
            }
            string8_t tag;
            // For repeated news the tag contains how often it was read, so an item that becomes
            // unread again has a new tag and can be announced again.
            tuva::Check(user.provider->GetNewsItemTag(item, tag));
            unread.push_back(item);
            if (auto lock = tags_->TryLock(tag)) locks.push_back(std::move(lock));
        }
        // Without a new lock, there is nothing new to announce.
        if (locks.empty()) continue;
        TUVA_TRACE(tracer(), 700) << "Push unread news balloon with " << unread.size() << " news; silent: 0";
        // If SendBalloon returns without pushing, the owner dies at the end of this statement and
        // frees its tags. The same items can then be announced once notifications are allowed
        // again.
        SendBalloon(user, std::move(unread), tuva::Make<NewsBalloonOwner>(std::move(locks)).get());
    }
    return hasUnreadAutoOpen;
}

// The owner accompanies the balloon through the queue and comes back in OnBalloonPopped, which
// keeps it.
void IpmNewsNotificationLogic::SendBalloon(const UserNews& user, tuva::vector_t<GenericNewsItem> unread,
                                           tuva::IObject* owner) {
    TUVA_TRACE(tracer(), 700) << "Send unread news balloon about " << unread.size() << " news";
    // Anything other than sOk suppresses the balloon, so a failed query does as well. Testing with
    // Succeeded would let sFalse pass.
    if (Get<INewsNotifications>().ShouldShowNewsNotifications() != tuva::sOk) {
        TUVA_TRACE(tracer(), 700) << "News notifications are suppressed by product state";
        return;
    }
    // The list isn't empty here, because each lock taken by the caller belongs to an unread item.
    // SilentFlagOf recognizes exactly these two types, so a new one must be added there too.
    tuva::any_struct_t params = unread.size() == 1
                                    ? tuva::any_struct_t(NewsBalloonItem{std::move(unread.front())})
                                    : tuva::any_struct_t(NewsBalloonList{std::move(unread)});
    const Balloon balloon{.notificationId = kUnreadNews,
                          .params = std::move(params),
                          .displayType = 1,
                          .target = user.ui,
                          .toast = {.tag = ToastTagOf(user.sid), .displayMode = BalloonDisplayMode::Ghost}};
    TUVA_TRACE(tracer(), 700) << "Push news balloon for sessionId: " << user.ui
                              << " toastMode: " << static_cast<std::uint32_t>(balloon.toast.displayMode)
                              << " tag: " << balloon.toast.tag;
    tuva::Check(Get<IBalloonQueue>().PushBalloon(balloon, owner));
}

// The pause applies to all items and users together. If a cycle brings two items, the first takes
// the turn and the second returns early, to be tried again by a later cycle.
void IpmNewsNotificationLogic::OpenInWindow(const GenericNewsItem& item) {
    {
        std::scoped_lock lock(autoOpenLock_);
        const DateTime now = DateTime::Now();
        // After 59 minutes this is still early, after exactly 60 it is not. The middle test
        // handles a clock that was set back: without it the difference of the ticks could be
        // wrong, and here the pause simply counts as over.
        const bool isEarly = lastAutoOpen_.IsValid() && now >= lastAutoOpen_ &&
                             now.ticks() - lastAutoOpen_.ticks() < kAutoOpenPause;
        if (isEarly) {
            TUVA_TRACE(tracer(), 700)
                << "Skip sending auto-open news notification for now because 1 hour has not "
                   "passed since "
                << lastAutoOpen_;
            return;
        }
        // Set before the lock is released, so that a concurrent call finds the turn taken and
        // doesn't push a second item.
        lastAutoOpen_ = now;
    }
    TUVA_TRACE(tracer(), 700) << "Push unread auto open notification with contentId " << item.contentId;
    const tuva::any_struct_t data(item);
    // Replaces the item from an hour ago, which may still be waiting in a quiet mode.
    Get<IUINotificationQueue>().PushOrReplace(data, nullptr, "", UiSessionId::Any);
    // The item is already queued, so a failure of the statistics is ignored.
    std::ignore = Get<IIpmStatisticsSender>().SendForContent(
        IpmStatisticAction::ContentQueuedInNotificationQueue, data.view());
}

// --- Queries from the notification queues -------------------------------------------------------------

bool IpmNewsNotificationLogic::ShouldHold(const Balloon& balloon) {
    // Holds only news balloons marked as silent. For other balloons the flag is null and the
    // answer is false.
    const bool* const silent = SilentFlagOf(balloon);
    return silent && *silent;
}

bool IpmNewsNotificationLogic::Merge(Balloon& first, std::uint32_t, const Balloon& second) {
    // Returning false leaves the balloons separate, which is the answer for balloons that aren't
    // news and for different sessions. Otherwise the merged balloon is silent only if both were:
    // silent with not silent gives not silent, so ShouldHold lets it through.
    bool* const silent = SilentFlagOf(first);
    const bool* const other = SilentFlagOf(second);
    if (!silent || !other || first.target != second.target) return false;
    *silent = *silent && *other;
    return true;
}

// Keeps the balloon's owner, so that its news doesn't cause another one.
result_t IpmNewsNotificationLogic::OnBalloonPopped(const Balloon& balloon, tuva::IObject* owner) {
    // Other components' balloons are reported here too, and their owners must not fill up the
    // list.
    if (!SilentFlagOf(balloon)) return tuva::sOk;
    const auto* const several = balloon.params.As<NewsBalloonList>();
    TUVA_TRACE(tracer(), 700) << "Ui pop ipm balloon about " << (several ? several->items.size() : 1)
                              << " ipm news";
    return Guarded([&] {
        // Declared before the lock, hence destroyed after it. Releasing an owner may free its tag
        // locks, and that work stays outside `generalLock_`.
        tuva::InterfacePtr<tuva::IObject> oldest;  // released after unlocking
        std::scoped_lock lock(generalLock_);
        popped_.emplace_back(owner);
        // The 1001st balloon pushes out the first one, which bounds the list.
        if (popped_.size() <= kMaximumPopped) return;
        oldest = std::move(popped_.front());
        popped_.pop_front();
    });
}

result_t IpmNewsNotificationLogic::ShouldShowNotification(const UINotification& notification,
                                                          const UiState* ui,
                                                          UINotificationAction& resultAction) {
    // Show is the default, so a type that isn't handled here, a missing state or a failure during
    // the checks doesn't lose a notification.
    resultAction = UINotificationAction::Show;
    const auto* const item = notification.data.As<GenericNewsItem>();
    if (!item) {
        TUVA_TRACE(tracer(), 700) << "ShouldShowNotification: not GenericNewsItem: serid = "
                                  << static_cast<std::uint32_t>(notification.data.GetSerId())
                                  << "; resultAction = 0";
        return tuva::sOk;
    }
    if (!ui) {
        TUVA_TRACE(tracer(), 700) << "ShouldShowNotification for auto open GenericNewsItem, uiState: empty";
        TUVA_TRACE(tracer(), 700) << "ShouldShowNotification call with empty uistate value. Decide to show. "
                                     "resultAction = 0";
        return tuva::sOk;
    }
    TUVA_TRACE(tracer(), 700) << "ShouldShowNotification for auto open GenericNewsItem, uiState: guiId = "
                              << ui->guiId << ", activeWindows = " << ui->activeWindows;
    const result_t result = Guarded([&] {
        // With no active window (0) or with the dashboard among them (1 or 3) the item isn't
        // hidden. With just another window (2) it is.
        const bool isHidden = ui->activeWindows != 0 && !(ui->activeWindows & kDashboard);
        // A hidden item is dropped without reading the user's news, as IsActual isn't called then.
        if (!isHidden && IsActual(*item, ui->guiId)) return;
        resultAction = UINotificationAction::Drop;
        if (isHidden) {
            TUVA_TRACE(tracer(), 700) << "ShouldShowNotification: dashboard is not opened";
        } else {
            TUVA_TRACE(tracer(), 700)
                << "News item " << item->contentId << ", creation date: " << item->creationDate
                << " is expired. Decide to remove from queue.";
        }
        std::ignore = Get<IIpmStatisticsSender>().SendForContent(
            isHidden ? IpmStatisticAction::DashboardIsNotOpened : IpmStatisticAction::Revoked,
            notification.data.view());
    });
    TUVA_TRACE(tracer(), 700) << "ShouldShowNotification: resultAction = "
                              << static_cast<std::uint32_t>(resultAction);
    return result;
}

// Returns true also if the user's news can't be determined.
bool IpmNewsNotificationLogic::IsActual(const GenericNewsItem& item, UiSessionId ui) {
    string8_t sid;
    {
        // The map is keyed by user, so the session is searched among the values. The lock ends
        // with this block, before the provider is called.
        std::scoped_lock lock(generalLock_);
        for (const auto& [user, session] : sessions_)
            if (session == ui) sid = user;
    }
    if (!TUVA_EXPECT(tracer(), !sid.empty())) return true;
    tuva::InterfacePtr<IIpmNewsProvider> provider;
    tuva::vector_t<GenericNewsItem> news;
    if (Failed(TUVA_TRY(tracer(), Get<IIpmNewsProviderFactory>().GetIpmNewsProvider(sid, provider))) ||
        Failed(TUVA_TRY(tracer(), provider->GetNews(news))))
        return true;
    // Compares the content ID alone, so an item that was read meanwhile still counts. One that was
    // withdrawn, or that the settings now exclude, is missing from the news and is no longer
    // actual.
    return std::ranges::count(news, item.contentId, &GenericNewsItem::contentId) != 0;
}

}  // namespace

// A const object at namespace scope has internal linkage by default; `extern` lets other source
// files refer to the record. The class itself stays local to this one.
extern const LogicRegistryRecord kNewsNotificationLogic = LogicRegistryRecord::Of<IpmNewsNotificationLogic>();

}  // namespace bl::ipm
