// Installs the product's texts, documents, and shortcuts, and creates the installation's unique IDs.
#include "host/process/installation.h"

#include <string>

#include "bl/partner/product_detector.h"
#include "host/process/words.h"
#include "tuva/datetime.h"
#include "tuva/guid.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/shell.h"

namespace host::product {
namespace {

// Text files with one Key=Value pair per line; the suffix of the file name tells the language. The
// three shortcuts files hold the same keys, so a new key belongs in each of them.
constexpr struct {
    const char16_t* file;
    const char* texts;
} kTexts[] = {
    {u"common_en.txt", "ProductName_vesp_Full=Norvane VPN\n"},
    {u"shortcuts_en.txt",
     "LaunchShortcutName=Norvane VPN\n"
     "LaunchShortcutDesc=Connect safely\n"
     "WebLinkShortcutName=Norvane on the Web\n"
     "WebLinkShortcutDesc=Opens the maker's pages\n"
     "LicenseAgreementShortcutName=License Agreement\n"
     "LicenseAgreementShortcutDesc=What you have agreed to\n"
     "UninstallShortcutName=Remove Norvane VPN\n"
     "UninstallShortcutDesc=Changes or removes the product\n"},
    {u"shortcuts_de.txt",
     "LaunchShortcutName=Norvane VPN starten\n"
     "LaunchShortcutDesc=Sicher verbinden\n"
     "WebLinkShortcutName=Norvane im Internet\n"
     "WebLinkShortcutDesc=Öffnet die Seiten des Herstellers\n"
     "LicenseAgreementShortcutName=Lizenzvereinbarung\n"
     "LicenseAgreementShortcutDesc=Was Sie vereinbart haben\n"
     "UninstallShortcutName=Norvane VPN entfernen\n"
     "UninstallShortcutDesc=Ändert oder entfernt das Programm\n"},
    {u"shortcuts_fr.txt",
     "LaunchShortcutName=Lancer Norvane VPN\n"
     "LaunchShortcutDesc=Se connecter en sécurité\n"
     "WebLinkShortcutName=Norvane sur Internet\n"
     "WebLinkShortcutDesc=Ouvre les pages de l'éditeur\n"
     "LicenseAgreementShortcutName=Contrat de licence\n"
     "LicenseAgreementShortcutDesc=Ce que vous avez accepté\n"
     "UninstallShortcutName=Supprimer Norvane VPN\n"
     "UninstallShortcutDesc=Modifie ou supprime le programme\n"},
    {u"Weblink_en.txt", "WebLinkAddress=https://norvane.example/en\n"},
    {u"Weblink_de.txt", "WebLinkAddress=https://norvane.example/de\n"},
    {u"Weblink_fr.txt", "WebLinkAddress=https://norvane.example/fr\n"},
};

// Targets of the shortcuts, in the product's folder.
constexpr struct {
    // The path may contain subfolders, and has to match the file in kShortcuts where a shortcut
    // points to it.
    const char16_t* file;
    const char* text;
} kDocuments[] = {
    {u"vx_en-US.url", "[InternetShortcut]\r\nURL=https://norvane.example/en"},
    {u"Doc\\License\\en\\license.txt", "License Agreement\n"},
    {u"Doc\\License\\de\\license.txt", "Lizenzvereinbarung\n"},
    {u"Doc\\License\\fr\\license.txt", "Contrat de licence\n"},
};

// Entries of the Start menu. The web link and the license point to files from kDocuments, so
// renaming one there means changing it here as well.
constexpr struct {
    // Has two uses: it is the key of the translated name in the shortcuts files, and the registry
    // value that records the shortcut as created.
    const char16_t* key;
    // The link's file name without ".lnk", which is also the text stored in the registry value.
    const char16_t* name;
    const char16_t* file;  // in the product's folder
} kShortcuts[] = {
    {u"LaunchShortcutName", u"Norvane VPN", u"qmxui.exe"},
    {u"WebLinkShortcutName", u"Norvane on the Web", u"vx_en-US.url"},
    {u"LicenseAgreementShortcutName", u"License Agreement", u"Doc\\License\\en\\license.txt"},
    {u"UninstallShortcutName", u"Remove Norvane VPN", u"setup.exe"},
};

}  // namespace

// Can run again on a machine that already has the product: shortcuts recorded by an earlier run
// are skipped. The product's variables must be in the registry beforehand, because the version is
// read from there.
void Install() {
    winapi::Files& files = winapi::Machine::Current().files();
    winapi::Registry& registry = winapi::Machine::Current().registry();

    // Stored as decimal text, in seconds since the epoch.
    InstallVariable(u"InstallDate", tuva::ToString16(tuva::DateTime::Now().ToEpochSeconds()));
    // A GUID is drawn in each pass, so the two IDs differ from each other.
    for (const auto* name : {u"PCID", u"WebVisitorId"})
        InstallVariable(name, tuva::text::Cast<tuva::string16_t>(tuva::FormatGuidBraced(tuva::NewGuid())));
    registry.Create(PathIn(u"HKLM", vx_product::KeyOf(vx_product::id::Vesp)));
    for (const auto& [file, texts] : kTexts) InstallFile(kTextsFolder, file, texts);
    for (const auto& [file, text] : kDocuments) InstallFile(kProductFolder, file, text);
    // The module reads its version from this file.
    const auto version = registry.GetText(PathIn(u"HKLM", kEnvironmentKey), u"ProductVersion");
    // Builds the image from the registry's ProductVersion, so that the file and the environment
    // name the same version. If the value is missing, the image gets an empty version text and the
    // installation goes on.
    InstallFile(kProductFolder, u"bl_vesp.dll",
                winapi::MakeImageFile({.version = Narrow(version.value_or(u""))}));

    // Holds one value per created shortcut, such as LaunchShortcutName with the text "Norvane
    // VPN".
    const std::u16string shortcuts = PathIn(u"HKLM", kProductKey) + u"\\Installer\\Shortcuts";
    // Ends with a backslash because the names are appended directly: "Norvane VPN" becomes
    // "...\Programs\Norvane VPN\Norvane VPN.lnk".
    const std::u16string menu = u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs\\Norvane VPN\\";
    for (const auto& [key, name, file] : kShortcuts) {
        // The registry decides, not the file: a link that the user has deleted or renamed since
        // then doesn't come back with the next run.
        if (registry.GetText(shortcuts, key)) continue;
        // If this throws, nothing has been recorded yet, and the next run tries this shortcut
        // again.
        winapi::WriteShortcut(files, menu + name + u".lnk", {PathIn(kProductFolder, file), u""});
        registry.SetText(shortcuts, key, name);  // last, because recorded shortcuts are never created again
    }
}

}  // namespace host::product
