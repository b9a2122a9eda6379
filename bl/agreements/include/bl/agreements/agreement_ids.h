// IDs of the product's agreements. They are case-sensitive.
#pragma once

#include <string_view>

namespace bl::agreements {

inline constexpr std::string_view kEula = "Eula";  // the license agreement
inline constexpr std::string_view kZeph = "Zeph";  // the statement of the reputation network
inline constexpr std::string_view kMarketing = "Marketing";
inline constexpr std::string_view kPrivacyPolicy = "PrivacyPolicy";
inline constexpr std::string_view kDpdp = "Dpdp";                        // protection of personal data
inline constexpr std::string_view kDozadIdorederiz = "DozadIdorederiz";  // Wi-Fi protection

// Agreements of the customer portal.
inline constexpr std::string_view kMyNorvane = "MyNorvane";
inline constexpr std::string_view kMyNorvaneFeatures = "MyNorvaneFeatures";
inline constexpr std::string_view kMyNorvaneLite = "MyNorvaneLite";
// The version of kMyNorvane that some upgrades accept for the user.
inline constexpr std::string_view kMyNorvaneCarriedOverVersion =
    "Consumer/GDPR/DOV_HUX_DRASK_FEV/2021_TR/MyNorvane/";

// Agreements of the VPN providers.
inline constexpr std::string_view kPangoVpnStatement = "PangoVpnStatement";
inline constexpr std::string_view kRuvuVpnStatement = "RuvuVpnStatement";
inline constexpr std::string_view kSdWanRuVpnStatement = "SdWanRuVpnStatement";
inline constexpr std::string_view kSdWanGlobalVpnStatement = "SdWanGlobalVpnStatement";

}  // namespace bl::agreements
