// Fills in the settings with which the host's portal client starts.
#include <algorithm>

#include "addresses.h"
#include "application_id.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/portal/client_settings.h"
#include "bl/product/locale_parts.h"
#include "bl/product/product_locale.h"
#include "tuva/expect.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tolk::facade::DovFacadeParameters;
using tuva::result_t;
using tuva::string8_t;

constexpr char kDefaultLocale[] = "en-US";

// Accepts a text whose language is two small Latin letters. "en-US" gives the language "en" and
// the region "US". "english" has no such form, so its `language` is all seven letters and the
// result is empty; "EN-US" fails because of the capitals. The region may be missing and isn't
// checked here.
std::optional<LocaleParts> SplitLocale(std::string_view localization) {
    if (localization.empty()) return std::nullopt;
    LocaleParts parts(localization);
    // If the text has another form, `language` contains all of it.
    const auto isSmall = [](char letter) { return letter >= 'a' && letter <= 'z'; };
    if (parts.language.size() != 2 || !std::ranges::all_of(parts.language, isSmall)) return std::nullopt;
    return parts;
}

class TolkSettingsCustomizer final
    : public Logic<TolkSettingsCustomizer, Requires<IProductInformationProvider, ICustomBuildInfoProvider>,
                   MayUse<ILocaleCustomizer, IProductLocaleManager>, Uses<IRegionDetector>,
                   Serves<ITolkSettingsCustomizer>, CreatedBy<ICustomizeServiceSettingsEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x6BDA4EA0};
    static constexpr char kName[] = "TolkSettingsCustomizer";
    using Logic::Logic;

    // Takes effect the next time the settings are customized; parameters that were already filled
    // in don't change.
    result_t SetParametersFlag(bool flag) override {
        parametersFlag_ = flag;
        return tuva::sOk;
    }

    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override {
        // The event comes for other services as well, and their settings must pass through
        // unchanged.
        if (service != tolk::kClientService) return tuva::sOk;
        auto* const parameters = settings.As<DovFacadeParameters>();
        // A record of another type is reported to the trace, but the method still returns 0 and
        // leaves the settings alone.
        if (!tuva::Expect(tracer(), parameters,
                          "settings.IsValid() && settings.GetSerId() == (static_cast<tuva::types::serid_t>("
                          "tuva::SerObjId_Unqualified<tolk::facade::DovFacadeParameters>::eIID))"))
            return tuva::sOk;
        return Guarded([&] { Customize(*parameters); });
    }

private:
    tuva::IEnvironment* environment() const { return context().environment.get(); }

    void Customize(DovFacadeParameters& parameters) {
        TUVA_TRACE(tracer(), 700) << "UpdateTolkServiceSettings: trying to update settings";
        // A failure leaves the method here, before any of the fields below is written, and
        // OnCustomizeServiceSettings returns the error.
        tuva::Check(Get<ICustomBuildInfoProvider>().GetCurrentAppInfo(parameters.appInfo));
        parameters.applicationId = static_cast<std::uint32_t>(
            GetPortalApplicationId(Get<IProductInformationProvider>(), environment()));
        parameters.clientFlag = true;
        // This has a side effect: it creates the storage folder on the disk if needed, so that the
        // client finds it when it starts.
        parameters.storagePath = PrepareStorage();
        parameters.locale = ProductLocale();
        parameters.parametersFlag = parametersFlag_;
        parameters.supportedAuthFactors =
            tuva::GetEnvironmentString(environment(), "%TolkSupportedAuthFactors%");
        parameters.uisUrl = kUisUrl.Read(environment());
        parameters.disUrl = kDisUrl.Read(environment());
        parameters.devInventoryUrl = kDevInventoryUrl.Read(environment());
        parameters.portalUrl = kPortalUrl.Read(environment());
        parameters.uisRealm = kUisRealm.Read(environment());
        parameters.webPortalRealm = kWebPortalRealm.Read(environment());
        parameters.captchaService = kCaptchaService.Read(environment());
        TUVA_TRACE(tracer(), 700) << "UpdateTolkServiceSettings: tolk settings have been updated";
    }

    tuva::string16_t PrepareStorage() const {
        using namespace tuva::filesystem;
        // The result is the path of a file, while the folder to be created is its parent. The path
        // is therefore completed and normalized before the parent is taken from it.
        tuva::string16_t path = tuva::GetEnvironmentString(environment(), u"%TolkSharedData%");
        PathAppend(path, tolk::kRegistrationFile);
        NormalizePath(path);
        if (const tuva::string16_t folder = GetParentPath(path); IsExists(folder) != tuva::sOk) {
            // A failure is only traced. The path is returned all the same, and the other settings
            // still get filled in.
            const result_t created = CreateDirectories(folder);
            TUVA_TRACE(tuva::ModuleTracer(), 700)
                << "bl\ttolk storage folder path = " << folder << " not exist, create result = " << created;
        }
        return path;
    }

    // The locale manager takes precedence over the environment variable, which is read only if
    // there is no manager. If the manager fails, the result is "en-US" at once, without the
    // customizer or the region detection.
    string8_t ProductLocale() {
        string8_t localization;
        if (auto* const localeProvider = Find<IProductLocaleManager>()) {
            if (Failed(TUVA_TRY(tracer(), localeProvider->GetLocale(localization)))) return kDefaultLocale;
        } else {
            localization = tuva::GetEnvironmentString(environment(), "%Localization%", kDefaultLocale);
        }
        auto* const localeCustomizer = Find<ILocaleCustomizer>();
        // The customizer changes the text in place. If it fails, the text is returned as it
        // stands, without being split or given a region; without a customizer, the normal path
        // continues.
        if (localeCustomizer && Failed(TUVA_TRY(tracer(), localeCustomizer->CustomizeLocale(localization))))
            return localization;
        return LanguageAndRegion(localization);
    }

    // Builds the locale from the language and region alone. "en-US" stays "en-US" and doesn't ask
    // the detector. "de" becomes "de-AT" if the detector answers "AT", and stays "de" if it has no
    // answer. A text that can't be split, such as "english", is returned unchanged.
    string8_t LanguageAndRegion(const string8_t& localization) {
        const auto parts = SplitLocale(localization);
        if (!parts) {
            TUVA_TRACE(tracer(), 300) << "Localization split is failed, localization:" << localization;
            return localization;
        }
        const string8_t region = parts->region.empty() ? DetectRegion() : parts->region;
        if (region.empty()) {
            TUVA_TRACE(tracer(), 700) << "Localization error, region is empty";
            return parts->language;
        }
        string8_t locale = parts->language + "-" + region;
        TUVA_TRACE(tracer(), 700) << "Product locale: " << locale;
        return locale;
    }

    // A missing detector and a failing one both give an empty region, which LanguageAndRegion
    // takes as a reason to use the language alone.
    string8_t DetectRegion() {
        auto* const detector = Find<IRegionDetector>();
        if (!detector) return {};
        string8_t region;
        const result_t result = detector->GetRegion(region);
        if (Succeeded(result)) return region;
        TUVA_TRACE(tracer(), 500) << "MacosRegionDetector returned error: " << result;
        return {};
    }

    // True until SetParametersFlag is called. Atomic because the setter and Customize use it
    // without a lock.
    std::atomic<bool> parametersFlag_ = true;
};

}  // namespace

extern const LogicRegistryRecord kTolkSettingsCustomizer = LogicRegistryRecord::Of<TolkSettingsCustomizer>();

}  // namespace bl::portal
