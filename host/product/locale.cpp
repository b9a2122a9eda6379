/*
 * Provides two console commands: one shows or changes the product's language, the other lists the
 * Start menu's shortcuts with their targets. A change goes to the product's locale service, and
 * the language is then read back, so the console prints what is in effect and not what was typed.
 * Failures leave the commands as exceptions with a text for the user.
 */
#include <algorithm>

#include "bl/product/product_locale.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "winapi/machine.h"
#include "winapi/machine/shell.h"
#include "winapi/shell.h"

namespace host::product {
namespace {

// Turns the list from the environment into readable text: "en-US;de;fr" becomes "en-US, de, fr".
std::string Languages(Host& host) {
    const tuva::string8_t list = tuva::GetEnvironmentString(host.environment.get(), "LocalizationList");
    std::string names;
    for (const std::string_view name : tuva::text::Split(list, ";"))
        names.append(names.empty() ? "" : ", ").append(name);
    return names;
}

void RunLocale(Console& console, Arguments arguments) {
    tuva::IServiceLocator& locator = *console.host.locator;
    if (!arguments.empty()) {
        const tuva::result_t result = tuva::Get<IProductLocaleControl>(locator)->SetLocale(arguments[0]);
        // Checked before Require, which would report an unknown language as a failure to save.
        if (result == tuva::eUnexpected)
            throw std::runtime_error("unknown language \"" + arguments[0] + "\"; the choices are " +
                                     Languages(console.host));
        Require(result, "this change can't be saved");
    }
    console.Say("The product's language is " + tuva::Get<IProductLocale>(locator)->GetLocale() + ".");
}

void ListShortcuts(Console& console, Arguments) {
    namespace fs = tuva::filesystem;
    std::vector<tuva::string16_t> paths;
    // This is the folder for all users, where Install puts its links.
    Require(fs::CollectFiles(nullptr, fs::GetFolderPath(winapi::CSIDL_COMMON_PROGRAMS), paths),
            "the Start menu can't be read");
    // Sorts by full path, so the output doesn't depend on the order in which the files were found.
    std::ranges::sort(paths);
    for (const tuva::string16_t& path : paths) {
        // Files that can't be read as shortcuts are left out of the list.
        if (const auto shortcut = winapi::ReadShortcut(winapi::Machine::Current().files(), path))
            console.Say(
                tuva::text::Utf16ToUtf8(std::u16string(fs::GetFileName(path)) + u" -> " + shortcut->target));
    }
}

}  // namespace

// A const object is local to its file by default; extern lets package.cpp refer to it.
extern const Command kLocale{"locale", "[LANGUAGE]", "Show or set the product's language", RunLocale,
                             "The languages are en-US, de, and fr."};
extern const Command kShortcuts{"shortcuts", "", "List the entries of the Start menu", ListShortcuts,
                                "Their names are in the product's language."};

}  // namespace host::product
