// Fixture with one installed product, and the logic that calls Windows Installer.
#pragma once

#include "msi_api.h"
#include "testing/fake_reboot_manager.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace bl::patches {

extern const product_platform::LogicRegistryRecord kMsiApi;

struct InstallerFixture : vesp::LogicTest {
    static constexpr char16_t kProduct[] = u"{AAAAAAAA-0000-0000-0000-000000000000}";

    InstallerFixture() {
        winapi::AddInstallerProduct({kProduct, kProduct, u"1.0", u""});
        Put<product_platform::IProductRunInfo>(reboots);
        Register(kMsiApi);
    }
    // Fails a test that ends while a handle whose description starts with Installer is still open,
    // such as a database from OpenDatabase.
    void TearDown() override {
        EXPECT_THAT(machine.OpenHandles(), testing::Not(testing::Contains(testing::StartsWith("Installer"))));
    }

    // The digit 1 gives {11111111-0000-0000-0000-000000000000}, which is 38 characters long with
    // its braces.
    static std::u16string CodeOf(char16_t digit) {
        return u"{" + std::u16string(8, digit) + u"-0000-0000-0000-000000000000}";
    }
    // Derives the patch code from the first character of the name.
    void AddPackage(const std::u16string& name, const std::u16string& sequence,
                    const std::u16string& family = u"Main") {
        // The revision number carries extra text behind the patch code, so whoever reads it must
        // take only the first 38 characters and not the whole string.
        machine.files().Write(u"C:\\P\\" + name, winapi::MakePatchPackage({CodeOf(name[0]) + u"{more}",
                                                                           {{family, kProduct, sequence}}}));
    }

    // Shared with the tests, which change its reboot count or register it under a second
    // interface.
    const tuva::InterfacePtr<vesp::FakeRebootManager> reboots = tuva::Make<vesp::FakeRebootManager>();
};

}  // namespace bl::patches
