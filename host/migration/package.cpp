// Upgrades, and the export, import and reset of settings.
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

// Ids are stored, so the hash (FNV-1a over the units) must never change.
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
    Require(value == "on" || value == "off", "write on or off");
    host.Get<SelfDefence>().SetAvailable(value == "on");
}

// As the user has left it. Without settings it stays on.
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
            "a whole path is needed, such as C:\\Users\\User\\Desktop\\my.cfg");
    return path;
}

void Export(Console& console, Arguments arguments) {
    const tuva::string16_t path = PathOf(arguments);
    const tuva::result_t result = AsUserInterface(
        console, [&](Control& control) { return control.ExportSettings(path.c_str(), nullptr); });
    Require(result != tuva::eUnexpected, "that file is the product's own");
    Require(result != product_platform::PasswordProtectionDisabled,
            "the product doesn't know its user interface");
    Require(result);
    console.Say("The settings are exported.");
}

void Import(Console& console, Arguments arguments) {
    const tuva::string16_t path = PathOf(arguments);
    const tuva::result_t result =
        AsUserInterface(console, [&](Control& control) { return control.ImportSettings(path.c_str()); });
    // A document without our nodes gives the codes of a missing file.
    const bool foreign = IsMissing(result) && tuva::filesystem::IsExists(path) == tuva::sOk;
    const bool noXml = result == tuva::eInvalidArgument || result == tuva::eExceptionHasNoResultCode;
    Require(!foreign && !noXml, "that is no settings file");
    Require(Succeeded(result), DescribeFailure(result));
    console.Say("The settings are imported.");
}

void Reset(Console& console, Arguments) {
    Require(AsUserInterface(console, &Control::ResetToDefault));
    console.Say("The settings are as after the installation.");
}

void Upgrade(Console& console, Arguments arguments) {
    const std::string version = arguments.empty() ? "21.25" : arguments[0];
    const auto numbers = tuva::text::Split(version, ".");
    const auto isNumber = [](std::string_view text) {
        return !text.empty() && text.size() <= 3 && text.find_first_not_of("0123456789") == text.npos;
    };
    Require(numbers.size() == 2 && std::ranges::all_of(numbers, isNumber), "a version is like 21.25");
    RequestUpgrade(version);
    Require(console.host.serviceControl->RestartService());
}

constexpr Option kOptions[] = {
    {"SelfDefence", "on|off", "whether the product's own files are protected", SetSelfDefence},
};

constexpr Command kCommands[] = {
    {"settings", "export FILE", "writes the settings into a file of the machine", Export,
     "Such as C:\\Users\\User\\Desktop\\my.cfg. It holds no passwords and no stored data.", kMayPrompt},
    {"settings", "import FILE", "takes them from such a file", Import,
     "The product's password stays; that of a proxy has to be entered again.", kMayPrompt},
    {"settings", "reset", "gives them their defaults", Reset, "The product's password stays.", kMayPrompt},
    {"upgrade", "[VERSION]", "installs the product over what it has stored", Upgrade,
     "The service starts again with nothing, and its upgraders take the old data over.\n"
     "VERSION is that of the old settings, 21.25 unless given; those before 18.0 are too old."},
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
