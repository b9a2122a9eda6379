#include "commands.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "bl/patches/msp_watcher.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_history.h"
#include "host/framework/files.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/updater/publisher.h"
#include "installation.h"
#include "source.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "updater.h"
#include "winapi/installer_patches.h"

namespace host::updater {
namespace {

using namespace product_platform;
using tuva::string16_t;

// --- publish

constexpr std::string_view kActions[] = {"restart_gui", "restart_service", "restart_service_silent",
                                         "restart_os"};

template <class Names>
void RequireKnown(const std::string& name, const char* kind, const Names& names) {
    std::string known;
    for (const auto& each : names) {
        if (tuva::text::EqualsIgnoreCase(name, each)) return;
        known.append(known.empty() ? "" : ", ").append(each);
    }
    throw std::runtime_error("unknown " + std::string(kind) + " " + name + "; the choices are " + known);
}

void PublishFile(Console& console, Arguments arguments) {
    UpdateCategories categories;
    Require(tuva::Get<IUpdateCategoriesProvider>(*console.host.locator)
                ->GetCategories(categories_suite::All, categories),
            "the list of components can't be read");
    std::vector<std::string> components;
    for (const string16_t& category : categories) components.push_back(Narrow(category));
    RequireKnown(arguments[0], "component", components);
    for (const std::string& action : arguments.subspan(2)) RequireKnown(action, "action", kActions);

    const std::filesystem::path path = arguments[1];
    std::ifstream content(path, std::ios::binary);
    Require(content.is_open(), arguments[1] + " can't be opened");
    Offer(console, Wide(arguments[0]),
          {.name = Wide(path.filename().string()), .actions = Wide(Join(arguments.subspan(2)))}, content);
}

// Publishing a sequence again must offer the same patch.
string16_t PatchCodeOf(std::string_view sequence) {
    Sha256 hash;
    hash.Add(sequence);
    return Wide(tuva::FormatGuidBraced(tuva::ParseGuidHexText(Wide(hash.Finish().substr(0, 32)))));
}

void PublishPatch(Console& console, Arguments arguments) {
    const std::string& sequence = arguments[1];
    Require(std::ranges::all_of(tuva::text::Split(sequence, "."),
                                [](std::string_view part) {
                                    return !part.empty() && part.find_first_not_of("0123456789") == part.npos;
                                }),
            "expected numbers separated by dots, such as 1.0.1");
    const std::string package =
        winapi::MakePatchPackage({std::u16string(PatchCodeOf(sequence)),
                                  {{kPatchFamily, kProductCode, std::u16string(Wide(sequence))}}});
    std::istringstream content(arguments.size() > 2 ? package : SignImage(package));
    Offer(console, kPatchComponent, {.name = Wide("patch-" + sequence + ".msp"), .folder = Folder::Patches},
          content);
}

// --- updates

Lines DescribeIdentity(Host& host) {
    const auto identity = AskForIdentity(host);
    return {"application ID " + std::to_string(identity.applicationId) + ", build " + BuildOf(identity) +
            ", installation " + std::string(tuva::FormatGuid(identity.installationId))};
}

Lines DescribeSources(Host& host) {
    ost::UpdaterTaskSettings task;
    Require(ost_tuva::OstrelErrorToTuvaResult(host.framework->taskManager().GetProfileInfo("Updater", task)));
    Lines lines;
    for (const Source& source : ListSources(task, *host.locator)) lines.push_back(Narrow(source.ShownName()));
    return lines;
}

Lines DescribeHistory(Host& host) {
    bool updated = false;
    Require(tuva::Get<IUpdateHistoryFlag>(*host.locator)->WasUpdatedSinceInstall(updated));
    return {updated ? "updated since the installation" : "not updated since the installation"};
}

Lines DescribePatchStatus(Host& host) {
    constexpr const char* kWords[] = {"nothing to report", "patches installed", "installation failed",
                                      "installed, restart required", "installed, reboot required"};
    PatchInstallationStatus status{};
    Require(tuva::Get<IMspWatcher>(*host.locator)->GetPatchInstallationStatus(status));
    const auto number = static_cast<std::size_t>(status);
    return {number < std::size(kWords) ? kWords[number] : "status " + std::to_string(number)};
}

std::optional<winapi::PatchPackage> LoadPackage(const string16_t& path) {
    tuva::string8_t bytes;
    return Succeeded(LoadFile(path, bytes)) ? winapi::ReadPatchPackage(bytes) : std::nullopt;
}

std::string NameOf(const std::optional<winapi::PatchPackage>& package, std::u16string_view otherwise) {
    return Narrow(package && !package->rows.empty() ? package->rows.front().sequence : otherwise);
}

std::vector<std::u16string> ListInstalledPatches() {
    std::vector<std::u16string> codes;
    for (;;) {
        char16_t code[winapi::kInstallerCodeSize];
        winapi::DWORD size = 0;
        const winapi::UINT error = winapi::MsiEnumPatchesW(kProductCode, codes.size(), code, nullptr, &size);
        if (error == winapi::ERROR_NO_MORE_ITEMS) return codes;
        Require(tuva::windows::ResultCodeFromSystemError(error), "the installed patches can't be listed");
        codes.emplace_back(code);
    }
}

std::optional<winapi::PatchPackage> LoadInstalledPackage(const std::u16string& code) {
    char16_t path[260];
    winapi::DWORD size = std::size(path);
    const winapi::UINT error = winapi::MsiGetPatchInfoW(code.c_str(), u"LocalPackage", path, &size);
    return error ? std::nullopt : LoadPackage(path);
}

// Lists the installed patches, then the other patches that updates have delivered.
Lines DescribePatches(Host& host) {
    Lines lines;
    const std::vector<std::u16string> installed = ListInstalledPatches();
    for (const std::u16string& code : installed)
        lines.push_back(NameOf(LoadInstalledPackage(code), code) + " is installed");

    const string16_t folder = tuva::GetEnvironmentString(host.environment.get(), u"%PatchFolder%");
    tuva::filesystem::FindHandle search;
    tuva::result_t step = search.FindFirst(folder);
    for (; step == tuva::sOk; step = search.FindNext()) {
        const string16_t name = search.GetFileName();
        if (!tuva::filesystem::MatchPathWithMask(name, u"*.msp")) continue;
        const auto package = LoadPackage(PathWithin(folder, name));
        const auto isIt = [&](const std::u16string& code) {
            return package && package->revision.starts_with(code);
        };
        if (std::ranges::none_of(installed, isIt))
            lines.push_back(NameOf(package, name) + " isn't installed");
    }
    Require(step, "the patch folder can't be read");
    return lines;
}

constexpr struct {
    std::string_view label;
    Lines (*describe)(Host& host);
} kSections[] = {
    {"Identity", DescribeIdentity},   {"Source", DescribeSources},      {"History", DescribeHistory},
    {"Patches", DescribePatchStatus}, {"Patch", DescribePatches},       {"Last run", DescribeLastRun},
    {"Next run", DescribeNextRun},    {"Automatic", DescribeAutomatic}, {"Filter", DescribeFilters},
};

void SayUpdates(Console& console, Arguments) {
    constexpr std::size_t kColumn = 11;
    for (const auto& [label, describe] : kSections)
        for (const std::string& line : describe(console.host))
            console.Say(std::string(label).append(":").append(kColumn - label.size(), ' ') + line);
}

}  // namespace

void Offer(Console& console, std::u16string_view component, const UpdateFile& file, std::istream& content) {
    Publish(component, file, content);
    UsePublishedFolder(console.host);
    console.Say(Narrow(file.name) + " of " + Narrow(component) + " is published in " +
                Narrow(kPublishedFolder) + ".");
}

extern const Command kUpdates{"updates", "", "Show the sources, the schedule, and the results of updates",
                              SayUpdates, "\"task Updater start\" updates at once."};
extern const Command kPublishPatch{
    "publish", "patch SEQUENCE [unsigned]", "Offer a patch to the updater", PublishPatch,
    "Example: \"publish patch 1.0.1\". The product downloads unsigned patches but never installs them."};
extern const Command kPublishFile{
    "publish", "COMPONENT FILE [ACTIONS...]", "Offer a file from this computer to the updater", PublishFile,
    "The file is copied to a signed folder on the machine. The updater reads this folder first, and\n"
    "copies the file to the bases. ACTIONS say what must restart afterwards: restart_gui, restart_service,\n"
    "restart_service_silent, or restart_os."};

}  // namespace host::updater
