// Converts product states to notifications, but only to the product's own ones.
#pragma once

#include "bl/core/logic.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/state_converter.h"

namespace bl::vpn_features {

class VespStateToNotificationConverter final
    : public product_platform::Logic<
          VespStateToNotificationConverter,
          product_platform::Publishes<product_platform::IStateToNotificationConverter>> {
public:
    static constexpr tuva::ClassId kClassId{0x3F361ECF};
    static constexpr char kName[] = "VespStateToNotificationConverter";

    explicit VespStateToNotificationConverter(Context context);
    // Uses `table`, which must outlive the logic, instead of the platform's.
    VespStateToNotificationConverter(Context context,
                                     std::span<const product_platform::StateNotification> table);

    std::uint32_t Convert(std::string_view state) override;

private:
    const product_platform::StateToNotificationConverter generic_;
};

}  // namespace bl::vpn_features
