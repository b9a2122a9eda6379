/*
 * Answers the product queries of the tests with constants, except that a test may change `locale`
 * midway and so steer what GetLocale gives.
 */
#pragma once

#include "bl/product/machine_id.h"
#include "bl/product/product_locale.h"

namespace bl::statistics {

struct FakeProduct final : tuva::Implements<product_platform::IBinaryMachineId, IProductLocaleManager> {
    tuva::result_t GetMachineId(tuva::Guid& id) override { return id = {7}, tuva::sOk; }
    tuva::result_t GetLocale(tuva::string8_t& now) override {
        // An empty locale is still written out, but reported as eNotReady.
        return now = locale, locale.empty() ? tuva::eNotReady : tuva::sOk;
    }
    tuva::result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>&) override {
        return tuva::eNotImplemented;
    }
    bool IsAutoLocalizationDisabled() override { return false; }
    tuva::string8_t locale = "en-US";
};

}  // namespace bl::statistics
