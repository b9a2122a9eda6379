// Pages that are made from templates, because the shipped content has a page for every key but no file of it.
#pragma once

#include <set>

#include "tuva/result.h"
#include "tuva/string.h"

namespace tuva {
struct IServiceLocator;
}

namespace bl::ipm {

// The template of the key as JSON; empty when the file has none.
tuva::string8_t GetTemplate(std::u16string_view templatesFile, std::u16string_view key);

// Not for several threads at once.
class DefaultContentTemplateBuilder {
public:
    explicit DefaultContentTemplateBuilder(tuva::IServiceLocator& locator);  // throws

    // Makes the page that the path names, and its data. 1: the path names none, or one of the two is missing.
    tuva::result_t CreateTemplates(std::u16string_view resourcePath);

private:
    const tuva::string16_t defaultFolder_, templateFolder_;
    std::set<tuva::string16_t> createdKeys_;
};

}  // namespace bl::ipm
