/*
 * Puts the error reporting's three logics and two record types into one package; a new logic needs
 * both an extern declaration and an entry in kLogics.
 */
#include "bl/core/package.h"

#include "bl/error_reports/error_reports.h"

namespace bl::error_reports {

using namespace product_platform;

extern const LogicRegistryRecord kErrorReportingLogic, kSystemInfoSaver, kWerHelper;
constexpr const LogicRegistryRecord* kLogics[] = {&kErrorReportingLogic, &kSystemInfoSaver, &kWerHelper};
extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<error_reporting::ErrorReportingSettings, error_reporting::ProblemRecord>};

}  // namespace bl::error_reports
