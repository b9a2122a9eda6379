#include "bl/machine/machine_identity.h"

#include "testing/machine_fixture.h"
#include "tuva/exception.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/disks.h"

namespace {

using testing::MatchesRegex;

struct MachineIdentityTest : MachineFixture {
    MachineIdentityTest() {
        const auto facts = machine.facts().Lock();
        std::string& table = facts->firmware[kSmbios];
        table.replace(table.find("TB0000001"), 9, "TB4821936");
    }
    std::string Id() { return std::string(ComputeMachineId(tracer.get())); }
    void ExpectRandom(const std::string& mark) {
        EXPECT_THAT(Id(), MatchesRegex("\\{" + mark + "[0-9A-F]{4}(-[0-9A-F]{4}){3}-[0-9A-F]{12}\\}"));
        EXPECT_NE(Id(), Id());
    }
};
constexpr char kOfTheBoard[] = "{FFFF312C-A99E-055A-0C57-79D2C8FAAF8C}";

TEST(SerialQualityTest, DistinguishesSerialNumbersFromFillers) {
    struct Case {
        const char* serial;
        bool usable;
        double entropy, density;
    };
    for (const Case& c : {Case{"WD-WCC4N1234567", true, 3.5069, 56.4572},
                          {"S1234", true, 2.3219, 0.6982},
                          {"2837461950", true, 2.3617, 0},
                          {"12345678", false, 1.2767, 0},
                          {"1111111111", false, 0, 0},
                          {"ABCDEFGHIJ", false, 3.3219, 0},
                          {"None", false, 1.5, 0},
                          {"", false, 0, 0}}) {
        SerialQuality quality;
        EXPECT_EQ(EvaluateSerialQuality(c.serial, quality), c.usable) << c.serial;
        EXPECT_NEAR(quality.entropy, c.entropy, 1e-4) << c.serial;
        EXPECT_NEAR(quality.clusterDensity, c.density, 1e-4) << c.serial;
    }
}

TEST_F(MachineIdentityTest, DerivesTheIdFromTheDiskForAnyCaller) {
    machine.disks().SetSerial(0, "WD-WCC4N1234567");
    machine.accounts().RunAs(u"User", [&] { EXPECT_EQ(Id(), "{FFFFD567-64F9-3362-59E5-A981AEE37100}"); });
    EXPECT_TRUE(IsHardwareDerivedMachineId(Id()));
    machine.disks().SetSerial(0,
                              "S\xE9"
                              "1234");  // not valid UTF-8
    EXPECT_EQ(Id(), "{FFFF533B-CA0D-885D-3BE4-37BF6F30C75D}");
}

TEST_F(MachineIdentityTest, UsesTheBoardIfTheDiskSerialIsUnusable) {
    for (const char* serial : {"", "00000000000000000001", "00000000000000000010"}) {
        machine.disks().SetSerial(0, serial);
        EXPECT_EQ(Id(), kOfTheBoard) << serial;
    }
    machine.Fail("DeviceIoControl", {.error = 1, .times = 99, .about = "7C088"});
    for (const char* serial : {"Volume0", "oVulem0"}) {
        machine.disks().SetSerial(0, serial);
        EXPECT_EQ(Id(), kOfTheBoard) << serial;
    }
    machine.disks().SetDrive(u'C', 9);
    EXPECT_EQ(Id(), kOfTheBoard);
    EXPECT_THAT(tracer->lines(), testing::Contains("[MachineId]\tFailed to get HD s/n, rc=0x80010102"));
}

TEST_F(MachineIdentityTest, CreatesAnIdDespiteDamagedFirmwareTables) {
    machine.disks().SetSerial(0, "");
    const std::string whole = machine.facts()->firmware[kSmbios];
    const std::size_t serial = whole.find("TB4821936");
    for (std::size_t length = 0; length <= serial + 2; ++length) {
        machine.facts()->firmware[kSmbios] = whole.substr(0, length);
        ExpectRandom("F1F1");
    }
    for (const std::size_t at : {4, 9}) {  // length bytes of the table and of the board
        for (int claimed = 0; claimed < 256; claimed += claimed < 80 ? 1 : 25) {
            machine.facts()->firmware[kSmbios] =
                std::string(whole).replace(at, 1, 1, static_cast<char>(claimed));
            EXPECT_EQ(Id().size(), 38);
        }
    }
    machine.facts()->firmware[kSmbios] = std::string(whole).replace(serial, 9, "None");
    ExpectRandom("F1F1");
    EXPECT_FALSE(IsHardwareDerivedMachineId(Id()));
    EXPECT_FALSE(IsHardwareDerivedMachineId(""));
    machine.Fail("CoCreateGuid", {.error = 0x80004005});
    EXPECT_THROW(Id(), tuva::Exception);
}

TEST_F(MachineIdentityTest, IdentifiesVirtualMachinesByTheirAccount) {
    machine.facts()->answersPortProbe = true;
    machine.accounts().SetDomainSid("S-1-5-21-1-2-3");
    EXPECT_EQ(Id(), "{F2F22250-AD5C-4DCE-E051-A90056408B3A}");
    machine.Fail("LookupAccountNameW", {.error = 1332, .times = 3});
    ExpectRandom("F2F2");
}

}  // namespace
