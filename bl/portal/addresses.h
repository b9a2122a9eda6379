// Addresses of the portal's services, unless the installation specifies others.
#pragma once

#include "tuva/windows/environment.h"

namespace bl::portal {

// Defaults for the values of %TolkUseTestUrls%. If one is empty, the host's client chooses the address.
template <class Char>
struct Address {
    const Char* placeholder;
    const Char* test;  // "2"
    const Char* beta;  // "1"
    const Char* production;

    tuva::basic_string_t<Char> Read(tuva::IEnvironment* environment) const {
        const tuva::string8_t mode = tuva::GetEnvironmentString(environment, "%TolkUseTestUrls%", "0");
        return tuva::GetEnvironmentString(environment, placeholder,
                                          mode == "2" ? test : (mode == "1" ? beta : production));
    }
};

inline constexpr char16_t kIdentity[] = u"https://uis.norvane.example";
inline constexpr char16_t kIdentityBeta[] = u"https://beta.uis.norvane.example";
inline constexpr char16_t kWebIdentity[] = u"https://uis.norvane.example/passive";
inline constexpr char16_t kWebIdentityBeta[] = u"https://beta.uis.norvane.example/passive";
inline constexpr char16_t kAuthorize[] = u"https://uis.norvane.example/connect/authorize";
inline constexpr char16_t kAuthorizeBeta[] = u"https://beta.uis.norvane.example/connect/authorize";
inline constexpr char16_t kDevicesBeta[] = u"https://beta.dis.norvane.example/di";
inline constexpr char16_t kDevicesTest[] = u"https://test.dis.norvane.example/di";
inline constexpr char16_t kCentreBeta[] = u"https://beta.my.norvane.example";
inline constexpr char16_t kCentreDemo[] = u"https://demo.my.norvane.example";
inline constexpr char kRealm[] = "https://my.norvane.example/";
inline constexpr char kRealmBeta[] = "https://beta.my.norvane.example/";
inline constexpr char kRealmDemo[] = "https://demo.my.norvane.example/";

using Url = Address<char16_t>;
inline constexpr Url kUisUrl{u"%TolkUisUrl%", kIdentityBeta, kIdentity, kIdentity};
inline constexpr Url kDisUrl{u"%TolkDisUrl%", kDevicesTest, kDevicesBeta, u""};
inline constexpr Url kDevInventoryUrl{u"%TolkDevInventoryUrl%", kDevicesTest, kDevicesBeta, u""};
inline constexpr Url kPortalUrl{u"%TolkPortalUrl%", kCentreDemo, kCentreBeta, u""};
inline constexpr Url kCaptchaService{u"%TolkCaptchaService%", kIdentityBeta, kIdentity, kIdentity};
inline constexpr Url kSsoPassiveUrl{u"%TolkSsoPassiveUrl%", kWebIdentityBeta, kWebIdentity, kWebIdentity};
inline constexpr Url kSsoOpenIdUrl{u"%TolkSsoOpenIdUrl%", kAuthorizeBeta, kAuthorizeBeta, kAuthorize};
inline constexpr Address<char> kUisRealm{"%TolkUisRealm%", kRealmDemo, kRealmBeta, kRealm};
inline constexpr Address<char> kWebPortalRealm{"%TolkWebPortalRealm%", kRealmDemo, kRealmBeta, ""};

}  // namespace bl::portal
