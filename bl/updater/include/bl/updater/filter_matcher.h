// Whether settings and patches that servers deliver are meant for this installation.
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

// Nothing stands for "can't tell".
using FilterFunction = std::function<std::optional<bool>(std::u16string_view text)>;

// The named conditions, and the facts that they ask for. It is made for one request, so that the facts are
// those of the moment.
class FilterMatcher {
public:
    // Throws when the host has no environment. Without a state provider no condition on states holds.
    FilterMatcher(tuva::IServiceLocator& locator, product_platform::IProductStateProvider* states);
    ~FilterMatcher();
    FilterMatcher(const FilterMatcher&) = delete;
    FilterMatcher& operator=(const FilterMatcher&) = delete;

    FilterFunction& operator[](std::u16string_view name);
    const FilterFunction* Find(std::u16string_view name) const;  // null for an unknown name

    // Whether the condition `name` holds with this value. "!" in front negates it, unless a backslash stands
    // before it. A condition that can't be read or decided doesn't hold.
    bool MatchNamedFilter(const FilterFunction& filter, std::u16string_view name,
                          std::u16string_view value) const;

    // Throws when a rule or the fact that it asks for can't be read.
    bool CheckPatchTargetingRules(const patch_metadata::TargetingRules& rules) const;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::unique_ptr<const Installation> installation_;
    std::map<std::u16string, FilterFunction, std::less<>> filters_;
};

}  // namespace product_platform
