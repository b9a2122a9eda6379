// The files of the user interface, their lock, and the state of their updates.
#include "host/process/package.h"

#include "bl/core/persistent_param.h"
#include "bl/core/reboot_manager.h"
#include "bl/updatable_ui/ui_update_state.h"
#include "host/console/console.h"
#include "host/process/installation.h"
#include "host/updatable_ui/product_modules_locks.h"
#include "tuva/printable_name.h"

namespace host::updatable_ui {
namespace {

using namespace bl::updatable_ui;
using product_platform::IRebootManagerEvents;

constexpr char kMainPage[] = "<!doctype html>\n<title>Norvane VPN</title>\n<h1>Your VPN</h1>\n";

std::string_view Describe(UiUpdateContentState state) {
    switch (state) {
        case UiUpdateContentState::Idle:
            return "no update";
        case UiUpdateContentState::Downloading:
            return "is being downloaded";
        case UiUpdateContentState::WaitingRestart:
            return "waits for a restart of the user interface";
        case UiUpdateContentState::RollbackWaitingRestart:
            return "is rolled back when the user interface restarts";
        case UiUpdateContentState::RollbackWaitingReboot:
            return "is rolled back at the next reboot";
        case UiUpdateContentState::Applied:
            return "is applied";
    }
    return "unknown";
}

std::string DescribeUpdate(Console& console) {
    const auto storage = tuva::TryGet<product_platform::IBlPersistentStorage>(*console.host.locator);
    if (!storage) return {};
    const UiUpdateState record = product_platform::PersistentParam<UiUpdateState>(
        *storage, {UiUpdateState::kSection, UiUpdateState::kValue});
    const std::string state(Describe(UiUpdateContentState{record.contentState}));
    return record.contentId.empty() ? state : "update " + tuva::PrintableName(record.contentId) + " " + state;
}

struct RestartTeller final : tuva::Implements<IRebootManagerEvents> {
    explicit RestartTeller(std::shared_ptr<Voice> voice) : voice(std::move(voice)) {}
    // The value only says whether the updater or an update of the user interface changed the files.
    tuva::result_t OnRebootManagerEvent(std::uint32_t) override {
        return voice->Show(
                   "The user interface needs a restart because its files have changed (ui off, ui on)."),
               tuva::sOk;
    }
    const std::shared_ptr<Voice> voice;
};

void AddWindow(Console& console) {
    console.ui.AddWindow([&console](auto) -> std::shared_ptr<void> {
        const auto source =
            tuva::Get<product_platform::IRebootManagerEventsSubscription>(*console.host.locator);
        const auto teller = tuva::Make<RestartTeller>(console.voice);
        tuva::Check(source->Subscribe(teller.get()));
        return {nullptr, [=](void*) { std::ignore = source->Unsubscribe(teller.get()); }};
    });
}

constexpr StatusLine kStatus[] = {{"UI files", DescribeUpdate, 201}};

}  // namespace

extern const Package kPackage{
    .install = [] { InstallFile(kProductFolder, u"UI\\main.html", kMainPage); },
    .serve = [](Host& host) { host.Serve<ProductModulesLocks>(); },
    .beforeStop = [](Host& host) { host.Get<ProductModulesLocks>().Close(); },
    .status = kStatus,
    .openConsole = AddWindow,
};

}  // namespace host::updatable_ui
