// Statistics of how the product's features are used.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

// Of one feature.
struct IProtectionUsageControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6A8787CB};
    virtual tuva::result_t AddUiStatistic(std::uint32_t source, std::uint32_t action,
                                          std::u16string_view trackingId, const tuva::any_struct_t& data) = 0;
};

struct IStructuredFeatureUsageControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7140A254};
    // 1: the user has not allowed it.
    virtual tuva::result_t AddData(std::u16string_view source, std::u16string_view action,
                                   tuva::anydescrptr_t data) = 0;
    virtual tuva::result_t Finish() = 0;  // hands what was recorded on to be sent
};

struct IFeatureUsageControlFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA7DE4FBE};
    virtual tuva::result_t CreateProtectionUsageControl(
        std::u16string_view feature, tuva::InterfacePtr<IProtectionUsageControl>& control) = 0;
};

}  // namespace product_platform
