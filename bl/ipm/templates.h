// Creates missing pages of the shipped content from templates. In practice, it creates none, because
// expand_resources.cpp passes only folders.
#pragma once

#include <set>

#include "tuva/result.h"
#include "tuva/string.h"

namespace tuva {
struct IServiceLocator;
}

namespace bl::ipm {

// Returns the key's template as JSON, or an empty string if there is none.
tuva::string8_t GetTemplate(std::u16string_view templatesFile, std::u16string_view key);

// Not thread-safe.
class DefaultContentTemplateBuilder {
public:
    explicit DefaultContentTemplateBuilder(tuva::IServiceLocator& locator);  // throws on failure

    // Creates the page and its data file. Returns 1 if the path isn't that of a page, or if either can't be
    // created.
    tuva::result_t CreateTemplates(std::u16string_view resourcePath);

private:
    const tuva::string16_t defaultFolder_, templateFolder_;
    std::set<tuva::string16_t> createdKeys_;
};

}  // namespace bl::ipm
