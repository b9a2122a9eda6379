#include "bl/statistics/additional_info.h"

#include "bl/core/object_factory.h"
#include "bl/partner/bundle_storage.h"
#include "bl/portal/identity.h"
#include "bl/vpn_features/product_facts.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"
#include "winapi/machine/system.h"

namespace bl::partner {
extern const product_platform::Package kPackage;
}

namespace bl::statistics {

extern const product_platform::Package kPackage;

namespace {

using namespace licensing::agreements;
using testing::HasSubstr;
using tuva::DateTime;
using tuva::result_t;
using Bytes = tuva::vector_t<std::uint8_t>;

constexpr char kFirst[] = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
constexpr char kSecond[] = "{FFFE2233-4455-6677-8899-AABBCCDDEEFF}";

struct Portal final : tuva::Implements<ITolkClientInfoProvider, tolk::facade::IDeviceInfoProvider> {
    result_t GetConnectionStatus(tolk::ConnectionStatus&) override { return tuva::eNotImplemented; }
    result_t GetUserId(tuva::string8_t& guid) override { return guid = id, result; }
    result_t GetDeviceInfo(tolk::facade::DeviceInfo& info) override { return info.hardwareId = id, result; }
    tuva::string8_t id = kFirst;
    result_t result = tuva::sOk;
};

struct Facts final : tuva::Implements<IProductFactsProvider> {
    result_t GetProductFacts(ProductFacts& facts) override {
        facts.PerUserFacts.push_back({3, {{"Kill Switch", "on"}}});
        return tuva::sOk;
    }
};

struct AdditionalInfoTest : vesp::LogicTest {
    // Creates the provider as the host does, with `services` as its locator.
    result_t Create() {
        services->Add(tuva::Get<tuva::ITracer>(*locator));
        services->Add(tuva::Get<tuva::IAllocator>(*locator));
        services->Add(tuva::Get<tuva::IBinarySerializer>(*locator));
        const product_platform::Package* const packages[] = {&kPackage};
        tuva::InterfacePtr<tuva::IObjectFactory> factory;
        tuva::Check(product_platform::GetObjectFactory(packages, tuva::ClassId{0xC024914A}, factory.Put()));
        return factory->CreateInstance(services.get(), IZephAdditionalInfoProvider::kIid, provider.PutVoid());
    }
    template <class T>
    T Ask() {
        if (!provider) tuva::Check(Create());
        Bytes bytes;
        tuva::Check(provider->GetAdditionalInfo(T::kSerId, bytes));
        T record;
        tuva::Check(tuva::Get<tuva::IBinarySerializer>(*locator)->Deserialize(
            &record, tuva::DescriptorOf<T>(), bytes.data(), static_cast<std::uint32_t>(bytes.size())));
        return record;
    }
    result_t Refusal(tuva::SerId id) {
        if (!provider) tuva::Check(Create());
        Bytes bytes{42};
        const result_t result = provider->GetAdditionalInfo(id, bytes);
        EXPECT_EQ(bytes, Bytes{42});
        return result;
    }

    const tuva::InterfacePtr<tuva::testing::Locator> services = tuva::Make<tuva::testing::Locator>();
    const tuva::InterfacePtr<Portal> portal = tuva::Make<Portal>();
    tuva::InterfacePtr<IZephAdditionalInfoProvider> provider;
};

TEST_F(AdditionalInfoTest, ReturnsErrorsForUnavailableRecords) {
    EXPECT_EQ(Refusal(tuva::SerId{0x0234ABCD}), tuva::eNotFound);
    EXPECT_THAT(Traces(), HasSubstr("Additional data for id: 0x0234abcd required."));
    EXPECT_EQ(Refusal(ProductFacts::kSerId), tuva::eNotFound);
    EXPECT_EQ(Refusal(AgreementAcceptanceStatistic::kSerId), tuva::eNotFound);
    EXPECT_EQ(Refusal(DwelUserId::kSerId), tuva::eNotReady);
    EXPECT_EQ(Refusal(DwelHardwareId::kSerId), tuva::eNotReady);
    services->Remove(tuva::IBinarySerializer::kIid);
    EXPECT_EQ(Refusal(OsStatisticInfo::kSerId), tuva::eNotFound);
    EXPECT_THAT(Traces(), HasSubstr("Serialize failed"));
}

TEST_F(AdditionalInfoTest, DescribesTheSystem) {
    machine.facts().SetVersion(10, 0, 22631);
    machine.facts()->processorArchitecture = winapi::PROCESSOR_ARCHITECTURE_ARM64;
    machine.facts()->codeIntegrity = 0x401;
    machine.Fail("NtQuerySystemInformation", {.error = 0xC0000001, .call = 1});
    EXPECT_EQ(Ask<OsStatisticInfo>().osProperties, 0);

    ASSERT_EQ(Create(), tuva::sOk);
    const auto os = Ask<OsStatisticInfo>();
    EXPECT_EQ(std::tuple(os.platformId, os.osMajor, os.osMinor, os.build), std::tuple(0, 10, 0, 22631));
    EXPECT_FALSE(os.edition.empty());
    EXPECT_EQ(os.osProperties, 1);
    EXPECT_EQ(os.processorType, 5);
}

TEST_F(AdditionalInfoTest, RequiresAKnownSystemVersion) {
    machine.Fail("RtlGetVersion", {.error = 0xC0000001});
    EXPECT_TRUE(Failed(Create()));
    EXPECT_FALSE(provider);
}

TEST_F(AdditionalInfoTest, DescribesTheProduct) {
    Register(partner::kPackage);
    EXPECT_EQ(Ask<ProductStatisticInfo>().bundleProductType, 0);
    const auto storage = tuva::Get<product_platform::IBundleStandaloneStorage>(*locator);
    services->Add(storage);
    EXPECT_EQ(Ask<ProductStatisticInfo>().bundleProductType, 0);
    storage->SetInstallationType(0x116);
    EXPECT_EQ(Ask<ProductStatisticInfo>().bundleProductType, 0x16);

    services->Add<IProductFactsProvider>(tuva::Make<Facts>());
    EXPECT_EQ(Ask<ProductFacts>().PerUserFacts[0].Facts[0].Name, "Kill Switch");
}

TEST_F(AdditionalInfoTest, ReportsEachAnswerToAKnownAgreementOnce) {
    const auto fake = tuva::Make<vesp::FakeAgreements>();
    fake->agreements = {{"Eula", "1"}, {"Eula", "2"}};
    fake->auxiliary = {{"Ads", "7"}};
    fake->facts = {{"Ads", DateTime(), true, "7"},
                   {"eula", DateTime(5), true, "1"},
                   {"Eula", DateTime::FromEpochSeconds(1709294400), true, "2"}};
    services->Add<IAgreementsManager>(fake);
    const auto facts = Ask<AgreementAcceptanceStatistic>().acceptanceFacts;
    ASSERT_EQ(facts.size(), 2);
    EXPECT_EQ(facts[0].agreementId, "Ads");
    EXPECT_FALSE(facts[0].accepted);  // never answered
    EXPECT_EQ(facts[1].version, "2");
    EXPECT_TRUE(facts[1].accepted);
    EXPECT_THAT(Traces(), HasSubstr("Add statistics Eula, accepted - 1, time - 2024-03-01T12:00:00.000Z"));
}

TEST_F(AdditionalInfoTest, ReturnsTheLastUserIdWithoutThePortalsClient) {
    services->Add<ITolkClientInfoProvider>(portal);
    EXPECT_EQ(Ask<DwelUserId>().userId, tuva::GuidFromString(kFirst));
    portal->id = kSecond;
    EXPECT_EQ(Ask<DwelUserId>().userId, tuva::GuidFromString(kSecond));
    portal->result = tuva::eUnexpected;
    EXPECT_EQ(Refusal(DwelUserId::kSerId), tuva::eNotFound);
    services->Remove(ITolkClientInfoProvider::kIid);
    EXPECT_EQ(Ask<DwelUserId>().userId, tuva::GuidFromString(kSecond));
}

TEST_F(AdditionalInfoTest, KeepsTheFirstValidHardwareId) {
    services->Add<tolk::facade::IDeviceInfoProvider>(portal);
    portal->id = "no GUID";
    EXPECT_EQ(Refusal(DwelHardwareId::kSerId), tuva::eNotFound);
    for (const char* id : {kFirst, kSecond}) {
        portal->id = id;
        EXPECT_THAT(Ask<DwelHardwareId>().hardwareId,
                    testing::ElementsAreArray(tuva::GuidFromString(kFirst)));
    }
    EXPECT_THAT(Traces(), HasSubstr(std::string("hardwareId = ") + kFirst + " (16 bytes)"));
}

}  // namespace
}  // namespace bl::statistics
