// Windows writes the dumps of the product's programs, where the product tells it to.
#pragma once

#include "bl/core/product_info.h"
#include "tuva/trace.h"
#include "tuva/vector.h"

namespace bl::error_reports {

using ExecutableNames = tuva::vector_t<tuva::string16_t>;

// Of the installed product: one of the other two.
ExecutableNames GetExecutableUnits(tuva::ITracer* tracer);
ExecutableNames GetVespExecutableUnits(tuva::ITracer* tracer);
ExecutableNames GetSuiteExecutableUnits(tuva::ITracer* tracer);

// Without a configured folder that of the traces. The temporary folder stands in for one that is missing.
tuva::string16_t GetDumpFolder(const product_info::ProductInfo& product, std::u16string_view configured = {});

namespace wer_helper {
// Throws; what was written by then stays.
void UpdateRegistryKeys(tuva::ITracer* tracer, const ExecutableNames& names, const tuva::string16_t& folder,
                        bool enable);
}  // namespace wer_helper

}  // namespace bl::error_reports
