// Checks whether settings and patches from servers apply to this installation.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "tuva/service_locator.h"

namespace product_platform {
struct IProductStateProvider;
}

namespace patch_metadata {
struct TargetingRules;
}

namespace product_platform {

struct Installation;

// Returns std::nullopt if the condition can't be decided.
using FilterFunction = std::function<std::optional<bool>(std::u16string_view text)>;

// Checks named filters, and the targeting rules of patches.
class FilterMatcher {
public:
    // Throws if the host has no environment. If `states` is null, filters on product states never match.
    FilterMatcher(tuva::IServiceLocator& locator, product_platform::IProductStateProvider* states);
    ~FilterMatcher();
    FilterMatcher(const FilterMatcher&) = delete;
    FilterMatcher& operator=(const FilterMatcher&) = delete;

    FilterFunction& operator[](std::u16string_view name);
    const FilterFunction* Find(std::u16string_view name) const;  // null if the name is unknown

    // A leading "!" negates the value, unless a backslash precedes it. Returns false if the value can't be
    // parsed or the condition can't be decided.
    bool MatchNamedFilter(const FilterFunction& filter, std::u16string_view name,
                          std::u16string_view value) const;

    // Checks the rules until one fails. Throws if one can't be checked.
    bool CheckPatchTargetingRules(const patch_metadata::TargetingRules& rules) const;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::unique_ptr<const Installation> installation_;
    std::map<std::u16string, FilterFunction, std::less<>> filters_;
};

}  // namespace product_platform
