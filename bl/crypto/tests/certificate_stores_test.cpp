#include "bl/crypto/certificate_stores.h"

#include "bl/core/package.h"
#include "testing/machine_fixture.h"
#include "winapi/machine/registry.h"

namespace bl::crypto {

extern const product_platform::ServiceObject kSystemCertificateStoreList;

namespace {

using namespace huxwend_common;
using CertificateStoresTest = MachineFixture;
using ::testing::FieldsAre;

TEST_F(CertificateStoresTest, ListsEachStoreNameOnce) {
    winapi::Registry& registry = machine.registry();
    const std::u16string ofMachine = u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates",
                         ofEnterprise = u"HKLM\\SOFTWARE\\Microsoft\\EnterpriseCertificates";
    registry.Delete(ofMachine);
    registry.SetText(ofMachine + u"\\Root", u"LocalizedName", u"Trusted roots");
    registry.SetText(ofMachine + u"\\Shut", u"LocalizedName", u"Unreadable");
    registry.Create(u"HKCU\\SOFTWARE\\Policies\\Microsoft\\SystemCertificates\\Policy");
    registry.SetText(ofEnterprise + u"\\Root", u"LocalizedName", u"Again");
    registry.Create(ofEnterprise + u"\\Corporate");
    machine.Fail("CertOpenStore", {.error = 5, .about = "Shut"});

    const auto list = kSystemCertificateStoreList.create(*tuva::Make<tuva::testing::Locator>());
    tuva::vector_t<SystemStoreInfo> stores(1);
    EXPECT_EQ(list.As<ISystemCertificateStores>()->EnumerateSystemStores(stores), tuva::sOk);
    EXPECT_THAT(stores, ::testing::ElementsAre(FieldsAre(u"Root", u"Trusted roots"), FieldsAre(u"Shut", u""),
                                               FieldsAre(u"Policy", u""), FieldsAre(u"Corporate", u"")));
}

}  // namespace
}  // namespace bl::crypto
