// The names of dumps and archives. The matchers read them back.
#pragma once

#include <optional>

#include "bl/core/product_info.h"
#include "tuva/datetime.h"

namespace bl::error_reports {

tuva::string16_t DefaultProductPrefix();
tuva::string16_t DefaultDumpPrefix();

tuva::string16_t GetProductHotfixName(const product_info::ProductInfo& product);

using DumpTime = std::optional<tuva::DateTime>;
// "VESP.21.3.10.391b_03.07_14.05_1234.WER.full.dmp": the version with its latest hotfix, and the local time.
tuva::string16_t BuildCrashDumpName(std::u16string_view prefix, std::u16string_view suffix, std::uint32_t pid,
                                    DumpTime time);
// Of the logs of an installation that failed.
inline constexpr char16_t kInstallerLogPrefix[] = u"TFUINST", kCleanupLogPrefix[] = u"TFUCLEAN";
// Of what is made now: "VESP.21.3.10.391b_03.07_14.05_4321.dump.zip".
tuva::string16_t MakeReportFileName(std::u16string_view name, std::u16string_view extension);

// Of a dump as Windows names it, "qmx.exe.1234.dmp"; empty for other names.
std::optional<std::uint32_t> GetRawDumpProcessId(std::u16string_view name);

}  // namespace bl::error_reports
