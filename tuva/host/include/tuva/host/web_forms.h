// Finds forms in web pages.
#pragma once

#include <string_view>

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace tuva {

struct IWebPageAnalysis : IObject {
    // Returns the selectors of password fields, or 0x8000004C if there are none.
    virtual result_t GetLoginSelectors(vector_t<string8_t>& selectors) = 0;
};

struct IWebPageFormAnalyzer : IObject {
    static constexpr InterfaceId kIid{0x6635351D};
    virtual result_t Analyze(std::string_view html, InterfacePtr<IWebPageAnalysis>& analysis) = 0;
};

}  // namespace tuva
