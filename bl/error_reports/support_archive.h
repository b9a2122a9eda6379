// The archive that a user hands to the support.
#pragma once

#include "report_files.h"

namespace bl::error_reports {

// On the desktop of whom the thread acts for. It is filled with the service's rights, and so it is for
// administrators only. After a failure there is none.
tuva::result_t CreateSupportTracesArchive(tuva::ITracer* tracer, tuva::IEnvironment* environment,
                                          const ReportFiles& reportFiles, tuva::DateTime since,
                                          const tuva::vector_t<tuva::string16_t>& additionalFiles,
                                          tuva::string16_t& archivePath);

}  // namespace bl::error_reports
