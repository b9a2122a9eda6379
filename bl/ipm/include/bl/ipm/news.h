// The vendor's news for each Windows user, and events about it.
#pragma once

#include "bl/ipm/ipm_service.h"
#include "bl/ipm/news_items.h"

namespace ipm {

// One user's news. Callers may keep it: every call returns the current state.
struct IIpmNewsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD2206363};
    virtual tuva::result_t GetNews(tuva::vector_t<GenericNewsItem>& news) = 0;
    // The tag changes when a repeated item is marked as read, so that the item can be announced again.
    virtual tuva::result_t GetNewsItemTag(const GenericNewsItem& item, tuva::string8_t& tag) = 0;
    virtual tuva::result_t MarkNewsItemAsRead(const GenericNewsItem& item) = 0;
    virtual tuva::result_t GetNewsContents(
        tuva::InterfacePtr<IContentArray>& contents) = 0;  // GenericNewsItem records
};

struct IIpmNewsProviderFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4D2952FF};
    virtual tuva::result_t GetIpmNewsProvider(std::string_view userSid,
                                              tuva::InterfacePtr<IIpmNewsProvider>& provider) = 0;
};

struct IIpmNewsProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x263E756A}, kSubscriptionIid{0x71368C51};
    virtual tuva::result_t OnNewsChanged() = 0;
};

struct IIpmRepeatableContentMarker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC940D903};
    virtual tuva::result_t MarkNeverShowAgain(std::string_view contentId, std::string_view userSid) = 0;
    // The item becomes unread again at `nextReadTime`, or never if that is invalid. An item that was already
    // read keeps its earlier time, which isn't returned.
    virtual tuva::result_t MarkItemAsRead(const GenericNewsItem& item, std::string_view userSid,
                                          tuva::DateTime& nextReadTime) = 0;
};

struct INewsNotifications : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x592D0741};
    virtual tuva::result_t ShouldShowNewsNotifications() = 0;  // 1: not now
};
struct INewsNotificationsEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x53CF3C84}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnShouldShowNewsNotificationsChanged(bool show) = 0;
};

}  // namespace ipm
