#include <algorithm>

#include "bl/core/logic.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/remote_api.h"
#include "tuva/windows/process.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;

using Subscription = tuva::ISubscriptionTo<IUiSessionEvents>;

// Returns an empty text if the session has no user, or the user is unknown.
tuva::string8_t GetSessionUserSid(std::uint32_t session) {
    tuva::windows::AccessToken user;
    tuva::security::PrincipalId sid;
    tuva::string8_t text;
    if (Failed(tuva::windows::GetSessionUserToken(session, user)) || Failed(user.GetUserSid(sid)) ||
        Failed(tuva::security::SidToString(sid, text)))
        text.clear();
    return text;
}

class UiSessionsProvider final
    : public Logic<UiSessionsProvider, Requires<IOstRemoteApi>,
                   Publishes<pp::IUiSessionsProvider, tuva::EventSource<Subscription>>> {
public:
    static constexpr tuva::ClassId kClassId{0x1D1D6868};
    static constexpr char kName[] = "UiSessionsProvider";

    explicit UiSessionsProvider(Context context) : Logic(std::move(context)) {
        AddConnection(ListenToGuis(
            GetWeakSelf(), [this] { return &Get<IOstRemoteApi>(); },
            [this](std::uint32_t pid, bool connected) {
                connected ? OnConnected(pid) : OnDisconnected(pid);
            }));
    }

    tuva::result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& sessions) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            sessions = sessions_;
        });
    }

private:
    using EventSource = tuva::EventSource<Subscription>;

    void OnConnected(std::uint32_t process) {
        std::uint32_t session;
        if (const auto result = tuva::windows::GetSessionIdByPid(process, session); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "UI " << process << " has no session, err = " << result;
            return;
        }
        const UiSessionInfo ui{process, MakeUiSessionId(session, process), GetSessionUserSid(session)};
        {
            std::scoped_lock lock(generalLock_);
            if (FindProcess(process) != sessions_.end()) return;
            sessions_.push_back(ui);
        }
        TUVA_TRACE(tracer(), 700) << "UI " << process << " connected in session " << session;
        EventSource::Fire(&IUiSessionEvents::OnUiConnected, ui);
    }

    void OnDisconnected(std::uint32_t process) {
        UiSessionInfo ui;
        {
            std::scoped_lock lock(generalLock_);
            const auto found = FindProcess(process);
            if (found == sessions_.end()) return;
            ui = std::move(*found);
            sessions_.erase(found);
        }
        TUVA_TRACE(tracer(), 700) << "UI " << process << " disconnected";
        EventSource::Fire(&IUiSessionEvents::OnUiDisconnected, ui);
    }

    tuva::vector_t<UiSessionInfo>::iterator FindProcess(std::uint32_t process) {
        return std::ranges::find(sessions_, process, &UiSessionInfo::uiProcessId);
    }

    tuva::vector_t<UiSessionInfo> sessions_;  // in order of connection
};

}  // namespace

extern const LogicRegistryRecord kUiSessionsProvider = LogicRegistryRecord::Of<UiSessionsProvider>();

}  // namespace bl::notifications
