// Resolves parameters by name. Nothing is cached: every call asks the source.
#include "bl/product/param_resolver.h"

#include <charconv>

#include "bl/agreements/agreements_service.h"
#include "bl/core/custom_build_info.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_hotfix.h"
#include "bl/partner/bundle_info.h"
#include "bl/portal/identity.h"
#include "bl/portal/tolk.h"
#include "bl/product/product_information.h"
#include "bl/product/url_utils.h"
#include "tuva/host/locale.h"
#include "tuva/letter_case.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/os_info.h"
#include "waited_values.h"

namespace bl::product {
namespace {

using namespace product_platform;
using tolk::facade::DeviceInfo;
using tolk::facade::IDeviceInfoProvider;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;
using tuva::text::Utf8ToUtf16;

constexpr std::pair<std::uint32_t, const char16_t*> kInstallationTypes[] = {
    {kStandaloneBundleType, u"standalone"},
    {2, u"bundle-dov"},
    {1, u"bundle-hux"},
    {65, u"bundle-fev"},
    {8, u"bundle-drask"},
    {81, u"bundle-qand"},
    {107, u"bundle-norvane-win"},
    {22, u"bundle-marlopc"},
};

// Both interfaces declare ResolveParameter, which one class can't override in two ways.
struct StrictResolver : IParamResolver {
    result_t ResolveParameter(std::u16string_view name, string16_t& value) final {
        return Resolve(name, value);
    }
    virtual result_t Resolve(std::u16string_view name, string16_t& value) = 0;
};
struct LenientResolver : ILenientParamResolver {
    result_t ResolveParameter(std::u16string_view name, string16_t& value) final {
        return ResolveLeniently(name, value);
    }
    virtual result_t ResolveLeniently(std::u16string_view name, string16_t& value) = 0;
};

class VespParamResolver final
    : public Logic<VespParamResolver,
                   Requires<IProductInformationProvider, ICustomBuildInfoProvider, IProductHotfix>,
                   MayUse<IMyAccountInfoProvider, ITolkApplicationId>, Uses<IDeviceInfoProvider>,
                   Publishes<LenientResolver, StrictResolver>, CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xAB01A407};
    static constexpr char kName[] = "VespParamResolver";

    explicit VespParamResolver(Context context) : Logic(std::move(context)) {
        Get<IDeviceInfoProvider>();
        const result_t created =
            Guarded([&] { localeProvider_ = tuva::LocaleProvider(*this->context().locator); });
        tuva::Check(TraceFailure(tracer(), created,
                                 "pp::CreateLocaleProvider(GetServiceLocator(), m_localeProvider)"));
        serviceIdProvider_ = Find<ITolkApplicationId>();
    }

    result_t Resolve(std::u16string_view name, string16_t& value) override {
        TUVA_TRACE(tracer(), 700) << "Resolve parameter: " << name;
        return Guarded([&] {
            const auto isIt = [&](const auto& row) { return tuva::text::EqualsIgnoreCase(row.first, name); };
            if (const auto row = std::ranges::find_if(kVariables, isIt); row != std::end(kVariables))
                return value = Expand(row->second), sOk;
            const auto getters = Getters();
            const auto row = std::ranges::find_if(getters, isIt);
            return row == getters.end() ? tuva::eNotFound : (this->*row->second)(value);
        });
    }

    result_t ResolveUrlParameter(std::u16string_view name, string16_t& value) override {
        string16_t tmpVal;
        if (const result_t result = Resolve(name, tmpVal); Failed(result))
            return TraceFailure(tracer(), result, "ResolveParameter(name, tmpVal)");
        return TUVA_TRY(tracer(), pp::url_utils::EncodeUrlUtf16(tmpVal, value));
    }

    result_t ResolveLeniently(std::u16string_view name, string16_t& value) override {
        const result_t result = Resolve(name, value);
        if (Succeeded(result) || result == tuva::eNotFound) return result;
        TUVA_TRACE(tracer(), 300) << "Failed to resolve parameter: " << name;
        value.clear();
        return sOk;
    }

    result_t OnStartupDelayed() override {
        startupDelayed_ = true;
        return sOk;
    }

private:
    using Self = VespParamResolver;
    using Getter = std::pair<std::u16string_view, result_t (Self::*)(string16_t& value)>;

    // Parameters from environment variables of the installation; empty if the variable is missing.
    static constexpr std::pair<std::u16string_view, std::u16string_view> kVariables[] = {
        {u"ApplicationStatus", u"%ProductStatus%"},
        {u"ZivaId", u"%ZivaId%"},
        {u"SourceID", u"%SourceID%"},
        {u"CountryIsoCode", u"%DWELRegion%"},
        {u"InstallDate", u"%InstallDate%"},
        {u"PcId", u"%PCID%"},
        {u"ProductName", u"%ProductName%"},
        {u"ProductVersion", u"%ProductVersion%"},
    };

    static std::span<const Getter> Getters() {
        static constexpr Getter kGetters[] = {
            {u"ApplicationType", &Self::GetApplicationType},
            {u"ApplicationID", &Self::GetApplicationId},
            {u"ApplicationVersion", &Self::GetApplicationVersion},
            {u"Localization", &Self::GetLocalePart<&tuva::LocalePair::tag>},
            {u"RebrandingCode", &Self::GetLocalePart<&tuva::LocalePair::rebranding>},
            {u"ServicePartnerName", &Self::GetServicePartnerName},
            {u"GlobalProductHotfix", &Self::GetProductHotfix},
            {u"LocalProductHotfix", &Self::GetProductHotfix},
            {u"PatchVersion", &Self::GetPatchVersion},
            {u"OsVersion", &Self::GetOsVersion},
            {u"OsType", &Self::GetOsType},
            {u"OS", &Self::GetOsFamily},
            {u"ZephParticipant", &Self::GetZephParticipant},
            {u"UserID", &Self::GetUserId},
            {u"HardwareId", &Self::GetHardwareId},
            {u"ServiceId", &Self::GetServiceId},
            {u"token", &Self::GetToken},
            {u"login", &Self::GetLogin},
            {u"DwelType", &Self::GetDwelType},
            {u"Alphabet", &Self::GetLocalePart<&tuva::LocalePair::tag>},
            {u"Language", &Self::GetLocalePart<&tuva::LocalePair::tag>},
            {u"Region", &Self::GetLocalePart<&tuva::LocalePair::tag>},
            {u"InstallationType", &Self::GetInstallationType},
            {u"LifetimeValue", &Self::GetLifetimeValue},
            {u"PlatformValue", &Self::GetPlatformValue},
        };
        return kGetters;
    }

    string16_t Expand(std::u16string_view variable, std::u16string_view otherwise = {}) const {
        return tuva::GetEnvironmentStringImpl(context().environment.get(), variable, otherwise);
    }

    // --- The product

    result_t GetApplicationType(string16_t& value) {
        return TUVA_TRY(tracer(), Get<IProductInformationProvider>().GetProductType(value));
    }

    result_t GetApplicationVersion(string16_t& value) {
        return TUVA_TRY(tracer(), Get<IProductInformationProvider>().GetProductVersion(value));
    }

    result_t GetApplicationId(string16_t& value) {
        std::uint32_t id = 0;
        const result_t result = TUVA_TRY(tracer(), Get<ICustomBuildInfoProvider>().GetApplicationId(id));
        if (Failed(result)) return result;
        return value = tuva::ToString16(id), sOk;
    }

    template <tuva::string8_t tuva::LocalePair::* kPart>
    result_t GetLocalePart(string16_t& value) {
        tuva::LocalePair locale;
        const result_t result = localeProvider_.GetLocale(locale);
        return Failed(result) ? result : TUVA_TRY(tracer(), Utf8ToUtf16(locale.*kPart, value));
    }

    result_t GetProductHotfix(string16_t& value) {
        const result_t result = TUVA_TRY(tracer(), Get<IProductHotfix>().GetFullHotfixName(value));
        if (Succeeded(result) && value.empty()) value = u"0";
        return result;
    }

    result_t GetPatchVersion(string16_t& value) {
        return TUVA_TRY(tracer(), Get<IProductHotfix>().GetLastHotfixName(value));
    }

    result_t GetZephParticipant(string16_t& value) {
        value = agreements::IsNamedAgreementAccepted(*context().locator, agreements::kZeph) ? u"1" : u"0";
        return sOk;
    }

    result_t GetServicePartnerName(string16_t& value) {
        vesp::VpnProviderMode mode;
        tuva::Check(tuva::Make<VpnProviderModeFacade>()->RequestMode(*context().locator, mode));
        tuva::Check(mode.vpnProvider || mode.source == vesp::VpnProviderModeSource::RegionalSettings);
        value = tuva::ToString16(mode.vpnProvider ? static_cast<std::uint32_t>(*mode.vpnProvider) + 1 : 0);
        return sOk;
    }

    result_t GetInstallationType(string16_t& value) {
        std::uint32_t type = kUnknownBundleType;
        tuva::InterfacePtr<IVpnBundleInfoProvider> bundleInfo;
        if (Succeeded(TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, bundleInfo))))
            std::ignore = bundleInfo->GetBundleProductType(type);
        for (const auto& [known, text] : kInstallationTypes)
            if (known == type) return value = text, sOk;
        TUVA_TRACE(tracer(), 300) << "Unknown bundleProductType: '" << type << "'";
        return value.clear(), sOk;
    }

    result_t GetLifetimeValue(string16_t& value) {
        const tuva::string8_t text = tuva::text::Utf16ToUtf8(Expand(u"%InstallDate%"));
        if (text.empty()) {
            TUVA_TRACE(tracer(), 500) << "GetLifetimeValue: failed to get install date";
            return tuva::eNotFound;
        }
        std::int64_t seconds = 0;
        const std::errc error = std::from_chars(text.data(), text.data() + text.size(), seconds).ec;
        if (error != std::errc()) {
            TUVA_TRACE(tracer(), 500) << "GetLifetimeValue: failed to parse install date, err: "
                                      << std::make_error_code(error).message();
            return tuva::eInvalidArgument;
        }
        const auto installed = tuva::DateTime::FromEpochSeconds(seconds), now = tuva::DateTime::Now();
        if (now < installed) {
            TUVA_TRACE(tracer(), 500)
                << "GetLifetimeValue: install time is in the future: " << now << " <  " << installed;
            return tuva::eInvalidArgument;
        }
        return value = tuva::ToString16((now.ticks() - installed.ticks()) / tuva::DateTime::kPerSecond), sOk;
    }

    // --- The machine

    result_t GetOsVersion(string16_t& value) {
        return TUVA_TRY(tracer(), tuva::sys_info::GetOsDescription(value));
    }

    result_t GetPlatformValue(string16_t& value) {
        tuva::sys_info::OsProductName os;
        const result_t result = TUVA_TRY(tracer(), tuva::sys_info::GetOSProductNameEx(os));
        if (Failed(result)) return result;
        return value = os.vendor + u" " + os.name + u" " + os.version, sOk;
    }

    result_t GetDeviceInfo(DeviceInfo& device) {
        return TUVA_TRY(tracer(), Get<IDeviceInfoProvider>().GetDeviceInfo(device));
    }

    result_t GetOsType(string16_t& value) {
        DeviceInfo device;
        if (const result_t result = GetDeviceInfo(device); Failed(result)) return result;
        return value = tuva::ToString16(device.osKind), sOk;
    }

    result_t GetOsFamily(string16_t& value) {
        DeviceInfo device;
        if (const result_t result = GetDeviceInfo(device); Failed(result)) return result;
        return value = device.osKind == 1 || device.osKind == 6 ? u"Win"
                       : device.osKind == 2                     ? u"Mac"
                                                                : u"",
               sOk;
    }

    result_t GetHardwareId(string16_t& value) {
        DeviceInfo device;
        const result_t result = GetDeviceInfo(device);
        return Failed(result) ? result : TUVA_TRY(tracer(), Utf8ToUtf16(device.hardwareId, value));
    }

    // --- The customer portal

    result_t GetUserId(string16_t& value) {
        value.clear();
        tuva::InterfacePtr<ITolkClientInfoProvider> client;
        const result_t found = TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, client));
        if (Failed(found)) return found;
        tuva::string8_t userId;
        if (Failed(TUVA_TRY(tracer(), client->GetUserId(userId)))) return sOk;
        return TUVA_TRY(tracer(), Utf8ToUtf16(userId, value));
    }

    result_t GetServiceId(string16_t& value) {
        if (!serviceIdProvider_) return tuva::eNotFound;
        return TUVA_TRY(tracer(), serviceIdProvider_->GetApplicationId(value));
    }

    result_t GetToken(string16_t& value) {
        if (!startupDelayed_) {
            TUVA_TRACE(tracer(), 700) << "Cannot get token before startup";
            return tuva::eNotReady;
        }
        const result_t result = GetPortalAccessToken(*context().locator, value);
        TUVA_TRACE(tracer(), 700) << "GetDwelPortalAccessToken, rc = "
                                  << tuva::trace::WriteHex32{Code(result)};
        return result;
    }

    result_t GetLogin(string16_t& value) {
        if (auto* const account = Find<IMyAccountInfoProvider>())
            return TUVA_TRY(tracer(), account->GetMyAccountLogin(value));
        TUVA_TRACE(tracer(), 300) << "No my account info provider";
        return value.clear(), sOk;
    }

    result_t GetDwelType(string16_t& value) {
        const string16_t servers = Expand(u"%TolkUseTestUrls%", u"0");
        return value = servers == u"0" ? u"prod" : servers == u"2" ? u"demo" : u"beta", sOk;
    }

    tuva::LocaleProvider localeProvider_;
    ITolkApplicationId* serviceIdProvider_ = nullptr;  // null: "ServiceId" isn't found
    std::atomic<bool> startupDelayed_ = false;
};

}  // namespace

extern const LogicRegistryRecord kVespParamResolver = LogicRegistryRecord::Of<VespParamResolver>();

}  // namespace bl::product
