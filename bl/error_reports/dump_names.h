// Builds the names of dumps and archives, which the matchers must recognize.
#pragma once

#include <optional>

#include "bl/core/product_info.h"
#include "tuva/datetime.h"

namespace bl::error_reports {

tuva::string16_t DefaultProductPrefix();
tuva::string16_t DefaultDumpPrefix();

tuva::string16_t GetProductHotfixName(const product_info::ProductInfo& product);

using DumpTime = std::optional<tuva::DateTime>;
// Returns a name such as "VESP.21.3.10.391b_03.07_14.05_1234.WER.full.dmp", with the latest hotfix and the
// local time.
tuva::string16_t BuildCrashDumpName(std::u16string_view prefix, std::u16string_view suffix, std::uint32_t pid,
                                    DumpTime time);
// For the logs of failed installations and uninstallations.
inline constexpr char16_t kInstallerLogPrefix[] = u"TFUINST", kCleanupLogPrefix[] = u"TFUCLEAN";
// Returns a name with the current time, such as "VESP.21.3.10.391b_03.07_14.05_4321.dump.zip".
tuva::string16_t MakeReportFileName(std::u16string_view name, std::u16string_view extension);

// Returns the process ID from a name that Windows gave a dump, such as "qmx.exe.1234.dmp".
std::optional<std::uint32_t> GetRawDumpProcessId(std::u16string_view name);

}  // namespace bl::error_reports
