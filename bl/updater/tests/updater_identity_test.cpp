// Tests of the client's identity and the update servers.
#include "bl/updater/updater_identity.h"

#include "bl/core/custom_build_info.h"
#include "bl/features/feature_flags.h"
#include "bl/updater/sources_provider.h"
#include "testing/logic_test.h"

namespace bl::updater {

extern const product_platform::LogicRegistryRecord kUpdaterIdentity;
extern const product_platform::ServiceObject kHardcodedSourcesProvider;

namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using tuva::result_t;
using ::updater::UpdaterClientIdentity;

struct UpdaterIdentityTest : vesp::LogicTest {
    struct Build final : tuva::Implements<ICustomBuildInfoProvider> {
        result_t GetApplicationId(std::uint32_t& id) override { return id = 2126, answer; }
        result_t CheckCustomBuildInfoVersion() override { return tuva::eNotImplemented; }
        result_t GetCurrentAppInfo(AppInfo&) override { return tuva::eNotImplemented; }
        result_t GetAppInfo(const char*, const char*, AppInfo&) override { return tuva::eNotImplemented; }
        result_t GetAppInfos(const char*, tuva::vector_t<AppInfo>&,
                             tuva::vector_t<tuva::string8_t>&) override {
            return tuva::eNotImplemented;
        }
        result_t answer = tuva::sOk;
    };
    static constexpr char16_t kPcid[] = u"{00112233-4455-6677-8899-AABBCCDDEEFF}";

    UpdaterIdentityTest() {
        Put<ICustomBuildInfoProvider>(build);
        Put<tuva::IMetaInfoProvider>(
            tuva::Make<host::MetaInfoProvider>(std::vector{&tuva::DescriptorOf<UpdaterClientIdentity>()}));
        environment->Set(u"PCID", kPcid);
        environment->Set(u"ProductVersion", u"21.+3.10.-1");
        Register(kUpdaterIdentity);
    }
    result_t Ask() { return Get<::updater::IUpdaterIdentity>()->GetClientIdentity(answer); }
    const UpdaterClientIdentity& identity() const { return tuva::Cast<UpdaterClientIdentity>(answer); }

    const tuva::InterfacePtr<Build> build = tuva::Make<Build>();
    tuva::any_struct_t answer;
};

TEST_F(UpdaterIdentityTest, IdentifiesTheInstallationAndCountsRequests) {
    for (int request = 0; request <= 256; ++request) {
        ASSERT_EQ(Ask(), tuva::sOk);
        ASSERT_EQ(identity().requestNumber, request % 256);
    }
    EXPECT_EQ(identity().applicationId, 2126);
    EXPECT_THAT(identity().buildNumber, ElementsAre(21, 3, 10, 0xFFFFFFFF));
    for (int i = 0; i < 16; ++i) EXPECT_EQ(identity().installationId[i], i * 0x11);

    build->answer = tuva::eNotFound;
    EXPECT_EQ(Ask(), tuva::sOk);
    EXPECT_EQ(identity().applicationId, 0);
    EXPECT_THAT(Traces(), HasSubstr("Failed to get application id"));
}

TEST_F(UpdaterIdentityTest, ReturnsAnErrorWhenAValueIsInvalid) {
    constexpr struct {
        const char16_t *pcid, *version;
        result_t result;
    } kCases[] = {
        {u"", u"1.2.3.4", tuva::eUnspecifiedError},
        {u"0011", u"1.2.3.4", tuva::eExceptionHasNoResultCode},
        {kPcid, u"", tuva::eUnspecifiedError},
        {kPcid, u"1.2.3", tuva::eUnspecifiedError},
        {kPcid, u"1.2.3.4.5", tuva::eUnspecifiedError},
        {kPcid, u"1..2.3", tuva::eBadCast},
        {kPcid, u"1.2.3.4294967296", tuva::eBadCast},
    };
    for (const auto& [pcid, version, result] : kCases) {
        environment->Set(u"PCID", pcid);
        environment->Set(u"ProductVersion", version);
        EXPECT_EQ(Ask(), result);
        EXPECT_FALSE(answer);
    }
    environment->Set(u"ProductVersion", u"1.2.3.4");
    ASSERT_EQ(Ask(), tuva::sOk);
    EXPECT_EQ(identity().requestNumber, std::size(kCases));
}

using SourcesProviderTest = vesp::LogicTest;

TEST_F(SourcesProviderTest, UsesDualStackServersOnlyWhenTheFlagIsOn) {
    struct Flags final : tuva::Implements<product_platform::IFeatureFlags> {
        result_t IsFeatureEnabled(std::string_view name) override {
            return name == "bl.IpV6UpdateEnabled" ? answer : tuva::sFalse;
        }
        result_t GetFeatureValue(std::string_view, tuva::string8_t&) override { return tuva::eNotFound; }
        result_t answer = tuva::sOk;
    };
    environment->Set(u"UpdateServerHttps", u"s4");
    environment->Set(u"UpdateServerHttp", u"p4");
    environment->Set(u"DualStackUpdateServerHttps", u"s6");
    environment->Set(u"DualStackUpdateServerHttp", u"p6");
    tuva::InterfacePtr<::updater::ISourcesProvider> provider;
    tuva::Check(kHardcodedSourcesProvider.create(*locator)->QueryInterface(::updater::ISourcesProvider::kIid,
                                                                           provider.PutVoid()));
    tuva::vector_t<tuva::string16_t> https, http;
    EXPECT_EQ(provider->GetSources(https, http), tuva::sOk);
    const auto flags = tuva::Make<Flags>();
    Put<product_platform::IFeatureFlags>(flags);
    for (const result_t answer : {tuva::sOk, tuva::sFalse, tuva::eUnexpected}) {
        flags->answer = answer;
        EXPECT_EQ(provider->GetSources(https, http), tuva::sOk);
    }
    EXPECT_THAT(https, ElementsAre(u"s4", u"s6", u"s4", u"s4"));
    EXPECT_THAT(http, ElementsAre(u"p4", u"p6", u"p4", u"p4"));
}

}  // namespace
}  // namespace bl::updater
