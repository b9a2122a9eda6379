// The setup of a new version, and the checks of program files that the product needs before starting it.
#include "host/process/package.h"

#include <algorithm>
#include <fstream>

#include "host/console/console.h"
#include "host/process/require.h"
#include "host/updater/publisher.h"
#include "module_info.h"
#include "setup_program.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"

namespace host::setup {
namespace {

// Expects at least three arguments: the word "make", the file and the version. Settings follow
// from the fourth on, and a repeated one replaces the earlier value.
void MakeSetup(Console& console, Arguments arguments) {
    constexpr std::string_view kSettings[] = {"name", kStatus, kProxy, kDrivers, kWizard, kResult, kDies};
    winapi::ImageFile image{.version = arguments[2], .values = {{kProductName, "Vesp"}}};
    for (const std::string& word : arguments.subspan(3)) {
        // Splits at the first "=", so a value may contain more of them: "proxy=anna:a=b" sets
        // `proxy` to "anna:a=b". A word without "=" is refused below.
        const std::size_t border = word.find('=');
        const std::string name = word.substr(0, border);
        Require(border != word.npos && std::ranges::count(kSettings, name),
                "unknown setting \"" + word + "\"; \"help setup\" lists the settings");
        // "name" replaces the default product name "Vesp"; other settings keep their own name as
        // the key, where the setup program looks them up.
        image.values[name == "name" ? kProductName : name] = word.substr(border + 1);
    }
    // The image must be complete by now, because the signature is made over its finished bytes.
    const std::string bytes = updater::SignImage(winapi::MakeImageFile(image));
    std::ofstream file(arguments[1], std::ios::binary | std::ios::trunc);
    file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // Closing writes out what is still buffered, so a failed write may show only after this.
    file.close();
    Require(file.good(), arguments[1] + " can't be written");
    console.Say("The setup is in " + arguments[1] + ".");
}

constexpr Command kCommands[] = {
    {"setup", "make FILE VERSION [SETTING...]",
     "Create the setup of a new version in a file on this computer", MakeSetup,
     "The setup is signed with the publisher's key and replaces no files. A SETTING is NAME=VALUE:\n"
     "  name=TEXT            product that the setup installs    drivers=yes        the service installs "
     "drivers\n"
     "  status=NUMBER        status of the download             wizard=install     the user accepts the "
     "version\n"
     "  proxy=NAME:PASSWORD  proxy login that the setup needs   dies=early|late    the setup crashes\n"
     "  result=NUMBER        error category of the result"},
};

}  // namespace

// `extern` is needed because a constant at namespace scope is otherwise visible only in its own
// source file. `install` puts `RunSetup` behind the setup's path, so that starting that program on
// the machine runs it.
extern const Package kPackage{
    .install = [] { winapi::Machine::Current().processes().AddProgram(kSetupProgram, RunSetup); },
    .serve = [](Host& host) { host.Serve<ModuleInfo>(); },
    .subject = "New versions",
    .commands = kCommands,
};

}  // namespace host::setup
