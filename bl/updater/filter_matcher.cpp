#include "bl/updater/filter_matcher.h"

#include "installation.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

struct FilterValue {
    std::u16string_view text;
    bool negated = false;
};

// A single backslash means an empty text.
FilterValue ParseFilterValue(tuva::ITracer* tracer, std::u16string_view name, std::u16string_view value) {
    if (value.empty()) throw tuva::CheckFailedException() << "Filter '" << name << "' is empty";
    const std::u16string_view rest = value.substr(1);
    if (value.front() == u'!' && !rest.empty()) return {rest, true};
    if (value.front() == u'\\' && (rest.empty() || rest.front() == u'!' || rest.front() == u'\\'))
        return {rest};
    if (value.front() != u'!' && value.front() != u'\\') return {value};

    const auto problem =
        tuva::string16_t(u"Failed to parse filter '").append(name).append(u"' with value '").append(value) +
        u"'";
    if (value.front() == u'!') throw tuva::CheckFailedException() << problem;
    TUVA_TRACE(tracer, 300) << problem;
    throw tuva::CheckFailedException();
}

// tuva::Exception keeps its text in the description.
tuva::string8_t TextOf(const std::exception& error) {
    const auto* const ours = dynamic_cast<const tuva::Exception*>(&error);
    const tuva::string16_t description = ours ? ours->GetDescription() : u"";
    return description.empty() ? error.what() : tuva::text::Utf16ToUtf8(description);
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
        const auto [text, negated] = ParseFilterValue(tracer_.get(), name, value);
        return filter(text) == !negated;
    } catch (const std::exception& error) {
        TUVA_TRACE(tracer_.get(), 300)
            << "Filter failed " << name << "=" << value << " exception:" << TextOf(error);
        return false;
    }
}

}  // namespace product_platform
