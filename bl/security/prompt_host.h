// Starts and ends the prompt host: the program of the user interface, started with a switch.
#pragma once

#include "tuva/service_locator.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/token.h"

namespace huxwend_common::secure_desktop {

inline constexpr char kSessionsManager[] = "secure_desktop::SecureDesktopSessionsManager";  // in traces

class PromptHostProgram {
public:
    using Process = tuva::windows::WaitableHandle;

    // Both must outlive this object.
    PromptHostProgram(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    // Call this as the service. On failure, throws and leaves no process behind.
    Process CreateHostProcess(const tuva::windows::AccessToken& caller, std::uint32_t userSessionId,
                              std::uint32_t& processId) const;
    // Terminates the process if it doesn't exit in time.
    void CloseHostProcess(const Process& process) const noexcept;

private:
    tuva::windows::Handle CreateSecureDesktopProcessToken(winapi::HANDLE serviceToken,
                                                          std::uint32_t userSessionId) const;
    void Resume(const Process& process, const tuva::windows::Handle& thread, std::uint32_t processId) const;

    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    const tuva::string16_t path_, commandLine_;
};

}  // namespace huxwend_common::secure_desktop
