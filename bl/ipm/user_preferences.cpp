// Stores users' marks on the vendor's news, and their settings for it.
//
// User interfaces call this as their user, but data is stored as the service.
#include "bl/ipm/user_preferences.h"

#include <set>

#include "bl/core/logic.h"
#include "bl/core/persistent_storage.h"
#include "bl/core/serialization.h"
#include "bl/ipm/news_items.h"
#include "content.h"
#include "stored_news.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/windows/token.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using tuva::DateTime;
using tuva::result_t;
using tuva::string8_t;
using tuva::windows::RevertToSelfScope;

enum class MarkKind : std::uint32_t { Read = 0, Accepted = 1, NeverShowAgain = 4 };
constexpr std::size_t kMarkKinds = 5;
constexpr std::size_t kMaximumMarks = 100;  // per list, before marks on withdrawn items are removed

using ContentIds = std::span<const string8_t>;

struct IIpmUserPreferencesAccess : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA805E6AE};
    virtual result_t GetUserSettings(std::string_view userSid, IpmNewsFlags& flags) = 0;
    virtual result_t SetUserSettings(std::string_view userSid, const IpmNewsFlags& flags) = 0;
    virtual result_t ResetUserSettings(std::string_view userSid) = 0;
    virtual result_t IsMarked(std::string_view userSid, std::string_view contentId, MarkKind kind,
                              bool& marked) = 0;
    virtual result_t GetMarkRepeatCount(std::string_view userSid, std::string_view contentId, MarkKind kind,
                                        std::uint32_t& count) = 0;
    virtual result_t GetMarkExpiration(std::string_view userSid, std::string_view contentId, MarkKind kind,
                                       DateTime& expiration) = 0;
    virtual result_t Mark(std::string_view userSid, std::string_view contentId, MarkKind kind) = 0;
    virtual result_t MarkUntil(std::string_view userSid, std::string_view contentId, MarkKind kind,
                               DateTime until) = 0;
    virtual result_t MarkAll(std::string_view userSid, ContentIds contentIds, MarkKind kind) = 0;
};

class UserPreferences final : public tuva::Implements<IIpmUserPreferences> {
public:
    UserPreferences(std::string_view userSid, IIpmUserPreferencesAccess* access)
        : userSid_(userSid), access_(access) {}

    result_t GetUserSettings(IpmNewsFlags& flags) override {
        return access_->GetUserSettings(userSid_, flags);
    }
    result_t SetUserSettings(const IpmNewsFlags& flags) override {
        return access_->SetUserSettings(userSid_, flags);
    }
    result_t ResetUserSettings() override { return access_->ResetUserSettings(userSid_); }

    result_t MarkAsRead(std::string_view id) override { return access_->Mark(userSid_, id, MarkKind::Read); }
    result_t MarkIpmContentAsReadUntil(std::string_view id, DateTime until) override {
        return access_->MarkUntil(userSid_, id, MarkKind::Read, until);
    }
    result_t IsMarkedAsRead(std::string_view id, bool& marked) override {
        return access_->IsMarked(userSid_, id, MarkKind::Read, marked);
    }
    result_t GetReadRepeatCount(std::string_view id, std::uint32_t& count) override {
        return access_->GetMarkRepeatCount(userSid_, id, MarkKind::Read, count);
    }
    result_t GetReadExpiration(std::string_view id, DateTime& expiration) override {
        return access_->GetMarkExpiration(userSid_, id, MarkKind::Read, expiration);
    }
    result_t MarkAsAccepted(std::string_view id) override {
        return access_->Mark(userSid_, id, MarkKind::Accepted);
    }
    result_t IsMarkedAsAccepted(std::string_view id, bool& marked) override {
        return access_->IsMarked(userSid_, id, MarkKind::Accepted, marked);
    }
    result_t MarkAsNeverShowAgain(std::string_view id) override {
        return access_->Mark(userSid_, id, MarkKind::NeverShowAgain);
    }
    result_t IsMarkedAsNeverShowAgain(std::string_view id, bool& marked) override {
        return access_->IsMarked(userSid_, id, MarkKind::NeverShowAgain, marked);
    }
    result_t MarkAllAsAccepted(ContentIds ids) override {
        return access_->MarkAll(userSid_, ids, MarkKind::Accepted);
    }

private:
    const string8_t userSid_;
    const tuva::InterfacePtr<IIpmUserPreferencesAccess> access_;
};

template <class User>
auto& ListOf(User& user, MarkKind kind) {
    const auto index = static_cast<std::size_t>(kind);
    tuva::Check(index < user.markLists.size());
    return user.markLists[index].contentList;
}

template <class List>
auto* FindMark(List& list, std::string_view contentId) {
    const auto mark = std::ranges::find(list, contentId, &MarkedIpmContent::contentId);
    return mark == list.end() ? nullptr : &*mark;
}

bool IsSet(const MarkedIpmContent* mark) {
    return mark && (!mark->markExpirationTime.IsValid() || mark->markExpirationTime > DateTime::Now());
}

// Returns an invalid time if no mark will expire.
DateTime FindNextExpiration(tuva::ITracer* tracer, const IpmNewsAllMarksData& data,
                            std::optional<MarkKind> kind = {}) {
    const DateTime now = DateTime::Now();
    DateTime next = DateTime::Invalid();
    for (const IpmNewsUserMarksData& user : data.usersData) {
        for (std::size_t index = 0; index < user.markLists.size(); ++index) {
            if (kind && index != static_cast<std::size_t>(*kind)) continue;
            for (const MarkedIpmContent& mark : user.markLists[index].contentList) {
                if (mark.markExpirationTime >= now) {
                    next = std::min(next, mark.markExpirationTime);
                } else {
                    TUVA_TRACE(tracer, 800) << "Skipping already expired mark at " << mark.markExpirationTime;
                }
            }
        }
    }
    return next;
}

template <class Settings>
auto* FindSettings(Settings& settings, std::string_view userSid) {
    const auto user = std::ranges::find(settings.perUserSettings, userSid, &IpmNewsUserSettings::userSid);
    return user == settings.perUserSettings.end() ? nullptr : &*user;
}

class IpmUserPreferencesPersistentStorageLogic final
    : public Logic<IpmUserPreferencesPersistentStorageLogic, ManagedByHost, Requires<IIpmService>,
                   Uses<tuva::IServiceManager>,
                   Publishes<IIpmUserPreferencesPersistentStorage, IIpmUserPreferencesSettingsInit,
                             IIpmUserPreferencesSettings, IIpmUserPreferencesAccess,
                             tuva::EventSource<tuva::ISubscriptionTo<IIpmUserPreferencesEvents>>>> {
public:
    static constexpr tuva::ClassId kClassId = kUserPreferencesClass;
    static constexpr char kName[] = "IpmUserPreferencesPersistentStorageLogic";
    using Logic::Logic;

    // --- Settings

    result_t GetUserPreferences(std::string_view userSid,
                                tuva::InterfacePtr<IIpmUserPreferences>& preferences) override {
        return Guarded([&] { preferences = tuva::Make<UserPreferences>(userSid, this); });
    }

    result_t GetSystemGlobalSettings(IpmNewsFlags& flags) override {
        std::scoped_lock lock(generalLock_);
        flags = settings_.systemGlobalSettings;
        return tuva::sOk;
    }
    result_t SetSystemGlobalSettings(const IpmNewsFlags& flags) override {
        TUVA_TRACE(tracer(), 700) << "SetSystemGlobalSettings";
        return ChangeSettings([&](IpmNewsSettings& settings) { settings.systemGlobalSettings = flags; });
    }

    result_t GetUserSettings(std::string_view userSid, IpmNewsFlags& flags) override {
        std::scoped_lock lock(generalLock_);
        const auto* const user = FindSettings(settings_, userSid);
        flags = settings_.defaultUserSettings;
        if (user) flags = user->flags;
        return tuva::sOk;
    }
    result_t SetUserSettings(std::string_view userSid, const IpmNewsFlags& flags) override {
        TUVA_TRACE(tracer(), 700) << "SetUserSettings for " << userSid;
        return ChangeSettings([&](IpmNewsSettings& settings) {
            if (auto* const user = FindSettings(settings, userSid)) {
                user->flags = flags;
            } else {
                settings.perUserSettings.push_back({string8_t(userSid), flags});
            }
        });
    }
    result_t ResetUserSettings(std::string_view userSid) override {
        TUVA_TRACE(tracer(), 700) << "ResetUserSettings for " << userSid;
        return ChangeSettings([&](IpmNewsSettings& settings) {
            std::erase_if(settings.perUserSettings,
                          [&](const IpmNewsUserSettings& user) { return user.userSid == userSid; });
        });
    }

    result_t ConstructWithSettings(const IpmNewsSettings& settings) override {
        return Keep("Construct with settings: ", settings);
    }
    result_t SetSettings(const IpmNewsSettings& settings) override {
        const result_t result = Keep("SetSettings new value: ", settings);
        if (Succeeded(result)) Events::Fire(&IIpmUserPreferencesEvents::OnIpmPreferencesChanged);
        return result;
    }
    result_t GetSettings(IpmNewsSettings& settings) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            settings = settings_;
        });
    }

    // --- Marks

    result_t IsMarked(std::string_view userSid, std::string_view contentId, MarkKind kind,
                      bool& marked) override {
        return ReadMark(userSid, contentId, kind,
                        [&](const MarkedIpmContent* mark) { marked = IsSet(mark); });
    }
    result_t GetMarkRepeatCount(std::string_view userSid, std::string_view contentId, MarkKind kind,
                                std::uint32_t& count) override {
        return ReadMark(userSid, contentId, kind,
                        [&](const MarkedIpmContent* mark) { count = mark ? mark->markRepeatCount : 0; });
    }
    result_t GetMarkExpiration(std::string_view userSid, std::string_view contentId, MarkKind kind,
                               DateTime& expiration) override {
        return ReadMark(userSid, contentId, kind, [&](const MarkedIpmContent* mark) {
            expiration = mark ? mark->markExpirationTime : DateTime();
        });
    }
    result_t GetNextMarkExpirationTime(DateTime& next) override;

    result_t Mark(std::string_view userSid, std::string_view contentId, MarkKind kind) override {
        return MarkUntil(userSid, contentId, kind, DateTime::Invalid());
    }
    result_t MarkUntil(std::string_view userSid, std::string_view contentId, MarkKind kind,
                       DateTime until) override {
        return Guarded([&] {
            const string8_t id(contentId);
            SetMarks(userSid, {&id, 1}, kind, until);
        });
    }
    result_t MarkAll(std::string_view userSid, ContentIds contentIds, MarkKind kind) override {
        return Guarded([&] { SetMarks(userSid, contentIds, kind, DateTime::Invalid()); });
    }

private:
    using Events = tuva::EventSource<tuva::ISubscriptionTo<IIpmUserPreferencesEvents>>;
    using Data = IpmNewsAllMarksData;

    result_t Keep(const char* what, const IpmNewsSettings& settings) {
        TUVA_TRACE(tracer(), 700) << what << Formatted{{&settings, &tuva::DescriptorOf<IpmNewsSettings>()}};
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            settings_ = settings;
        });
    }

    template <class Change>
    result_t ChangeSettings(Change change) {
        return Guarded([&] {
            const RevertToSelfScope asService;
            tuva::Check(
                tuva::ModifyServiceSettings<IpmNewsSettings>(Get<tuva::IServiceManager>(), kClassId, change));
        });
    }

    // Avoids copying the marks, because queries read them often. Locks the storage.
    template <class Use>
    auto ReadMarks(Use use) const {
        std::scoped_lock lock(*marks_);
        const tuva::anydescrptr_t held = marks_->Get();
        if (!held.descriptor || held.descriptor->id != Data::kSerId)
            throw tuva::CheckFailedException(
                "Got unexpected type of serializable object from persistent data");
        return use(*static_cast<const Data*>(held.object));
    }
    template <class Use>
    result_t ReadMark(std::string_view userSid, std::string_view contentId, MarkKind kind, Use use) const {
        return Guarded([&] {
            ReadMarks([&](const Data& data) {
                const auto* const user = FindUser(data, userSid);
                use(user ? FindMark(ListOf(*user, kind), contentId) : nullptr);
            });
        });
    }

    // Stores the marks as modified by `change`. On failure, throws and keeps the old marks.
    template <class Change>
    void ChangeMarks(Change change) {
        std::scoped_lock lock(*marks_);
        const Data before = ReadMarks(std::identity());
        Data after = before;
        change(after);
        const result_t stored = marks_->Set(View(after));
        if (Failed(stored)) std::ignore = marks_->Set(View(before));
        tuva::Check(stored);
    }
    static tuva::anydescrptr_t View(const Data& data) { return {&data, &tuva::DescriptorOf<Data>()}; }

    void SetMarks(std::string_view userSid, ContentIds contentIds, MarkKind kind, DateTime until);
    void RemoveOldMarks(std::string_view userSid, MarkKind kind);

    IpmNewsSettings settings_;  // guarded by `generalLock_`
    const BlPersistentStorage storage_ = tuva::Get<IBlPersistentStorage>(*context().locator);
    const tuva::InterfacePtr<IPersistentMember> marks_ =
        storage_->OpenMember("IpmUserPreferencesPersistentStorage", "MarkedIpmNews", View({}));
};

result_t IpmUserPreferencesPersistentStorageLogic::GetNextMarkExpirationTime(DateTime& next) {
    next = DateTime::Invalid();
    return Guarded([&] {
        next = ReadMarks([&](const Data& data) { return FindNextExpiration(tracer(), data); });
        TUVA_TRACE(tracer(), 700) << "Next mark expiration is at " << next;
        return next.IsValid() ? tuva::sOk : tuva::sFalse;
    });
}

void IpmUserPreferencesPersistentStorageLogic::SetMarks(std::string_view userSid, ContentIds contentIds,
                                                        MarkKind kind, DateTime until) {
    const RevertToSelfScope asService;
    std::unique_lock lock(*marks_);
    const bool areSet = ReadMarks([&](const Data& data) {
        const auto* const user = FindUser(data, userSid);
        return std::ranges::all_of(contentIds, [&](const string8_t& id) {
            return user && IsSet(FindMark(ListOf(*user, kind), id));
        });
    });
    if (areSet) return;

    std::size_t count = 0;
    ChangeMarks([&](Data& data) {
        auto* user = FindUser(data, userSid);
        if (!user)
            user = &data.usersData.emplace_back(string8_t(userSid),
                                                tuva::vector_t<MarkedIpmContentList>(kMarkKinds));
        auto& marks = ListOf(*user, kind);
        for (const string8_t& id : contentIds) {
            MarkedIpmContent* const mark = FindMark(marks, id);
            if (IsSet(mark)) continue;
            TUVA_TRACE(tracer(), 700) << "Mark contentId:" << id << " as " << static_cast<std::uint32_t>(kind)
                                      << " for user: " << userSid << " until " << until;
            if (mark) {
                ++mark->markRepeatCount;
                mark->markExpirationTime = until;
            } else {
                marks.push_back({id, until, 1});
            }
        }
        count = marks.size();
    });
    lock.unlock();

    // The marks are already stored, so a failure here is ignored.
    if (count > kMaximumMarks) std::ignore = Guarded([&] { RemoveOldMarks(userSid, kind); });
    if (kind != MarkKind::Read) return;
    Events::Fire(&IIpmUserPreferencesEvents::OnIpmPreferencesChanged);
    Events::Fire(
        &IIpmUserPreferencesEvents::OnIpmContentReadExpirationChanged,
        ReadMarks([&](const Data& data) { return FindNextExpiration(tracer(), data, MarkKind::Read); }));
}

// Removes marks on withdrawn news. Holds no lock while it calls the content service, and keeps marks that are
// set meanwhile, because their items may be newer than the returned content.
void IpmUserPreferencesPersistentStorageLogic::RemoveOldMarks(std::string_view userSid, MarkKind kind) {
    std::set<string8_t> withdrawn;
    ReadMarks([&](const Data& data) {
        for (const MarkedIpmContent& mark : ListOf(*FindUser(data, userSid), kind))
            withdrawn.insert(mark.contentId);
    });
    TUVA_TRACE(tracer(), 700) << "Remove old ipm news contentIds. There are " << withdrawn.size()
                              << " stored news contents currently";
    ContentArrayPtr contents;
    tuva::Check(Get<IIpmService>().GetCustomizableContent(NewsItem::kSerId, nullptr, contents));
    if (!contents) return;  // without content, every mark would be removed
    // An item from a container returns the container's ID. Its own ID is in the structure.
    for (const ContentPtr& item : ItemsOf(*contents)) withdrawn.erase(ContentIdOf(StructureOf(*item)));
    if (withdrawn.empty()) return;
    ChangeMarks([&](Data& data) {
        auto& marks = ListOf(*FindUser(data, userSid), kind);
        std::erase_if(marks,
                      [&](const MarkedIpmContent& mark) { return withdrawn.contains(mark.contentId); });
        TUVA_TRACE(tracer(), 700) << "There are " << marks.size() << " stored news contents after remove";
    });
}

}  // namespace

extern const LogicRegistryRecord kUserPreferences =
    LogicRegistryRecord::Of<IpmUserPreferencesPersistentStorageLogic>();

}  // namespace bl::ipm
