#pragma once

#include "tuva/host/web_forms.h"

namespace host::shell {

struct WebPageFormAnalyzer final : tuva::Implements<tuva::IWebPageFormAnalyzer> {
    tuva::result_t Analyze(std::string_view html,
                           tuva::InterfacePtr<tuva::IWebPageAnalysis>& analysis) override;
};

}  // namespace host::shell
