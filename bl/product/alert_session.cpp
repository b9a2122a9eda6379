#include "alert_session.h"

#include "tuva/windows/sessions.h"
#include "winapi/sessions.h"

namespace bl::product {
namespace {

using namespace tuva::windows;
using product_platform::UiSessionInfo;

constexpr std::uint32_t kNoSession = 0xFFFFFFFF;

bool HasAdministrator(std::uint32_t session) {
    AccessToken user;
    return tuva::Succeeded(GetSessionUserToken(session, user)) &&
           IsSystemServiceOrAdministrator(user) == tuva::sOk;
}

std::uint32_t SessionOf(const UiSessionInfo& ui) {
    return WindowsSessionOf(ui.guiId);
}

}  // namespace

ost::GuiId ChooseAlertSession(pp::IUiSessionsProvider& provider, tuva::ITracer* tracer) {
    TUVA_TRACE(tracer, 700) << "Selecting session for Ostrel alert";
    const std::uint32_t console = winapi::WTSGetActiveConsoleSessionId();
    if (console == kNoSession) {
        TUVA_TRACE(tracer, 700) << "Console terminal session not found, error " << 1;
    } else if (IsSessionActive(console) && HasAdministrator(console)) {
        TUVA_TRACE(tracer, 700) << "Found suitable active admin session " << console;
        return console;
    }

    tuva::vector_t<UiSessionInfo> active;
    std::ignore = provider.GetUiSessions(active);
    std::erase_if(active, [](const UiSessionInfo& ui) { return !IsSessionActive(SessionOf(ui)); });
    for (const UiSessionInfo& ui : active) {
        if (!HasAdministrator(SessionOf(ui))) continue;
        TUVA_TRACE(tracer, 700) << "Found suitable active admin session " << SessionOf(ui);
        return static_cast<ost::GuiId>(ui.guiId);
    }
    TUVA_TRACE(tracer, 700) << "Active admin session not found, searching for active terminal session";
    if (!active.empty()) {
        TUVA_TRACE(tracer, 700) << "Found suitable active session " << SessionOf(active.front());
        return static_cast<ost::GuiId>(active.front().guiId);
    }
    TUVA_TRACE(tracer, 700) << "No active sessions found, routing to all sessions";
    return ost::kAllGuis;
}

}  // namespace bl::product
