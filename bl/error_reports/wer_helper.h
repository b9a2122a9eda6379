// Configures Windows to write dumps when the product's programs crash.
#pragma once

#include "bl/core/product_info.h"
#include "tuva/trace.h"
#include "tuva/vector.h"

namespace bl::error_reports {

using ExecutableNames = tuva::vector_t<tuva::string16_t>;

// Returns the list for the installed product.
ExecutableNames GetExecutableUnits(tuva::ITracer* tracer);
ExecutableNames GetVespExecutableUnits(tuva::ITracer* tracer);
ExecutableNames GetSuiteExecutableUnits(tuva::ITracer* tracer);

// Returns the configured folder or, by default, that of the traces or the data. If it is missing, returns the
// temporary folder.
tuva::string16_t GetDumpFolder(const product_info::ProductInfo& product, std::u16string_view configured = {});

namespace wer_helper {
// If this throws, earlier changes stay.
void UpdateRegistryKeys(tuva::ITracer* tracer, const ExecutableNames& names, const tuva::string16_t& folder,
                        bool enable);
}  // namespace wer_helper

}  // namespace bl::error_reports
