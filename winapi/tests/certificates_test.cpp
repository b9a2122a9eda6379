#include "winapi/certificates.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace winapi {
namespace {

using Names = std::vector<std::u16string>;

BOOL Collect(const void* store, DWORD, void*, void*, void* names) {
    static_cast<Names*>(names)->emplace_back(static_cast<const WCHAR*>(store));
    return static_cast<Names*>(names)->size() < 2;
}

TEST(CertificateStoresTest, AreListedByLocationUntilTheCallbackHasEnough) {
    Machine machine;
    machine.registry().Create(u"HKLM\\SOFTWARE\\Microsoft\\EnterpriseCertificates\\Root");
    Names names;
    EXPECT_TRUE(CertEnumSystemStore(CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE, nullptr, &names, &Collect));
    EXPECT_FALSE(CertEnumSystemStore(CERT_SYSTEM_STORE_LOCAL_MACHINE, nullptr, &names, &Collect));
    EXPECT_EQ(names, (Names{u"Root", u"MY"}));
}

TEST(CertificateStoresTest, TellTheirLocalizedNames) {
    Machine machine;
    machine.registry().Create(u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates\\Plain");
    const auto open = [](const WCHAR* name) {
        return CertOpenStore(CERT_STORE_PROV_SYSTEM_W, 0, 0, CERT_SYSTEM_STORE_LOCAL_MACHINE, name);
    };
    const HCERTSTORE named = open(u"MY"), plain = open(u"Plain");
    DWORD size = 0;
    EXPECT_TRUE(CertGetStoreProperty(named, CERT_STORE_LOCALIZED_NAME_PROP_ID, nullptr, &size));
    std::u16string name(size / sizeof(WCHAR), u'?');
    EXPECT_TRUE(CertGetStoreProperty(named, CERT_STORE_LOCALIZED_NAME_PROP_ID, name.data(), &size));
    EXPECT_EQ(name, std::u16string(u"Personal") + u'\0');
    EXPECT_FALSE(CertGetStoreProperty(plain, CERT_STORE_LOCALIZED_NAME_PROP_ID, nullptr, &size));
    EXPECT_EQ(GetLastError(), CRYPT_E_NOT_FOUND);
    EXPECT_EQ(open(u"Missing"), HCERTSTORE{});
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    CertCloseStore(named, 0);
    CertCloseStore(plain, 0);
    EXPECT_TRUE(machine.OpenHandles().empty());
}

}  // namespace
}  // namespace winapi
