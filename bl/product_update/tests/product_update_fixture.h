// Fixture for the logic, with real schedules and a fake setup.
#pragma once

#include "bl/agreements/acceptance_events.h"
#include "bl/core/custom_build_info.h"
#include "bl/core/lifecycle.h"
#include "bl/core/product_info.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/task_saving.h"
#include "bl/product/machine_id.h"
#include "bl/product/product_information.h"
#include "bl/product_update/error_report.h"
#include "bl/product_update/product_update.h"
#include "bl/product_update/setup_process_wrapper.h"
#include "bl/product_update/startup_resources.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "bl/updater/updater_events.h"
#include "bl/vpn/connection_actions.h"
#include "result_location.h"
#include "testing/fake_agreements.h"
#include "testing/fake_ipm_service.h"
#include "testing/fake_reboot_manager.h"
#include "testing/schedule_test.h"
#include "tuva/host/statistics.h"
#include "tuva/host/system_info.h"
#include "update_schedules.h"
#include "update_statistics.h"
#include "version_content.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::product_update {

extern const product_platform::LogicRegistryRecord kProductUpdate;

using namespace product_platform;
using enum ProductUpdateState;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

// Fakes of other logics and the host.
struct Surroundings final
    : tuva::Implements<IBl, IBalloonSilentMode, IProductStateWriter, IUpdatePatchesSwitch,
                       IErrorReportStarter, IBalloonQueue, IShutdownBlocker, IUpdateController,
                       statistics::IErrorInfoStatisticsSender, tuva::ISystemInfoProvider> {
    void GetStartKind(StartupType& kind) override { kind = startKind; }
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return true; }
    bool IsStopping() override { return false; }

    bool IsSilent() override { return silent; }

    result_t Begin() override { return sOk; }
    void End() override {}
    result_t Set(std::string_view name, std::uint16_t) override { return states.emplace(name), sOk; }
    result_t Clear(std::string_view name) override { return states.erase(std::string(name)), sOk; }
    bool IsSet(std::string_view name) override { return states.contains(std::string(name)); }

    result_t EnableAp(bool enable) override { return ap = enable, sOk; }

    result_t StartErrorReport(const tuva::vector_t<string16_t>& logs, ErrorReportType type) override {
        reportType = type;
        return reported.insert(reported.end(), logs.begin(), logs.end()), sOk;
    }

    result_t Push(std::uint32_t id, const tuva::any_struct_t& params, std::uint32_t,
                  const ToastInfo&) override {
        EXPECT_EQ(id, kUpdateFinishedNotification);
        return balloons.push_back(tuva::Cast<UpdateFinished>(params).errorCategory), sOk;
    }
    result_t PushBalloon(const Balloon&, tuva::IObject*) override { return tuva::eNotImplemented; }
    result_t RemoveByToastTag(std::string_view) override { return tuva::eNotImplemented; }

    result_t Block(tuva::InterfacePtr<tuva::IObject>& block, std::uint32_t) override {
        struct Blockage final : tuva::Implements<tuva::IObject> {
            explicit Blockage(std::atomic<int>& blocks) : blocks(blocks) { ++blocks; }
            ~Blockage() override { --blocks; }
            std::atomic<int>& blocks;
        };
        return block = tuva::Make<Blockage>(blocks), sOk;
    }

    result_t StartUpdater(updater_io_mode, std::uint32_t, bool) override { return tuva::eNotImplemented; }
    result_t StartUpdater(updater_io_mode) override { return ++updaterRuns, sOk; }
    result_t StopUpdater() override { return tuva::eNotImplemented; }

    result_t SendErrorInfo(const statistics::ErrorInfo& error) override {
        return errors.push_back(error), errorResult;
    }

    result_t GetDiagnosticMode(std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t GetActiveSessions(tuva::vector_t<tuva::ActiveSessionInfo>& sessions) override {
        return sessions.resize(userIsThere), sOk;
    }
    result_t IsOsVerChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsBitness(std::uint32_t&, bool& is64) override { return is64 = true, sOk; }
    result_t IsOsBuildChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsEdition(std::uint32_t& edition, std::uint32_t& editionEx) override {
        return edition = 48, editionEx = 3, sOk;
    }
    result_t GetAdditionalSystemId(string16_t&) override { return tuva::eNotImplemented; }

    StartupType startKind = StartupType::FirstStartAfterReboot;
    bool silent = false;
    std::set<std::string> states;
    bool ap = true;
    std::vector<string16_t> reported;
    ErrorReportType reportType{};
    std::vector<std::uint32_t> balloons;  // their error categories
    std::atomic<int> blocks = 0;
    int updaterRuns = 0;
    std::vector<statistics::ErrorInfo> errors;
    result_t errorResult = sOk;
    bool userIsThere = true;
};

// Accepts every record, even unwanted ones.
struct FakeStatistics final : tuva::Implements<tuva::IStatisticsStreamChecker2, tuva::IStatisticsSendChecker,
                                               tuva::IStatisticsStreamSender> {
    result_t NeedToSend(std::u16string_view streamId) override {
        EXPECT_EQ(streamId, u"0x701e6b9a");
        return wanted ? sOk : tuva::sFalse;
    }
    result_t NeedToSend(std::u16string_view,
                        tuva::InterfacePtr<tuva::IStatisticsStreamSender>& sender) override {
        return sender = tuva::InterfacePtr<tuva::IStatisticsStreamSender>(this), sOk;
    }
    result_t Send(tuva::anydescrptr_t record) override {
        return events.push_back(*static_cast<const ProductUpdateEvent*>(record.object)), sOk;
    }
    std::vector<std::uint32_t> Steps() const {
        std::vector<std::uint32_t> steps;
        for (const ProductUpdateEvent& event : events) steps.push_back(event.eventType);
        return steps;
    }

    bool wanted = true;
    std::vector<ProductUpdateEvent> events;
};

struct Product final : tuva::Implements<IProductInformationProvider, ICustomBuildInfoProvider, IMachineId> {
    result_t GetProductType(string16_t&) override { return tuva::eNotImplemented; }
    result_t GetProductName(string16_t&) override { return tuva::eNotImplemented; }
    result_t GetProductVersion(string16_t&) override { return tuva::eNotImplemented; }
    bool UseUnifiedAppId() override { return unified; }

    result_t CheckCustomBuildInfoVersion() override { return tuva::eNotImplemented; }
    result_t GetApplicationId(std::uint32_t& id) override { return id = 1234, sOk; }
    result_t GetCurrentAppInfo(AppInfo&) override { return tuva::eNotImplemented; }
    result_t GetAppInfo(const char*, const char*, AppInfo&) override { return tuva::eNotImplemented; }
    result_t GetAppInfos(const char*, tuva::vector_t<AppInfo>&, tuva::vector_t<tuva::string8_t>&) override {
        return tuva::eNotImplemented;
    }

    result_t GetMachineId(string16_t& id) override { return id = u"{machine}", sOk; }

    bool unified = false;
};

struct Ui final : tuva::Implements<IProductUpdateEvents> {};

// Ends immediately, and stores its result.
struct FakeSetup final : tuva::Implements<ISetupProcessWrapper, IStartupResourcesExtractor> {
    explicit FakeSetup(winapi::Machine& machine) : machine(machine) {}

    result_t DownloadVerInfo(std::u16string_view, bool, std::uint32_t& status, std::uint32_t& errorCode,
                             bool) override {
        ++downloads;
        if (downloadStatus == kDownloaded) machine.files().Write(kPath, "setup");
        return status = downloadStatus, errorCode = 5, sOk;
    }
    result_t DownloadRemainingDistributive(std::uint32_t& status, std::uint32_t&, bool) override {
        return status = downloadStatus, sOk;
    }
    void GetSetupInfo(SetupInfo& info) override { info.distrPath = kPath, info.distrSize = 7; }
    void GetSetupExePath(string16_t& path) override { path = kPath; }
    void Stop() override {}
    void CancelDownloading() override {}
    result_t StartInstallation(std::u16string_view, std::uint32_t& processId, bool) override {
        ++installations;
        if (!starts) return tuva::eAccessDenied;
        machine.files().Write(kLog, "log");
        sink->OnInstallationLogs({kLog});
        if (category) Report(MakeProductRegistryLocation(*locator), *category, 0, true);
        return processId = kGone, sOk;
    }
    result_t StartInteractive(std::u16string_view) override {
        ++presentations;
        if (choice) Report(MakeSetupResultLocation(*locator), kNotInstalled, *choice, false);
        return sink->OnInteractiveSetupStarted(kGone), sOk;
    }
    void Init(ISetupEventsSink* newSink) override { sink = newSink; }

    result_t GetStartupString(std::u16string_view, string16_t& text) override {
        return text = product, readable;
    }
    result_t GetStartupVersion(std::u16string_view, string16_t& text) override {
        return text = version, readable;
    }

    void Report(const UpdateRegistryLocation& location, std::uint32_t errorCategory, std::uint32_t errorCode,
                bool silent) const {
        const std::u16string key = u"HKLM\\" + std::u16string(location.KeyPath());
        machine.registry().Create(key);
        const std::pair<const char16_t*, std::uint32_t> values[] = {
            {u"ErrorCategory", errorCategory},
            {u"ErrorCode", errorCode},
            {u"WasSilent", silent},
            {u"WasStartedFromNC", 0},
            {u"WasOemUpdateScenario", 0},
            {u"IsErrorRetriable", silent && retriable}};
        for (const auto& [name, number] : values) machine.registry().SetNumber(key, name, number);
    }

    static constexpr char16_t kPath[] = u"C:\\Temp\\Setup\\setup.exe", kLog[] = u"C:\\Logs\\setup.log";
    static constexpr std::uint32_t kGone = 0x7FFFFFF0;  // a process that has ended
    static constexpr std::uint32_t kNotInstalled = 1, kInstall = 0xE001003D, kLater = 0;

    winapi::Machine& machine;
    tuva::IServiceLocator* locator = nullptr;
    ISetupEventsSink* sink = nullptr;
    std::uint32_t downloadStatus = kDownloaded;
    result_t readable = sOk;
    string16_t version = u"21.27.0.1", product = u"Vesp";
    std::optional<std::uint32_t> choice = kInstall;  // of the user; empty: closes the window
    bool starts = true;
    std::optional<std::uint32_t> category = 0;  // empty: stores no result
    bool retriable = false;
    int downloads = 0, presentations = 0, installations = 0;
};

struct ProductUpdateTest : vesp::ScheduleTest {
    ProductUpdateTest() {
        for (const auto& [name, value] : {std::pair{u"ProductVersion", u"21.26.1.404"},
                                          {u"ProductType", u"vesp"},
                                          {u"ProductRoot", u"C:\\"},
                                          {u"DataFolder", u"C:\\Data"},
                                          {u"Temp", u"C:\\Temp"},
                                          {u"PCID", u"07000000-0000-0000-0000-000000000000"}})
            environment->Set(name, value);
        machine.registry().Create(environmentKey);
        Put<IBl>(around);
        Put<IBalloonSilentMode>(around);
        Put<IProductStateWriter>(around);
        Put<IUpdatePatchesSwitch>(around);
        Put<IErrorReportStarter>(around);
        Put<IBalloonQueue>(around);
        Put<IShutdownBlocker>(around);
        Put<IUpdateController>(around);
        Put<statistics::IErrorInfoStatisticsSender>(around);
        Put<tuva::ISystemInfoProvider>(around);
        Put<IRebootManager>(tuva::Make<vesp::FakeRebootManager>());
        Put<IProductInformationProvider>(product);
        Put<ICustomBuildInfoProvider>(product);
        Put<IMachineId>(product);
        Put<tuva::IStatisticsStreamChecker>(sent);
        Put<tuva::IStatisticsSendChecker>(sent);
        Put<ISetupProcessWrapper>(setup);
        Put<IStartupResourcesExtractor>(setup);
        setup->locator = locator.get();
        Put<::ipm::IIpmService>(messages);
        Put<agreements::IAgreementsService>(agreements);
        PutEvents<::updater::IUpdateProcessEvents>();
        PutEvents<licensing::agreements::IAcceptanceFactChangedEvent>();
        PutEvents<vesp::IActionDecidersOnVpnConnectionEvents>();
        Register(kProductUpdate);
    }

    void Launch() {
        Fire(&IProductReadyEvent::OnProductReady);
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Subscribe<IProductUpdateEvents>(ui.get());
    }
    void Start() {
        Launch();
        Settle();
    }
    void RestartProduct() {
        Fire(&IGoingToStopEvent::OnGoingToStop);
        Restart();
        Start();
    }
    void Announce(const char* id, const char16_t* version = u"21.27.0.1", std::uint32_t loadBalance = 0) {
        messages->contents = {tuva::any_struct_t(::ipm::VerCheck{.contentId = id,
                                                                 .newVersion = version,
                                                                 .newProductNameInternal = u"Vesp",
                                                                 .loadBalance = loadBalance})};
        EXPECT_EQ(messages->Tell(::ipm::VerCheck::kSerId), sOk);
        Settle();
    }
    void Withdraw() {
        messages->contents.clear();
        EXPECT_EQ(messages->Tell(::ipm::VerCheck::kSerId), sOk);
        Settle();
    }

    ProductUpdateState State() {
        return Stored<ProductUpdateState>("ProductUpdate", "State").value_or(WaitForNewVersion);
    }
    string16_t ContentId() { return Stored<string16_t>("ProductUpdate", "ContentId").value_or(u""); }

    const std::u16string environmentKey =
        u"HKLM\\" + std::u16string(product_info::GetProductInfo().GetProductEnvironmentRegistryPath());
    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
    const tuva::InterfacePtr<vesp::FakeIpmService> messages = tuva::Make<vesp::FakeIpmService>();
    const tuva::InterfacePtr<vesp::FakeAgreements> agreements = tuva::Make<vesp::FakeAgreements>("Eula");
    const tuva::InterfacePtr<Product> product = tuva::Make<Product>();
    const tuva::InterfacePtr<FakeStatistics> sent = tuva::Make<FakeStatistics>();
    const tuva::InterfacePtr<FakeSetup> setup = tuva::Make<FakeSetup>(machine);
    const tuva::InterfacePtr<Ui> ui = tuva::Make<Ui>();
};

}  // namespace bl::product_update
