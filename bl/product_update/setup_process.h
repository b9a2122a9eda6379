// A setup that runs as a child process of the service and communicates with it.
#pragma once

#include <memory>

#include "pipe_channel.h"
#include "tuva/service_locator.h"
#include "win32_specific.h"

namespace bl::product_update {

class PipedSetupProcess {
public:
    // Starts the setup or throws. The caller must have verified the program.
    PipedSetupProcess(tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer,
                      std::u16string_view program, std::u16string_view arguments,
                      detail::EnvironmentMap variables, bool forInstallation);

    std::uint32_t GetProcessId() const;  // 0 if `GetChannel` was called after the setup's end
    // Waits until the setup has connected. Throws if the setup has ended.
    std::shared_ptr<PipeChannel> GetChannel();
    void Close();  // ends the communication, but not the process

private:
    void Start(tuva::IServiceLocator& locator, std::u16string_view program,
               const tuva::string16_t& commandLine, const detail::EnvironmentMap& variables);
    void WaitConnection(PipeChannel& channel, const detail::SharedHandle& process, std::uint32_t processId);

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    mutable std::mutex mutex_;  // guards the three members below
    std::shared_ptr<PipeChannel> channel_;
    detail::SharedHandle process_;
    std::uint32_t processId_ = 0;
    std::mutex connecting_;  // held while waiting for the setup to connect
    bool connected_ = false;
};

}  // namespace bl::product_update
