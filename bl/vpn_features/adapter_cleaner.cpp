// Runs a tool that removes duplicate network adapters, left behind by repeated installations.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "tuva/paths.h"
#include "tuva/windows/library.h"
#include "tuva/windows/process.h"
#include "tuva/windows/system.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;

constexpr winapi::DWORD kBelowNormalPriorityClass = 0x4000;

class DuplicatedVpnAdapterCleaner final
    : public Logic<DuplicatedVpnAdapterCleaner, CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x69695584};
    static constexpr char kName[] = "DuplicatedVpnAdapterCleaner";
    using Logic::Logic;

    result_t OnStartup(bool firstStartInSession) override {
        if (!firstStartInSession) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Scheduling FindAndRemoveDuplicatedAdapters().";
        return Guarded([this] { PushTask([this] { FindAndRemoveDuplicatedAdapters(); }); });
    }

private:
    void FindAndRemoveDuplicatedAdapters() {
        string16_t tool;
        if (Failed(TraceFailure(tracer(), tuva::windows::GetExecutableDirectory(tool),
                                "tuva::filesystem::GetStartDirectory(executablePath)")))
            return;
        if (tuva::windows::IsWow64()) tuva::filesystem::PathAppend(tool, u"x64");
        tuva::filesystem::PathAppend(tool, u"netcfg.exe");

        tuva::system::OsVersion windows;
        if (Failed(tuva::system::GetOsVersion(windows))) return;
        // The tool may rely on a command line without the program's name.
        Start(tool, string16_t(u"deinstall-duplicated ") + (windows.major >= 10 ? u"vxtap" : u"vxtun"));
    }

    void Start(const string16_t& tool, string16_t commandLine) {
        TUVA_TRACE(tracer(), 700) << "Starting process \"" << tool << "\" " << commandLine;
        const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
        winapi::PROCESS_INFORMATION started{};
        if (!winapi::CreateProcessW(tool.c_str(), commandLine.data(), nullptr, nullptr, winapi::FALSE,
                                    winapi::CREATE_NO_WINDOW | kBelowNormalPriorityClass, nullptr, nullptr,
                                    &startup, &started)) {
            const result_t result = tuva::windows::ResultCodeFromLastError();
            TUVA_TRACE(tracer(), 300) << "Failed to start process, result " << result;
            return;
        }
        const tuva::windows::Handle process(started.hProcess), thread(started.hThread);
        TUVA_TRACE(tracer(), 700) << "Process started.";
    }
};

}  // namespace

extern const LogicRegistryRecord kDuplicatedVpnAdapterCleaner =
    LogicRegistryRecord::Of<DuplicatedVpnAdapterCleaner>();

}  // namespace bl::vpn_features
