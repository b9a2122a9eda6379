// Describes this device to the portal.
#include <openssl/evp.h>

#include "bl/core/package.h"
#include "bl/core/product_id.h"
#include "bl/core/product_info.h"
#include "bl/machine/machine_identity.h"
#include "bl/machine/smbios.h"
#include "bl/portal/identity.h"
#include "tuva/guid.h"
#include "tuva/host/device_identity.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/library.h"
#include "tuva/windows/os_info.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/windows_error.h"
#include "winapi/system.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using namespace tolk::facade;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

constexpr std::uint32_t kDesktop = 1, kZozazidDevice = 14;
constexpr std::uint32_t kWorkstation = 1, kOtherWindows = 6;

string16_t GetComputerName() {
    using namespace winapi;
    WCHAR name[256];
    DWORD size = std::size(name);
    HMODULE kernel{};
    decltype(GetComputerNameExW)* getFullName = nullptr;
    if (Succeeded(tuva::windows::GetModuleHandle(u"kernel32.dll", kernel)) &&
        Succeeded(tuva::windows::GetModuleSymbol(kernel, "GetComputerNameExW", getFullName)) &&
        getFullName(ComputerNamePhysicalDnsFullyQualified, name, &size) && size != 0)
        return {name, size};

    size = std::size(name);
    if (!GetComputerNameW(name, &size))
        throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromLastError());
    return {name, size};
}

bool IsWorkstation() {
    using namespace winapi;
    const OSVERSIONINFOEXW wanted{.dwOSVersionInfoSize = sizeof(wanted), .wProductType = VER_NT_WORKSTATION};
    return VerifyVersionInfoW(&wanted, VER_PRODUCT_TYPE, VerSetConditionMask(0, VER_PRODUCT_TYPE, VER_EQUAL));
}

string8_t GetOsName() {
    string16_t name;
    tuva::Check(tuva::sys_info::GetWindowsProductName(name));
    return tuva::text::Utf16ToUtf8(name);
}

// The first two bytes tell whether hardware was included.
string8_t FormatHardwareId(std::string_view components, bool hasHardware) {
    tuva::Guid digest;
    tuva::Check(
        EVP_Digest(components.data(), components.size(), digest.data(), nullptr, EVP_md5(), nullptr) == 1);
    digest[0] = 0xFF;
    digest[1] = hasHardware ? 0xFF : 0xFE;
    return tuva::FormatGuidBraced(digest);
}

class DeviceInfoProvider final : public tuva::Implements<IDeviceInfoProvider, IDeviceHardwareId> {
public:
    static constexpr tuva::ClassId kClassId{0xBF3C4CF3};

    explicit DeviceInfoProvider(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    result_t GetDeviceInfo(DeviceInfo& info) override {
        TUVA_TRACE(tracer(), 700) << "GetDeviceInfo";
        const auto get = [&] {
            std::scoped_lock lock(lock_);
            DeviceInfo device = device_ ? *device_ : BuildDeviceInfo();
            if (!device_ && hardwareId_) device_ = device;  // without an ID, the next call tries again
            std::ranges::move(info.callersTexts, device.callersTexts);
            info = std::move(device);
        };
        return tuva::Guarded(tracer(), get, "GetDeviceInfo error: ");
    }

    result_t GetHardwareId(string8_t& id) override {
        TUVA_TRACE(tracer(), 700) << "GetHardwareId";
        const auto get = [&] {
            std::scoped_lock lock(lock_);
            return GetCachedHardwareId(id);
        };
        return tuva::Guarded(tracer(), get, "GetHardwareId error: ");
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }
    auto Environment() const { return tuva::TryGet<tuva::IEnvironment>(*locator_); }

    DeviceInfo BuildDeviceInfo() {
        DeviceInfo device;
        std::ignore = GetCachedHardwareId(device.hardwareId);
        device.computerName = GetComputerName();
        device.deviceType = deviceType_;
        device.osKind = IsWorkstation() ? kWorkstation : kOtherWindows;
        device.osName = GetOsName();
        device.zivaId = tuva::GetEnvironmentString(Environment().get(), "%ZivaId%");
        return device;
    }

    result_t GetCachedHardwareId(string8_t& id) {
        if (!hardwareId_) {
            string8_t hwid;
            if (const result_t result = TUVA_TRY(tracer(), CalculateDwelHardwareId(hwid)); Failed(result))
                return result;
            hardwareId_ = std::move(hwid);
        }
        id = *hardwareId_;
        return tuva::sOk;
    }

    result_t CalculateDwelHardwareId(string8_t& id) const {
        id = GetTestModeHardwareId();
        if (!id.empty()) {
            TUVA_TRACE(tracer(), 700) << "GetHardwareId(): Use hardwareId for tests: " << id;
            return tuva::sOk;
        }
        tuva::InterfacePtr<ISystemInformation> system;
        if (const result_t result = tuva::GetInterfaceNoThrow(*locator_, system); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "ISystemInformation interface not found. Error " << result;
            return result;
        }
        const string8_t os = Component(1, 300, [&](string8_t& text) { return system->GetOsId(text); });
        const string8_t disk =
            Component(2, 500, [&](string8_t& text) { return system->GetDiskId(SystemDrive(), text); });
        const string8_t board = Component(3, 500, [&](string8_t& text) { text = GetMotherboardId(); });
        TUVA_TRACE(tracer(), 700) << "OSID='" << os << "'; DID='" << disk << "'; MBID='" << board << "'";

        const result_t result = tuva::Guarded(
            tracer(), [&] { id = FormatHardwareId(os + disk + board, !disk.empty() || !board.empty()); });
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Failed to get machineId: " << result;
            return result;
        }
        TUVA_TRACE(tracer(), 700) << "HardwareId is " << id;
        return tuva::sOk;
    }

    // Returns an empty text if reading fails.
    template <class Read>
    string8_t Component(int number, std::uint32_t traceLevel, Read read) const {
        string8_t text;
        const result_t result = tuva::Guarded(tuva::SilentTracer(), [&] { return read(text); });
        if (Succeeded(result)) return text;
        TUVA_TRACE(tracer(), traceLevel)
            << "Failed to get hardwareId's component " << number << ": " << result;
        return {};
    }

    string16_t SystemDrive() const {
        string16_t drive = tuva::GetEnvironmentString(Environment().get(), u"%SystemDrive%");
        if (!drive.empty()) return drive;
        TUVA_TRACE(tracer(), 500) << "Get disk name failed. Using 'c:' forcibly.";
        return u"C:";
    }

    string8_t GetMotherboardId() const {
        const MotherboardInfo board = GetMotherboardInfo();
        return IsSerialUsable(tracer(), board.serialNumber) ? board.serialNumber : "";
    }

    // The host must agree; otherwise, everyone who can write the registry could imitate another device.
    string8_t GetTestModeHardwareId() const {
        constexpr char kPrefix[] = "GetTestModeHardwareId: ";
        tuva::windows::RegKey key;
        const bool open = Succeeded(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE,
                                                    product_info::GetProductInfo().GetProductDataKeyPath()));
        TUVA_TRACE(tracer(), 700) << kPrefix << (open ? "Open success" : "Open failed");
        string16_t value;
        if (open && Succeeded(key.QueryString(u"FakeHardwareId4ATests", value))) {
            TUVA_TRACE(tracer(), 700) << kPrefix << "Queried value: " << value;
        }
        if (value.empty()) {
            TUVA_TRACE(tracer(), 700) << kPrefix << "TestHardwareId filled by empty string.";
            return {};
        }

        tuva::InterfacePtr<ITestModeSettings> testMode;
        tuva::Check(tuva::GetInterfaceNoThrow(*locator_, testMode));
        const result_t allowed = testMode->AreTestValuesAllowed();
        TUVA_TRACE(tracer(), 700) << kPrefix << "Try use test value result: " << allowed;
        if (allowed != tuva::sOk) return {};
        TUVA_TRACE(tracer(), 700) << kPrefix << "Using test value allowed: " << value;
        return tuva::text::Utf16ToUtf8(value);
    }

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::uint32_t deviceType_ = GetCurrentProductId() == ProductId::Zozazid ? kZozazidDevice : kDesktop;

    std::mutex lock_;  // held during calls to the host, so that the ID is computed once
    std::optional<DeviceInfo> device_;
    std::optional<string8_t> hardwareId_;
};

}  // namespace

extern const ServiceObject kDeviceInfoProvider = ServiceObject::Of<DeviceInfoProvider>();

}  // namespace bl::portal
