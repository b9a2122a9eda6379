/*
 * Checks language changes and what follows from them, on a simulated machine. SetLocale picks an
 * installed language, stores it in the registry and announces it, and the shortcut logic reacts by
 * renaming and retargeting the product's shortcuts. Many tests inject Windows errors and then use
 * Restart with OnStartup for the next program start, or Reboot to carry out delayed deletions.
 * They compare shortcut files with the names in the installer's list, because the two must agree
 * in the end.
 */
#include "bl/product/product_locale.h"

#include <future>

#include "bl/core/lifecycle.h"
#include "bl/core/product_info.h"
#include "bl/product/product_information.h"
#include "bl/product/url_template.h"
#include "host/framework/localizer.h"
#include "host/framework/registry_storage.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/shell.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kProductLocaleManager, kLocalizationShortcut;

namespace {

constexpr char16_t kProduct[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26";
constexpr char16_t kMenu[] = u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs\\";

// Only the type is available. It selects the text "ProductName_vesp_Full" below, while name and
// version fail.
struct Information final : tuva::Implements<IProductInformationProvider> {
    tuva::result_t GetProductType(tuva::string16_t& type) override { return type = u"vesp", tuva::sOk; }
    tuva::result_t GetProductName(tuva::string16_t&) override { return tuva::eNotImplemented; }
    tuva::result_t GetProductVersion(tuva::string16_t&) override { return tuva::eNotImplemented; }
    bool UseUnifiedAppId() override { return false; }
};

struct ProductLocaleTest : vesp::LogicTest {
    ProductLocaleTest() {
        Put<IProductInformationProvider>(tuva::Make<Information>());
        locator->Add<tuva::ICultureConverter>(tuva::Make<host::CultureConverter>());
        locator->Add<tuva::ILocalizerFactory>(tuva::Make<host::LocalizerFactory>(u"C:\\Texts"));
        locator->Add<tuva::IRegistryStorageFactory>(tuva::Make<host::RegistryStorageFactory>());
        environment->Set(u"Localization", u"en");
        environment->Set(u"LocalizationList", u"de;en;en-US;fr");
        environment->Set(u"ProductRoot", u"C:\\Product");
        machine.files().MakeFolder(u"C:\\Product");
        // Without this key a new language can't be stored, and SetLocale fails.
        machine.registry().Create(Environment());
        Register(kProductLocaleManager);
        Register(kLocalizationShortcut);
    }

    static std::u16string Environment() { return std::u16string(kProduct) + u"\\environment"; }
    void AddTexts(std::u16string_view file, std::string_view texts) {
        machine.files().Write(std::u16string(u"C:\\Texts\\").append(file), texts);
    }
    tuva::result_t SetLocale(std::string_view locale) {
        return Get<IProductLocaleControl>()->SetLocale(locale);
    }
};

TEST_F(ProductLocaleTest, SelectsAMatchingInstalledLanguage) {
    const auto locale = Get<IProductLocale>();
    // "en-GB" isn't installed, so the plain language "en" is taken. "en-US" has an entry of its
    // own.
    const struct {
        std::string_view wanted, taken;
    } cases[] = {{"en-US", "en-US"}, {"en-GB", "en"}, {"fr", "fr"}};
    for (const auto& [wanted, taken] : cases) {
        EXPECT_EQ(SetLocale(wanted), tuva::sOk);
        EXPECT_EQ(locale->GetLocale(), taken);
        EXPECT_EQ(machine.registry().GetText(Environment(), u"Localization"),
                  std::u16string(taken.begin(), taken.end()));
    }
    EXPECT_EQ(SetLocale("it"), tuva::eUnexpected);
    environment->Set(u"LocalizationList", u"en;");
    EXPECT_EQ(SetLocale("it"), tuva::eUnexpected);  // an empty entry doesn't match every language
    EXPECT_EQ(locale->GetLocale(), "fr");

    // If the registry can't be written, the language in memory must stay as well, or the two would
    // differ.
    machine.registry().Delete(Environment());
    EXPECT_TRUE(Failed(SetLocale("en")));
    EXPECT_EQ(locale->GetLocale(), "fr");
}

TEST_F(ProductLocaleTest, AnnouncesTheLanguageOnlyWhenItChanges) {
    struct Sink final : tuva::Implements<ILocalizationChangedEvent> {
        void OnLocalizationChanged(std::string_view from, std::string_view to) override {
            changes.append(from).append(">").append(to).append(" ");
        }
        std::string changes;
    };
    const auto sink = tuva::Make<Sink>();
    Subscribe<ILocalizationChangedEvent>(sink.get());
    // "en-GB" resolves to the current "en" and "de-DE" to "de", so only the second is announced.
    // Repeating "de" changes nothing, "it" isn't installed, and "fr" is the second change.
    for (const char* locale : {"en-GB", "de-DE", "de", "it", "fr"}) std::ignore = SetLocale(locale);
    EXPECT_EQ(sink->changes, "en>de de>fr ");

    EXPECT_FALSE(Get<IProductLocaleManager>()->IsAutoLocalizationDisabled());
    environment->Set(u"LocalizationAuto", u"0");
    EXPECT_TRUE(Get<IProductLocaleManager>()->IsAutoLocalizationDisabled());
}

TEST_F(ProductLocaleTest, AppliesTheLaterOfTwoConcurrentChangesEverywhere) {
    std::future<tuva::result_t> later;
    // The first change has written only the registry so far.
    machine.Before("RegSetValueExW", [&] {
        // Set up only once the value is being written, so it fires when the key is closed after
        // that write and not at an earlier close.
        machine.Before("RegCloseKey", [&] {
            later = std::async(std::launch::async, [&] { return SetLocale("fr"); });
            // Gives the second change time to get ahead if nothing holds it back. The wait is
            // limited, because a second change that is properly held back can't finish until the
            // first one does.
            later.wait_for(std::chrono::milliseconds(100));
        });
    });
    EXPECT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(later.get(), tuva::sOk);
    // If the changes overlapped, the first could put "de" into memory after the second had stored
    // "fr" in the registry.
    EXPECT_EQ(machine.registry().GetText(Environment(), u"Localization"), u"fr");
    EXPECT_EQ(Get<IProductLocale>()->GetLocale(), "fr");
}

TEST_F(ProductLocaleTest, ReturnsTextsInTheCurrentLanguage) {
    AddTexts(u"zorlkrnl_en.txt", "Hello=Hello\n");
    // The carriage return must not become part of the text.
    AddTexts(u"zorlkrnl_de.txt", "Hello=Grüß Gott\r\n");
    AddTexts(u"common_en.txt", "ProductName_vesp_Full=Norvane VPN\n");
    const auto locale = Get<IProductLocale>();
    EXPECT_EQ(locale->GetString("Hello"), u"Hello");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(locale->GetString("Hello"), u"Grüß Gott");
    // An unknown key comes back as its own text, but one with the "ZORL_" prefix gives an empty
    // text.
    EXPECT_EQ(locale->GetString("Unknown"), u"Unknown");
    EXPECT_EQ(locale->GetString("ZORL_Unknown"), u"");
    EXPECT_EQ(locale->GetString("$ProductName"), u"Norvane VPN");  // missing in German
    machine.files().Write(u"C:\\Texts\\common_en.txt", "");
    ASSERT_EQ(SetLocale("fr"), tuva::sOk);
    // With the English text gone too, a fixed name is used.
    EXPECT_EQ(locale->GetString("$ProductName"), u"Norvane");
}

// Adds German texts and three installed shortcuts: a program with a variable in its path, a web
// link, and a document in a language folder.
struct ShortcutsTest : ProductLocaleTest {
    ShortcutsTest() {
        AddTexts(u"shortcuts_de.txt",
                 "LaunchShortcutName=Starten\nLaunchShortcutDesc=Sicher\n"
                 "WebLinkShortcutName=Im Netz\nLicenseAgreementShortcutName=Vertrag\n");
        AddTexts(u"Weblink_de.txt", "WebLinkAddress=https://norvane.example/de\n");
        Install(u"LaunchShortcutName", u"Launch", u"%ProgramFiles%\\ui.exe");
        Install(u"WebLinkShortcutName", u"Web", u"C:\\Product\\vx_en.url");
        Install(u"LicenseAgreementShortcutName", u"License", u"C:\\Product\\Doc\\Help\\en\\License.txt");
    }
    // A shortcut has two halves, the name in the installer's list and the file in the menu. The
    // description "old" shows later whether it was replaced.
    void Install(std::u16string_view key, std::u16string_view name, std::u16string_view target) {
        machine.registry().SetText(std::u16string(kProduct) + u"\\Installer\\Shortcuts", key, name);
        winapi::WriteShortcut(machine.files(), Link(name), {std::u16string(target), u"old"});
    }
    static std::u16string Link(std::u16string_view name) {
        return (std::u16string(kMenu) + u"Product\\").append(name).append(u".lnk");
    }
    std::optional<winapi::Shortcut> Read(std::u16string_view name) {
        return winapi::ReadShortcut(machine.files(), Link(name));
    }
    // Error 32 is a sharing violation, as for a file in use. Renaming and deleting fail for paths
    // that contain "Launch", but copying still works.
    void KeepLaunchOpen() {
        for (const char* function : {"MoveFileW", "DeleteFileW"})
            machine.Fail(function, {.error = 32, .about = "Launch"});
    }
    std::u16string NameAtInstaller(std::u16string_view key) {
        return *machine.registry().GetText(std::u16string(kProduct) + u"\\Installer\\Shortcuts", key);
    }
};

TEST_F(ShortcutsTest, RenamesShortcutsWhenTheLanguageChanges) {
    // The document must exist in German, or the link would keep its English target.
    machine.files().Write(u"C:\\Product\\Doc\\Help\\de\\License.txt", "x");
    // Has the shortcut's name but another extension, so it must not be taken for the shortcut.
    machine.files().Write(std::u16string(kMenu) + u"Launch.txt", "no shortcut");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);

    ASSERT_TRUE(Read(u"Starten"));
    EXPECT_FALSE(Read(u"Launch"));
    EXPECT_EQ(Read(u"Starten")->target, u"%ProgramFiles%\\ui.exe");  // no better target was found
    EXPECT_EQ(Read(u"Starten")->description, u"Sicher");
    EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Starten");
    // The language in the file name changes with the locale, and the new file is written with the
    // German address.
    EXPECT_EQ(Read(u"Im Netz")->target, u"C:\\Product\\vx_de.url");
    EXPECT_EQ(Read(u"Vertrag")->target, u"C:\\Product\\Doc\\Help\\de\\License.txt");
    EXPECT_EQ(machine.files().Read(u"C:\\Product\\vx_de.url"),
              "[InternetShortcut]\r\nURL=https://norvane.example/de");

    ShortcutInfo info;
    EXPECT_EQ(Get<ILocalizationShortcut>()->GetShortcutInfo("LaunchShortcut", info), tuva::sOk);
    EXPECT_EQ(info.name, u"Starten");
    // No shortcut with this key was installed.
    EXPECT_EQ(Get<ILocalizationShortcut>()->GetShortcutInfo("UninstallShortcut", info),
              tuva::eUnspecifiedError);
}

TEST_F(ShortcutsTest, CopiesShortcutsThatCannotBeRenamed) {
    // Only renaming fails here. The shortcut is copied to the new name, and the old file can then
    // be deleted at once.
    machine.Fail("MoveFileW", {.error = 32, .about = "Launch"});
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_TRUE(Read(u"Starten"));
    EXPECT_FALSE(Read(u"Launch"));
}

TEST_F(ShortcutsTest, DeletesRemainingOldShortcutsAtTheNextStart) {
    KeepLaunchOpen();
    // With this call failing too, the old file can't even be scheduled for deletion at a reboot.
    // The journal must remember it.
    machine.Fail("MoveFileExW", {.error = 5, .about = "Launch"});
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    ASSERT_TRUE(Read(u"Launch"));
    // The environment is separate from the registry, so the test sets the new language itself
    // before restarting.
    environment->Set(u"Localization", u"de");
    Restart();
    Fire(&product_platform::IStartupEvent::OnStartup, true);
    EXPECT_FALSE(Read(u"Launch"));
    EXPECT_TRUE(Read(u"Starten"));
    EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Starten");
}

TEST_F(ShortcutsTest, DeletesShortcutsInUseAtTheNextReboot) {
    KeepLaunchOpen();
    // Scheduling the deletion works this time, so the old file stays until the reboot.
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_TRUE(Read(u"Starten"));
    EXPECT_TRUE(Read(u"Launch"));
    EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Starten");
    machine.Reboot();
    EXPECT_FALSE(Read(u"Launch"));
}

// Going back to a name whose old file is still waiting for deletion can't succeed at once.
// "Launch" is copied to "Starten" and scheduled for deletion, so the switch back to English finds
// "Launch" taken. The reboot removes the old file, and the next start gives the shortcut its name
// back.
TEST_F(ShortcutsTest, RestoresAnOldNameOnceARebootFreesIt) {
    AddTexts(u"shortcuts_en.txt", "LaunchShortcutName=Launch\n");
    AddTexts(u"Weblink_en.txt", "WebLinkAddress=https://norvane.example/en\n");
    for (const bool listFails : {false, true}) {
        KeepLaunchOpen();
        // In the second round the installer's list can't be updated after the copy, so the journal
        // has to supply the missing step.
        if (listFails) machine.Fail("RegSetValueExW", {.error = 5, .about = "LaunchShortcutName"});
        ASSERT_EQ(SetLocale("de"), tuva::sOk);
        ASSERT_EQ(SetLocale("en"), tuva::sOk);
        machine.Reboot();
        // The delayed deletion has run, so the shortcut exists only as "Starten" now.
        ASSERT_FALSE(Read(u"Launch"));

        Restart();
        Fire(&product_platform::IStartupEvent::OnStartup, true);
        EXPECT_TRUE(Read(u"Launch"));
        EXPECT_FALSE(Read(u"Starten"));
    }
}

// A foreign file that already has the new name must be neither overwritten nor adopted as the
// product's shortcut. The other shortcuts are still renamed.
TEST_F(ShortcutsTest, KeepsTheOldNameIfTheNewOneExists) {
    winapi::WriteShortcut(machine.files(), Link(u"Starten"), {u"C:\\other.exe", u"somebody else's"});
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(Read(u"Starten")->target, u"C:\\other.exe");
    EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Launch");
    EXPECT_TRUE(Read(u"Vertrag"));
}

// In the first round the file becomes "Starten" while the list still says "Launch". The next
// change first settles this from the journal by entering "Starten", finds the file under that
// name, and renames it to "Lancer". In the second round the file is copied, because moving fails.
TEST_F(ShortcutsTest, RepairsTheInstallersListAtTheNextLanguageChange) {
    AddTexts(u"shortcuts_fr.txt", "LaunchShortcutName=Lancer\n");
    for (const bool inUse : {false, true}) {
        if (inUse) machine.Fail("MoveFileW", {.error = 32});
        machine.Fail("RegSetValueExW", {.error = 5, .about = "LaunchShortcutName"});
        ASSERT_EQ(SetLocale("de"), tuva::sOk);
        ASSERT_TRUE(Read(u"Starten"));
        ASSERT_NE(NameAtInstaller(u"LaunchShortcutName"), u"Starten");

        ASSERT_EQ(SetLocale("fr"), tuva::sOk);
        if (inUse) {  // the reboot frees the name
            machine.Reboot();
            environment->Set(u"Localization", u"fr");
            Restart();
            Fire(&product_platform::IStartupEvent::OnStartup, true);
        }
        EXPECT_TRUE(Read(u"Lancer"));
        EXPECT_FALSE(Read(u"Starten"));
        EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Lancer");
    }
}

TEST_F(ShortcutsTest, LinksToDocumentsInTheClosestLanguage) {
    // The fixed part has 15 characters, so the folder alone has 265, more than the classic Windows
    // limit of 260 for a path.
    const std::u16string deep = u"C:\\Product\\Doc\\" + std::u16string(250, u'0');
    // The first document exists for the exact locale, the second only for the plain language, with
    // a subfolder below it. The third isn't under a "Help" folder and the fourth path is too long,
    // so both keep their targets.
    const struct {
        std::u16string target, present, expected;
    } cases[] = {
        {u"C:\\A\\doc\\Help\\en-US\\a.pdf", u"C:\\A\\doc\\Help\\de-AT\\a.pdf",
         u"C:\\A\\doc\\Help\\de-AT\\a.pdf"},
        {u"C:\\B\\Doc\\Help\\en\\1\\a.pdf", u"C:\\B\\Doc\\Help\\de\\1\\a.pdf",
         u"C:\\B\\Doc\\Help\\de\\1\\a.pdf"},
        {u"C:\\C\\Doc\\en\\a.pdf", u"C:\\C\\Doc\\de\\a.pdf", u"C:\\C\\Doc\\en\\a.pdf"},
        {deep + u"\\en\\a.pdf", u"C:\\other.pdf", deep + u"\\en\\a.pdf"},
    };
    for (const auto& [target, present, expected] : cases) {
        Install(u"LicenseAgreementShortcutName", u"Vertrag", target);
        machine.files().Write(present, "x");
        // Sent directly, because SetLocale would reduce "de-AT" to the installed "de".
        Fire(&ILocalizationChangedEvent::OnLocalizationChanged, "en", "de-AT");
        EXPECT_EQ(Read(u"Vertrag")->target, expected);
        // No text supplies a description for this shortcut, so the old one is cleared.
        EXPECT_EQ(Read(u"Vertrag")->description, u"");
    }
}

// Two keys now name the same file. The first one handled renames it to "Starten", and the second
// must not rename it again.
TEST_F(ShortcutsTest, UsesTheFirstEntryForADuplicateName) {
    Install(u"LicenseAgreementShortcutName", u"Launch", u"C:\\ui.exe");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_TRUE(Read(u"Starten"));
    EXPECT_FALSE(Read(u"Vertrag"));
}

// The file can't be loaded as a shortcut, so it must keep its content and its name, and the list
// must still agree with it.
TEST_F(ShortcutsTest, LeavesInvalidShortcutFilesUnchanged) {
    machine.files().Write(Link(u"Launch"), "something else");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(machine.files().Read(Link(u"Launch")), "something else");
    EXPECT_EQ(NameAtInstaller(u"LaunchShortcutName"), u"Launch");
}

TEST_F(ShortcutsTest, FillsPlaceholdersInTheWebLink) {
    // Answers each plain parameter with the same text and fails for URL parameters, so the result
    // shows which of the two is used. The space and the umlaut arrive unescaped.
    struct Resolver final : tuva::Implements<IParamResolver> {
        tuva::result_t ResolveParameter(std::u16string_view, tuva::string16_t& value) override {
            return value = u"für dich", tuva::sOk;
        }
        tuva::result_t ResolveUrlParameter(std::u16string_view, tuva::string16_t&) override {
            return tuva::eUnexpected;
        }
    };
    Put<IParamResolver>(tuva::Make<Resolver>());
    AddTexts(u"Weblink_de.txt", "WebLinkAddress=https://norvane.example/<Who>\n");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(machine.files().Read(u"C:\\Product\\vx_de.url"),
              "[InternetShortcut]\r\nURL=https://norvane.example/für dich");
}

// With no address for the new language, an existing link file must not be replaced by an empty
// one.
TEST_F(ShortcutsTest, KeepsTheWebLinkWithoutANewAddress) {
    AddTexts(u"Weblink_de.txt", "");
    machine.files().Write(u"C:\\Product\\vx_de.url", "good");
    ASSERT_EQ(SetLocale("de"), tuva::sOk);
    EXPECT_EQ(machine.files().Read(u"C:\\Product\\vx_de.url"), "good");
}

}  // namespace
}  // namespace bl::product
