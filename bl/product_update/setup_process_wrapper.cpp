#include "bl/product_update/setup_process_wrapper.h"

#include <optional>

#include "bl/core/package.h"
#include "bl/product/product_locale.h"
#include "bl/product/url_template.h"
#include "bl/product_update/task_queue.h"
#include "file_downloader.h"
#include "result_location.h"
#include "setup_process.h"
#include "switches.h"
#include "tuva/command_line.h"
#include "tuva/guid.h"
#include "tuva/host/data_protector.h"
#include "tuva/host/driver_installer.h"
#include "tuva/host/proxy.h"
#include "tuva/host/system_info.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/protected_folder.h"
#include "upgrade_cfg.h"

namespace bl::product_update {

using namespace tuva;
using windows::Handle;

namespace {

constexpr char16_t kSetupFolder[] = u"Setup";
constexpr char16_t kSetupProgram[] = u"qmx_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe";

// Sites for which to look up a proxy if there is none for the distributive's server.
constexpr std::u16string_view kKnownSites[] = {u"www.norvane.example", u"www.example.org"};
constexpr std::uint32_t kProxyTimeoutMs = 30'000;
constexpr int kProxyRetries = 3;

// A setup's status for a requested item.
constexpr std::uint32_t kNeedsProxyLogin = 6;
std::uint32_t ToDownloadStatus(std::uint32_t setupStatus) {
    switch (setupStatus) {
        case 0:
            return kDownloaded;
        case 1:
        case kNeedsProxyLogin:
            return kDownloadFailed;
        case 4:
            return kDistributiveNotFound;
        case 5:
            return kBadSignature;
        default:
            return kNoDownloadStatus;
    }
}

class SetupProcessWrapper final : public Implements<ISetupProcessWrapper> {
public:
    static constexpr ClassId kClassId{0xC6E7DF6C};

    explicit SetupProcessWrapper(IServiceLocator& locator)
        : environment_(locator, "ProductUpdate"), verifier_(locator, environment_.tracer) {
        Init(nullptr);
    }
    ~SetupProcessWrapper() override { Stop(); }

    result_t DownloadVerInfo(std::u16string_view url, bool setupPresent, std::uint32_t& status,
                             std::uint32_t& errorCode, bool isBeta) override;
    result_t DownloadRemainingDistributive(std::uint32_t& status, std::uint32_t& errorCode,
                                           bool isBeta) override {
        return DownloadDistrItem(ItemRequestMsg::kRemainingDistributive, status, errorCode, isBeta);
    }
    void GetSetupInfo(SetupInfo& info) override;
    void GetSetupExePath(string16_t& path) override {
        std::ignore = Guarded(tracer(), [&] { path = GetSetupExePath(); });
    }
    void Stop() override;
    void CancelDownloading() override;
    result_t StartInstallation(std::u16string_view arguments, std::uint32_t& processId, bool isBeta) override;
    result_t StartInteractive(std::u16string_view arguments) override;
    void Init(ISetupEventsSink* sink) override;

private:
    using SetupProcess = std::shared_ptr<PipedSetupProcess>;

    // Operations that `Stop` and `CancelDownloading` end.
    struct Running {
        void End() const;

        std::shared_ptr<FileDownloader> downloader;
        SetupProcess downloadProcess, installProcess;
    };

    ITracer* tracer() const { return environment_.tracer.get(); }
    IServiceLocator& locator() const { return *environment_.locator; }

    result_t GetDistrFolder(string16_t& folder) const;
    string16_t GetSetupExePath() const;
    string16_t GetLocalization() const;
    result_t GetSetupEnvVars(detail::EnvironmentMap& variables) const;

    string16_t ResolveUrl(std::u16string_view url);
    void DownloadSetup(std::u16string_view url, std::uint32_t& status);
    result_t DownloadDistrItem(std::uint32_t item, std::uint32_t& status, std::uint32_t& errorCode,
                               bool isBeta);
    std::shared_ptr<FileDownloader> CreateDownloader();
    SetupProcess StartSetupProcessImpl(SetupProcess Running::* slot, std::u16string_view arguments,
                                       bool forInstallation);
    result_t StartInteractiveSetup(std::u16string_view arguments);

    void OnLogs(const Payload& message);
    void ResolveProxy(PipeChannel& channel);
    void PostDriverInstallation();
    void RunDriverInstallation();
    Running TakeRunning(const char* operation);  // requires `mutex_`

    const ObjectEnvironment environment_;
    const crypto::FileVerifier verifier_;
    ISetupEventsSink* sink_ = nullptr;
    string16_t distrUrl_;  // source of the downloaded setup

    std::mutex resolverMutex_;
    InterfacePtr<IParamResolver> urlResolver_;

    std::mutex mutex_;  // guards the next members; held while a setup starts
    Running running_;
    SetupInfo setupInfo_;
    bool cancelled_ = false;
    std::atomic<bool> stopped_ = true;  // also read without `mutex_`

    // The setup requests the drivers with the first event, and waits for the second one.
    string16_t requestEventName_, startedEventName_;
    Handle requestEvent_, startedEvent_;
    std::unique_ptr<TaskQueueHolder> taskQueue_;  // installs the drivers; created on demand
};

void SetupProcessWrapper::Init(ISetupEventsSink* sink) {
    Stop();
    const std::scoped_lock lock(mutex_);
    for (auto [name, event] :
         {std::pair(&requestEventName_, &requestEvent_), {&startedEventName_, &startedEvent_}}) {
        *name = u"Global\\" + text::Cast<string16_t>(FormatGuid(NewGuid()));
        *event = Handle();
        std::ignore = TUVA_TRY(tracer(), detail::CreateGlobalEvent(*name, *event));
    }
    sink_ = sink;
    stopped_ = cancelled_ = false;
}

// --- Paths and parameters

result_t SetupProcessWrapper::GetDistrFolder(string16_t& folder) const {
    string16_t temp;
    const result_t result = TUVA_TRY(tracer(), ExpandEnvironmentString(locator(), u"%Temp%", temp));
    if (Succeeded(result)) folder = filesystem::JoinPath(temp, kSetupFolder);
    return result;
}

string16_t SetupProcessWrapper::GetSetupExePath() const {
    string16_t folder;
    Check(GetDistrFolder(folder));
    return filesystem::JoinPath(folder, kSetupProgram);
}

string16_t SetupProcessWrapper::GetLocalization() const {
    if (const auto locale = TryGet<IProductLocale>(locator()))
        return text::Cast<string16_t>(locale->GetLocale());
    string16_t localization;
    std::ignore = ExpandEnvironmentString(locator(), u"%Localization%", localization);
    return localization;
}

result_t SetupProcessWrapper::GetSetupEnvVars(detail::EnvironmentMap& variables) const {
    const result_t result = TUVA_TRY(
        tracer(), ExpandEnvironmentString(locator(), u"%TraceRoot%", variables[u"VX_SETUP_LOG_FOLDER"]));
    if (Failed(result)) return result;
    return TUVA_TRY(tracer(), GetDistrFolder(variables[u"VX_SETUP_TEMP_FOLDER"]));
}

void SetupProcessWrapper::GetSetupInfo(SetupInfo& info) {
    {
        const std::scoped_lock lock(mutex_);
        info = setupInfo_;
    }
    GetSetupExePath(info.distrPath);
}

// --- Download

string16_t SetupProcessWrapper::ResolveUrl(std::u16string_view url) {
    const std::scoped_lock lock(resolverMutex_);
    if (!urlResolver_) urlResolver_ = Get<IParamResolver>(locator());
    TUVA_TRACE(tracer(), 700) << "Url: " << url;  // not the resolved URL, which may contain the user's token
    return ResolveUrlTemplate(tracer(), *urlResolver_, url, true);
}

std::shared_ptr<FileDownloader> SetupProcessWrapper::CreateDownloader() {
    const std::scoped_lock lock(mutex_);
    if (stopped_ || cancelled_) throw RuntimeError(u"Stopped in CreateDownloader");
    if (!running_.downloader)
        running_.downloader = std::make_shared<FileDownloader>(locator(), environment_.tracer);
    return running_.downloader;
}

void SetupProcessWrapper::DownloadSetup(std::u16string_view url, std::uint32_t& status) {
    status = kNoDownloadStatus;
    const string16_t path = GetSetupExePath(), resolved = ResolveUrl(url);
    Check(!resolved.empty());
    CreateDownloader()->Download(resolved, path, status);
}

result_t SetupProcessWrapper::DownloadVerInfo(std::u16string_view url, bool setupPresent,
                                              std::uint32_t& status, std::uint32_t& errorCode, bool isBeta) {
    status = kNoDownloadStatus;
    return Guarded(tracer(), [&] {
        // An earlier download may have been deleted or changed since.
        const string16_t program = GetSetupExePath();
        if (!setupPresent || !filesystem::HoldProtectedFolderOf(program) || !verifier_.VerifyFile(program)) {
            DownloadSetup(url, status);
            if (status != kDownloaded) return sOk;
            distrUrl_ = url;
        }
        std::uint64_t size = 0;
        std::ignore = filesystem::GetFileSize(program, size);
        {
            const std::scoped_lock lock(mutex_);
            setupInfo_.distrSize = size;
        }
        return DownloadDistrItem(ItemRequestMsg::kVersionInfo, status, errorCode, isBeta);
    });
}

result_t SetupProcessWrapper::DownloadDistrItem(std::uint32_t item, std::uint32_t& status,
                                                std::uint32_t& errorCode, bool isBeta) {
    status = kNoDownloadStatus;
    return Guarded(tracer(), [&] {
        const SetupProcess process = StartSetupProcessImpl(&Running::downloadProcess, {}, false);
        const auto channel = process->GetChannel();
        channel->WriteMessage(Serialize(SetupParamsMsg{.localization = GetLocalization(), .isBeta = isBeta}));
        const Payload request = Serialize(ItemRequestMsg{item});
        channel->WriteMessage(request);
        for (int retries = kProxyRetries;;) {
            const Payload message = channel->ReadMessage();
            switch (const std::uint32_t id = MessageIdOf(message)) {
                case kIgnoredMessage:
                    break;
                case ItemResultMsg::kId: {
                    const auto result = Deserialize<ItemResultMsg>(message);
                    TUVA_TRACE(tracer(), 700)
                        << "DownloadDistrItem item: " << item << ", res: " << result.status
                        << ", err code: " << result.errorCode;
                    if (result.status != kNeedsProxyLogin || retries == 0) {
                        status = ToDownloadStatus(result.status);
                        errorCode = result.errorCode;
                        return;
                    }
                    --retries;
                    ResolveProxy(*channel);
                    channel->WriteMessage(request);
                    break;
                }
                case VersionInfoMsg::kId: {
                    const auto info = Deserialize<VersionInfoMsg>(message);
                    TUVA_TRACE(tracer(), 700)
                        << "Got VersionInfo, eula len: " << info.eula.size()
                        << ", zeph len: " << info.zephStatement.size() << ", distr size: " << info.distrSize;
                    break;
                }
                case DistrItemInfoMsg::kId: {
                    const auto info = Deserialize<DistrItemInfoMsg>(message);
                    const std::scoped_lock lock(mutex_);
                    (info.listSelector == 0 ? setupInfo_.primaryItems : setupInfo_.secondaryItems)
                        .push_back({.text1 = info.text1, .text2 = info.text2});
                    break;
                }
                case InstallationLogsMsg::kId:
                    OnLogs(message);
                    break;
                default:
                    TUVA_TRACE(tracer(), 700) << "Unknown message id " << id;
            }
        }
    });
}

void SetupProcessWrapper::OnLogs(const Payload& message) {
    const auto logs = Deserialize<InstallationLogsMsg>(message);
    TUVA_TRACE(tracer(), 700) << "Got logs, primary: " << logs.primary << ", secondary: " << logs.secondary;
    vector_t<string16_t> paths;
    for (const string16_t& path : {logs.primary, logs.secondary})
        if (!path.empty()) paths.push_back(path);
    sink_->OnInstallationLogs(paths);
}

void SetupProcessWrapper::ResolveProxy(PipeChannel& channel) {
    using namespace network_services;
    const auto detector = TryGet<IProxyDetector>(locator());
    if (!detector) return;
    for (const std::u16string_view target :
         {std::u16string_view(distrUrl_), kKnownSites[0], kKnownSites[1]}) {
        TUVA_TRACE(tracer(), 700) << "Resolving proxy...";
        vector_t<ProxyServer> servers;
        const result_t result = detector->GetProxies(target, ProxyType::HTTP, kProxyTimeoutMs, servers);
        TUVA_TRACE(tracer(), 700) << "Resolve proxy done, res: " << result << ", cnt: " << servers.size();
        if (Failed(result) || servers.empty()) continue;
        const ProxyAuth& login = servers.front().proxyAuth;
        const auto protector = Get<IDataProtector>(locator());
        return channel.WriteMessage(Serialize(ProxyCredentialsMsg{
            Unprotect(*protector, login.encryptedUserName), Unprotect(*protector, login.encryptedPassword)}));
    }
}

// --- Setup process

SetupProcessWrapper::SetupProcess SetupProcessWrapper::StartSetupProcessImpl(SetupProcess Running::* slot,
                                                                             std::u16string_view arguments,
                                                                             bool forInstallation) {
    const auto find = [&] {
        if (stopped_ || cancelled_)
            throw RuntimeError(u"Stopped in SetupProcessWrapper::StartSetupProcessImpl");
        return running_.*slot;
    };
    std::unique_lock lock(mutex_);
    if (const SetupProcess process = find()) return process;
    lock.unlock();  // the check takes time
    const string16_t program = GetSetupExePath();
    const Handle folder = filesystem::HoldProtectedFolderOf(program);  // the setup loads other files from it
    Handle held;
    Check(verifier_.HoldVerified(program, held));
    lock.lock();
    SetupProcess process = find();
    if (process) return process;
    detail::EnvironmentMap variables;
    Check(GetSetupEnvVars(variables));
    process = std::make_shared<PipedSetupProcess>(locator(), environment_.tracer, program, arguments,
                                                  std::move(variables), forInstallation);
    return running_.*slot = process;
}

result_t SetupProcessWrapper::StartInstallation(std::u16string_view arguments, std::uint32_t& processId,
                                                bool isBeta) {
    processId = 0;
    try {
        const SetupProcess process = StartSetupProcessImpl(&Running::installProcess, arguments, true);
        processId = process->GetProcessId();
        TUVA_TRACE(tracer(), 700) << "Write params, is beta: " << isBeta;
        const auto channel = process->GetChannel();
        channel->WriteMessage(Serialize(SetupParamsMsg{.localization = GetLocalization(), .isBeta = isBeta}));
        channel->WriteMessage(Serialize(InstallationEventsMsg{requestEventName_, startedEventName_}));
        for (;;) {
            TUVA_TRACE(tracer(), 700) << "Read message";
            const Payload message = channel->ReadMessage();
            switch (const std::uint32_t id = MessageIdOf(message)) {
                case InstallationStartedMsg::kId: {
                    const bool keep = Deserialize<InstallationStartedMsg>(message).keep;
                    TUVA_TRACE(tracer(), 700) << "Installation started, keep: " << keep;
                    if (!keep) PostDriverInstallation();
                    break;
                }
                case InstallationFinishedMsg::kId:
                    TUVA_TRACE(tracer(), 700) << "Installation finished, success: "
                                              << Deserialize<InstallationFinishedMsg>(message).success;
                    return sOk;
                case InstallationLogsMsg::kId:
                    OnLogs(message);
                    break;
                default:
                    TUVA_TRACE(tracer(), 300) << "Unknown message id " << id;
            }
        }
    } catch (...) {
        TUVA_TRACE(tracer(), 500) << "StartInstallation: unexpected exception";
        return handle_current_exception(tracer());
    }
}

void SetupProcessWrapper::PostDriverInstallation() {
    const std::scoped_lock lock(mutex_);
    if (stopped_) return;
    if (!taskQueue_) taskQueue_ = std::make_unique<TaskQueueHolder>(locator());
    std::ignore = TUVA_TRY(tracer(), taskQueue_->Post([this] { RunDriverInstallation(); }));
}

void SetupProcessWrapper::RunDriverInstallation() {
    TUVA_TRACE(tracer(), 700) << "Drv inst wait start";
    const bool requested = !stopped_ && winapi::WaitForSingleObject(requestEvent_.get(), winapi::INFINITE) ==
                                            winapi::WAIT_OBJECT_0;
    if (!requested || stopped_) {
        TUVA_TRACE(tracer(), 700) << "Drv inst wait interrupted";
        return;
    }
    TUVA_TRACE(tracer(), 700) << "Drv inst started";
    if (const auto installer = TryGet<IDriverInstaller>(locator())) std::ignore = installer->InstallDrivers();
    winapi::SetEvent(startedEvent_.get());
}

result_t SetupProcessWrapper::StartInteractive(std::u16string_view arguments) {
    return Guarded(tracer(), [&] {
        string16_t folder, line(arguments);
        Check(GetDistrFolder(folder));
        Check(WriteUpgradeCfg(locator(), tracer(), filesystem::JoinPath(folder, u"upgrade.cfg")));
        line.append(u" /u -newverwelcome -noinst /l").append(GetLocalization());
        line += MakeSetupResultLocation(locator()).RegistryKeyArgument();
        return TUVA_TRY(tracer(), StartInteractiveSetup(line));
    });
}

result_t SetupProcessWrapper::StartInteractiveSetup(std::u16string_view arguments) {
    const auto system = Get<ISystemInfoProvider>(locator());
    vector_t<ActiveSessionInfo> sessions;
    result_t result = TUVA_TRY(tracer(), system->GetActiveSessions(sessions));
    if (Failed(result)) return result;
    if (sessions.empty()) return eNotFound;
    detail::EnvironmentMap variables;
    result = GetSetupEnvVars(variables);
    if (Failed(result)) return result;
    const string16_t program = GetSetupExePath();
    Handle held;
    result = verifier_.HoldVerified(program, held);
    if (Failed(result)) return result;
    std::uint32_t processId = 0;
    detail::SharedHandle process;
    {
        const std::scoped_lock lock(mutex_);
        if (stopped_) return eOperationCancelled;
        result = TUVA_TRY(tracer(), detail::CreateInteractiveProcess(
                                        sessions.front().sessionId, program,
                                        BuildCommandLine(program).append(u" ").append(arguments), variables,
                                        processId, process));
    }
    if (Succeeded(result)) sink_->OnInteractiveSetupStarted(processId);
    return result;
}

// --- Stopping

SetupProcessWrapper::Running SetupProcessWrapper::TakeRunning(const char* operation) {
    TUVA_TRACE(tracer(), 700) << "SetupProcessWrapper::" << operation
                              << " fileDownloader valid: " << (running_.downloader != nullptr);
    return std::exchange(running_, {});
}

void SetupProcessWrapper::Running::End() const {
    if (downloader) downloader->Stop();
    for (const SetupProcess& process : {downloadProcess, installProcess})
        if (process) process->Close();
}

void SetupProcessWrapper::CancelDownloading() {
    std::unique_lock lock(mutex_);
    if (stopped_) return;
    cancelled_ = true;
    const Running running = TakeRunning("CancelDownloading");
    lock.unlock();
    running.End();
}

void SetupProcessWrapper::Stop() {
    std::unique_lock lock(mutex_);
    if (stopped_.exchange(true)) return;
    const Running running = TakeRunning("Stop");
    const auto queue = std::move(taskQueue_);
    lock.unlock();
    running.End();
    if (!queue) return;
    winapi::SetEvent(requestEvent_.get());  // wakes `RunDriverInstallation`, which then sees the stop
    queue->Close();
}

}  // namespace

extern const product_platform::ServiceObject kSetupProcessWrapper =
    product_platform::ServiceObject::Of<SetupProcessWrapper>().ForEachCaller();

}  // namespace bl::product_update
