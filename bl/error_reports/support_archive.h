// Creates the archive that a user sends to technical support.
#pragma once

#include "report_files.h"

namespace bl::error_reports {

// Creates the archive on the desktop of the thread's user. Only administrators can open it, because the
// service fills it with its own rights. Deletes it on failure.
tuva::result_t CreateSupportTracesArchive(tuva::ITracer* tracer, tuva::IEnvironment* environment,
                                          const ReportFiles& reportFiles, tuva::DateTime since,
                                          const tuva::vector_t<tuva::string16_t>& additionalFiles,
                                          tuva::string16_t& archivePath);

}  // namespace bl::error_reports
