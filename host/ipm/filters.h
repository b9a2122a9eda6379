#pragma once

#include <map>
#include <mutex>

#include "tuva/host/ipm_sources.h"
#include "tuva/service_locator.h"

namespace host::ipm {

// Filters over the module's parameters: "Localization=de&OsInfo.Version.Major=10". Any thread.
//
// Some parameters cost the module a file or a start, so each is asked for when a filter first names it, and
// kept until the module says that it has changed.
class Filters {
public:
    explicit Filters(tuva::IServiceLocator& locator) : locator_(locator) {}

    // An empty filter holds. One that can't be read, or names an absent parameter, doesn't.
    bool Hold(std::string_view filter);

    tuva::variant_t Value(std::string_view name);  // empty: absent
    // Asks again, if it was asked before. True when it has another value now.
    bool Refresh(std::string_view name);

private:
    bool HoldsTerm(std::string_view term);

    tuva::IServiceLocator& locator_;
    std::mutex mutex_;  // never held while the module is asked
    std::map<std::string, tuva::variant_t, std::less<>> values_;
    std::uint64_t refreshes_ = 0;
};

}  // namespace host::ipm
