// Processes, keys and events that the setup and the service share.
#pragma once

#include <map>
#include <memory>

#include "tuva/string.h"
#include "tuva/trace.h"
#include "tuva/windows/handle.h"

namespace bl::product_update::detail {

using EnvironmentMap = std::map<tuva::string16_t, tuva::string16_t>;
using SharedHandle = std::shared_ptr<const tuva::windows::Handle>;

// Starts the program as the service itself, suspended. The variables stay in the service's own environment.
tuva::result_t CreateProcessW(std::u16string_view program, std::u16string_view commandLine,
                              const EnvironmentMap& variables, std::uint32_t& processId,
                              SharedHandle& process, SharedHandle& thread);
// Starts it on the desktop of the session's user, as him.
tuva::result_t CreateInteractiveProcess(std::uint32_t session, std::u16string_view program,
                                        std::u16string_view commandLine, const EnvironmentMap& variables,
                                        std::uint32_t& processId, SharedHandle& process);

// Below HKEY_LOCAL_MACHINE. With `protect` everybody may set values in it: a setup that runs as the user
// reports there.
tuva::result_t CreateRegistryKey(std::u16string_view path, bool protect);

// What an installation has changed is on the disk afterwards, as far as that can be had.
void FlushRegistry(tuva::ITracer* tracer);

// For the system only; one wait takes the signal.
tuva::result_t CreateGlobalEvent(std::u16string_view name, tuva::windows::Handle& event);

}  // namespace bl::product_update::detail
