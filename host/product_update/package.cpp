// Commands for updates to new versions, and the questions that the user interface asks about them.
#include "host/process/package.h"

#include "bl/core/persistent_param.h"
#include "bl/product_update/campaign_config.h"
#include "bl/product_update/error_report.h"
#include "bl/product_update/product_update.h"
#include "bl/product_update/state.h"
#include "bl/product_update/version_update_switch.h"
#include "host/console/console.h"
#include "host/framework/files.h"
#include "host/notifications/balloons.h"
#include "host/process/installation.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/security/approval.h"
#include "tuva/command_line.h"
#include "tuva/guid.h"
#include "tuva/host/json.h"
#include "tuva/printable_name.h"
#include "tuva/windows/sessions.h"
#include "winapi/processes.h"
#include "winapi/sessions.h"

namespace host::product_update {
namespace {

using namespace bl::product_update;
using enum ProductUpdateState;
using tuva::result_t;

constexpr std::chrono::seconds kPatience{10};

std::string WordResult(const UpdateFinished& result) {
    return result.errorCategory == 0 ? "succeeded"
                                     : "failed: error category " + std::to_string(result.errorCategory);
}

std::string WordState(ProductUpdateState state) {
    switch (state) {
        case WaitForNewVersion:
            return "The product is up to date, as far as it knows.";
        case WaitFirstNtfSchedule:
        case CheckNeedStartDownloadImmediately:
            return "The download starts later.";
        case WaitStartDownload:
            return "The download waits for a free connection and enough disk space.";
        case DownloadDistrSilent:
            return "The setup is being downloaded.";
        case WaitReloadDistrSchedule:
            return "The download failed. The product tries again later.";
        case WaitShowNewVersion:
        case ShowNewVersion:
            return "The product is asking the user.";
        case WaitRemindLaterSchedule:
            return "The product asks the user again later.";
        case WaitConflictTasks:
        case WaitSbsEnabled:
            return "The setup starts as soon as nothing prevents it.";
        case WaitStartInstall:
            return "The setup starts after the next reboot at the latest.";
        case WaitSilentInstRes:
        case WaitInteractInstRes:
            return "The setup was started.";
        case Stage1Finished:
            return "The setup is finished. The machine needs a reboot.";
        case Stage1Failed:
        case Stage1FailedWaitSbs:
            return "Only the user can start the setup now.";
        case Disabled:
            return "Updates to new versions are off.";
        default:
            return "The product is stopping.";
    }
}

template <class T>
T Stored(Console& console, product_platform::PersistentName name) {
    const auto storage = OfProduct<product_platform::IBlPersistentStorage>(console.host);
    return product_platform::PersistentParam<T>(*storage, name).Get();
}

void SayState(Console& console, Arguments) {
    console.host.Settle(kPatience);  // a setup may be in progress
    const auto version = Stored<tuva::string16_t>(console, {"ProductUpdate", "NewVersion"});
    console.Say(WordState(Stored<ProductUpdateState>(console, {"ProductUpdate", "State"})));
    console.Say(version.empty() ? "No new version is offered."
                                : "Version " + tuva::PrintableName(version) + " is offered.");
    std::uint32_t category = 0;
    tuva::DateTime time;
    if (OfProduct<IProductUpdate>(console.host)->GetLastUpdateResult(category, time) == tuva::sOk)
        console.Say("The last setup " + WordResult({category}) + ".");
}

void Switch(Console& console, Arguments arguments) {
    const bool on = arguments[0] == "on";
    if (!on) RequireApproval(console, huxwend_common::secure_desktop_request_reason::ChangeSettings);
    Require(OfProduct<IVersionUpdateSwitch>(console.host)->SetVersionUpdateEnabled(on));
}

void Offer(Console& console, Arguments arguments) {
    const ipm::VerCheck announcement{.contentId = tuva::FormatGuid(tuva::NewGuid()),
                                     .newVersion = Wide(arguments[1]),
                                     .distributiveUrl = Wide(arguments[2]),
                                     .newProductNameInternal = u"Vesp"};  // matches "setup make"
    TfuUpdatableConfig config;
    config.campaign.push_back({.vercheck = announcement});
    const tuva::string8_t json = tuva::WriteObjectAsJson(
        *console.host.locator, {&config, &tuva::DescriptorOf<TfuUpdatableConfig>()}, true);
    Require(SaveFile(tuva::string16_t(PathIn(kDataFolder, u"tfucfg.xms")), json));
}

std::uint32_t StartAsUser(const tuva::string16_t& path, std::u16string_view arguments) {
    tuva::windows::AccessToken user;
    Require(tuva::windows::GetSessionUserToken(winapi::WTSGetActiveConsoleSessionId(), user),
            "no user is logged on");
    tuva::string16_t line = tuva::BuildCommandLine(path).append(arguments);
    const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
    winapi::PROCESS_INFORMATION started{};
    if (!winapi::CreateProcessAsUserW(user.get(), path.c_str(), line.data(), nullptr, nullptr, winapi::FALSE,
                                      0, nullptr, nullptr, &startup, &started))
        Require(tuva::windows::ResultCodeFromLastError(), "the setup can't be started");
    const tuva::windows::Handle process(started.hProcess), thread(started.hThread);
    return started.dwProcessId;
}

// Installs the offered version, like the button in the product's window.
void Install(Console& console, Arguments) {
    console.host.Settle(kPatience);
    const auto update = OfProduct<IProductUpdate>(console.host);
    bool isOffered = false;
    Require(update->IsNewVersionAvailable(isOffered));
    const bool isAnnounced = !Stored<tuva::string16_t>(console, {"ProductUpdate", "NewVersion"}).empty(),
               isDownloaded = Stored<bool>(console, {"ProductUpdate", "IsDistributiveDownloaded"});
    Require(isOffered || !isAnnounced || isDownloaded, "the new version isn't downloaded yet");
    Require(isOffered, "there is no new version to install");
    const result_t pressed = update->OnUiButton(UiButton::ProblemListUpdate);
    Require(pressed);
    if (pressed == tuva::sFalse) {
        console.Say("The setup file is missing. The product downloads it again and then asks the user.");
        console.host.Settle(kPatience);
        return;
    }
    const bool isOem = !Stored<tuva::string8_t>(console, {"ProductUpdate", "OemContentCachedEtag"}).empty();
    tuva::string16_t path, arguments;
    Require(update->GetSetupCommandLine(isOem ? SetupStart::OemScenario : SetupStart::Interactive, path,
                                        arguments));
    Require(update->OnSetupStarted(StartAsUser(path, arguments)));
    console.host.Settle(kPatience);
}

void Answer(Console& console, Arguments arguments) {
    constexpr std::uint32_t kWaitsForAnswer = 4;
    console.host.Settle(kPatience);  // the question may be about to appear
    Require(Stored<std::uint32_t>(console, {"ErrorReport", "State"}) == kWaitsForAnswer,
            "no question about sending logs is pending");
    const auto report = OfProduct<IErrorReport>(console.host);
    Require(arguments[0] == "send" ? report->Send() : report->Cancel());
}

// The part of the user interface that updates require.
class Window final : public tuva::Implements<IProductUpdateEvents, IErrorReportEvents> {
public:
    explicit Window(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    result_t OnErrorReportCreated(ErrorReportType type, std::u16string_view) override {
        voice_->Show(type == ErrorReportType::Update
                         ? "The product couldn't be updated. May it send the logs? (newversion send|cancel)"
                         : "The previous version couldn't be removed. May the product send the log? "
                           "(newversion send|cancel)");
        return tuva::sOk;
    }

private:
    const std::shared_ptr<Voice> voice_;
};

// Subscribes the window until the result is destroyed.
template <class E>
std::shared_ptr<void> Subscribe(Host& host, tuva::InterfacePtr<Window> window) {
    const auto source = tuva::Get<tuva::ISubscriptionTo<E>>(*host.locator);
    tuva::Check(source->Subscribe(window.get()));
    return {nullptr, [source, window](void*) { std::ignore = source->Unsubscribe(window.get()); }};
}

void AddWindow(Console& console) {
    console.Get<Balloons>().Describe<UpdateFinished>(WordResult);
    console.ui.AddWindow([&console](product_platform::UiSessionId) {
        const auto window = tuva::Make<Window>(console.voice);
        return std::make_shared<std::array<std::shared_ptr<void>, 2>>(
            std::array{Subscribe<IErrorReportEvents>(console.host, window),
                       Subscribe<IProductUpdateEvents>(console.host, window)});
    });
}

constexpr Command kCommands[] = {
    {"newversion", "", "Show the status of the update to a new version", SayState},
    {"newversion", "on|off", "Turn updates to new versions on or off", Switch,
     "Patches are installed either way.", kMayPrompt},
    {"newversion", "offer VERSION URL", "Offer a new version, as the vendor would", Offer,
     "The product reads the offer at the end of the updater's next run (\"task Updater start\").\n"
     "The offer is in tfucfg.xms in the product's data folder, as JSON with or without gzip compression."},
    {"newversion", "install", "Install the offered version, as the user would", Install},
    {"newversion", "send|cancel", "Answer the question about sending installation logs", Answer},
};

}  // namespace

extern const Package kPackage{
    .subject = "New versions",
    .commands = kCommands,
    .openConsole = AddWindow,
};

}  // namespace host::product_update
