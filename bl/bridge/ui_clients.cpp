#include "ui_clients.h"

#include "bl/core/product_info.h"
#include "ostrel/services.h"
#include "tuva/host/processes.h"
#include "tuva/host/self_defence.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/process.h"

namespace bl::bridge {
namespace {

using tuva::result_t;
using tuva::string16_t;

constexpr std::uint64_t kQuietTime = 600 * tuva::DateTime::kPerSecond;
constexpr std::uint32_t kMostRestarts = 3;
constexpr std::uint32_t kNoExitCode = 0xDEADB0B0;

std::uint32_t GetExitCode(std::uint32_t processId) {
    const tuva::windows::Handle process(
        winapi::OpenProcess(winapi::PROCESS_QUERY_LIMITED_INFORMATION, winapi::FALSE, processId));
    winapi::DWORD code;
    return process && winapi::GetExitCodeProcess(process.get(), &code) ? code : kNoExitCode;
}

}  // namespace

bool IsProductUi(std::u16string_view program) {
    return tuva::text::EqualsIgnoreCase(tuva::filesystem::GetFileName(program),
                                        product_info::GetProductInfo().uiExecutable);
}

result_t UiClients::RegisterUiClient(std::uint32_t processId, std::uint64_t session) {
    UiClientRestartInfo client{.sessionId = session};
    const result_t found =
        TUVA_TRY(tracer_.get(), tuva::windows::GetProcessImagePath(processId, client.path));
    if (Failed(found)) return found;
    {
        std::scoped_lock lock(mutex_);
        for (const auto& [id, other] : clients_) {
            if (other.sessionId != session) continue;
            TUVA_TRACE(tracer_.get(), 500) << "Already has client " << processId << "in session " << session;
            return tuva::eAlreadyExists;
        }
        // Under the lock, so that no second client can register for the session meanwhile.
        client.commandLine = GetClientCommandLine(processId, client.path);
        TUVA_TRACE(tracer_.get(), 700) << "Session info: pid " << processId << "; process [" << client.path
                                       << "]; sessionId = " << session
                                       << "]; isUiModule = " << (IsProductUi(client.path) ? "yes" : "no");
        clients_[processId] = std::move(client);
    }
    HideFromOthers(processId);
    return tuva::sOk;
}

void UiClients::HideFromOthers(std::uint32_t processId) {
    const auto defence = tuva::TryGet<tuva::ISelfDefenceControl>(locator_);
    if (defence && Succeeded(defence->IsActive())) std::ignore = defence->RegisterInvisibleProcess(processId);
}

string16_t UiClients::GetClientCommandLine(std::uint32_t processId, std::u16string_view path) {
    tuva::app_ctrl::ProcessInfo info;
    tuva::InterfacePtr<tuva::app_ctrl::IProcess> process;
    const auto processes = tuva::TryGet<tuva::app_ctrl::IProcessProvider>(locator_);
    if (processes && Succeeded(processes->GetProcessByPID(processId, process)))
        std::ignore = process->GetInfo(info);
    string16_t commandLine = std::move(info.commandLine);
    if (commandLine.empty()) {
        TUVA_TRACE(tracer_.get(), 700) << "Can't get client info from process monitor, try TM";
        std::u16string arguments;
        std::ignore =
            ost::GetProperty(ost::GetTaskManager(locator_), ost::PropertyId::UiArguments, arguments);
        commandLine.append(u"\"").append(path).append(u"\"");
        if (!arguments.empty()) commandLine.append(u" ").append(arguments);
    }
    // A restarted user interface doesn't show its splash screen again.
    constexpr std::u16string_view kGreeting = u"-splash", kSilent = u"-hidden";
    for (std::size_t at = 0; (at = commandLine.find(kGreeting, at)) != commandLine.npos;)
        commandLine.replace(at, kGreeting.size(), kSilent);
    return commandLine;
}

void UiClients::ClientDisconnected(std::uint32_t processId, std::uint64_t& session, bool unexpected) {
    std::uint64_t before;
    {
        std::scoped_lock lock(mutex_);
        before = std::exchange(session, kNoSession);
        if (before == kNoSession) return;
        if (!unexpected) clients_.erase(processId);
    }
    if (!unexpected) return;
    TUVA_TRACE(tracer_.get(), 500) << "UI client disconnected unexpectedly: pid "
                                   << tuva::trace::WriteDecHex(processId) << ", session " << before
                                   << ", exit code " << tuva::trace::WriteDecHex(GetExitCode(processId));
    std::ignore = tuva::Guarded(tracer_.get(), [&] { RestartClient(processId); });
}

void UiClients::RestartClient(std::uint32_t processId) {
    UiClientRestartInfo client;
    {
        std::scoped_lock lock(mutex_);
        auto found = clients_.extract(processId);
        if (!found) {
            TUVA_TRACE(tracer_.get(), 300) << "Has no restart info for pid " << processId;
            return;
        }
        if (shutDown_) {
            TUVA_TRACE(tracer_.get(), 300) << "Host shutdown, not need to restart client";
            return;
        }
        const tuva::DateTime now = tuva::DateTime::Now();
        // Also true before the first restart, and if the clock was set back.
        if (now.ticks() - lastRestart_.ticks() > kQuietTime) restarts_ = 0;
        if (restarts_ >= kMostRestarts) {
            TUVA_TRACE(tracer_.get(), 300) << "Has tried to restart " << restarts_ << " times. "
                                           << "Will have to wait";
            return;
        }
        TUVA_TRACE(tracer_.get(), 300) << "Restarting client  " << processId << ", try number " << restarts_
                                       << ", last restart time " << lastRestart_;
        ++restarts_;
        lastRestart_ = now;
        client = std::move(found.mapped());
    }
    LaunchClient(tracer_.get(), client);
}

void UiClients::Shutdown() {
    std::scoped_lock lock(mutex_);
    shutDown_ = true;
}

bool UiClients::IsShutDown() const {
    std::scoped_lock lock(mutex_);
    return shutDown_;
}

}  // namespace bl::bridge
