#include "bl/machine/vm_detector.h"

#include <cstring>

#include "testing/machine_fixture.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace {

using namespace std::string_literals;
using winapi::Machine;
using Sign = std::function<void(Machine&)>;

Sign Key(const std::u16string& path) {
    return [=](Machine& m) { m.registry().Create(u"HKLM\\" + path); };
}
Sign Driver(const std::u16string& name) {
    return [=](Machine& m) { m.files().Write(u"C:\\Windows\\System32\\drivers\\" + name, ""); };
}
Sign Hypervisor(const char* vendor, bool isHost = false) {
    return [=](Machine& m) {
        winapi::CpuRegisters answer{0x4000000B};
        std::memcpy(reinterpret_cast<char*>(&answer) + 4, vendor, 12);
        const auto facts = m.facts().Lock();
        facts->cpuid[0x40000000] = answer;
        facts->cpuid[0x40000003].ebx = isHost;
        facts->cpuid[1].ecx = 0x80000000;
    };
}
Sign Power(std::vector<int> offsets) {
    return [=](Machine& m) {
        m.facts()->powerCapabilities = {};
        for (const int offset : offsets) m.facts()->powerCapabilities[offset] = 1;
    };
}
Sign Table(winapi::DWORD provider, winapi::DWORD id, const std::string& bytes) {
    return [=](Machine& m) { m.facts()->firmware[{provider, id}] = bytes; };
}
Sign Smbios(const std::string& bytes) {
    return Table(0x52534D42, 0, bytes);
}
Sign Fadt(std::size_t size, char declared, const std::string& end = "") {
    std::string table = "FACP"s + declared;
    table.resize(size - end.size());
    return Table(0x41435049, 0x50434146, table + end);
}

TEST(VmDetectorTest, AddsUpTheSignsOfAVirtualMachine) {
    const std::string real = "Virtual machine is not detected",
                      undefined = "Undefined virtual machine detected", named = "Virtual machine detected ";
    const Sign hyperVKey = Key(u"HARDWARE\\ACPI\\DSDT\\MSFTVM"), neverSleeps = Power({});
    const Sign overridden = [](Machine& m) {
        m.registry().SetNumber(u"HKLM\\SYSTEM\\CurrentControlSet\\Control\\Power", u"PlatformAoAcOverride",
                               0);
    };
    const Sign cloudName = [](Machine& m) { m.facts()->computerName = u"CLOUD-SANDBOX"; };
    const std::pair<std::vector<Sign>, std::string> cases[] = {
        {{}, real},
        {{[](Machine& m) { m.facts()->answersPortProbe = true; }, hyperVKey}, named + "VmWare"},
        {{[](Machine& m) { m.facts()->answersIllegalOpcode = true; }}, named + "Virtual PC"},
        {{hyperVKey}, real},
        {{Hypervisor("Microsoft Hv"), hyperVKey}, named + "Hyper-V"},
        {{Hypervisor("Microsoft Hv"), hyperVKey, cloudName}, named + "Hyper-V in Azure Cloud"},
        {{Hypervisor("Microsoft Hv", true), hyperVKey}, real},
        {{Hypervisor("XenVMMXenVMM"), Driver(u"VBoxGuest.sys")},
         named + "VirtualBox"},  // the first kind wins a tie
        {{Key(u"SYSTEM\\ControlSet001\\Services\\netkvm"), neverSleeps}, named + "KVM"},
        {{neverSleeps}, real},
        {{neverSleeps, Smbios("by Xen")}, named + "Xen"},
        {{neverSleeps, Smbios("by Xen, PXEN")}, real},
        {{neverSleeps, Table(0x41435049, 0x54445344, "VBOX")}, named + "VirtualBox"},
        {{neverSleeps, Fadt(90, 90)}, undefined},
        {{neverSleeps, Fadt(100, 101)}, undefined},
        {{neverSleeps, Fadt(100, 100, "\xFF\x0F")}, undefined},
        {{neverSleeps, Fadt(100, 100)}, real},
        {{neverSleeps, Fadt(8, 8)}, real},
        {{Smbios("ovmf"), neverSleeps, overridden}, real},
        {{Smbios("ovmf"), Power({3, 13}), overridden}, undefined},
        {{Smbios("ovmf"), Power({20, 8})}, real},
        {{Smbios("ovmf"), Power({5})}, undefined},
        {{Smbios("ovmf"), Power({5, 13})}, real},
        {{Smbios("ovmf"), Power({6, 13})}, undefined},
    };
    for (const auto& entry : cases) {
        SCOPED_TRACE(&entry - cases);
        Machine machine;
        for (const Sign& sign : entry.first) sign(machine);
        const auto tracer = tuva::Make<tuva::testing::RecordingTracer>();
        EXPECT_EQ(IsVirtualMachine(tracer.get()), entry.second != real);
        EXPECT_EQ(tracer->lines().back(), entry.second);
    }
}

using VmDetectorFailures = MachineFixture;

TEST_F(VmDetectorFailures, ContinuesAndRestoresTheRedirectionWhenACheckFails) {
    for (const Sign& sign : {Driver(u"xenbus.sys"), Hypervisor("VMwareVMware"), Smbios("VMware")})
        sign(machine);
    machine.Fail("FindFirstFileExW", {.error = 5});
    machine.Fail("NtPowerInformation", {.error = 5});
    EXPECT_TRUE(IsVirtualMachine(tracer.get()));
    EXPECT_THAT(tracer->lines(),
                testing::Contains("Virtual machine detector check failed with exception - CheckDrivers"));
    EXPECT_EQ(machine.Calls("Wow64RevertWow64FsRedirection"), 1);
}

}  // namespace
