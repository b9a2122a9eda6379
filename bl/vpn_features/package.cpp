/*
 * Gathers the logics, service objects and record types of the VPN features into one constant,
 * kPackage. Each logic defines its registry record in its own source file; here the record is
 * declared and its address put into kLogics. A logic that is declared but not listed in that table
 * isn't part of the package. Record types are listed separately, as template arguments.
 */
#include "bl/core/package.h"

#include "bl/vpn_features/connection_balloons.h"
#include "bl/vpn_features/notices.h"
#include "bl/vpn_features/product_settings.h"
#include "bl/vpn_features/promotions.h"
#include "bl/vpn_features/user_survey.h"
#include "feedback_usage.h"

namespace bl::vpn_features {

using namespace product_platform;

// These declarations must match the definitions in name, type and namespace, or the program won't
// link.
extern const LogicRegistryRecord kVpnClientLogic, kApplicationProvider, kProductInfoProvider,
    kDuplicatedVpnAdapterCleaner, kTaskStartController, kVespStateToNotificationConverter,
    kAccessPointAuthorizer, kDelayedStarter, kVpnStatementProvider, kVespBasedFeaturesProvider,
    kProductFeaturesVpnProviderRestrictor, kAntiBannerStateProvider, kAntiTrackingStateProvider,
    kVpnConnectionNotifications, kVpnFeedbackController, kUiWindowNavigator, kPromotionNotifications,
    kNewDeviceInAccountNotification, kNotificationSettingsResetBalloon, kSwitchedZephSegmentNotifications,
    kPeriodicGCController, kDozadIdorederizAgreementStateProvider, kProductFactsProvider, kUserSurvey;
// Holds addresses, which are constants even if a record itself is initialized at run time. The
// table is therefore complete before any dynamic initialization, whatever the order of the source
// files.
constexpr const LogicRegistryRecord* kLogics[] = {
    &kVpnClientLogic,
    &kApplicationProvider,
    &kProductInfoProvider,
    &kDuplicatedVpnAdapterCleaner,
    &kTaskStartController,
    &kVespStateToNotificationConverter,
    &kAccessPointAuthorizer,
    &kDelayedStarter,
    &kVpnStatementProvider,
    &kVespBasedFeaturesProvider,
    &kProductFeaturesVpnProviderRestrictor,
    &kAntiBannerStateProvider,
    &kAntiTrackingStateProvider,
    &kVpnConnectionNotifications,
    &kVpnFeedbackController,
    &kUiWindowNavigator,
    &kPromotionNotifications,
    &kNewDeviceInAccountNotification,
    &kNotificationSettingsResetBalloon,
    &kSwitchedZephSegmentNotifications,
    &kPeriodicGCController,
    &kDozadIdorederizAgreementStateProvider,
    &kProductFactsProvider,
    &kUserSurvey,
};

extern const ServiceObject kSettingsUpgrader;
const ServiceObject kObjects[] = {kSettingsUpgrader};

// A new notice or setting with its own top-level record needs an entry in `records`. Types that
// occur only as fields, such as SplitTunnelingApp, are not listed beside ProductSettings.
// SurveyMessageBox and its base MessageBoxSettings both are, because they have the same members
// but different record IDs.
extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<
        vesp::ProductSettings, IpProtectionPromotion, OtherDevicesPromotion, vesp::VpnConnectedParams,
        vesp::VpnDisconnectedManuallyParams, vesp::VpnDisconnectedParams, vesp::VpnCannotConnectParams,
        vesp::VpnReconnectingParams, vesp::InternetTrafficSuspendedParams, vesp::VpnUserDnsErrorParams,
        VpnFeedbackTriggerInfo, VpnFeedbackTriggerInfoList, NewDeviceInAccountParams,
        NotificationSettingsResetParams, SwitchedZephSegmentParams, SurveyMessageBox,
        ipm::license_notification::LicenseNotification, ipm::license_notification::MessageBoxSettings>,
};

}  // namespace bl::vpn_features
