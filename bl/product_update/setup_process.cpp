#include "setup_process.h"

#include "tuva/command_line.h"
#include "tuva/host/self_defence.h"
#include "tuva/windows/principals.h"
#include "winapi/processes.h"

namespace bl::product_update {

using namespace tuva;

namespace {

std::shared_ptr<PipeChannel> MakeChannel() {
    constexpr std::uint32_t kAllFileRights = 0x1F01FF;
    const auto systemOnly =
        security::SecurityAttributesForWellKnownSid(winapi::WinLocalSystemSid, kAllFileRights, false);
    Check(systemOnly.get() != nullptr);
    return std::make_shared<PipeChannel>(*systemOnly.get());
}

string16_t MakeSetupArgs(std::u16string_view arguments, bool forInstallation) {
    string16_t line(arguments);
    if (!line.empty()) line += u' ';
    return forInstallation ? line : line + u"/c";
}

[[noreturn]] void ThrowNotRunning() {
    throw RuntimeError(u"PipedSetupProcess: no process running");
}

}  // namespace

PipedSetupProcess::PipedSetupProcess(IServiceLocator& locator, InterfacePtr<ITracer> tracer,
                                     std::u16string_view program, std::u16string_view arguments,
                                     detail::EnvironmentMap variables, bool forInstallation)
    : tracer_(std::move(tracer)), channel_(MakeChannel()) {
    variables[u"VX_SETUP_CH"] = channel_->name();
    Start(locator, program, BuildCommandLine(program) + u' ' + MakeSetupArgs(arguments, forInstallation),
          variables);
}

void PipedSetupProcess::Start(IServiceLocator& locator, std::u16string_view program,
                              const string16_t& commandLine, const detail::EnvironmentMap& variables) {
    TUVA_TRACE(tracer_.get(), 700) << "Create process, path: " << program << ", args: " << commandLine;
    detail::SharedHandle process, thread;
    Check(TUVA_TRY(tracer_.get(),
                   detail::CreateProcessW(program, commandLine, variables, processId_, process, thread)));
    // Ends the process, which would otherwise stay suspended forever.
    const auto end = [&](result_t result) {
        winapi::TerminateProcess(process->get(), Code(result));
        throw CheckResultFailedException(result);
    };
    const auto defence = TryGet<ISelfDefenceControl>(locator);
    if (defence && Succeeded(defence->IsActive())) {
        const result_t result = TUVA_TRY(tracer_.get(), defence->RegisterProtectedProcess(processId_));
        if (Failed(result)) end(result);
    }
    constexpr winapi::DWORD kFailed = 0xFFFFFFFF;
    if (winapi::ResumeThread(thread->get()) == kFailed) {
        const result_t result = windows::ResultCodeFromLastError();
        std::ignore = TUVA_TRY(tracer_.get(), result);
        end(result);
    }
    process_ = std::move(process);
    TUVA_TRACE(tracer_.get(), 700) << "Process with id " << processId_ << " started.";
}

std::uint32_t PipedSetupProcess::GetProcessId() const {
    const std::scoped_lock lock(mutex_);
    return processId_;
}

std::shared_ptr<PipeChannel> PipedSetupProcess::GetChannel() {
    std::unique_lock lock(mutex_);
    if (process_ && winapi::WaitForSingleObject(process_->get(), 0) != winapi::WAIT_TIMEOUT) {
        process_.reset();
        processId_ = 0;
    }
    if (!process_) ThrowNotRunning();
    if (!channel_) throw RuntimeError(u"PipedSetupProcess: no pipe available");
    const auto channel = channel_;
    const auto process = process_;
    const std::uint32_t processId = processId_;
    lock.unlock();

    const std::scoped_lock connecting(connecting_);
    if (!connected_) WaitConnection(*channel, process, processId);
    connected_ = true;
    return channel;
}

void PipedSetupProcess::WaitConnection(PipeChannel& channel, const detail::SharedHandle& process,
                                       std::uint32_t processId) {
    TUVA_TRACE(tracer_.get(), 700) << "Wait connection";
    if (!channel.Connect(*process)) ThrowNotRunning();
    const std::uint32_t client = channel.GetClientProcessId();
    TUVA_TRACE(tracer_.get(), 700) << "Client connected with id: " << client;
    if (client == processId) return;
    TUVA_TRACE(tracer_.get(), 300) << "Incorrect client process id " << client;
    channel.Disconnect();  // otherwise the setup itself could never connect
    throw ResultCodeException(eProhibited);
}

void PipedSetupProcess::Close() {
    std::shared_ptr<PipeChannel> channel;
    {
        const std::scoped_lock lock(mutex_);
        channel.swap(channel_);
    }
    if (channel) channel->Close();
}

}  // namespace bl::product_update
