// Starts services, including the product's own.
#pragma once

#include <span>

#include "tuva/windows/services.h"

namespace product_platform {

// Like tuva::windows::StartService. In safe mode, Windows doesn't start the product's service, so its program
// is started as a normal process.
bool StartService(tuva::ITracer* tracer, std::u16string_view name,
                  std::span<const tuva::string16_t> arguments = {},
                  const tuva::windows::WaitableHandle* stop = nullptr);

}  // namespace product_platform
