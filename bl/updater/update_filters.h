// Builds the text by which the updater selects downloads: "key=value" items, joined by ":".
#pragma once

#include <map>

#include "bl/updater/update_categories.h"
#include "tuva/service_locator.h"
#include "tuva/windows/os_info.h"

namespace bl::updater {

void AppendFilter(tuva::string16_t& filters, std::u16string_view key, std::u16string_view value);

// Describes this installation. Throws if the host has no environment, or the system can't be queried.
tuva::string16_t BuildUpdateFilters(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

tuva::string16_t GetOsFilterName(const tuva::sys_info::OsInfo& os);  // "Win-7", "Win-1000-W-0"

// The aliases in "%CategoryAlias%", such as "A=B,C D=E", in upper case.
using CategoryAliases = std::map<tuva::string16_t, product_platform::UpdateCategories>;
CategoryAliases ReadCategoryAliases(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

}  // namespace bl::updater
