// Starts programs in their users' sessions.
#include "tuva/exception.h"
#include "tuva/windows/environment_block.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/os_info.h"
#include "tuva/windows/sessions.h"
#include "tuva/windows/user_process.h"
#include "ui_clients.h"
#include "winapi/known_folders.h"
#include "winapi/processes.h"
#include "winapi/time.h"

namespace bl::bridge {
namespace {

using namespace winapi;
using tuva::result_t;
using tuva::string16_t;
using tuva::windows::EnvironmentBlock;
using tuva::windows::Handle;

constexpr DWORD ERROR_PIPE_NOT_CONNECTED = 233;  // the session isn't ready yet

// Starting a process as a user takes a primary token, so one is made from the session's token.
// Failure throws.
Handle GetSessionTokenWithCorrectedPermissions(tuva::ITracer* tracer,
                                               const tuva::windows::AccessToken& session) {
    TUVA_TRACE(tracer, 700) << "GetSessionTokenWithCorrectedPermissions started";
    Handle token;
    tuva::Check(
        tuva::windows::ResultCodeFromSystemError(tuva::windows::MakePrimaryToken(session.get(), token)));
    return token;
}

// Returns the flag that keeps the program out of the service's job, if there is one.
DWORD GetBreakawayFlag(tuva::ITracer* tracer) {
    BOOL inJob = FALSE;
    // The empty handle asks about any job, not a certain one. If the query itself fails, the
    // program is started without the flag.
    if (!IsProcessInJob(GetCurrentProcess(), {}, &inJob) || !inJob) return 0;
    TUVA_TRACE(tracer, 600) << "External job presence detected";
    return CREATE_BREAKAWAY_FROM_JOB;
}

// The user's variables must not redirect the user interface to other folders or code.
void CorrectFolders(EnvironmentBlock& environment) {
    tuva::sys_info::OsInfo system;
    tuva::Check(GetOsInfo(system));
    // Anything that isn't x86 or ARM counts as 64-bit.
    const bool is64 =
        system.architecture != tuva::sys_info::kX86 && system.architecture != tuva::sys_info::kArm;
    // Gives the folder for 32-bit and for 64-bit systems. On a 32-bit system "programfiles(x86)"
    // gets the plain program folder, as there is no separate one.
    const struct {
        GUID folder, folderOn64;
        std::initializer_list<const char16_t*> names;
    } kFolders[] = {
        {FOLDERID_ProgramFiles, FOLDERID_ProgramFiles, {u"programfiles"}},
        {FOLDERID_ProgramFiles, FOLDERID_ProgramFilesX86, {u"programfiles(x86)"}},
        {FOLDERID_ProgramData, FOLDERID_ProgramData, {u"programdata", u"allusersprofile"}},
        {FOLDERID_Windows, FOLDERID_Windows, {u"systemroot", u"sysroot", u"windir"}},
        {FOLDERID_System, FOLDERID_System, {u"systemdir", u"sysdir"}},
        {FOLDERID_System, FOLDERID_SystemX86, {u"systemdirx86", u"sysdirx86"}},
    };
    for (const auto& [folder, folderOn64, names] : kFolders) {
        const string16_t path = tuva::filesystem::GetKnownFolderPath(is64 ? folderOn64 : folder);
        for (const char16_t* const name : names) environment.Set(name, path);
    }
    // The first three can make .NET load a library or assembly of the user's choice into the
    // program; the last names a file that receives TLS keys.
    for (const auto* const name :
         {u"COMPlus_GCName", u"DOTNET_GCName", u"DOTNET_STARTUP_HOOKS", u"SSLKEYLOGFILE"})
        environment.Set(name, u"");
    // Keeps the .NET host from also searching the machine-wide location for runtimes.
    environment.Set(u"DOTNET_MULTILEVEL_LOOKUP", u"0");
}

// `attempts` must be at least 1, as it is lowered before it is compared with 0. It is lowered only
// for ERROR_PIPE_NOT_CONNECTED; other errors end the loop at once. With 30 attempts there are up
// to 29 pauses of 100 ms, about 2.9 seconds.
result_t Start(tuva::ITracer* tracer, const UiClientRestartInfo& client,
               const tuva::windows::AccessToken& session, const EnvironmentBlock& environment, DWORD flags,
               int attempts) {
    const Handle token = GetSessionTokenWithCorrectedPermissions(tracer, session);
    Handle process;
    while (const DWORD error =
               StartOnUsersDesktop(token, client.path, client.commandLine, environment, flags, process)) {
        if (error != ERROR_PIPE_NOT_CONNECTED || --attempts == 0) {
            TUVA_TRACE(tracer, 300) << "CreateProcessAsUserW failed, gle = " << error;
            return tuva::windows::ResultCodeFromSystemError(error);
        }
        Sleep(100);
    }
    return tuva::sOk;
}

}  // namespace

// Reports failure by throwing. The product's own UI gets corrected folders, leaves the service's
// job and has one attempt. Other programs keep the user's environment, get no flag and may be
// tried 30 times while the session comes up.
void LaunchClient(tuva::ITracer* tracer, const UiClientRestartInfo& client) {
    tuva::windows::AccessToken session;
    // The cast keeps the low 32 bits, so an ID marked in the top bit, such as 0x8000000000000002,
    // gives session 2.
    tuva::Check(tuva::windows::GetSessionUserToken(static_cast<std::uint32_t>(client.sessionId), session));
    EnvironmentBlock environment(session.get());
    const bool isProductUi = IsProductUi(client.path);
    if (isProductUi) CorrectFolders(environment);
    tuva::Check(isProductUi ? Start(tracer, client, session, environment, GetBreakawayFlag(tracer), 1)
                            : Start(tracer, client, session, environment, 0, 30));
}

}  // namespace bl::bridge
