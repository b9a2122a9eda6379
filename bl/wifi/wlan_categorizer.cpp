#include "wlan_categorizer.h"

#include <openssl/evp.h>

#include <cstring>

#include "bl/wifi/popular_names.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/wlan_api_profile.h"
#include "network_reputation.h"
#include "stored_key.h"
#include "tuva/host/data_protector.h"
#include "tuva/host/environment.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"

namespace bl::wifi {
namespace {

using tuva::result_t;
using Flaws = tuva::vector_t<WlanSecurityFlaw>;
using enum WlanSecurityFlaw;

// Algorithms, as numbered by the host.
constexpr std::uint32_t kOpenAuthentication = 0;
constexpr std::uint32_t kWpaAuthentications[] = {2, 3}, kSoundAuthentications[] = {4, 5, 7, 8};
constexpr std::uint32_t kWepCiphers[] = {1, 4, 5}, kSoundCiphers[] = {2, 3};

bool IsOneOf(std::uint32_t value, std::span<const std::uint32_t> values) {
    return std::ranges::find(values, value) != values.end();
}

std::uint32_t Number(auto value) {
    return static_cast<std::uint32_t>(value);
}

NetworkReputation Combine(NetworkReputation rating, const ZephReputation& zeph) {
    Flaws& flaws = rating.flaws;
    flaws.append(zeph.flaws.begin(), zeph.flaws.end());
    std::ranges::sort(flaws);
    flaws.erase(std::unique(flaws.begin(), flaws.end()), flaws.end());
    if (!zeph.loud) return rating;

    rating.zephVerdict = zeph.category;
    const WlanNetworkType type = NetworkTypeOf(zeph.category);
    if (zeph.overrides || type != WlanNetworkType::Unknown) rating.networkType = type;
    if (zeph.overrides || zeph.securingType == WlanSecuringType::Unsecure)
        rating.securingType = zeph.securingType;
    return rating;
}

class WlanCategorizer final : public tuva::Implements<IWlanCategorizer> {
public:
    explicit WlanCategorizer(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "wlan_cat")), locator_(&locator) {
        const tuva::string16_t path =
            tuva::GetEnvironmentString(tuva::TryGet<tuva::IEnvironment>(locator).get(), u"%PopSSIDFile%");
        std::ignore = tuva::Guarded(tracer(), [&] {  // throws if the file is too large
            return tuva::filesystem::LoadFileContents(path, popularSsids_, kPopularNamesSizeLimit);
        });
        if (!HoldsPopularNames(popularSsids_.size())) popularSsids_.clear();
        TUVA_TRACE(tracer(), 700) << "Popular ssid local database has "
                                  << popularSsids_.size() / kPopularNameSize << " entries.";
    }

    NetworkReputation Categorize(const WlanConnectionInfo& connection) override {
        const ZephReputation zeph = RequestZephReputation(*locator_, tracer(), connection);
        NetworkReputation rating = Combine(RateLocally(connection), zeph);
        TUVA_TRACE(tracer(), 700) << "Verdict on {" << PrintableName(SsidToText(connection))
                                  << "} reputation: network type = " << Number(rating.networkType)
                                  << " securing type = " << Number(rating.securingType) << " zeph verdict - "
                                  << (zeph.available ? "available" : "unavailable")
                                  << " zeph override flag = " << zeph.overrides
                                  << " combined security flaws: [" << ListCodes(rating.flaws) << "]";
        return rating;
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    NetworkReputation RateLocally(const WlanConnectionInfo& connection) {
        NetworkReputation rating{.networkType = GetLocalType(connection.adapterId),
                                 .flaws = FindLocalFlaws(connection)};
        rating.securingType = rating.flaws.empty() ? WlanSecuringType::Secure : WlanSecuringType::Unsecure;
        TUVA_TRACE(tracer(), 700) << "Local reputation for {" << PrintableName(SsidToText(connection))
                                  << "}: network type = " << Number(rating.networkType)
                                  << " securing type = " << Number(rating.securingType)
                                  << " local security flaws: " << ListCodes(rating.flaws);
        return rating;
    }

    WlanNetworkType GetLocalType(const winapi::GUID& adapterId) {
        tuva::InterfacePtr<network_services::INetworkCategoryProvider> provider;
        std::uint32_t category = 0;
        result_t result = tuva::GetInterfaceNoThrow(*locator_, provider);
        if (Succeeded(result)) result = provider->GetNetworkCategoryByAdapterId(adapterId, category);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 500) << "Failed to get network category by adapter ID, error " << result;
            return WlanNetworkType::Public;
        }
        TUVA_TRACE(tracer(), 700) << "Got network category from CategoryProvider for adapter ID "
                                  << FormatAdapterId(adapterId) << ", category " << category;
        return NetworkTypeOf(category);
    }

    Flaws FindLocalFlaws(const WlanConnectionInfo& connection) {
        Flaws flaws;
        if (IsPopular(SsidBytes(connection))) flaws.push_back(PopularSSID);
        const auto flaw = JudgeAlgorithms(connection.authAlgorithm, connection.cipherAlgorithm);
        if (flaw) flaws.push_back(*flaw);
        if (flaw != NoPassword && HasWeakPassword(connection)) flaws.push_back(WeakPassword);
        return flaws;
    }

    bool IsPopular(std::string_view ssid) const {
        std::uint8_t digest[kPopularNameSize];
        tuva::Check(EVP_Digest(ssid.data(), ssid.size(), digest, nullptr, EVP_md5(), nullptr) == 1);
        for (std::size_t at = 0; at < popularSsids_.size(); at += kPopularNameSize)
            if (std::memcmp(&popularSsids_[at], digest, kPopularNameSize) == 0) return true;
        return false;
    }

    std::optional<WlanSecurityFlaw> JudgeAlgorithms(std::uint32_t authentication, std::uint32_t cipher) {
        TUVA_TRACE(tracer(), 700) << "Get local security flaws for network with authAlgorithm = "
                                  << authentication << ", cipherAlgorithm = " << cipher;
        if (IsOneOf(authentication, kSoundAuthentications) && IsOneOf(cipher, kSoundCiphers))
            return std::nullopt;
        if (authentication == kOpenAuthentication) {
            if (!IsOneOf(cipher, kWepCiphers)) return NoPassword;
            TUVA_TRACE(tracer(), 500) << "Ignore potentially missing password on network with WEP cipher";
        } else if (IsOneOf(authentication, kWpaAuthentications)) {
            TUVA_TRACE(tracer(), 700) << "insecure auth algorithm WPA";
        } else {
            TUVA_TRACE(tracer(), 700) << "insecure cipher:" << cipher << ", auth:" << authentication;
        }
        return WeakEncryption;
    }

    // A key that can't be read isn't a flaw: the network must still be rated.
    bool HasWeakPassword(const WlanConnectionInfo& connection) {
        tuva::sensitive_string16_t password;
        const result_t result = tuva::Guarded(tracer(), [&] { return GetStoredKey(connection, password); });
        return Succeeded(result) && !IsStrongPassword(password.view());
    }

    result_t GetStoredKey(const WlanConnectionInfo& status, tuva::sensitive_string16_t& password) {
        tuva::InterfacePtr<IWlanApiProfile> wlanApiProfile;
        result_t result = TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*locator_, wlanApiProfile),
                                       "tuva::GetInterface(GetServiceLocator(), wlanApiProfile.Ref())");
        tuva::SecureBytes profileTmp;
        if (Succeeded(result)) result = TUVA_TRY(tracer(), wlanApiProfile->GetProfileXml(status, profileTmp));
        if (Failed(result)) return result;
        const auto profileXml = tuva::Unprotect(*tuva::Get<tuva::IDataProtector>(*locator_), profileTmp);
        return TraceFailure(tracer(), GetPasswordFromXML(tracer(), profileXml.view(), password),
                            "GetPasswordFromXML(profileXml, password)");
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    tuva::vector_t<std::uint8_t> popularSsids_;  // their MD5 hashes
};

}  // namespace

tuva::InterfacePtr<IWlanCategorizer> MakeWlanCategorizer(tuva::IServiceLocator& locator) {
    return tuva::Make<WlanCategorizer>(locator);
}

}  // namespace bl::wifi
