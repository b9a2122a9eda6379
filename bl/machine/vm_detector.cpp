// Most signs prove nothing alone: each adds points to one kind of virtual machine, and the total decides.
#include "bl/machine/vm_detector.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>

#include "bl/machine/smbios.h"
#include "raw_bytes.h"
#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/process.h"
#include "tuva/windows/registry.h"
#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/processes.h"
#include "winapi/system.h"

namespace {

using namespace bl::machine;
using namespace winapi;
using tuva::ITracer;

enum VmType { kUndefined, kVirtualPc, kVmWare, kVirtualBox, kHyperV, kAzure, kKvm, kXen, kTypes };
constexpr const char* kNames[kTypes] = {
    "Undefined", "Virtual PC", "VmWare", "VirtualBox", "Hyper-V", "Hyper-V in Azure Cloud", "KVM", "Xen"};

constexpr std::uint32_t kEnough = 150;
constexpr std::string_view kAzureComputerName = "CLOUD-SANDBOX";

struct Sign {
    VmType type;
    std::uint32_t points = 100;
};
using Finding = std::optional<Sign>;

template <class Text>
struct Mark {  // identifies a kind of virtual machine
    Text text;
    VmType type;
};

template <class Function>
Function* KernelExport(const char* name) {
    return GetExport<Function>(u"kernel32.dll", name);
}

// --- The processor ------------------------------------------------------------------------------------

Finding CheckVmWare(ITracer*) {
    return Cpu::PortProbe() ? Finding(Sign{kVmWare, kEnough}) : std::nullopt;
}

Finding CheckVpc(ITracer*) {
    return Cpu::IllegalOpcodeProbe() ? Finding(Sign{kVirtualPc, kEnough}) : std::nullopt;
}

constexpr DWORD kHypervisorLeaf = 0x40000000;

// The host's own Windows also runs on Hyper-V, but only the host may create partitions.
bool IsHyperVGuest() {
    return !(Cpu::Cpuid(0x40000003).ebx & 1) && (Cpu::Cpuid(kHypervisorLeaf).eax & 0xFF) == 0x0B &&
           (Cpu::Cpuid(1).ecx >> 31);
}

Finding CheckCpuid(ITracer*) {
    constexpr Mark<std::string_view> kVendors[] = {{"Microsoft Hv", kHyperV},
                                                   {"VMwareVMware", kVmWare},
                                                   {"VBoxVBoxVBox", kVirtualBox},
                                                   {"XenVMMXenVMM", kXen}};
    for (const DWORD leaf : {0u, kHypervisorLeaf, 0x40000100u}) {
        const CpuRegisters answer = Cpu::Cpuid(leaf);
        DWORD words[] = {answer.ebx, answer.ecx, answer.edx};
        if (leaf < kHypervisorLeaf) std::swap(words[1], words[2]);
        const std::string_view vendor(reinterpret_cast<const char*>(words), sizeof(words));
        for (const auto& [text, type] : kVendors)
            if (vendor == text && (type != kHyperV || IsHyperVGuest())) return Sign{type};
    }
    return {};
}

// --- Power: real machines can sleep -------------------------------------------------------------------

bool IsModernStandbyOverridden() {
    tuva::windows::RegKey key;
    std::uint32_t value;
    return Succeeded(key.OpenForRead(HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Control\\Power")) &&
           tuva::windows::QueryRegistryDword(key.get(), u"PlatformAoAcOverride", value) == 0;
}

Finding CheckPowerCapabilities(ITracer* tracer) {
    enum { SystemS1 = 3, SystemS2, SystemS3, SystemS4, HiberFilePresent = 8, ThermalControl = 13, AoAc = 20 };
    const auto ask = GetExport<decltype(NtPowerInformation)>(u"ntdll.dll", "NtPowerInformation");
    std::array<BYTE, 76> has{};
    if (!ask || ask(SystemPowerCapabilities, nullptr, 0, has.data(), has.size()) != 0) {
        TUVA_TRACE(tracer, 300) << (ask ? "status == 0" : "!!pPowerInfo") << " failed: result = false";
        return {};
    }
    const bool dozes = has[SystemS1] || has[SystemS2];
    const bool sleeps = has[AoAc] || has[SystemS3];
    const bool hibernates = has[SystemS4] || has[HiberFilePresent];
    if (sleeps && hibernates) return {};
    if (dozes && !sleeps && !hibernates) return Sign{kUndefined};
    if (IsModernStandbyOverridden() || ((dozes || sleeps) && has[ThermalControl])) return {};
    return Sign{kUndefined};
}

// --- Software installed in guests ---------------------------------------------------------------------

Finding CheckRegistryKeys(ITracer*) {
    static constexpr Mark<const char16_t*> kKeys[] = {
        {u"Software\\Classes\\Folder\\shell\\sandbox", kUndefined},
        {u"SYSTEM\\ControlSet001\\Services\\vpcbus", kVirtualPc},
        {u"SYSTEM\\ControlSet001\\Services\\vpc-s3", kVirtualPc},
        {u"SYSTEM\\ControlSet001\\Services\\vpcuhub", kVirtualPc},
        {u"SYSTEM\\ControlSet001\\Services\\msvmmouf", kVirtualPc},
        {u"SOFTWARE\\VMware, Inc.\\VMware Tools", kVmWare},
        {u"SYSTEM\\ControlSet001\\Services\\vmdebug", kVmWare},
        {u"SYSTEM\\ControlSet001\\Services\\VMTools", kVmWare},
        {u"SYSTEM\\ControlSet001\\Services\\VMMEMCTL", kVmWare},
        {u"SYSTEM\\ControlSet001\\Services\\xenevtchn", kXen},
        {u"SYSTEM\\ControlSet001\\Services\\xennet", kXen},
        {u"SYSTEM\\ControlSet001\\Services\\xennet6", kXen},
        {u"SYSTEM\\ControlSet001\\Services\\xensvc", kXen},
        {u"SYSTEM\\ControlSet001\\Services\\xenvdb", kXen},
        {u"SYSTEM\\ControlSet001\\Services\\vioscsi", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\viostor", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\VirtIO-FS Service", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\VirtioSerial", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\BALLOON", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\BalloonService", kKvm},
        {u"SYSTEM\\ControlSet001\\Services\\netkvm", kKvm},
        {u"SYSTEM\\CurrentControlSet\\Services\\VBoxSF", kVirtualBox},
        {u"HARDWARE\\ACPI\\DSDT\\MSFTVM", kHyperV},
        {u"HARDWARE\\ACPI\\FADT\\VRTUAL", kHyperV},
        {u"HARDWARE\\ACPI\\RSDT\\VRTUAL", kHyperV},
        {u"SYSTEM\\CurrentControlSet\\Enum\\SCSI\\Disk&Ven_Msft&Prod_Virtual_Disk", kHyperV},
        {u"SYSTEM\\CurrentControlSet\\Enum\\SCSI\\CdRom&Ven_Msft&Prod_Virtual_DVD-ROM", kHyperV},
    };
    for (const auto& [path, type] : kKeys) {
        tuva::windows::RegKey key;
        if (Succeeded(key.OpenForRead(HKEY_LOCAL_MACHINE, path, KEY_WOW64_64KEY)))
            return Sign{type, type == kHyperV ? 50u : 100u};  // hosts that mount a virtual disk match, too
    }
    return {};
}

// Disables the redirection of System32 for 32-bit processes.
class NoRedirectionScope {
public:
    NoRedirectionScope() {
        if (!tuva::windows::IsWow64()) return;
        const auto disable =
            KernelExport<decltype(Wow64DisableWow64FsRedirection)>("Wow64DisableWow64FsRedirection");
        revert_ = KernelExport<decltype(Wow64RevertWow64FsRedirection)>("Wow64RevertWow64FsRedirection");
        if (!disable || !revert_ || !disable(&before_))
            throw tuva::ResultCodeException(tuva::windows::ResultCodeFromLastError());
    }
    NoRedirectionScope(const NoRedirectionScope&) = delete;
    NoRedirectionScope& operator=(const NoRedirectionScope&) = delete;
    ~NoRedirectionScope() {
        if (revert_) revert_(before_);
    }

private:
    decltype(Wow64RevertWow64FsRedirection)* revert_ = nullptr;
    void* before_ = nullptr;
};

Finding CheckDrivers(ITracer*) {
    static constexpr Mark<std::u16string_view> kDrivers[] = {
        {u"vmmemctl.sys", kVmWare},      {u"vmmouse.sys", kVmWare},       {u"vmusbmouse.sys", kVmWare},
        {u"vboxguest.sys", kVirtualBox}, {u"vboxmouse.sys", kVirtualBox}, {u"vboxsf.sys", kVirtualBox},
        {u"xenbus.sys", kXen},           {u"xendisk.sys", kXen},          {u"xenfilt.sys", kXen},
        {u"xeniface.sys", kXen},         {u"xennet.sys", kXen},           {u"xenvbd.sys", kXen},
        {u"xenvif.sys", kXen},           {u"balloon.sys", kKvm},          {u"netkvm.sys", kKvm},
        {u"pvpanic.sys", kKvm},          {u"qxldod.sys", kKvm},           {u"viofs.sys", kKvm},
        {u"viogpudo.sys", kKvm},         {u"viomem.sys", kKvm},           {u"vioinput.sys", kKvm},
        {u"vioscsi.sys", kKvm},          {u"viosock.sys", kKvm},          {u"viostor.sys", kKvm},
        {u"vioser.sys", kKvm},
    };
    tuva::string16_t windows;
    tuva::Check(tuva::filesystem::GetWindowsDirectory(windows));
    const NoRedirectionScope native;
    tuva::filesystem::FindHandle search;
    tuva::Check(search.FindFirst(windows + u"\\System32\\drivers\\"));
    do {
        for (const auto& [file, type] : kDrivers)
            if (tuva::text::EqualsIgnoreCase(file, search.data().cFileName)) return Sign{type};
    } while (search.FindNext() == tuva::sOk);
    return {};
}

// --- Firmware -----------------------------------------------------------------------------------------

Finding ScanFirmwareTable(ITracer* tracer, std::string_view table) {
    static constexpr Mark<std::string_view> kSignatures[] = {
        {"innotek", kVirtualBox},
        {"Oracle", kVirtualBox},
        {"VirtualBox", kVirtualBox},
        {"vbox", kVirtualBox},
        {"VBOX", kVirtualBox},
        {"VMware, Inc.", kVmWare},
        {"VMware", kVmWare},
        {"VMWARE", kVmWare},
        {"VMW0003", kVmWare},
        {"ovmf", kUndefined},
        {"edk ii unknown", kUndefined},
        {"WAET", kUndefined},
        {"S3 Corp.", kUndefined},
        {"Virtual Machine", kUndefined},
        {"VS2005R2", kUndefined},
        {"Xen", kXen},
    };
    const auto contains = [&](std::string_view text) { return table.find(text) != table.npos; };
    for (const auto& [text, type] : kSignatures)
        if (contains(text) && (type != kXen || !contains("PXEN"))) return Sign{type};

    constexpr std::size_t kHeader = 9, kLength = 4, kC2Latency = 96, kC3Latency = 98, kLeast = 100;
    if (table.size() < kHeader) {
        TUVA_TRACE(tracer, 300) << "length >= sizeof(ACPI_HEADER) failed: result = false";
        return {};
    }
    if (!table.starts_with("FACP")) return {};
    const bool madeUp = Dword(table, kLength) > table.size() || table.size() < kLeast ||
                        Word(table, kC2Latency) == 0x0FFF || Word(table, kC3Latency) == 0x0FFF;
    return madeUp ? Finding(Sign{kUndefined}) : std::nullopt;
}

// Returns an empty string on failure, or if the size changes between the two calls.
template <class Function, class... Arguments>
std::string FetchFirmware(ITracer* tracer, const char* function, Arguments... arguments) {
    constexpr DWORD kAcpi = 0x41435049;
    const auto fetch = KernelExport<Function>(function);
    std::string bytes(fetch ? fetch(kAcpi, arguments..., nullptr, 0) : 0, '\0');
    const auto size = static_cast<DWORD>(bytes.size());
    if (size != 0 && fetch(kAcpi, arguments..., bytes.data(), size) == size) return bytes;
    TUVA_TRACE(tracer, 300) << function << " failed: result = false";
    return {};
}

Finding CheckSystemFirmwareTable(ITracer* tracer) {
    std::string table;
    if (Succeeded(ReadRawSmbiosTable(table)))
        if (const Finding found = ScanFirmwareTable(tracer, table)) return found;

    std::string ids = FetchFirmware<decltype(EnumSystemFirmwareTables)>(tracer, "EnumSystemFirmwareTables");
    if (ids.size() % sizeof(DWORD) != 0) ids.clear();
    ids += "DSDT";  // Windows never lists this table
    for (std::size_t at = 0; at < ids.size(); at += sizeof(DWORD)) {
        table =
            FetchFirmware<decltype(GetSystemFirmwareTable)>(tracer, "GetSystemFirmwareTable", Dword(ids, at));
        if (table.empty()) continue;
        if (const Finding found = ScanFirmwareTable(tracer, table)) return found;
    }
    return {};
}

// --- The verdict --------------------------------------------------------------------------------------

using Scores = std::array<std::uint32_t, kTypes>;

// Returns `std::nullopt` if the total is too low, or the kind is unknown.
std::optional<VmType> EvaluateScores(const Scores& scores) {
    const auto best =
        static_cast<VmType>(std::max_element(scores.begin() + 1, scores.end()) - scores.begin());
    if (std::reduce(scores.begin(), scores.end()) < kEnough || scores[best] == 0) return {};
    char name[16] = {};
    DWORD size = sizeof(name);
    return best == kHyperV && GetComputerNameA(name, &size) && name == kAzureComputerName ? kAzure : best;
}

}  // namespace

bool IsVirtualMachine(ITracer* tracer) {
    // Cheap checks come first.
    static constexpr std::pair<Finding (*)(ITracer*), const char*> kChecks[] = {
        {CheckVmWare, "CheckVmWare"},
        {CheckVpc, "CheckVpc"},
        {CheckCpuid, "CheckCpuid"},
        {CheckPowerCapabilities, "CheckPowerCapabilities"},
        {CheckRegistryKeys, "CheckRegistryKeys"},
        {CheckDrivers, "CheckDrivers"},
        {CheckSystemFirmwareTable, "CheckSystemFirmwareTable"},
    };
    Scores scores{};
    for (const auto& [check, name] : kChecks) {
        Finding found;
        try {
            found = check(tracer);
        } catch (const std::exception&) {
            TUVA_TRACE(tracer, 300) << "Virtual machine detector check failed with exception - " << name;
        }
        if (!found) continue;
        TUVA_TRACE(tracer, 800) << "Virtual machine detector check succeeded - " << name;
        scores[found->type] += found->points;
        if (const auto type = EvaluateScores(scores)) {
            TUVA_TRACE(tracer, 700) << "Virtual machine detected " << kNames[*type];
            return true;
        }
    }
    const bool isVirtual = scores[kUndefined] >= kEnough;
    TUVA_TRACE(tracer, 700) << (isVirtual ? "Undefined virtual machine detected"
                                          : "Virtual machine is not detected");
    return isVirtual;
}
