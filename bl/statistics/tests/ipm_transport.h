/*
 * Answers both content calls with eNotImplemented, so that a fake engine built on it has just
 * SendStatistics to supply.
 */
#pragma once

#include "tuva/host/ipm_component.h"

namespace bl::statistics {

// Base for fake engines that only take statistics.
struct IpmTransport : ipm_pdk::IIpmComponent {
    tuva::result_t GetContent(tuva::SerId, std::u16string_view, ipm_pdk::Contents&) override {
        return tuva::eNotImplemented;
    }
    tuva::result_t UpdateContent(std::uint32_t, std::span<const tuva::SerId>, ipm_pdk::IUpdateCallback*,
                                 tuva::InterfacePtr<tuva::IObject>&) override {
        return tuva::eNotImplemented;
    }
};

}  // namespace bl::statistics
