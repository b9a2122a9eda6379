// The list of Wi-Fi adapters, and the wlanapi.dll functions that read it.
#include "winapi/wlan.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <span>

#include "kernel.h"
#include "winapi/crypto.h"
#include "winapi/machine/wlan.h"

namespace winapi {
namespace {

// --- Profiles -----------------------------------------------------------------------------------------

std::string Hex(std::span<const BYTE> bytes) {
    std::string text;
    for (const BYTE byte : bytes) text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return text;
}

// XML can't contain most control characters.
std::u16string NameOf(std::string_view ssid) {
    std::u16string name = ToUtf16(ssid);
    std::ranges::replace_if(name, [](char16_t unit) { return unit < u' '; }, u'\xFFFD');
    return name;
}

std::string Escaped(std::u16string_view text) {
    std::string escaped;
    for (const char c : ToUtf8(text))
        escaped += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : std::string(1, c);
    return escaped;
}

std::string ProtectKey(std::string_view key) {
    std::vector<BYTE> plain(key.size() + 1);  // with a terminator
    std::ranges::copy(key, plain.begin());
    const DATA_BLOB in{static_cast<DWORD>(plain.size()), plain.data()};
    DATA_BLOB out{};
    const BOOL done = CryptProtectData(&in, nullptr, nullptr, nullptr, nullptr, 0, &out);
    OPENSSL_cleanse(plain.data(), plain.size());
    if (!done) throw std::runtime_error("the key can't be protected");
    const std::unique_ptr<void, decltype(&LocalFree)> owner(out.pbData, LocalFree);
    return Hex({out.pbData, out.cbData});
}

class XmlWriter {
public:
    void Text(const std::string& name, const std::string& text) {
        Line("<" + name + ">" + text + "</" + name + ">");
    }
    void Parent(const std::string& name, const std::function<void()>& children) {
        Line("<" + name + ">");
        ++depth_;
        children();
        --depth_;
        Line("</" + name + ">");
    }
    std::u16string text() const { return ToUtf16(text_); }

private:
    void Line(const std::string& line) { text_.append(depth_, '\t').append(line).append("\r\n"); }

    std::string text_ = "<?xml version=\"1.0\"?>\r\n";
    std::size_t depth_ = 0;
};

void WriteSecurity(XmlWriter& xml, WlanSecurity security, std::string_view key) {
    constexpr struct {
        const char *personal, *enterprise, *encryption;
    } kNames[] = {{"open", "open", "none"},
                  {"open", "open", "WEP"},
                  {"WPAPSK", "WPA", "TKIP"},
                  {"WPA2PSK", "WPA2", "AES"}};
    const auto& names = kNames[static_cast<int>(security)];
    const bool open = security == WlanSecurity::Open, enterprise = !open && key.empty();
    xml.Parent("authEncryption", [&] {
        xml.Text("authentication", enterprise ? names.enterprise : names.personal);
        xml.Text("encryption", names.encryption);
        xml.Text("useOneX", enterprise ? "true" : "false");
    });
    if (open || enterprise) return;
    xml.Parent("sharedKey", [&] {
        xml.Text("keyType", security == WlanSecurity::Wep ? "networkKey" : "passPhrase");
        xml.Text("protected", "true");
        xml.Text("keyMaterial", ProtectKey(key));
    });
}

std::u16string MakeProfile(const WlanAdapter& adapter, std::string_view key) {
    XmlWriter xml;
    xml.Parent("WLANProfile", [&] {
        xml.Text("name", Escaped(adapter.profileName));
        xml.Parent("SSIDConfig", [&] {
            xml.Parent("SSID", [&] {
                xml.Text("hex", Hex(std::vector<BYTE>(adapter.ssid.begin(), adapter.ssid.end())));
                xml.Text("name", Escaped(adapter.profileName));
            });
        });
        xml.Text("connectionType", "ESS");
        xml.Text("connectionMode", "auto");
        xml.Parent("MSM",
                   [&] { xml.Parent("security", [&] { WriteSecurity(xml, adapter.security, key); }); });
    });
    return xml.text();
}

// A separate subnet. The access point is gateway, DHCP server and first name server.
IpConfiguration Lease(BYTE high, BYTE low) {
    const std::string v4 = "10." + std::to_string(high) + "." + std::to_string(low) + ".";
    const std::string v6 = "fd00:" + Hex(std::array{high, low}) + "::";
    return {.addresses = {v6 + "100", v4 + "100"},
            .gateways = {v6 + "1", v4 + "1"},
            .dnsServers = {v4 + "1", "192.0.2.53", v6 + "1"},
            .dhcpServers = {v4 + "1", v6 + "1"}};
}

// --- Clients ------------------------------------------------------------------------------------------

constexpr DWORD kLatestVersion = 2;

struct Client final : Object {
    std::string Describe() const override { return "Client of the WLAN service"; }
};

DWORD EnterAs(const char* function, HANDLE client) {
    if (const DWORD error = Enter(function)) return error;
    return Parts().handles.Find<Client>(client) ? 0 : ERROR_INVALID_HANDLE;
}

std::optional<WlanAdapter> FindAdapter(const GUID& id) {
    for (WlanAdapter& adapter : Parts().network.wlan().adapters())
        if (adapter.id == id) return std::move(adapter);
    return std::nullopt;
}

template <class T>
T* Allocate(std::size_t bytes) {
    return static_cast<T*>(std::calloc(1, bytes));
}

}  // namespace

GUID Wlan::Join(std::string_view ssid, WlanSecurity security, std::string_view key) {
    if (ssid.size() > kLongestSsid) throw std::runtime_error("the name of a network has at most 32 bytes");
    WlanAdapter adapter{.ssid = std::string(ssid), .security = security, .profileName = NameOf(ssid)};
    adapter.profileXml = MakeProfile(adapter, key);

    std::scoped_lock lock(mutex_);
    const BYTE high = ++joined_ >> 8, low = joined_ & 0xFF;
    adapter.id = {0x5A1F0000u + joined_, 0x7C2E, 0x4B9D, {0x8E, 0x31, 0x02, 0xAD, 0x00, 0x00, high, low}};
    adapter.bssid = {0x02, 0xAC, 0x00, 0x00, high, low};
    adapter.ip = Lease(high, low);
    adapters_.push_back(adapter);
    if (handler_) handler_(nullptr, &adapter);
    return adapter.id;
}

void Wlan::Change(const GUID& id, const std::function<void(WlanAdapter&)>& change) {
    std::scoped_lock lock(mutex_);
    const auto adapter = std::ranges::find(adapters_, id, &WlanAdapter::id);
    if (adapter == adapters_.end()) return;
    const WlanAdapter before = *adapter;
    change(*adapter);
    if (handler_) handler_(&before, &*adapter);
}

void Wlan::Remove(const GUID& id) {
    std::scoped_lock lock(mutex_);
    const auto adapter = std::ranges::find(adapters_, id, &WlanAdapter::id);
    if (adapter == adapters_.end()) return;
    const WlanAdapter before = std::move(*adapter);
    adapters_.erase(adapter);
    if (handler_) handler_(&before, nullptr);
}

std::vector<WlanAdapter> Wlan::adapters() const {
    std::scoped_lock lock(mutex_);
    return adapters_;
}

void Wlan::OnChange(Handler handler) {
    std::scoped_lock lock(mutex_);
    handler_ = std::move(handler);
}

DWORD WlanOpenHandle(DWORD version, void*, DWORD* negotiatedVersion, HANDLE* client) {
    if (const DWORD error = Enter(__func__)) return error;
    *negotiatedVersion = std::min(version, kLatestVersion);
    *client = Parts().handles.Add(std::make_shared<Client>(), 0, __func__);
    return 0;
}

DWORD WlanCloseHandle(HANDLE client, void*) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    return CloseAs<Client>(client) ? 0 : ERROR_INVALID_HANDLE;
}

void WlanFreeMemory(void* memory) {
    std::free(memory);
}

DWORD WlanEnumInterfaces(HANDLE client, void*, WLAN_INTERFACE_INFO_LIST** interfaces) {
    if (const DWORD error = EnterAs(__func__, client)) return error;
    const std::vector<WlanAdapter> adapters = Parts().network.wlan().adapters();
    auto* const list = Allocate<WLAN_INTERFACE_INFO_LIST>(sizeof(WLAN_INTERFACE_INFO_LIST) +
                                                          adapters.size() * sizeof(WLAN_INTERFACE_INFO));
    if (!list) return ERROR_NOT_ENOUGH_MEMORY;
    for (const WlanAdapter& adapter : adapters) {
        list->InterfaceInfo[list->dwNumberOfItems++] = {
            adapter.id, u"Wireless Network Adapter",
            adapter.connected ? wlan_interface_state_connected : wlan_interface_state_disconnected};
    }
    *interfaces = list;
    return 0;
}

DWORD WlanQueryInterface(HANDLE client, const GUID* id, WLAN_INTF_OPCODE code, void*, DWORD* size,
                         void** data, void*) {
    if (const DWORD error = EnterAs(__func__, client)) return error;
    if (code != wlan_intf_opcode_current_connection) return ERROR_NOT_SUPPORTED;
    const auto adapter = FindAdapter(*id);
    if (!adapter) return ERROR_NOT_FOUND;
    if (!adapter->connected) return ERROR_INVALID_STATE;
    auto* const attributes = Allocate<WLAN_CONNECTION_ATTRIBUTES>(sizeof(WLAN_CONNECTION_ATTRIBUTES));
    if (!attributes) return ERROR_NOT_ENOUGH_MEMORY;
    attributes->isState = wlan_interface_state_connected;
    adapter->profileName.copy(attributes->strProfileName, WLAN_MAX_NAME_LENGTH - 1);
    *size = sizeof(*attributes);
    *data = attributes;
    return 0;
}

DWORD WlanGetProfile(HANDLE client, const GUID* id, const WCHAR* name, void*, WCHAR** xml, DWORD* flags,
                     DWORD* grantedAccess) {
    constexpr DWORD kReadAccess = READ_CONTROL | 1;
    if (const DWORD error = EnterAs(__func__, client)) return error;
    const auto adapter = FindAdapter(*id);
    if (!adapter || adapter->profileName != View(name) || adapter->profileXml.empty()) return ERROR_NOT_FOUND;
    *xml = Allocate<WCHAR>((adapter->profileXml.size() + 1) * sizeof(WCHAR));
    if (!*xml) return ERROR_NOT_ENOUGH_MEMORY;
    std::ranges::copy(adapter->profileXml, *xml);
    if (flags) *flags = 0;
    if (grantedAccess) *grantedAccess = kReadAccess;
    return 0;
}

std::vector<Export> WlanExports() {
    return {{"WlanOpenHandle", &WlanOpenHandle},         {"WlanCloseHandle", &WlanCloseHandle},
            {"WlanFreeMemory", &WlanFreeMemory},         {"WlanEnumInterfaces", &WlanEnumInterfaces},
            {"WlanQueryInterface", &WlanQueryInterface}, {"WlanGetProfile", &WlanGetProfile}};
}

}  // namespace winapi
