// Fixture for the error reporting of an installed product.
#pragma once

#include "bl/core/lifecycle.h"
#include "bl/core/product_hotfix.h"
#include "bl/error_reports/error_reports.h"
#include "bl/notifications/quiet_modes.h"
#include "disk.h"
#include "testing/schedule_test.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "winapi/machine/modules.h"

namespace bl::error_reports {

extern const product_platform::LogicRegistryRecord kErrorReportingLogic;

using namespace error_reporting;
using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using tuva::result_t;
using tuva::string16_t;
using Lines = std::vector<std::string>;

// One object answers for three interfaces and describes a product that is neither initializing,
// stopping nor silent. Both hotfix getters succeed without touching the string, so the caller
// keeps whatever it passed in.
struct Neighbours final : tuva::Implements<IBl, IBalloonSilentMode, IProductHotfix> {
    void GetStartKind(StartupType&) override {}
    bool IsInitMode() override { return initMode; }
    bool IsStartAfterReboot() override { return false; }
    bool IsStopping() override { return false; }
    bool IsSilent() override { return silent; }
    result_t GetFullHotfixName(string16_t&) override { return tuva::sOk; }
    result_t GetLastHotfixName(string16_t&) override { return tuva::sOk; }
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }

    // Tests change these through the fixture's `neighbours`. No lock guards them, so change them
    // while no other thread may be asking.
    bool initMode = false, silent = false;
};

// Records events as "qmx.exe/a.dll" and "checked 1", and lists of files as their kind, followed by their
// names.
struct Listener final : tuva::Implements<IErrorReportingEvents, IReportFilesCallback> {
    result_t OnNewDump(const string16_t& process, const string16_t& module, bool kernelDump,
                       tuva::DateTime) override {
        // A kernel dump gets a prefix, as in "kernel qmx.exe/a.dll".
        return Hear((kernelDump ? u"kernel " : u"") + process + u"/" + module);
    }
    result_t OnNewDumpsChecked(bool found) override { return Hear(found ? u"checked 1" : u"checked 0"); }
    // Each line takes the lock separately, so a `Take` on another thread can split a list between
    // its kind and its files. A test sets `answer` to make this callback fail; the two events
    // above report success regardless.
    result_t OnReportFiles(ReportFilesKind kind, const tuva::vector_t<ReportFileInfo>& files) override {
        std::ignore = Hear(u"kind " + tuva::ToString16(static_cast<int>(kind)));
        for (const ReportFileInfo& file : files) std::ignore = Hear(tuva::filesystem::GetFileName(file.path));
        return answer;
    }

    bool HasHeard() {
        std::scoped_lock lock(mutex_);
        return !heard_.empty();
    }
    // Empties the record under the lock, so each line is handed out once and a later call returns
    // just what came since.
    Lines Take() {
        std::scoped_lock lock(mutex_);
        return std::exchange(heard_, {});
    }
    result_t answer = tuva::sOk;

private:
    // The lock lets events arrive on other threads while the test polls `HasHeard` or calls
    // `Take`.
    result_t Hear(std::u16string_view line) {
        std::scoped_lock lock(mutex_);
        heard_.emplace_back(tuva::text::Utf16ToUtf8(line));
        return tuva::sOk;
    }
    std::mutex mutex_;
    Lines heard_;
};

struct ReportingTest : vesp::ScheduleTest {
    // Default member initializers run before this body, so `neighbours` and `settings` already
    // exist although they are declared further down. Initialization comes last, once the
    // interfaces, the folder and the values it may ask for are in place.
    ReportingTest() {
        Put<IBl>(neighbours);
        Put<IBalloonSilentMode>(neighbours);
        Put<IProductHotfix>(neighbours);
        Register(kErrorReportingLogic);
        Disk().MakeFolder(u"C:\\Logs");
        Set(u"TraceRoot", u"C:\\Logs");
        Set(u"ProductType", u"vesp");
        Set(u"ProductVersion", u"1.2.3.4");
        Initialize();
    }

    // Stores the value both as a product value and in the environment, so that the two ways of
    // looking it up agree.
    void Set(std::u16string_view name, std::u16string_view value) {
        SetProductValue(name, value);
        environment->Set(name, value);
    }
    // Throws if initialization fails. A test that changes `settings` calls this again to hand over
    // the changes.
    void Initialize() { tuva::Check(Get<IErrorReporting>()->Initialize(&settings)); }

    static string16_t InLogs(std::string_view name) {
        return u"C:\\Logs\\" + tuva::text::Cast<string16_t>(name);
    }
    // Returns the name that the product would create in the machine's first minute.
    static std::string Named(std::string_view end) { return "VESP.1.2.3.4_01.05_09.00_" + std::string(end); }

    // Creates dumps of system crashes. After `LoadDumpWriter`, those called "ours" and "MEMORY" involve the
    // product.
    void CrashTheSystem() {
        constexpr char16_t kCrashControl[] = u"HKLM\\SYSTEM\\CurrentControlSet\\Control\\CrashControl";
        machine.registry().SetText(kCrashControl, u"MinidumpDir", u"%SystemRoot%\\Minidump");
        machine.registry().SetText(kCrashControl, u"DumpFile", u"%SystemRoot%\\MEMORY.DMP");
        // The registry values above lead to these places, with %SystemRoot% standing for
        // C:\Windows. The .txt file shares its stem with a dump but isn't one.
        for (const string16_t name :
             {u"Minidump\\ours.DMP", u"Minidump\\ours.txt", u"Minidump\\x.dmp", u"MEMORY.DMP"})
            PutFile(u"C:\\Windows\\" + name);
        Initialize();
    }
    void LoadDumpWriter() {
        // The unary plus turns the lambda into a plain function pointer. The answer is true only
        // for a question about exactly one module, "vpn.sys", the one in
        // `settings.productModules`; a question about two modules gets false for every dump.
        const auto tookPart = +[](const char16_t* dump, const char* const* modules, std::uint32_t count) {
            return count == 1 && modules[0] == std::string_view("vpn.sys") &&
                   !std::u16string_view(dump).ends_with(u"x.dmp");
        };
        // Leaves the statistics beside the dump, so MEMORY.DMP yields MEMORY.DMP.stat with two
        // lines.
        const auto generate = +[](const char16_t* dump) {
            return Disk().Write(string16_t(dump) + u".stat", "made.exe\nmade.dll"), tuva::sOk;
        };
        machine.modules().Add(u"dumpwriter.dll", {{"HasAnyModuleInDumpFaultStack", tookPart},
                                                  {"GenerateStatisticsForDump", generate}});
        machine.modules().SetLoaded(u"dumpwriter.dll");
    }

    ErrorReportingSettings settings{.productModules = {"vpn.sys"}};
    const tuva::InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

}  // namespace bl::error_reports
