#include "bl/machine/disk_serial.h"

#include "testing/machine_fixture.h"
#include "winapi/disks.h"
#include "winapi/machine/disks.h"

namespace {

using namespace std::string_literals;
using namespace tuva;
using namespace winapi;

struct DiskSerialTest : MachineFixture {
    std::string Serial(result_t expected = sOk) {
        string8_t serial = "as before";
        EXPECT_EQ(GetDiskSerialNumber(u"C:", serial), expected);
        return std::string(serial);
    }
    void Refuse(const char* code) {
        machine.Fail("DeviceIoControl", {.error = 5, .times = 99, .about = code});
    }
    void Describe(const std::string& text, char offset = 40) {
        machine.disks().SetAnswer(IOCTL_STORAGE_QUERY_PROPERTY,
                                  std::string(24, '\0') + offset + std::string(15, '\0') + text);
    }
    static std::string Padded(std::string text, char fill) { return text.append(20 - text.size(), fill); }
};

TEST_F(DiskSerialTest, ReadsTheSerialNumberOfTheVolumesDisk) {
    string16_t volume;
    EXPECT_EQ(GetSystemVolumeName(volume), sOk);
    EXPECT_EQ(volume, u"C:");
    machine.disks().SetDrive(u'C', 12);
    EXPECT_EQ(Serial(eFileNotFound), "as before");
    machine.disks().SetSerial(12, "S12345");
    EXPECT_EQ(Serial(), Padded("S12345", ' '));
    machine.disks().SetAnswer(IOCTL_STORAGE_GET_DEVICE_NUMBER, "\7\0\0\0\14"s);
    EXPECT_EQ(Serial(eUnexpected), "as before");
}

TEST_F(DiskSerialTest, PrefersTheAtaSerialUnlessTheDescriptorContradictsIt) {
    machine.disks().SetSerial(0, "S12345");
    for (const char* same : {"S12345", "1S3254", "533132"}) {
        Describe(Padded(same, '\0'));
        EXPECT_EQ(Serial(), Padded("S12345", ' ')) << same;
    }
    Describe(Padded("XYZ", '\0'));
    EXPECT_EQ(Serial(), "YXZ");
    Refuse("2D1400");
    Refuse("4D004");
    EXPECT_EQ(Serial(), Padded("S12345", ' '));
    Refuse("7C088");
    EXPECT_EQ(Serial(eAccessDenied), "");
}

TEST_F(DiskSerialTest, SendsAnInquiryIfTheDescriptorIsUnreadable) {
    machine.disks().SetSerial(0, "NIUQRIY");
    machine.disks().SetAnswer(SMART_RCV_DRIVE_DATA, std::string(39, 'x'));
    const std::pair<std::string, const char*> cases[] = {
        {Padded("3833", '\0'), "38"},       {Padded("ABCD", '\0'), "BADC"},  // not printable if decoded
        {Padded("383", '\0'), "833"},       {Padded("", '4') + "Z", "44444444444444444444Z"},
        {Padded("", '4'), "INQUIRY"},  // unterminated digits
        {Padded("Z\x01", '\0'), "INQUIRY"}, {"too short\0"s, "INQUIRY"},
    };
    for (const auto& [text, serial] : cases) {
        Describe(text);
        EXPECT_EQ(Serial(), serial) << text;
    }
    Describe(Padded("XYZ", '\0'), '\xFF');
    EXPECT_EQ(Serial(), "INQUIRY");
    machine.disks().SetAnswer(IOCTL_SCSI_PASS_THROUGH, std::string(80, '\0') + "\0\x83\0\2xy"s);
    EXPECT_EQ(Serial(), "");
}

TEST_F(DiskSerialTest, RejectsTruncatedSerialNumbers) {
    Refuse("2D1400");
    machine.disks().SetAnswer(SMART_RCV_DRIVE_DATA, std::string(36, '\0') + "DWW-CCN421");
    machine.disks().SetAnswer(IOCTL_SCSI_PASS_THROUGH, std::string(80, '\0') + "\0\x80\0\17WD-WCC4N12"s);
    EXPECT_EQ(Serial(eUnexpected), "");
}

}  // namespace
