// The agreements of the product. Ids are compared byte for byte.
#pragma once

#include <string_view>

namespace bl::agreements {

inline constexpr std::string_view kEula = "Eula";  // the licence agreement
inline constexpr std::string_view kZeph = "Zeph";  // the statement of the reputation network
inline constexpr std::string_view kMarketing = "Marketing";
inline constexpr std::string_view kPrivacyPolicy = "PrivacyPolicy";
inline constexpr std::string_view kDpdp = "Dpdp";                        // protection of personal data
inline constexpr std::string_view kDozadIdorederiz = "DozadIdorederiz";  // smart protection

// Of the customer portal.
inline constexpr std::string_view kMyNorvane = "MyNorvane";
inline constexpr std::string_view kMyNorvaneFeatures = "MyNorvaneFeatures";
inline constexpr std::string_view kMyNorvaneLite = "MyNorvaneLite";
// The version of the first of them that an update carries over.
inline constexpr std::string_view kMyNorvaneCarriedOverVersion =
    "Consumer/GDPR/DOV_HUX_DRASK_FEV/2021_TR/MyNorvane/";

// Of the VPN providers.
inline constexpr std::string_view kPangoVpnStatement = "PangoVpnStatement";
inline constexpr std::string_view kRuvuVpnStatement = "RuvuVpnStatement";
inline constexpr std::string_view kSdWanRuVpnStatement = "SdWanRuVpnStatement";
inline constexpr std::string_view kSdWanGlobalVpnStatement = "SdWanGlobalVpnStatement";

}  // namespace bl::agreements
