// Provides the vendor's news to each Windows user, according to their settings and marks.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/ipm/news.h"
#include "bl/ipm/user_preferences.h"
#include "bl/statistics/ipm_statistics.h"
#include "content.h"
#include "stored_news.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using statistics::IIpmStatistics;
using statistics::IIpmStatisticsSender;
using statistics::IpmStatisticAction;
using statistics::IpmStatisticPlace;
using tuva::DateTime;
using tuva::result_t;
using tuva::string8_t;
using tuva::datetime::FormatIso8601;

constexpr std::uint32_t kTryRepeatNews = 0xFD651DAD;

// The vendor's item with one user's data.
class NewsContent final : public tuva::Implements<IContent> {
public:
    // Both parts are fixed from here on, so the methods need no lock.
    NewsContent(ContentPtr original, GenericNewsItem item)
        : original_(std::move(original)), item_(std::move(item)) {}

    result_t GetId(tuva::Guid& id) override { return original_->GetId(id); }
    result_t GetSerId(tuva::SerId& type) override { return original_->GetSerId(type); }
    // This is the state kept by the original. The user's own mark is `isRead` in the item that
    // GetContent returns.
    result_t GetReadState(std::uint32_t& state) override { return original_->GetReadState(state); }
    result_t GetContent(tuva::any_struct_t& content) override {
        // Returns a copy of the user's item in place of the original content, so the caller sees
        // this user's read mark and dates.
        return tuva::Guarded(tuva::ModuleTracer(), [&] { content = tuva::any_struct_t(item_); });
    }
    result_t GetContentCacheFolder(tuva::string16_t& folder) override {
        return original_->GetContentCacheFolder(folder);
    }
    std::uint32_t IsNotDefaultContent() override { return original_->IsNotDefaultContent(); }

private:
    const ContentPtr original_;
    const GenericNewsItem item_;
};

// Everything the logic needs to know about the user of a call. The provider owns it and passes it
// to each method, so one logic serves all users.
struct User {
    string8_t sid;
    tuva::InterfacePtr<tuva::ITracer> tracer;
    tuva::InterfacePtr<IIpmUserPreferences> preferences;
};
// Keeps the original beside the user's item because GetNewsContents needs both. GetNews of the
// provider passes on just the item.
struct News {
    ContentPtr original;
    GenericNewsItem item;
};

// Combines the content service with each user's preferences. GetIpmNewsProvider creates a small
// object per caller that leads back to GetNews, GetTag and MarkAsRead here. Changes of content or
// preferences, and the expiry of read marks, end in OnNewsChanged, upon which listeners are
// expected to read the news again. ArmRepeatSchedule keeps one schedule for the next read mark
// that expires.
class IpmNewsProviderLogic final
    : public Logic<IpmNewsProviderLogic, ManagedByHost,
                   Requires<IScheduler, IIpmService, IIpmStatistics, IIpmStatisticsSender,
                            IIpmRepeatableContentMarker, IIpmUserPreferencesPersistentStorage>,
                   Publishes<IIpmNewsProviderFactory,
                             tuva::EventSource<tuva::ISubscriptionTo<IIpmNewsProviderEvents>>>,
                   Listens<IContentUpdatesEvents>, Follows<IIpmUserPreferencesEvents>,
                   CreatedBy<IStartupDelayedEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x9F312C64};
    static constexpr char kName[] = "IpmNewsProviderLogic";

    using Logic::Logic;

    result_t GetIpmNewsProvider(std::string_view userSid,
                                tuva::InterfacePtr<IIpmNewsProvider>& provider) override;

    std::vector<News> GetNews(const User& user);
    string8_t GetTag(const User& user, const GenericNewsItem& item);
    void MarkAsRead(const User& user, const GenericNewsItem& item);

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            IIpmService& service = Get<IIpmService>();
            // Stores the subscription together with the method that ends it.
            tuva::Check(KeepSubscription<IContentUpdatesEvents>(
                service.SubscribeToContentUpdates(NewsItem::kSerId, nullptr, SinkOf<IContentUpdatesEvents>()),
                service, &IIpmService::UnsubscribeFromContentUpdates));
            // Announces the news that was there before the subscription, for which no update event
            // would come.
            TellLater();
        });
    }
    result_t OnContentUpdated(tuva::SerId, IContentArray*) override {
        TUVA_TRACE(tracer(), 700) << "OnContentUpdated";
        return Guarded([&] {
            // Persistent, so from the first update on, and after restarts too, GetNews replaces
            // the vendor's dates by the time of arrival.
            newsArrivedAfterInstall_ = true;
            TellLater();
        });
    }
    result_t OnIpmPreferencesChanged() override {
        TUVA_TRACE(tracer(), 700) << "OnIpmPreferencesChanged";
        return Guarded([&] { TellLater(); });
    }
    result_t OnIpmContentReadExpirationChanged(DateTime next) override {
        TUVA_TRACE(tracer(), 700) << "OnIpmContentReadExpirationChanged -- next expiration " << next;
        // The time in the event is just traced. ArmRepeatSchedule queries it again under its lock,
        // so events that arrive out of order don't matter.
        return Guarded([&] { ArmRepeatSchedule(); });
    }
    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kTryRepeatNews) return tuva::sOk;
        return Guarded([&] {
            // Rearming removes and adds the very schedule that is firing, so it is left to a task
            // and doesn't run inside the scheduler's callback.
            PushTask([this] { ArmRepeatSchedule(); });
            TellLater();
        });
    }

private:
    using Events = tuva::EventSource<tuva::ISubscriptionTo<IIpmNewsProviderEvents>>;

    // Listeners react by reading the news through this object. Firing from a task keeps that work
    // out of the callbacks that report a change.
    void TellLater() {
        PushTask([this] { Events::Fire(&IIpmNewsProviderEvents::OnNewsChanged); });
    }
    void ArmRepeatSchedule();

    bool IsWanted(tuva::ITracer* tracer, const NewsItem& item, const IpmNewsFlags& system,
                  const IpmNewsFlags& user, bool accepted);
    void DateByArrival(const User& user, std::vector<News>& news);

    PersistentParam<bool> newsArrivedAfterInstall_{*this, "IpmNewsArrivedAfterInstall"};
    // Holds the arrival times for all users in one value. It also serves as the lock for changing
    // them, see DateByArrival.
    PersistentParam<NewsAvailability> availability_{*this, "NewsAvailability"};
};

// --- One user's news ----------------------------------------------------------------------------------

// User interfaces call this as their user, but data is stored as the service.
class IpmNewsProvider final : public tuva::Implements<IIpmNewsProvider> {
public:
    IpmNewsProvider(IpmNewsProviderLogic& logic, User user)
        : logic_(logic), held_(static_cast<ILogic*>(&logic)), user_(std::move(user)) {}

    result_t GetNews(tuva::vector_t<GenericNewsItem>& news) override {
        return Serve([&] {
            // The result is complete before the caller's list is touched, so a failure leaves that
            // list unchanged.
            std::vector<News> found = logic_.GetNews(user_);
            news.clear();
            news.reserve(found.size());
            for (News& one : found) news.push_back(std::move(one.item));
        });
    }
    result_t GetNewsItemTag(const GenericNewsItem& item, string8_t& tag) override {
        return Serve([&] { tag = logic_.GetTag(user_, item); });
    }
    result_t MarkNewsItemAsRead(const GenericNewsItem& item) override {
        return Serve([&] { logic_.MarkAsRead(user_, item); });
    }
    result_t GetNewsContents(tuva::InterfacePtr<IContentArray>& contents) override {
        return Serve([&] {
            std::vector<ContentPtr> items;
            // The temporary list lives until the loop ends, so the parts of each element can be
            // moved out of it.
            for (News& one : logic_.GetNews(user_))
                items.push_back(tuva::Make<NewsContent>(std::move(one.original), std::move(one.item)));
            contents = MakeContentArray(std::move(items));
        });
    }

private:
    template <class Action>
    result_t Serve(Action action) {
        // The guard encloses the scope, so exceptions become result codes and the switch of
        // identity ends before the caller continues, even if the action throws.
        return tuva::Guarded(user_.tracer.get(), [&] {
            const tuva::windows::RevertToSelfScope asService;
            action();
        });
    }

    IpmNewsProviderLogic& logic_;
    // Keeps the logic alive as long as a caller holds this provider, because `logic_` is a plain
    // reference.
    const tuva::InterfacePtr<ILogic> held_;
    const User user_;
};

result_t IpmNewsProviderLogic::GetIpmNewsProvider(std::string_view userSid,
                                                  tuva::InterfacePtr<IIpmNewsProvider>& provider) {
    return Guarded([&] {
        User user{string8_t(userSid), tuva::MakeComponentTracer(*context().locator, "IpmNewsProvider"), {}};
        // Fetched before the provider is created, so a failure leaves the output argument
        // untouched.
        tuva::Check(
            Get<IIpmUserPreferencesPersistentStorage>().GetUserPreferences(userSid, user.preferences));
        provider = tuva::Make<IpmNewsProvider>(std::ref(*this), std::move(user));
    });
}

// Reads the settings once, then filters the content item by item and adds the user's marks. Items
// that pass for the first time are marked as accepted, which influences later calls through
// IsWanted. Failures are thrown, and the provider's Serve turns them into results.
std::vector<News> IpmNewsProviderLogic::GetNews(const User& user) {
    TUVA_TRACE(user.tracer.get(), 700) << "GetNews for user " << user.sid;
    ContentArrayPtr contents;
    tuva::Check(Get<IIpmService>().GetCustomizableContent(NewsItem::kSerId, nullptr, contents));
    // A null array counts as no news.
    const std::vector<ContentPtr> items = contents ? ItemsOf(*contents) : std::vector<ContentPtr>();
    TUVA_TRACE(user.tracer.get(), 700) << "There are total " << items.size() << " simple news";

    IpmNewsFlags systemFlags, userFlags;
    tuva::Check(Get<IIpmUserPreferencesPersistentStorage>().GetSystemGlobalSettings(systemFlags));
    tuva::Check(user.preferences->GetUserSettings(userFlags));

    std::vector<News> news;
    std::vector<string8_t> accepted;
    for (const ContentPtr& original : items) {
        const tuva::any_struct_t structure = StructureOf(*original);
        const auto& item = tuva::Cast<NewsItem>(structure);
        bool wasAccepted = false, isRead = false;
        // Must be known before IsWanted, which lets accepted items stay. The read mark is queried
        // only for items that remain.
        tuva::Check(user.preferences->IsMarkedAsAccepted(item.contentId, wasAccepted));
        if (!IsWanted(user.tracer.get(), item, systemFlags, userFlags, wasAccepted)) continue;
        tuva::Check(user.preferences->IsMarkedAsRead(item.contentId, isRead));
        // Collected to be stored in one call after the loop.
        if (!wasAccepted) accepted.push_back(item.contentId);
        news.push_back({original,
                        {item.contentId,
                         item.attribute,
                         item.repeatPeriod,
                         item.repeatCount,
                         item.severity,
                         item.text1,
                         item.text2,
                         {},
                         item.text3,
                         item.creationDate,
                         item.isAutoOpen,
                         isRead}});
    }
    // Return the news even if marking it as accepted fails.
    if (!accepted.empty()) std::ignore = user.preferences->MarkAllAsAccepted(accepted);
    // Until the first content update, items keep the date given by the vendor.
    if (newsArrivedAfterInstall_) DateByArrival(user, news);
    return news;
}

// News that the user has already received stays, whatever the settings, unless it opens by itself.
bool IpmNewsProviderLogic::IsWanted(tuva::ITracer* tracer, const NewsItem& item, const IpmNewsFlags& system,
                                    const IpmNewsFlags& user, bool accepted) {
    TUVA_TRACE(tracer, 700) << "Process ipm::NewsItem with content id: " << item.contentId
                            << " item.ignoreUserSettings: " << item.ignoreUserSettings
                            << " systemGlobalSettings.enableNews: " << system.enableNews
                            << " systemGlobalSettings.enableSimpleNews: " << system.enableSimpleNews
                            << " userSettings.enableNews: " << user.enableNews
                            << " userSettings.enableSimpleNews: " << user.enableSimpleNews
                            << " item was previously accepted: " << accepted
                            << " isAutoOpen: " << item.isAutoOpen << " severity: " << item.severity;
    // An accepted item stays even after the user turns news off. An item that opens by itself has
    // to pass the settings each time, accepted or not, unless it ignores them.
    if (item.ignoreUserSettings || (accepted && !item.isAutoOpen)) return true;
    // The system's and the user's switch must both be on, for news in general and then for simple
    // news.
    const bool enabled = system.enableNews && user.enableNews;
    if (enabled && system.enableSimpleNews && user.enableSimpleNews) return true;
    // A refusal is reported only if news as a whole is off. An item refused just because of
    // `enableSimpleNews` sends no statistics.
    if (!enabled)
        std::ignore = Get<IIpmStatisticsSender>().Send(IpmStatisticPlace::ProductWindow,
                                                       IpmStatisticAction::DeclinedNews, item.contentId);
    return false;
}

// Dates each item by when the user first received it.
void IpmNewsProviderLogic::DateByArrival(const User& user, std::vector<News>& news) {
    // The value contains all users, so the lock lasts from reading to storing. Otherwise two calls
    // for different users could overwrite each other's entries.
    std::scoped_lock lock(availability_);
    // Works on a copy, so an exception on the way leaves the stored value as it was.
    NewsAvailability stored = availability_;
    auto* ofUser = FindUser(stored, user.sid);
    // The pointer leads into `stored`, so no user may be added after this line: growing the list
    // could move the entries.
    if (!ofUser) ofUser = &stored.usersData.emplace_back(user.sid, tuva::vector_t<NewsAvailabilityData>());
    auto& known = ofUser->newsAvailabilityData;
    // Clears the marks, sets them for items that are still in the news, and then erases the rest.
    // With A and B known and B and C in the news, B keeps its time, C gets the current one and A
    // goes.
    for (NewsAvailabilityData& entry : known) entry.isActual = false;
    for (News& one : news) {
        auto entry = std::ranges::find(known, one.item.contentId, &NewsAvailabilityData::contentId);
        // insert can move the elements, so the iterator it returns must replace the old one.
        if (entry == known.end()) entry = known.insert(entry, {false, one.item.contentId, DateTime::Now()});
        entry->isActual = true;
        // The "Z" marks the time as UTC.
        one.item.creationDate =
            FormatIso8601(tuva::datetime::ToSystemTime(entry->availabilityTimestamp)) + "Z";
    }
    // Keeps the stored data from growing with withdrawn items. One that comes back later is dated
    // anew.
    std::erase_if(known, [](const NewsAvailabilityData& entry) { return !entry.isActual; });
    // While the product is stopping, content is unavailable, so keep the known items.
    if (!IsStopping()) std::ignore = availability_.Set(stored);
}

// Identifies one showing of an item to one user. Item "n1" for user "S" gives "n1#S"; if it
// repeats and was read twice, "n1#S#2". Each further reading thus yields a new tag, which lets the
// balloon logic announce the item again.
string8_t IpmNewsProviderLogic::GetTag(const User& user, const GenericNewsItem& item) {
    string8_t tag = item.contentId + "#" + user.sid;
    // An item repeats only if it has both a period and a count.
    if (item.repeatPeriod == 0 || item.repeatCount == 0) return tag;
    std::uint32_t timesRead = 0;
    tuva::Check(user.preferences->GetReadRepeatCount(item.contentId, timesRead));
    return tag + "#" + tuva::ToString(timesRead);
}

void IpmNewsProviderLogic::MarkAsRead(const User& user, const GenericNewsItem& item) {
    DateTime next;
    // A failure is thrown here, so the statistics below cover only items that were really marked.
    tuva::Check(Get<IIpmRepeatableContentMarker>().MarkItemAsRead(item, user.sid, next));
    // Without a next time the item won't come back as unread, which is reported separately from
    // the reading itself.
    if (!next.IsValid())
        std::ignore = Get<IIpmStatisticsSender>().Send(IpmStatisticPlace::ProductWindow,
                                                       IpmStatisticAction::MaxRepeatCount, item.contentId);
    std::ignore = Get<IIpmStatistics>().SendContentRead({item.contentId});
}

// --- Repeated news ------------------------------------------------------------------------------------

// Locked from the query to the use of its result, so that an older result can't replace a newer one. Neither
// the preferences nor the scheduler calls back meanwhile.
void IpmNewsProviderLogic::ArmRepeatSchedule() {
    std::scoped_lock lock(generalLock_);
    DateTime next;
    tuva::Check(Get<IIpmUserPreferencesPersistentStorage>().GetNextMarkExpirationTime(next));
    TUVA_TRACE(tracer(), 700) << "Try repeat news notifications, next repeat at " << next;
    // The result is ignored because there may be no schedule yet. Removing comes before the test
    // below, so an outdated schedule disappears even when no mark is left to expire.
    std::ignore = Get<IScheduler>().Remove(kTryRepeatNews);
    if (!next.IsValid()) return;
    // The query still returns a mark that expires right now, so wait at least a second before the next query.
    const DateTime soon(DateTime::Now().ticks() + DateTime::kPerSecond);
    // If the mark expires at 10:00:00 and it is 10:00:00 now, the schedule starts at 10:00:01; a
    // mark that expires at noon starts it at noon. OnScheduledEvent then announces the news and
    // arms the schedule for the next mark.
    tuva::Check(Get<IScheduler>().Add(Schedule(kTryRepeatNews, "product_platform.bl.TryRepeatNewsSchedule")
                                          .StartAt(std::max(next, soon))
                                          .MakePersistent()));
}

}  // namespace

extern const LogicRegistryRecord kNewsProvider = LogicRegistryRecord::Of<IpmNewsProviderLogic>();

}  // namespace bl::ipm
