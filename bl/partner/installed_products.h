// Installation states from the registry and the products themselves.
#pragma once

#include "bl/partner/product_detector.h"
#include "tuva/service_locator.h"
#include "tuva/structure.h"
#include "tuva/trace.h"
#include "tuva/windows/sync.h"

namespace vx_product {

// Prints "Vesp (0x3)" or "Installed (0x1)".
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, id product);
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, InstallState state);

// Throws InvalidArgumentException for unknown products.
std::size_t IndexOf(id product);

// Relative to HKEY_LOCAL_MACHINE; empty for products that can't be detected.
tuva::string16_t GetKeyPath(id product, tuva::ITracer* tracer);
// Throws if the key can't be read.
bool IsRegistered(id product, tuva::IServiceLocator& locator, tuva::ITracer* tracer);
// May wait up to two seconds for Windows Installer, or until `stop` is signaled.
bool IsInstallationFinished(id product, tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop);

struct InstalledStatistics {
    tuva::string8_t kind = "funnel";
    tuva::string8_t details;
    tuva::string8_t step = "Silent.VPNInstalled";
    TUVA_RECORD(InstalledStatistics, 0x03FF7B2B, kind, details, step)
};

}  // namespace vx_product
