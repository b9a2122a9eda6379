#include "winapi/installer.h"

#include <utility>

#include "installer_entries.h"
#include "kernel.h"

namespace winapi {
namespace {

constexpr std::u16string_view kProducts =
    u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Installer\\Products";

std::u16string KeyOf(std::u16string_view productCode) {
    return std::u16string(kProducts).append(u"\\").append(productCode);
}

// The upgrade code is written last, so entries without one are incomplete.
std::u16string UpgradeCodeOf(std::u16string_view productCode) {
    return Parts().registry.GetText(KeyOf(productCode), u"UpgradeCode").value_or(u"");
}

std::optional<std::u16string> PropertyOf(std::u16string_view productCode, std::u16string_view property) {
    const auto stored = [&](std::u16string_view name) {
        return Parts().registry.GetText(KeyOf(productCode), name).value_or(u"");
    };
    if (property == u"InstallLocation" || property == u"VersionString") return stored(property);
    if (property != u"VersionMajor" && property != u"VersionMinor") return std::nullopt;
    std::u16string version = stored(u"VersionString");
    if (property == u"VersionMinor") version.erase(0, std::min(version.find(u'.'), version.size()) + 1);
    return version.substr(0, version.find(u'.'));
}

// Settings that the process has chosen for its calls.
struct Client {
    std::mutex mutex;
    int uiLevel = INSTALLUILEVEL_FULL;
    std::u16string logFile;
};

std::shared_ptr<Client> OwnClient() {
    static PerProcess<std::shared_ptr<Client>> client;
    return client.Get([] { return std::make_shared<Client>(); });
}

}  // namespace

bool IsInstallerCode(std::u16string_view text) {
    return text.size() == kInstallerCodeSize - 1 && text.starts_with(u'{') && text.ends_with(u'}') &&
           text.find(u'\\') == text.npos;
}

std::u16string KeyOfInstalledProduct(std::u16string_view productCode) {
    return IsInstallerCode(productCode) && !UpgradeCodeOf(productCode).empty() ? KeyOf(productCode) : u"";
}

UINT AnswerText(std::u16string_view text, WCHAR* buffer, DWORD* size) {
    if (!size) return ERROR_INVALID_PARAMETER;
    const DWORD room = std::exchange(*size, static_cast<DWORD>(text.size()));
    if (!buffer) return ERROR_SUCCESS;
    if (room <= text.size()) return ERROR_MORE_DATA;
    CopyText(text, buffer, room);
    return ERROR_SUCCESS;
}

UINT MsiEnumRelatedProductsW(const WCHAR* upgradeCode, DWORD reserved, DWORD index, WCHAR* productCode) {
    if (const DWORD error = Enter(__func__, View(upgradeCode))) return error;
    if (!IsInstallerCode(View(upgradeCode)) || reserved != 0 || !productCode) return ERROR_INVALID_PARAMETER;
    for (const std::u16string& code : Parts().registry.Children(kProducts)) {
        if (!IsInstallerCode(code) || !EqualNoCase(UpgradeCodeOf(code), upgradeCode) || index-- > 0) continue;
        CopyText(code, productCode, kInstallerCodeSize);
        return ERROR_SUCCESS;
    }
    return ERROR_NO_MORE_ITEMS;
}

UINT MsiGetProductInfoW(const WCHAR* productCode, const WCHAR* property, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__, View(property))) return error;
    if (!IsInstallerCode(View(productCode)) || !property || !size) return ERROR_INVALID_PARAMETER;
    if (UpgradeCodeOf(productCode).empty()) return ERROR_UNKNOWN_PRODUCT;
    const auto value = PropertyOf(productCode, property);
    if (!value) return ERROR_UNKNOWN_PROPERTY;
    return AnswerText(*value, buffer, size);
}

int MsiSetInternalUI(int level, void*) {
    if (Enter(__func__)) return INSTALLUILEVEL_NOCHANGE;
    const auto client = OwnClient();
    std::scoped_lock lock(client->mutex);
    return level == INSTALLUILEVEL_NOCHANGE ? client->uiLevel : std::exchange(client->uiLevel, level);
}

UINT MsiEnableLogW(DWORD, const WCHAR* file, DWORD) {
    if (const DWORD error = Enter(__func__, View(file))) return error;
    const auto client = OwnClient();
    std::scoped_lock lock(client->mutex);
    client->logFile = View(file);
    return ERROR_SUCCESS;
}

UINT MsiConfigureProductExW(const WCHAR* productCode, int, int state, const WCHAR*) {
    if (const DWORD error = Enter(__func__, View(productCode))) return error;
    if (!IsInstallerCode(View(productCode))) return ERROR_INVALID_PARAMETER;
    if (UpgradeCodeOf(productCode).empty()) return ERROR_UNKNOWN_PRODUCT;
    if (state == INSTALLSTATE_ABSENT) RemoveInstallerProduct(productCode);
    return ERROR_SUCCESS;
}

std::vector<Export> InstallerExports() {
    std::vector<Export> exports = InstallerOrdinals();
    exports.insert(exports.end(), {{"MsiEnumRelatedProductsW", &MsiEnumRelatedProductsW},
                                   {"MsiGetProductInfoW", &MsiGetProductInfoW},
                                   {"MsiSetInternalUI", &MsiSetInternalUI},
                                   {"MsiEnableLogW", &MsiEnableLogW},
                                   {"MsiConfigureProductExW", &MsiConfigureProductExW}});
    return exports;
}

// --- Access for tests and the host --------------------------------------------------------------------

void AddInstallerProduct(const InstallerProduct& product) {
    const std::u16string key = KeyOf(product.productCode);
    Parts().registry.SetText(key, u"VersionString", product.version);
    Parts().registry.SetText(key, u"InstallLocation", product.installLocation);
    Parts().registry.SetText(key, u"UpgradeCode", product.upgradeCode);
}

void RemoveInstallerProduct(std::u16string_view productCode) {
    if (IsInstallerCode(productCode)) Parts().registry.Delete(KeyOf(productCode));
}

std::u16string InstallerLogFile() {
    const auto client = OwnClient();
    std::scoped_lock lock(client->mutex);
    return client->logFile;
}

}  // namespace winapi
