// The setup of a new version, and the services that the product needs before it runs one.
#include "host/process/package.h"

#include "host/process/host.h"
#include "module_info.h"
#include "runs.h"
#include "setup_program.h"
#include "winapi/machine.h"

namespace host::setup {
namespace {

constexpr Command kCommands[] = {
    {"setup", "make FILE VERSION [SETTING...]",
     "makes the setup of a new version, in a file of this computer", MakeSetup,
     "It is signed with the publisher's key, and replaces nothing. Settings are NAME=VALUE:\n"
     "  name=TEXT            the product that it installs       drivers=yes        the service installs "
     "drivers\n"
     "  status=NUMBER        its answer to a download           wizard=install     the user wants the "
     "version\n"
     "  proxy=NAME:PASSWORD  the login without which it fails   dies=early|late    it breaks off\n"
     "  result=NUMBER        the error category at its end"},
    {"setup", "fetch URL [install]", "has the product fetch a setup, check it and run it", FetchSetup,
     "One that is there and signed is not fetched again, whatever the URL."},
};

}  // namespace

extern const Package kPackage{
    .install = [] { winapi::Machine::Current().processes().AddProgram(kSetupProgram, RunSetup); },
    .serve = [](Host& host) { host.Serve<ModuleInfo>(); },
    .beforeStop = EndRuns,
    .subject = "Updates",
    .commands = kCommands,
};

}  // namespace host::setup
