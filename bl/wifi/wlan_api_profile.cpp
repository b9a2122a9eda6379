// Each call loads wlanapi.dll, which some Windows versions don't have.
#include "bl/wifi/wlan_api_profile.h"

#include "bl/core/package.h"
#include "bl/wifi/printable_name.h"
#include "tuva/expect.h"
#include "tuva/host/data_protector.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/library.h"
#include "winapi/wlan.h"
#include "wlan_connection.h"

namespace bl::wifi {
namespace {

using namespace winapi;
using product_platform::ServiceObject;
using tuva::result_t;
using tuva::sensitive_string16_t;
using tuva::windows::ResultCodeFromSystemError;

constexpr DWORD kApiVersion = 2;

struct WlanSymbols {
    tuva::windows::Module module;
    decltype(&WlanOpenHandle) wlanOpenHandle = nullptr;
    decltype(&WlanFreeMemory) wlanFreeMemory = nullptr;
    decltype(&WlanCloseHandle) wlanCloseHandle = nullptr;
    decltype(&WlanGetProfile) wlanGetProfile = nullptr;
    decltype(&WlanEnumInterfaces) wlanEnumInterfaces = nullptr;
    decltype(&WlanQueryInterface) wlanQueryInterface = nullptr;
};

// Returns the name as written in the XML, without resolving character references.
result_t GetSSIDFromXML(tuva::ITracer* tracer, std::u16string_view xml, tuva::string16_t& ssid) {
    constexpr std::u16string_view kName = u"<name>";
    const std::size_t element = xml.find(u"<SSID>");
    if (element == xml.npos) {
        TUVA_TRACE(tracer, 300) << "WLANProfile: xml element <SSID> not found";
        return tuva::eNotFound;
    }
    const std::size_t elementEnd = xml.find(u"</SSID>", element);
    const std::size_t name = xml.find(kName, element);
    const std::size_t nameEnd = xml.find(u"</name>", name);
    if (elementEnd == xml.npos || nameEnd > elementEnd) {
        TUVA_TRACE(tracer, 300) << "WLANProfile: unexpected <SSID>...</SSID> content";
        return tuva::eNotFound;
    }
    ssid = xml.substr(0, nameEnd).substr(name + kName.size());
    TUVA_TRACE(tracer, 700) << "SSID found: " << PrintableName(ssid);
    return tuva::sOk;
}

// The library and an open handle for one call.
class WlanClient {
public:
    explicit WlanClient(tuva::ITracer* tracer) : tracer_(tracer) {}
    WlanClient(const WlanClient&) = delete;
    WlanClient& operator=(const WlanClient&) = delete;
    ~WlanClient() {
        if (wlan_ != HANDLE{}) symbols_.wlanCloseHandle(wlan_, nullptr);
    }

    result_t Open() {
        const result_t loaded = Try(GetWlanSymbols(), "GetWlanSymbols(symbols)");
        return Failed(loaded) ? loaded : Try(GetWlanHandle(), "GetWlanHandle(symbols, wlan)");
    }

    result_t FindProfile(const WlanConnectionInfo& status, sensitive_string16_t& profileXml) {
        WLAN_INTERFACE_INFO_LIST* list = nullptr;
        const result_t result =
            Try(ResultCodeFromSystemError(symbols_.wlanEnumInterfaces(wlan_, nullptr, &list)),
                "tuva::windows::ResultCodeFromSystemError(symbols.wlanEnumInterfaces(wlan, 0, &ifaces))");
        if (Failed(result)) return result;
        const auto ifaces = Own(list);
        for (DWORD index = 0; index < ifaces->dwNumberOfItems; ++index) {
            const WLAN_INTERFACE_INFO& iface = ifaces->InterfaceInfo[index];
            TUVA_TRACE(tracer_, 800) << "Iface [" << index << "], guid ["
                                     << FormatAdapterId(iface.InterfaceGuid) << "], description ["
                                     << iface.strInterfaceDescription << "]";
            if (Succeeded(GetProfileForInterface(iface, status, profileXml))) return tuva::sOk;
        }
        return tuva::eNotFound;
    }

private:
    result_t Try(result_t result, const char* expression,
                 std::source_location where = std::source_location::current()) const {
        return tuva::TraceFailure(tracer_, result, expression, where);
    }

    template <class T>
    std::unique_ptr<T, decltype(&WlanFreeMemory)> Own(T* memory) const {
        return {memory, symbols_.wlanFreeMemory};
    }

    result_t GetWlanSymbols() {
        tuva::string16_t path;
        tuva::Check(tuva::filesystem::GetSystemDirectory(path));
        tuva::filesystem::PathAppend(path, u"wlanapi.dll");
        result_t result =
            Try(tuva::windows::LoadModule(path, symbols_.module), "symbols.module.Open(wlanapiPath)");
        const auto resolve = [&](const std::string& name, auto& symbol) {
            if (Failed(result)) return;
            result = tuva::windows::GetModuleSymbol(symbols_.module.get(), name.c_str(), symbol);
            if (Succeeded(result)) return;
            const auto call = "symbols.module.GetSymbol(\"" + name + "\", symbols.w" + name.substr(1) + ")";
            std::ignore = Try(result, call.c_str());
        };
        resolve("WlanOpenHandle", symbols_.wlanOpenHandle);
        resolve("WlanFreeMemory", symbols_.wlanFreeMemory);
        resolve("WlanCloseHandle", symbols_.wlanCloseHandle);
        resolve("WlanGetProfile", symbols_.wlanGetProfile);
        resolve("WlanEnumInterfaces", symbols_.wlanEnumInterfaces);
        resolve("WlanQueryInterface", symbols_.wlanQueryInterface);
        return result;
    }

    result_t GetWlanHandle() {
        DWORD supportedVersion = 0;
        const result_t result =
            Try(ResultCodeFromSystemError(
                    symbols_.wlanOpenHandle(kApiVersion, nullptr, &supportedVersion, &wlan_)),
                "tuva::windows::ResultCodeFromSystemError(symbols.wlanOpenHandle(apiVersion, 0, "
                "&supportedVersion, &wlan))");
        if (Failed(result) || supportedVersion == kApiVersion) return result;
        TUVA_TRACE(tracer_, 300) << "Incorrect client version for supportedVersion= " << supportedVersion;
        return tuva::eInvalidVersion;
    }

    result_t GetProfileForInterface(const WLAN_INTERFACE_INFO& iface, const WlanConnectionInfo& status,
                                    sensitive_string16_t& profileXml) {
        WLAN_CONNECTION_ATTRIBUTES attributes;
        result_t result = Try(GetWlanConnectionAttributes(iface.InterfaceGuid, attributes),
                              "GetWlanConnectionAttributes(wlan, iface->InterfaceGuid, symbols, attributes)");
        if (Failed(result)) return result;
        if (iface.isState != wlan_interface_state_connected) return tuva::eNotFound;

        sensitive_string16_t xml;
        result = Try(GetWlanProfile(iface.InterfaceGuid, attributes.strProfileName, status, xml),
                     "GetWlanProfile(symbols, wlan, iface, attributes, status, profileXml)");
        if (Failed(result)) return result;

        const tuva::string16_t ssidFromStatus = SsidToText(status);
        tuva::string16_t ssidFromXml;
        result =
            Try(GetSSIDFromXML(tracer_, xml.view(), ssidFromXml), "GetSSIDFromXML(profileXml, ssidFromXml)");
        if (Failed(result)) return result;
        TUVA_TRACE(tracer_, 700) << "ssidFromStatus: " << PrintableName(ssidFromStatus)
                                 << ", ssidFromXml: " << PrintableName(ssidFromXml);
        if (ssidFromStatus != ssidFromXml) return tuva::eNotFound;
        profileXml = std::move(xml);
        return tuva::sOk;
    }

    result_t GetWlanConnectionAttributes(const GUID& guid, WLAN_CONNECTION_ATTRIBUTES& attributes) {
        DWORD attributesSize = 0;
        void* data = nullptr;
        const DWORD error = symbols_.wlanQueryInterface(wlan_, &guid, wlan_intf_opcode_current_connection,
                                                        nullptr, &attributesSize, &data, nullptr);
        const auto answer = Own(static_cast<WLAN_CONNECTION_ATTRIBUTES*>(data));
        const result_t result = Try(ResultCodeFromSystemError(error),
                                    "tuva::windows::ResultCodeFromSystemError(symbols.wlanQueryInterface( "
                                    "wlan, &guid, WLAN_INTF_OPCODE::wlan_intf_opcode_current_connection, "
                                    "nullptr, &attributesSize, (PVOID*)&attributesTemp, 0))");
        if (Failed(result)) return result;
        if (!TUVA_EXPECT(tracer_, attributesSize == sizeof(WLAN_CONNECTION_ATTRIBUTES))) {
            TUVA_TRACE(tracer_, 300) << "WlanQueryInterface returns unexpected attributes struct size "
                                     << attributesSize;
            return tuva::eUnexpected;
        }
        attributes = *answer;
        TUVA_TRACE(tracer_, 800) << "WlanQueryInterface: guid [" << FormatAdapterId(guid) << "], state ["
                                 << std::int32_t{attributes.isState} << "], profileName: ["
                                 << PrintableName(attributes.strProfileName) << "]";
        return tuva::sOk;
    }

    result_t GetWlanProfile(const GUID& guid, const WCHAR* profileName, const WlanConnectionInfo& status,
                            sensitive_string16_t& profileXml) {
        DWORD flags = 0, grantedAccess = 0;  // leaves the key encrypted
        TUVA_TRACE(tracer_, 700) << "Try to get profile for profileName [" << PrintableName(profileName)
                                 << "], ssid From status: [" << PrintableName(SsidToText(status))
                                 << "], adapterId: [" << FormatAdapterId(status.adapterId) << "], handle "
                                 << tuva::trace::WriteHex64{static_cast<std::uintptr_t>(wlan_)} << ", flags "
                                 << flags;
        WCHAR* text = nullptr;
        if (const DWORD win32Res =
                symbols_.wlanGetProfile(wlan_, &guid, profileName, nullptr, &text, &flags, &grantedAccess)) {
            TUVA_TRACE(tracer_, 300) << "WlanGetProfile failed: " << win32Res;
            return TUVA_TRY(tracer_, tuva::windows::ResultCodeFromSystemError(win32Res));
        }
        const auto owner = Own(text);
        std::span units(text, std::u16string_view(text).size());
        const tuva::WipeAtEnd wipe(units);
        return tuva::Guarded(tracer_, [&] { profileXml = sensitive_string16_t(text); });
    }

    tuva::ITracer* const tracer_;
    WlanSymbols symbols_;
    HANDLE wlan_{};
};

class WlanApiProfile final : public tuva::Implements<IWlanApiProfile> {
public:
    static constexpr tuva::ClassId kClassId{0x661D9829};

    explicit WlanApiProfile(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "bl.wifi_protection.wlan_api_profile")),
          locator_(&locator) {}

    result_t GetProfileXml(const WlanConnectionInfo& connection, tuva::SecureBytes& protectedXml) override {
        return tuva::Guarded(tracer_.get(), [&] {
            WlanClient client(tracer_.get());
            sensitive_string16_t xml;
            result_t result = client.Open();
            if (Succeeded(result)) result = client.FindProfile(connection, xml);
            if (Succeeded(result))
                protectedXml = tuva::Protect(*tuva::Get<tuva::IDataProtector>(*locator_), xml.view());
            return result;
        });
    }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

}  // namespace

extern const ServiceObject kWlanApiProfile = ServiceObject::Of<WlanApiProfile>();

}  // namespace bl::wifi
