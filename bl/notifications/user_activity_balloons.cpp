#include <set>

#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/ui_sessions.h"
#include "elapsed.h"
#include "tuva/host/sessions.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// Calls the balloon queue under the lock, so that revocations can't overtake their balloons. This only queues
// a task.
class UserActivityBalloons final
    : public Logic<UserActivityBalloons, Requires<IBalloonQueue, pp::IUiSessionsProvider>,
                   Publishes<IUserActivityBalloons>, Listens<tuva::ISessionChangeEvent, IUiSessionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xA3C67580};
    static constexpr char kName[] = "UserActivityBalloons";

    explicit UserActivityBalloons(Context context) : Logic(std::move(context)) {
        tuva::Check(Subscribe<IUiSessionEvents>());
        std::ignore = Subscribe<tuva::ISessionChangeEvent>();
    }

    result_t PublishBalloon(std::uint32_t notificationId, const tuva::any_struct_t& params,
                            std::string_view tag, std::uint32_t displayType) override {
        return Change([&] {
            held_.push_back(
                {{notificationId, params, displayType, UiSessionId::Invalid, {tuva::string8_t(tag)}},
                 tuva::DateTime::Now()});
        });
    }
    result_t RevokeByTag(std::string_view tag) override {
        if (tag.empty()) return tuva::sOk;
        return Guarded([&] {
            auto& queue = Get<IBalloonQueue>();
            std::scoped_lock lock(generalLock_);
            std::erase_if(held_, [&](const Held& held) { return held.balloon.toast.tag == tag; });
            return queue.RemoveByToastTag(tag);
        });
    }

    result_t OnSessionChange(std::uint8_t code, std::uint64_t session) override {
        return Change([&] {
            if (code == tuva::kSessionLock) locked_.insert(session);
            // A new session may get the number of one that ended while locked.
            if (code == tuva::kSessionUnlock || code == tuva::kSessionLogon) locked_.erase(session);
        });
    }
    result_t OnUiConnected(const UiSessionInfo&) override {
        return Change([] {});
    }
    result_t OnUiDisconnected(const UiSessionInfo&) override { return tuva::sOk; }

private:
    struct Held {
        Balloon balloon;
        tuva::DateTime published;
    };

    // Runs the action, then sends the held balloons if a user is present.
    template <class Action>
    result_t Change(Action action) {
        return Guarded([&] {
            auto& queue = Get<IBalloonQueue>();
            auto& sessions = Get<pp::IUiSessionsProvider>();
            std::scoped_lock lock(generalLock_);
            action();
            std::erase_if(held_, [](const Held& held) {
                return MillisecondsSince(held.published) > held.balloon.toast.timeToLive;
            });
            if (!held_.empty() && IsUserActive(sessions)) PushAll(queue);
        });
    }

    bool IsUserActive(pp::IUiSessionsProvider& provider) const {
        tuva::vector_t<UiSessionInfo> sessions;
        tuva::Check(provider.GetUiSessions(sessions));
        return std::ranges::any_of(sessions, [this](const UiSessionInfo& ui) {
            const std::uint32_t session = WindowsSessionOf(ui.guiId);
            return !locked_.contains(session) && tuva::windows::IsSessionActive(session);
        });
    }

    void PushAll(IBalloonQueue& queue) {
        for (auto& [balloon, published] : std::exchange(held_, {})) {
            std::uint64_t& life = balloon.toast.timeToLive;
            life -= std::min(life, MillisecondsSince(published));
            tuva::Check(queue.PushBalloon(balloon, nullptr));
        }
    }

    std::vector<Held> held_;
    std::set<std::uint64_t> locked_;  // Windows sessions
};

}  // namespace

extern const LogicRegistryRecord kUserActivityBalloons = LogicRegistryRecord::Of<UserActivityBalloons>();

}  // namespace bl::notifications
