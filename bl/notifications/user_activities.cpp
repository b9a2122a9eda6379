#include <algorithm>
#include <set>

#include "bl/core/logic.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_sessions.h"
#include "tuva/host/sessions.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

class UserActivities final : public Logic<UserActivities, Publishes<tuva::EventSource<IUserActivities>>,
                                          Serves<IFullScreenStateInfo>, Follows<IUiSessionEvents>,
                                          Listens<tuva::ISessionChangeEvent>, Fires<IFullScreenStateEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x24CE22BA};
    static constexpr char kName[] = "UserActivities";

    explicit UserActivities(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<tuva::ISessionChangeEvent>();
    }

    result_t UpdateImportantActivity(UiSessionId session, ActivityKind kind, bool active) override {
        if (session == UiSessionId::Invalid) return tuva::eInvalidArgument;
        return Change([&] {
            if (active) return activities_.emplace(session, kind).second;
            return std::erase_if(activities_, [&](const Activity& activity) {
                       return activity.second == kind &&
                              (session == UiSessionId::Any || activity.first == session);
                   }) != 0;
        });
    }
    bool HasImportantActivity(UiSessionId session) override {
        return HasActivity([&](const Activity& activity) { return IsIn(activity, session); });
    }
    bool HasImportantActivity(UiSessionId session, ActivityKind kind) override {
        return HasActivity(
            [&](const Activity& activity) { return activity.second == kind && IsIn(activity, session); });
    }

    result_t SetFullScreenState(UiSessionId ui, bool fullScreen) override {
        if (ui == UiSessionId::Invalid || ui == UiSessionId::Any) return tuva::eInvalidArgument;
        return Guarded([&] {
            ChangeFullScreen(ui, fullScreen);
            TellFullScreen();
        });
    }
    result_t GetFullScreenState(bool& fullScreen) override {
        fullScreen = IsFullScreen();
        return tuva::sOk;
    }

    result_t OnUiConnected(const UiSessionInfo&) override { return tuva::sOk; }
    result_t OnUiDisconnected(const UiSessionInfo& ui) override {
        if (ChangeFullScreen(ui.guiId, false)) TellFullScreen();
        return Change([&] {
            return std::erase_if(activities_,
                                 [&](const Activity& activity) { return activity.first == ui.guiId; }) != 0;
        });
    }

    // Another user may be at the screen now.
    result_t OnSessionChange(std::uint8_t, std::uint64_t) override {
        return Guarded([&] {
            if (!GetFullScreenUis().empty()) TellFullScreen();
        });
    }

private:
    using Activity = std::pair<UiSessionId, ActivityKind>;

    // Activities count for the user's whole session, whichever process reports them.
    static bool IsIn(const Activity& activity, UiSessionId session) {
        return session == UiSessionId::Any || activity.first == UiSessionId::Any ||
               WindowsSessionOf(activity.first) == WindowsSessionOf(session);
    }

    template <class Matches>
    bool HasActivity(Matches matches) {
        std::scoped_lock lock(generalLock_);
        return std::ranges::any_of(activities_, matches);
    }

    // `action` returns whether it changed something. If so, notifies subscribers.
    template <class Action>
    result_t Change(Action action) {
        return Guarded([&] {
            {
                std::scoped_lock lock(generalLock_);
                if (!action()) return;
            }
            tuva::EventSource<IUserActivities>::Fire(&IActivitiesSink::OnActivitiesChanged);
        });
    }

    // Returns whether the state of this user interface has changed.
    bool ChangeFullScreen(UiSessionId ui, bool fullScreen) {
        std::scoped_lock lock(generalLock_);
        return fullScreen ? fullScreenUis_.insert(ui).second : fullScreenUis_.erase(ui) != 0;
    }
    std::set<UiSessionId> GetFullScreenUis() {
        std::scoped_lock lock(generalLock_);
        return fullScreenUis_;
    }
    bool IsFullScreen() {
        return std::ranges::any_of(GetFullScreenUis(), [](UiSessionId ui) {
            return tuva::windows::IsSessionActive(WindowsSessionOf(ui));
        });
    }
    // Subscribers keep the last value, but the event of a later change may overtake this one.
    void TellFullScreen() {
        bool told;
        do {
            told = IsFullScreen();
            Logic::Fire(&IFullScreenStateEvent::OnFullScreenState, told);
        } while (told != IsFullScreen());
    }

    std::set<Activity> activities_;
    std::set<UiSessionId> fullScreenUis_;
};

}  // namespace

extern const LogicRegistryRecord kUserActivities = LogicRegistryRecord::Of<UserActivities>();

}  // namespace bl::notifications
