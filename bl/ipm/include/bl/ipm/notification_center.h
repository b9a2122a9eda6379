// Interface of an optional notification center. This product has none.
#pragma once

#include <any>
#include <vector>

#include "tuva/object.h"
#include "tuva/structure.h"

namespace product_platform {

struct INotificationCenter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x922E1E4C};
    // Replaces the source's earlier notifications.
    virtual tuva::result_t SetNotifications(std::uint32_t source,
                                            const std::vector<std::any>& notifications) = 0;
};

namespace ipm::notification_center {

inline constexpr std::uint32_t kIpmNews = 6;  // source of IpmNewsNotification

// The notification center defines what `kind` and `values` mean.
struct IpmNewsNotification {
    std::uint32_t kind = 1;
    std::uint32_t allRead = 0;
    tuva::vector_t<std::uint32_t> values{0};
    tuva::any_struct_t payload;  // UnreadNewsSummary
    std::optional<tuva::string8_t> userSid;
};

struct UnreadNewsSummary {
    std::uint32_t unread = 0;
    TUVA_RECORD(UnreadNewsSummary, 0x12434DE7, unread)
};

}  // namespace ipm::notification_center
}  // namespace product_platform
