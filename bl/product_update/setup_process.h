// A setup that runs as the service's child, and talks to it.
#pragma once

#include <memory>

#include "pipe_channel.h"
#include "tuva/service_locator.h"
#include "win32_specific.h"

namespace bl::product_update {

class PipedSetupProcess {
public:
    // Starts it, or throws. Whoever asks for it has checked the program.
    PipedSetupProcess(tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer,
                      std::u16string_view program, std::u16string_view arguments,
                      detail::EnvironmentMap variables, bool forInstallation);

    std::uint32_t GetProcessId() const;  // 0 when it was seen to have ended
    // At first it waits until the setup has connected. Throws when there is none any more.
    std::shared_ptr<PipeChannel> GetChannel();
    void Close();  // ends all talk; the setup runs on

private:
    void Start(tuva::IServiceLocator& locator, std::u16string_view program,
               const tuva::string16_t& commandLine, const detail::EnvironmentMap& variables);
    void WaitConnection(PipeChannel& channel, const detail::SharedHandle& process, std::uint32_t processId);

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    mutable std::mutex mutex_;  // guards the three members below
    std::shared_ptr<PipeChannel> channel_;
    detail::SharedHandle process_;
    std::uint32_t processId_ = 0;
    std::mutex connecting_;  // held while one thread waits for the setup
    bool connected_ = false;
};

}  // namespace bl::product_update
