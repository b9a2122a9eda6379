// Upgrades, and the export, import, and reset of settings.
#include "host/process/package.h"

#include "host/console/console.h"
#include "host/framework/files.h"
#include "host/migration/self_defence.h"
#include "host/process/access_point.h"
#include "host/process/require.h"
#include "old_installation.h"
#include "ostrel/records/hips.h"
#include "persistent_data.h"
#include "settings_control.h"
#include "settings_importer.h"
#include "tuva/host/application_ids.h"
#include "tuva/host/traffic_settings.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "upgrade.h"

namespace host::migration {
namespace {

// IDs are stored, so the hash (FNV-1a over the lowercase units) must never change.
class ApplicationIdCalculator final : public tuva::Implements<tuva::IApplicationIdCalculator> {
public:
    tuva::result_t CalculateId(std::u16string_view name, std::uint64_t& id) override {
        std::uint64_t hash = 0xCBF29CE484222325;
        for (const char16_t unit : name) hash = (hash ^ tuva::text::ToLower(unit)) * 0x100000001B3;
        id = hash | ost::HipsApplication::kCalculated;
        return tuva::sOk;
    }
    tuva::result_t Reset() override { return tuva::sOk; }
};

void Serve(Host& host) {
    host.Serve<ApplicationIdCalculator>();
    host.Serve<SelfDefence>();
    host.Serve<SettingsControl>();
    host.Serve<SettingsImporter>();
    host.Serve<PersistentDataImporter>();
    PrepareUpgrade(host);
}

void SetSelfDefence(Host& host, std::string_view value) {
    Require(value == "on" || value == "off", "expected on or off");
    host.Get<SelfDefence>().SetAvailable(value == "on");
}

// Restores the user's choice. Without settings, the protection stays on.
void RestoreSelfDefence(Host& host) {
    bool changed;
    std::ignore = host.Get<SelfDefence>().FollowSettings(false, changed);
}

using Control = product_platform::ISecuredSettingsControl;

tuva::result_t AsUserInterface(Console& console, const std::function<tuva::result_t(Control&)>& call) {
    tuva::result_t result = tuva::eUnexpected;
    console.ui.Call([&](auto&) {
        tuva::InterfacePtr<Control> control;
        Require(AccessPoint(console.host).OpenSettings(control));
        result = call(*control);
    });
    return result;
}

tuva::string16_t PathOf(Arguments arguments) {
    tuva::string16_t path;
    Require(Succeeded(tuva::text::Utf8ToUtf16(arguments[1], path)) && tuva::filesystem::IsAbsolute(path),
            "expected a full path, such as C:\\Users\\User\\Desktop\\my.cfg");
    return path;
}

void Export(Console& console, Arguments arguments) {
    const tuva::string16_t path = PathOf(arguments);
    const tuva::result_t result = AsUserInterface(
        console, [&](Control& control) { return control.ExportSettings(path.c_str(), nullptr); });
    Require(result != tuva::eUnexpected, "this file belongs to the product");
    Require(result != product_platform::PasswordProtectionDisabled,
            "the product doesn't accept the user interface");
    Require(result);
    console.Say("The settings are exported.");
}

void Import(Console& console, Arguments arguments) {
    const tuva::string16_t path = PathOf(arguments);
    const tuva::result_t result =
        AsUserInterface(console, [&](Control& control) { return control.ImportSettings(path.c_str()); });
    // XML without our nodes gives the same codes as a missing file.
    const bool foreign = IsMissing(result) && tuva::filesystem::IsExists(path) == tuva::sOk;
    const bool noXml = result == tuva::eInvalidArgument || result == tuva::eExceptionHasNoResultCode;
    Require(!foreign && !noXml, "this isn't a settings file");
    Require(Succeeded(result), DescribeFailure(result));
    console.Say("The settings are imported.");
}

void Reset(Console& console, Arguments) {
    Require(AsUserInterface(console, &Control::ResetToDefault));
    console.Say("The settings have their defaults again. The password is unchanged.");
}

void Upgrade(Console& console, Arguments arguments) {
    const std::string version = arguments.empty() ? "21.25" : arguments[0];
    const auto numbers = tuva::text::Split(version, ".");
    const auto isNumber = [](std::string_view text) {
        return !text.empty() && text.size() <= 3 && text.find_first_not_of("0123456789") == text.npos;
    };
    Require(numbers.size() == 2 && std::ranges::all_of(numbers, isNumber),
            "expected a version such as 21.25");
    RequestUpgrade(version);
    Require(console.host.serviceControl->RestartService());
}

constexpr Option kOptions[] = {
    {"SelfDefence", "on|off", "Set whether the product can protect its own files", SetSelfDefence},
};

constexpr Command kCommands[] = {
    {"settings", "export FILE", "Export the settings to a file on the machine", Export,
     "Example: \"settings export C:\\Users\\User\\Desktop\\my.cfg\". The file contains no passwords and no "
     "stored data.",
     kMayPrompt},
    {"settings", "import FILE", "Import the settings from a file on the machine", Import,
     "The product's password is unchanged. The password of a proxy must be entered again.", kMayPrompt},
    {"settings", "reset", "Reset the settings to their defaults", Reset,
     "The product's password is unchanged.", kMayPrompt},
    {"upgrade", "[VERSION]", "Upgrade the product from an older version", Upgrade,
     "The service restarts without data, and its upgraders migrate the old data.\nVERSION is the version of "
     "the old settings; the default is 21.25. Settings before 18.0 are too old."},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::TrustedUrlsSettings, tuva::TrafficProcessingSettings,
                              tuva::TrustedApplicationsSettings>,
    .install = MakeRoomForUpgrade,
    .serve = Serve,
    .options = kOptions,
    .beforeStart = RestoreSelfDefence,
    .subject = "Settings",
    .commands = kCommands,
};

}  // namespace host::migration
