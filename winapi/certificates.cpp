#include "winapi/certificates.h"

#include <cstring>
#include <utility>

#include "kernel.h"

namespace winapi {
namespace {

constexpr DWORD kLocationMask = 0x00FF0000;

struct CertificateStore final : Object {
    explicit CertificateStore(std::u16string key) : path(std::move(key)) {}
    std::string Describe() const override { return "Certificate store " + ToUtf8(path); }
    const std::u16string path;
};

// The registry key that holds the stores of a location; empty for others.
std::u16string_view KeyOf(DWORD flags) {
    switch (flags & kLocationMask) {
        case CERT_SYSTEM_STORE_LOCAL_MACHINE:
            return u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates";
        case CERT_SYSTEM_STORE_CURRENT_USER_GROUP_POLICY:
            return u"HKCU\\SOFTWARE\\Policies\\Microsoft\\SystemCertificates";
        case CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE:
            return u"HKLM\\SOFTWARE\\Microsoft\\EnterpriseCertificates";
        default:
            return {};
    }
}

}  // namespace

BOOL CertEnumSystemStore(DWORD flags, void*, void* argument, CertSystemStoreCallback* callback) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const std::u16string_view key = KeyOf(flags);
    if (key.empty()) return Fail(ERROR_INVALID_PARAMETER);
    for (const std::u16string& name : Parts().registry.Children(key))
        if (!callback(name.c_str(), flags, nullptr, nullptr, argument)) return FALSE;
    return TRUE;
}

HCERTSTORE CertOpenStore(std::uintptr_t provider, DWORD, std::uintptr_t, DWORD flags, const void* parameter) {
    const std::u16string_view name = View(static_cast<const WCHAR*>(parameter));
    if (const DWORD error = Enter(__func__, name)) return Fail<HCERTSTORE>(error);
    const std::u16string_view key = KeyOf(flags);
    if (provider != CERT_STORE_PROV_SYSTEM_W || key.empty() || name.empty())
        return Fail<HCERTSTORE>(ERROR_INVALID_PARAMETER);
    auto store = std::make_shared<CertificateStore>(std::u16string(key) + u"\\" + std::u16string(name));
    if (!Parts().registry.Exists(store->path)) return Fail<HCERTSTORE>(ERROR_FILE_NOT_FOUND);
    return Parts().handles.Add<HCERTSTORE>(std::move(store), 0, __func__);
}

BOOL CertCloseStore(HCERTSTORE store, DWORD) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    if (!Parts().handles.Find<CertificateStore>(store)) return Fail(ERROR_INVALID_HANDLE);
    Parts().handles.Close(static_cast<std::uintptr_t>(store));
    return TRUE;
}

BOOL CertGetStoreProperty(HCERTSTORE handle, DWORD property, void* data, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto store = Parts().handles.Find<CertificateStore>(handle);
    if (!store) return Fail(ERROR_INVALID_HANDLE);
    const auto name = Parts().registry.GetText(store->path, u"LocalizedName");
    if (property != CERT_STORE_LOCALIZED_NAME_PROP_ID || !name) return Fail(CRYPT_E_NOT_FOUND);
    return AnswerData(name->c_str(), (name->size() + 1) * sizeof(WCHAR), data, size);
}

}  // namespace winapi
