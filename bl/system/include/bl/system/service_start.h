// Starting services, the product's own included.
#pragma once

#include <span>

#include "tuva/windows/services.h"

namespace product_platform {

// As tuva::windows::StartService. In safe mode the system starts no service of ours: the product then runs as
// an ordinary process.
bool StartService(tuva::ITracer* tracer, std::u16string_view name,
                  std::span<const tuva::string16_t> arguments = {},
                  const tuva::windows::WaitableHandle* stop = nullptr);

}  // namespace product_platform
