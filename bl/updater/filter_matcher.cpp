#include "bl/updater/filter_matcher.h"

#include "installation.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

struct FilterValue {
    std::u16string_view text;
    bool negated = false;
};

// A lone backslash stands for the empty text.
FilterValue ParseFilterValue(std::u16string_view name, std::u16string_view value) {
    if (value.empty()) throw tuva::CheckFailedException() << "Filter '" << name << "' is empty";
    const std::u16string_view rest = value.substr(1);
    if (value.front() == u'!' && !rest.empty()) return {rest, true};
    if (value.front() == u'\\' && (rest.empty() || rest.front() == u'!' || rest.front() == u'\\'))
        return {rest};
    if (value.front() != u'!' && value.front() != u'\\') return {value};
    throw tuva::CheckFailedException()
        << "Failed to parse filter '" << name << "' with value '" << value << "'";
}

}  // namespace

FilterMatcher::FilterMatcher(tuva::IServiceLocator& locator, product_platform::IProductStateProvider* states)
    : tracer_(tuva::TryGet<tuva::ITracer>(locator)),
      installation_(std::make_unique<Installation>(locator, states)) {
    RegisterProductFilters(*this, *installation_);
}

FilterMatcher::~FilterMatcher() = default;

FilterFunction& FilterMatcher::operator[](std::u16string_view name) {
    return filters_[std::u16string(name)];
}

const FilterFunction* FilterMatcher::Find(std::u16string_view name) const {
    const auto found = filters_.find(name);
    return found == filters_.end() ? nullptr : &found->second;
}

bool FilterMatcher::MatchNamedFilter(const FilterFunction& filter, std::u16string_view name,
                                     std::u16string_view value) const {
    try {
        const auto [text, negated] = ParseFilterValue(name, value);
        return filter(text) == !negated;
    } catch (const std::exception&) {
        const tuva::string8_t prefix = "Filter failed " + tuva::text::Utf16ToUtf8(name) + "=" +
                                       tuva::text::Utf16ToUtf8(value) + " exception:";
        std::ignore = tuva::handle_current_exception(tracer_.get(), prefix.c_str());
        return false;
    }
}

}  // namespace product_platform
