// Reports what happens to in-product messages.
#pragma once

#include "bl/statistics/ipm_stat.h"

namespace bl::statistics {

enum class IpmStatisticAction : std::uint32_t {
    ContentReady = 0,
    ContentQueuedInNotificationQueue = 1,
    // Not queued:
    DisableShowContent = 2,
    DeclinedNews = 3,
    MarketplaceWrongOfferSchedule = 4,
    MaxRepeatCount = 5,
    DontShowAgain = 6,
    MarketplaceOfferMinFreePercent = 11,
    MarketplacePromoBaseOfferNotFoundByOfferId = 12,
    MarketplaceNotificationOverridedByPromoContent = 13,
    MarketplacePromoNotificationSuppressedByAnotherPromo = 14,
    Upao = 16,
    NotQueuedBalloonSilent = 17,
    RelatedContentAbsent = 18,
    // Removed from the user interface's queue:
    Tfu = 19,
    PostponedByDnd = 20,
    Revoked = 21,
    NotRelevant = 22,
    MessageBoxAlreadyShown = 23,
    DashboardIsNotOpened = 25,
    RemovedBalloonSilent = 26,
    PostponedByMissingInternetConnection = 27,
    DeclinedPersonalMarketingMessages = 30,
    PostponedByGameMode = 31,
};

enum class IpmStatisticPlace : std::uint32_t {
    ProductWindow = 0,
    MessageBox = 1,
    Balloon = 2,
    Statistics = 3
};

// Records an action only once for each content and place, but forgets this after 500 contents and at a
// restart. Returns 0x8000004C if the action or place is unknown.
struct IIpmStatisticsSender : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0F7EE5DF};
    // Determines the place and the content IDs by the payload's type, but ContentReady and DisableShowContent
    // always get the place Statistics. Ignores unknown types.
    virtual tuva::result_t SendForContent(IpmStatisticAction action, tuva::anydescrptr_t payload) = 0;
    virtual tuva::result_t Send(IpmStatisticPlace place, IpmStatisticAction action,
                                std::string_view contentId) = 0;
};

// The functions return 1 before the initialization, and if collecting isn't allowed.
struct IIpmStatistics : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE0900287};
    virtual tuva::result_t SendApplicationButtonShown(std::string_view content, std::string_view button) = 0;
    virtual tuva::result_t SendApplicationButtonClicked(std::string_view content,
                                                        std::string_view button) = 0;
    virtual tuva::result_t SendContentRead(const tuva::vector_t<tuva::string8_t>& contents) = 0;
    virtual tuva::result_t SendLicenseNotificationShown(std::optional<IpmPlacement> placement,
                                                        std::string_view content) = 0;
    virtual tuva::result_t SendLicenseNotificationClicked(std::optional<IpmPlacement> placement,
                                                          std::string_view content,
                                                          std::string_view button) = 0;
};

}  // namespace bl::statistics
