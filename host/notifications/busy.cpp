// A command that tells the product when not to disturb the user, as the user interface would.
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_sessions.h"
#include "host/console/console.h"
#include "host/process/require.h"

namespace host::notifications {
namespace {

using namespace product_platform;

void TellWhatTheUserDoes(Console& console, Arguments arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    tuva::vector_t<UiSessionInfo> uis;
    Require(tuva::Get<pp::IUiSessionsProvider>(product)->GetUiSessions(uis));
    Require(!uis.empty(), "this command needs the user interface; \"ui on\" starts it");
    const auto activities = tuva::Get<IUserActivities>(product);
    for (const UiSessionInfo& ui : uis) {
        Require(activities->UpdateImportantActivity(ui.guiId, ActivityKind::Game, arguments[0] == "game"));
        Require(activities->SetFullScreenState(ui.guiId, arguments[0] == "fullscreen"));
    }
    console.Say(arguments[0] == "off" ? "The product may disturb the user."
                                      : "The product won't disturb the user.");
}

}  // namespace

extern const Command kBusy{"busy", "game|fullscreen|off", "Set what the user is busy with",
                           TellWhatTheUserDoes,
                           "Balloons wait until \"busy off\", except ghosts and forced ones."};

}  // namespace host::notifications
