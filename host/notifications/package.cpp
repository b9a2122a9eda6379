#include "host/process/package.h"

#include "host/console/console.h"
#include "host/notifications/balloons.h"
#include "host/notifications/question_window.h"

namespace host::notifications {

extern const Command kBalloon, kSilent, kBusy, kNotifications, kAsk, kAnswer, kRefuse;
void DefineSettings(Host& host);
void DescribePlainQuestion(Console& console);

namespace {

void AddWindows(Console& console) {
    console.ui.services->AddAll(tuva::InterfacePtr(&console.Get<QuestionWindow>()));
    console.ui.AddWindow(
        [&console](product_platform::UiSessionId ui) { return console.Get<Balloons>().ShowFor(ui); });
    console.ui.AddWindow(
        [&console](product_platform::UiSessionId ui) { return console.Get<Balloons>().ShowInWindowFor(ui); });
    DescribePlainQuestion(console);
}

const Command kCommands[] = {kBalloon, kSilent, kBusy, kNotifications, kAsk, kAnswer, kRefuse};

}  // namespace

extern const Package kPackage{
    .defineSettings = DefineSettings,
    .subject = "Notifications",
    .commands = kCommands,
    .openConsole = AddWindows,
};

}  // namespace host::notifications
