#include "bl/partner/installed_product.h"

#include "bl/partner/upgrade_code.h"
#include "testing/machine_fixture.h"
#include "tuva/windows/remove.h"
#include "winapi/installer.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"

namespace product_platform {
namespace {

using namespace std::chrono_literals;
using vx_product::id;

// Returns the same character for all queries; '!' fills the whole buffer, and '-' fails.
struct Library final : ISetupProductInfo {
    explicit Library(char16_t answer) : answer(answer) {}
    void Release() override { delete this; }
    std::uint32_t GetText(ProductInfoText, char16_t* buffer, std::uint32_t capacity) override {
        return ExpandString(nullptr, buffer, capacity);
    }
    std::uint32_t ExpandString(const char16_t*, char16_t* buffer, std::uint32_t capacity) override {
        std::fill_n(buffer, answer == u'!' ? capacity : 1, answer);
        return answer == u'-';
    }
    const char16_t answer;
};
template <char16_t kAnswer>
void Create(ISetupProductInfo** info) {
    *info = kAnswer ? new Library(kAnswer) : nullptr;
}

struct InstalledProductTest : MachineFixture {
    InstalledProductTest() { tuva::Check(stop.Create(false)); }

    // Adds an entry whose folder is C:\n. Without `create`, it has no library.
    void Add(char16_t n, std::u16string version, CreateSetupProductInfo3* create = Create<u'0'>) {
        const std::u16string folder = u"C:\\" + std::u16string{n};
        winapi::AddInstallerProduct({CodeOf(n), UpgradeCodeOf(id::Hux), version, folder});
        machine.files().MakeFolder(folder);
        if (!create) return;
        machine.files().Write(folder + u"\\product_info.dll", winapi::MakeImageFile({}));
        machine.modules().AddForFile(folder + u"\\product_info.dll", {{"CreateSetupProductInfo3", create}});
    }
    static std::u16string CodeOf(char16_t n) {
        return u"{0000000" + (n + std::u16string(u"-0000-0000-0000-000000000000}"));
    }
    // Returns the digit of the found folder, or '?' on failure.
    char Find() {
        const auto found = tuva::Guarded(nullptr, [&] { provider->SetProduct(id::Hux, true); });
        return Failed(found) ? '?' : static_cast<char>(provider->GetInstallLocation().back());
    }

    tuva::windows::Event stop;
    const tuva::InterfacePtr<IInstalledProductInfoProvider> provider =
        MakeInstalledProductInfoProvider(tracer.get(), stop);
};

TEST_F(InstalledProductTest, UnpacksUpgradeCodes) {
    EXPECT_TRUE(UpgradeCodeOf(id::Hux) == u"{0C5A18E3-B2D7-4F49-8BC6-D1907E3FA542}");
    EXPECT_TRUE(UpgradeCodeOf(id::Yorv).empty());
}

TEST_F(InstalledProductTest, ChoosesTheNewestOfTheFirstThreeProducts) {
    Add('1', u"0.0.7.7");
    EXPECT_EQ(Find(), '?');
    Add('2', u"21.10.3.4");
    Add('3', u"21.9.9.9");
    Add('4', u"22.0.0.0");
    EXPECT_EQ(Find(), '2');
    EXPECT_EQ(provider->GetVersionMajor(), 21);
    EXPECT_EQ(provider->GetVersionMinor(), 10);
    EXPECT_EQ(provider->GetVersion(), (tuva::Version{21, 10, 3, 4}));
    EXPECT_TRUE(machine.modules().IsLoaded(u"C:\\2\\product_info.dll"));
    EXPECT_FALSE(machine.modules().IsLoaded(u"C:\\3\\product_info.dll"));

    winapi::AddInstallerProduct({CodeOf('2'), UpgradeCodeOf(id::Hux), u"21.10", u""});
    EXPECT_EQ(Find(), '3');
    Add('2', u"1.0", nullptr);
    tuva::Check(tuva::filesystem::RemoveAll(u"C:\\2"));
    EXPECT_EQ(Find(), '?');  // a library that can't be loaded ends the search
}

TEST_F(InstalledProductTest, SkipsUnfinishedInstallationsWhileARebootIsPending) {
    Add('1', u"20.0");
    Add('2', u"21.0", Create<u'1'>);
    EXPECT_EQ(Find(), '2');
    const tuva::windows::Handle pending(
        winapi::CreateEventW(nullptr, winapi::TRUE, winapi::FALSE, u"Global\\NorvaneInstallRebootEvent"));
    EXPECT_EQ(Find(), '1');
}

TEST_F(InstalledProductTest, WaitsTwoSecondsForTheInstallersEntry) {
    const auto waited = [&](char expected) {
        const auto before = machine.clock().Uptime();
        machine.clock().RunThrough([&] { EXPECT_EQ(Find(), expected); });
        return machine.clock().Uptime() - before;
    };
    EXPECT_EQ(waited('?'), 2s);
    machine.Before("MsiEnumRelatedProductsW", [&] { Add('1', u"21.0"); }, 4);
    EXPECT_EQ(waited('1'), 600ms);

    winapi::RemoveInstallerProduct(CodeOf('1'));
    tuva::Check(stop.Set());
    EXPECT_EQ(waited('?'), 0s);
    EXPECT_THROW(provider->SetProduct(id::Marlo, false), tuva::CheckFailedException);
    EXPECT_EQ(provider->GetProductId(), id::Marlo);
}

TEST_F(InstalledProductTest, KeepsCachedInformationWhileTheFolderExists) {
    Add('1', u"20.0");
    EXPECT_EQ(Find(), '1');
    Add('2', u"21.0", Create<u'2'>);
    provider->SetProduct(id::Hux, false);
    EXPECT_EQ(provider->GetRegistryRoot(), "0");
    winapi::RemoveInstallerProduct(CodeOf('1'));
    tuva::Check(tuva::filesystem::RemoveAll(u"C:\\1"));
    provider->SetProduct(id::Hux, false);
    EXPECT_EQ(provider->GetRegistryRoot(), "2");
}

TEST_F(InstalledProductTest, RejectsInvalidResultsOfLibraries) {
    for (auto* const create : {Create<u'!'>, Create<0>}) {
        Add('1', u"21.0", create);
        EXPECT_EQ(Find(), '?');
    }
    Add('1', u"21.0", Create<u'-'>);
    EXPECT_EQ(Find(), '1');
    EXPECT_TRUE(provider->ExpandEnvironmentString("%Localization%").empty());
    EXPECT_THROW(provider->GetProductInfoText(ProductInfoText::ProductType), tuva::CheckFailedException);
}

TEST_F(InstalledProductTest, FailsWhenTheInstallerLibraryLacksAFunction) {
    Add('1', u"21.0");
    machine.modules().RemoveExport(u"msi.dll", "MsiEnableLogW");
    EXPECT_EQ(Find(), '?');
    EXPECT_EQ(Find(), '?');
    EXPECT_FALSE(machine.modules().IsLoaded(u"msi.dll"));
}

}  // namespace
}  // namespace product_platform
