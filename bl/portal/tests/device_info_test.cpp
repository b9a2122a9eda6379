#include "bl/core/product_info.h"
#include "portal_fixture.h"
#include "tuva/host/device_identity.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace bl::portal {

extern const ServiceObject kDeviceInfoProvider;

namespace {

using tolk::facade::DeviceInfo;

struct FakeSystem final : tuva::Implements<ISystemInformation, ITestModeSettings> {
    static result_t Answer(const char* text, tuva::string8_t& id) {
        id = text ? text : "rubbish";
        return text ? tuva::sOk : tuva::eNotFound;
    }
    result_t GetOsId(tuva::string8_t& id) override { return Answer(os, id); }
    result_t GetDiskId(std::u16string_view ofDrive, tuva::string8_t& id) override {
        return drive = ofDrive, Answer(disk, id);
    }
    result_t AreTestValuesAllowed() override { return testValues; }

    const char *os = "os", *disk = "disk";  // null if reading fails
    std::u16string drive;
    result_t testValues = tuva::sFalse;
};

struct DeviceInfoTest : vesp::LogicTest {
    DeviceInfoTest() { SetBoardSerial("None"); }

    void SetBoardSerial(const std::string& serial) {
        using namespace std::string_literals;
        const std::string board = "\x02\x08\0\0\0\0\0\x01"s + serial + "\0\0"s;
        machine.facts()->firmware[{0x52534D42, 0}] =
            "\0\x02\x08\0"s + static_cast<char>(board.size()) + "\0\0\0"s + board;
    }
    void Renew() { provider = kDeviceInfoProvider.create(*locator); }
    DeviceInfo Device() {
        DeviceInfo info{.callersTexts = {"one", "two"}};
        EXPECT_EQ(provider.As<tolk::facade::IDeviceInfoProvider>()->GetDeviceInfo(info), tuva::sOk);
        EXPECT_THAT(info.callersTexts, ElementsAre("one", "two"));
        return info;
    }
    result_t GetId(tuva::string8_t& id) {
        return provider.As<tolk::facade::IDeviceHardwareId>()->GetHardwareId(id);
    }

    const InterfacePtr<FakeSystem> system = Make<FakeSystem>();
    InterfacePtr<tuva::IObject> provider = kDeviceInfoProvider.create(*locator);
};

// The digits after the first four were calculated with md5sum.
TEST_F(DeviceInfoTest, DerivesTheHardwareIdFromReadableComponents) {
    Put<ISystemInformation>(system);
    const struct {
        const char *os, *disk, *board, *id;
    } kCases[] = {
        {"os", "disk", "PF3K9Z7Q21", "{FFFF8156-F473-046E-844D-B956E6F28BEC}"},
        {"os", "disk", "None", "{FFFF6691-F49A-34D2-07F3-3EE10EFF7EB4}"},
        {"os", nullptr, "PF3K9Z7Q21", "{FFFFB12C-8AF8-0977-6ADB-74FF23AC8E55}"},
        {nullptr, "disk", "PF3K9Z7Q21", "{FFFF89E0-3965-94DA-3BD8-C7E12B96B4F0}"},
        {"os", "", "None", "{FFFE2F94-682D-BD2A-114D-63B0433602E0}"},
    };
    for (const auto& [os, disk, board, id] : kCases) {
        system->os = os, system->disk = disk;
        SetBoardSerial(board);
        Renew();
        EXPECT_EQ(Device().hardwareId, id);
    }
    EXPECT_EQ(system->drive, u"C:");
}

TEST_F(DeviceInfoTest, CreatesTheRecordOnlyOnce) {
    Put<ISystemInformation>(system);
    environment->Set(u"ZivaId", u"77");
    machine.facts()->dnsDomain = u"home.example";
    const DeviceInfo first = Device();
    EXPECT_EQ(std::tie(first.computerName, first.deviceType, first.osKind, first.osName, first.zivaId),
              std::tuple(u"TESTPC.home.example", 1, 1, "Windows 10", "77"));

    machine.facts()->version.wProductType = 3;
    machine.Fail("GetComputerNameExW", {.error = 5});
    EXPECT_EQ(Device().computerName, first.computerName);
    Renew();
    const DeviceInfo server = Device();
    EXPECT_EQ(server.computerName, u"TESTPC");
    EXPECT_EQ(server.osKind, 6);
}

TEST_F(DeviceInfoTest, FailsWithoutAComputerName) {
    machine.Fail("GetComputerNameExW", {.error = 5});
    machine.Fail("GetComputerNameW", {.error = 5});
    DeviceInfo info;
    EXPECT_EQ(provider.As<tolk::facade::IDeviceInfoProvider>()->GetDeviceInfo(info), tuva::eAccessDenied);
}

TEST_F(DeviceInfoTest, DoesNotKeepARecordWithoutAnId) {
    tuva::string8_t id = "old";
    EXPECT_EQ(GetId(id), tuva::eInterfaceNotSupported);
    EXPECT_EQ(id, "old");
    EXPECT_EQ(Device().hardwareId, "");

    Put<ISystemInformation>(system);
    EXPECT_EQ(GetId(id), tuva::sOk);
    EXPECT_EQ(Device().hardwareId, id);
}

TEST_F(DeviceInfoTest, UsesATestIdOnlyWhenTheHostAllowsIt) {
    Put<ISystemInformation>(system);
    machine.registry().SetText(u"HKLM\\" + product_info::GetProductInfo().GetProductDataKeyPath(),
                               u"FakeHardwareId4ATests", u"{fake}");
    tuva::string8_t id;
    EXPECT_EQ(GetId(id), tuva::eInterfaceNotSupported);
    Put<ITestModeSettings>(system);
    EXPECT_THAT(Device().hardwareId.c_str(), StartsWith("{FFFF"));
    system->testValues = tuva::sOk;
    Renew();
    EXPECT_EQ(Device().hardwareId, "{fake}");
}

}  // namespace
}  // namespace bl::portal
