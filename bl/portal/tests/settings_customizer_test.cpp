#include "bl/core/tm_events.h"
#include "bl/portal/status.h"
#include "bl/product/product_locale.h"
#include "portal_fixture.h"
#include "winapi/machine/files.h"

namespace bl::portal {
namespace {

using tolk::facade::DovFacadeParameters;
using tuva::string8_t;

struct Builds final : tuva::Implements<ICustomBuildInfoProvider> {
    result_t GetCurrentAppInfo(AppInfo& info) override { return info.applicationId = 2126, result; }
    MOCK_METHOD(result_t, CheckCustomBuildInfoVersion, (), (override));
    MOCK_METHOD(result_t, GetApplicationId, (std::uint32_t&), (override));
    MOCK_METHOD(result_t, GetAppInfo, (const char*, const char*, AppInfo&), (override));
    MOCK_METHOD(result_t, GetAppInfos, (const char*, tuva::vector_t<AppInfo>&, tuva::vector_t<string8_t>&),
                (override));
    result_t result = tuva::sOk;
};

// Functions fail if their text is null.
struct Locales final : tuva::Implements<IProductLocaleManager, ILocaleCustomizer, IRegionDetector> {
    static result_t Give(const char* text, string8_t& out) {
        return text ? out = text, tuva::sOk : tuva::eUnspecifiedError;
    }
    result_t GetLocale(string8_t& out) override { return Give(locale, out); }
    result_t GetRegion(string8_t& out) override { return Give(region, out); }
    result_t CustomizeLocale(string8_t& out) override { return Give(customized, out); }
    result_t GetLocalizationList(tuva::vector_t<string8_t>&) override { return tuva::eNotImplemented; }
    bool IsAutoLocalizationDisabled() override { return false; }
    const char *locale = "", *region = "", *customized = "";
};

struct SettingsCustomizerTest : PortalTest {
    SettingsCustomizerTest() {
        environment->Set(u"TolkSharedData", u"C:\\Shared\\Old\\..\\Tolk");
        Put<ICustomBuildInfoProvider>(builds);
        Register(kTolkSettingsCustomizer);
    }

    DovFacadeParameters Customized(std::u16string_view service = u"TOLK-agent") {
        tuva::any_struct_t settings{DovFacadeParameters()};
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, service, settings);
        return Cast<DovFacadeParameters>(settings);
    }

    const InterfacePtr<Builds> builds = Make<Builds>();
    const InterfacePtr<Locales> locales = Make<Locales>();
};

TEST_F(SettingsCustomizerTest, FillsInTheClientsSettingsAndCreatesItsFolder) {
    const DovFacadeParameters parameters = Customized();
    EXPECT_EQ(parameters.applicationId, 28);
    EXPECT_EQ(parameters.appInfo.applicationId, 2126);
    EXPECT_EQ(parameters.storagePath, u"C:\\Shared\\Tolk\\tolk_agent.bin");
    EXPECT_TRUE(machine.files().Exists(u"C:\\Shared\\Tolk"));
    EXPECT_EQ(parameters.locale, "en-US");
    EXPECT_TRUE(parameters.parametersFlag && parameters.clientFlag);

    EXPECT_EQ(Get<ITolkSettingsCustomizer>()->SetParametersFlag(false), tuva::sOk);
    product->unified = true;
    EXPECT_FALSE(Customized().parametersFlag);
    EXPECT_EQ(Customized().applicationId, 42);
}

TEST_F(SettingsCustomizerTest, IgnoresSettingsThatItCannotFillIn) {
    EXPECT_EQ(Customized(u"VpnClientImpl").applicationId, 0);

    tuva::any_struct_t other{PortalAvailabilityContent()};
    Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, u"TOLK-agent", other);
    EXPECT_THAT(Traces(), HasSubstr("settings.IsValid() && "));

    environment->Set(u"ProductType", u"snid");
    EXPECT_EQ(Customized().storagePath, u"");
    environment->Set(u"ProductType", u"vesp");
    builds->result = tuva::eNotFound;
    EXPECT_EQ(Customized().applicationId, 0);
}

TEST_F(SettingsCustomizerTest, ChoosesDefaultAddressesByTestMode) {
    const auto addresses = [&](std::u16string_view mode) {
        environment->Set(u"TolkUseTestUrls", mode);
        const DovFacadeParameters p = Customized();
        EXPECT_EQ(p.captchaService, p.uisUrl);
        EXPECT_EQ(p.devInventoryUrl, p.disUrl);
        return std::tuple(p.uisUrl, p.disUrl, p.portalUrl, p.uisRealm, p.webPortalRealm);
    };
    EXPECT_THAT(addresses(u"7"),
                FieldsAre(u"https://uis.norvane.example", u"", u"", "https://my.norvane.example/", ""));
    EXPECT_THAT(addresses(u"1"),
                FieldsAre(u"https://uis.norvane.example", u"https://beta.dis.norvane.example/di",
                          u"https://beta.my.norvane.example", "https://beta.my.norvane.example/",
                          "https://beta.my.norvane.example/"));
    EXPECT_THAT(addresses(u"2"),
                FieldsAre(u"https://beta.uis.norvane.example", u"https://test.dis.norvane.example/di",
                          u"https://demo.my.norvane.example", "https://demo.my.norvane.example/",
                          "https://demo.my.norvane.example/"));

    environment->Set(u"TolkPortalUrl", u"https://own.example");
    environment->Set(u"TolkUisRealm", u"%Unknown%");
    environment->Set(u"TolkSupportedAuthFactors", u"sms");
    EXPECT_EQ(Customized().portalUrl, u"https://own.example");
    EXPECT_EQ(Customized().uisRealm, "https://demo.my.norvane.example/");
    EXPECT_EQ(Customized().supportedAuthFactors, "sms");
}

TEST_F(SettingsCustomizerTest, ReducesTheLocaleToLanguageAndRegion) {
    Put<IProductLocaleManager>(locales);
    Put<IRegionDetector>(locales);
    const struct {
        const char *locale, *detected, *expected;
    } kCases[] = {
        {"de-DE", "AT", "de-DE"}, {"sr-Latn-RS-x1", "", "sr-RS"}, {"de", "AT", "de-AT"}, {"de", "", "de"},
        {"de", nullptr, "de"},    {"german", "AT", "german"},     {"DE", "AT", "DE"},    {"", "AT", ""},
        {nullptr, "AT", "en-US"}};
    for (const auto& [locale, detected, expected] : kCases) {
        locales->locale = locale;
        locales->region = detected;
        EXPECT_EQ(Customized().locale, expected);
    }
}

TEST_F(SettingsCustomizerTest, LetsACustomizerChangeTheLocale) {
    Put<ILocaleCustomizer>(locales);
    environment->Set(u"Localization", u"sr-Latn-RS");
    locales->customized = "es-419";
    EXPECT_EQ(Customized().locale, "es-419");
    locales->customized = nullptr;
    EXPECT_EQ(Customized().locale, "sr-Latn-RS");
}

}  // namespace
}  // namespace bl::portal
