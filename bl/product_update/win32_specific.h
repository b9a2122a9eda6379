// Starts setups, and creates the registry keys and events that they share with the service.
#pragma once

#include <map>
#include <memory>

#include "tuva/string.h"
#include "tuva/trace.h"
#include "tuva/windows/handle.h"

namespace bl::product_update::detail {

using EnvironmentMap = std::map<tuva::string16_t, tuva::string16_t>;
using SharedHandle = std::shared_ptr<const tuva::windows::Handle>;

// Starts the program suspended, under the service's account. The variables stay set in the service's
// environment.
tuva::result_t CreateProcessW(std::u16string_view program, std::u16string_view commandLine,
                              const EnvironmentMap& variables, std::uint32_t& processId,
                              SharedHandle& process, SharedHandle& thread);
// Starts the program as the user of the session, on that user's desktop.
tuva::result_t CreateInteractiveProcess(std::uint32_t session, std::u16string_view program,
                                        std::u16string_view commandLine, const EnvironmentMap& variables,
                                        std::uint32_t& processId, SharedHandle& process);

// Creates a key under HKEY_LOCAL_MACHINE. With `protect`, all users can set its values, because setups that
// run as the user store their result there.
tuva::result_t CreateRegistryKey(std::u16string_view path, bool protect);

// Tries to write all changes of an installation to the disk.
void FlushRegistry(tuva::ITracer* tracer);

// Creates an event for the system only. A successful wait resets it.
tuva::result_t CreateGlobalEvent(std::u16string_view name, tuva::windows::Handle& event);

}  // namespace bl::product_update::detail
