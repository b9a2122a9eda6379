// Finds the troubleshooter, and starts it on a user's desktop.
#pragma once

#include <memory>

#include "bl/support/support_tools.h"
#include "tuva/host/environment.h"
#include "tuva/windows/token.h"

namespace bl::support {

// The owner must serialize the calls, except IsAnotherInstanceRunning, and make all of them as the service.
class TroubleshootRunner {
public:
    // Shared with the waiter, so that attaching to another process doesn't close the handle.
    using Process = std::shared_ptr<const tuva::windows::Handle>;
    using AccessToken = tuva::windows::AccessToken;

    TroubleshootRunner(tuva::ITracer* tracer, tuva::InterfacePtr<tuva::IEnvironment> environment)
        : tracer_(tracer), environment_(std::move(environment)) {}

    bool FindExistingProcess();  // and attaches to it
    bool TroubleshooterExists() const;
    bool IsAnotherInstanceRunning(std::uint32_t processId) const;

    // Doesn't attach to the troubleshooter, because its call to QueryStartupInfo does so.
    tuva::result_t ShowInitialScreen(const AccessToken& user) const;
    // Returns 0x80000045 if this requires elevation.
    tuva::result_t StartTroubleshooter(const support_tools::SessionConfig& config,
                                       const AccessToken& securityContext);

    const Process& process() const { return process_; }

private:
    tuva::string16_t InProductFolder(std::u16string_view name) const;
    tuva::string16_t GetExecutablePath() const {
        return InProductFolder(support_tools::kTroubleshooterProgram);
    }
    tuva::string16_t GetLibraryPath() const { return InProductFolder(support_tools::kTroubleshooterLibrary); }
    tuva::result_t Run(const tuva::string16_t& executable, const tuva::string16_t& commandLine,
                       const AccessToken& user, tuva::windows::Handle& process) const;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IEnvironment> environment_;
    Process process_;
};

}  // namespace bl::support
