/*
 * Lets the platform's generic converter translate a state and passes on the resulting id only if
 * its number belongs to the product's own range.
 */
#include "state_converter.h"

namespace bl::vpn_features {

using namespace product_platform;

// `context` is moved into the base first, so `generic_` has to take it from there.
VespStateToNotificationConverter::VespStateToNotificationConverter(Context context)
    : Logic(std::move(context)), generic_(this->context()) {}

VespStateToNotificationConverter::VespStateToNotificationConverter(Context context,
                                                                   std::span<const StateNotification> table)
    : Logic(std::move(context)), generic_(this->context(), table) {}

std::uint32_t VespStateToNotificationConverter::Convert(std::string_view state) {
    constexpr std::uint32_t kNumberBits = 0xFFFF, kFirstOwnNumber = 200;
    const std::uint32_t id = generic_.Convert(state);
    // The number is the low 16 bits: 0x300CE passes, because 0xCE is 206, while 0x300C7 gives 0,
    // because 0xC7 is 199.
    return (id & kNumberBits) >= kFirstOwnNumber ? id : 0;
}

extern const LogicRegistryRecord kVespStateToNotificationConverter =
    LogicRegistryRecord::Of<VespStateToNotificationConverter>();

}  // namespace bl::vpn_features
