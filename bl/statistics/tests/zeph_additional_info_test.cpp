#include "bl/core/init_mode.h"
#include "bl/core/package.h"
#include "bl/portal/identity.h"
#include "bl/statistics/additional_info.h"
#include "testing/logic_test.h"
#include "winapi/machine/registry.h"

namespace bl::statistics {

extern const product_platform::ServiceObject kZephAdditionalInfoProvider;

namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::sOk;

struct Sources final
    : tuva::Implements<IInitMode, ITolkClientInfoProvider, tolk::facade::IDeviceInfoProvider> {
    bool IsInitMode() override { return flags; }
    std::uint32_t GetInitMode() override { return flags; }
    bool CheckInitModeOnStart() override { return false; }
    result_t GetConnectionStatus(tolk::ConnectionStatus&) override { return tuva::eNotImplemented; }
    result_t GetUserId(tuva::string8_t& guid) override { return guid = kId, sOk; }
    result_t GetDeviceInfo(tolk::facade::DeviceInfo& info) override {
        return info.hardwareId = kId, hardware;
    }

    static constexpr char kId[] = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
    std::uint32_t flags = 0;
    result_t hardware = tuva::eUnexpected;
};

using ZephAdditionalInfoTest = vesp::LogicTest;

TEST_F(ZephAdditionalInfoTest, ProvidesOnlyCachedIdsDuringAMigration) {
    constexpr tuva::SerId kUser{0xEE96BDD1}, kHardware{0x224BA655}, kMeta{0x8F17F238};
    const auto sources = tuva::Make<Sources>();
    Put<ITolkClientInfoProvider>(sources);
    Put<tolk::facade::IDeviceInfoProvider>(sources);
    const auto object = kZephAdditionalInfoProvider.create(*locator);
    const auto cache = object.As<IZephAdditionalInfoCache>();
    tuva::vector_t<std::uint8_t> bytes;
    const auto ask = [&](tuva::SerId id) {
        return object.As<IZephAdditionalInfoProvider>()->GetAdditionalInfo(id, bytes);
    };

    // Without IInitMode, the registry provides the mode.
    EXPECT_TRUE(Failed(ask(kUser)));
    machine.registry().SetNumber(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\settings", u"Ins_InitMode", 0x400);
    EXPECT_EQ(ask(kUser), tuva::eInvalidState);
    Put<IInitMode>(sources);
    ASSERT_EQ(ask(kUser), sOk);
    const auto user = bytes;
    EXPECT_EQ(ask(tuva::SerId{1}), tuva::eNotFound);
    EXPECT_EQ(ask(kMeta), tuva::eUnexpected);
    EXPECT_EQ(cache->UpdateCache(), sOk);
    sources->hardware = sOk;
    ASSERT_EQ(ask(kMeta), sOk);
    EXPECT_GT(bytes.size(), 32u);

    sources->flags = 0x800;
    EXPECT_EQ(cache->UpdateCache(), tuva::eInvalidState);
    EXPECT_EQ(ask(kMeta), tuva::eInvalidState);
    EXPECT_TRUE(ask(kHardware) == sOk && bytes.empty());
    EXPECT_TRUE(ask(kUser) == sOk && bytes == user);
    EXPECT_EQ(cache->ResetCache(), sOk);
    EXPECT_TRUE(ask(kUser) == sOk && bytes.empty());
    sources->flags = 0x840;
    EXPECT_EQ(ask(kUser), tuva::eInvalidState);
}

}  // namespace
}  // namespace bl::statistics
