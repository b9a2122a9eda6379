#include "installation.h"

#include <string>

#include "bl/product/product_detector.h"
#include "tuva/datetime.h"
#include "tuva/guid.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/shell.h"

namespace host {
namespace {

constexpr struct {
    const char16_t* name;
    const char16_t* value;
} kEnvironment[] = {
    {u"ProductRoot", kProductFolder},
    {u"ProductFolder", kProductFolder},
    {u"BaseFolder", kProductFolder},
    {u"Data", kDataFolder},
    {u"DataFolder", kDataFolder},
    {u"DataRoot", kDataFolder},
    {u"Bases", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases"},
    {u"Temp", u"C:\\Windows\\Temp"},
    {u"UpdateRoot", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Updates"},
    {u"TraceRoot", u"C:\\ProgramData\\NorvaneLab\\Logs"},
    {u"DumpRoot", u"C:\\ProgramData\\NorvaneLab\\Dumps"},
    {u"CompanyAppDataRoot", u"C:\\ProgramData\\NorvaneLab"},
    {u"TolkSharedData", u"C:\\ProgramData\\NorvaneLab\\Tolk"},
    {u"PopSSIDFile", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases\\popular_ssids.dat"},
    {u"ZorlSysInfo", u"C:\\ProgramData\\NorvaneLab\\Logs\\sysinfo.xml"},
    {u"WebView2PathWin7", u"C:\\Program Files\\Product\\WebView2\\Win7"},
    {u"WebView2PathWin10", u"C:\\Program Files\\Product\\WebView2\\Win10"},
    {u"UpdateConfig", u"updates/upd/updcfg2.xml"},
    {u"ZephConfigFileName", u"zeph_config.xml"},
    {u"ZephConfigPackedFileName", u"zeph_config.xms"},

    {u"ProductType", u"vesp"},
    {u"ProductName", u"Norvane VPN"},
    {u"ProductVersion", u"21.26.1.404"},
    {u"ProductStatus", u"Release"},
    {u"ZivaId", u"0"},
    {u"SourceID", u"0"},
    {u"PcType", u"0"},
    {u"CategoryAlias", u""},
    {u"UpdaterAppType", u"vesp"},
    {u"DWELRegion", u"US"},
    {u"InstallResult", u"0"},
    {u"Localization", u"en-US"},
    {u"LocalizationList", u"en-US;de;fr"},
    {u"LocalizationAuto", u"1"},
    {u"GuiController", u"qmxui.exe"},

    {u"DiscoveryUrl", u""},
    {u"ProdDiscoveryUrl", u"https://discovery.norvane.example"},
    {u"VpnKnownProblemUrl", u"https://norvane.example/known-problems"},
    {u"DumpServerConfigUrl", u"https://dumps.norvane.example/config"},
    {u"TechnicalSupportUploadUrl", u"https://support.norvane.example/upload"},
    {u"TolkPortalUrl", u"https://my.norvane.example"},
    {u"TolkUisUrl", u"https://uis.norvane.example"},
    {u"TolkDisUrl", u"https://dis.norvane.example"},
    {u"TolkDevInventoryUrl", u"https://devices.norvane.example"},
    {u"TolkCaptchaService", u"https://uis.norvane.example/captcha"},
    {u"TolkUisRealm", u"https://my.norvane.example/uis"},
    {u"TolkWebPortalRealm", u"https://my.norvane.example/web"},
    {u"TolkSsoPassiveUrl", u"https://uis.norvane.example/passive"},
    {u"TolkSsoOpenIdUrl", u"https://uis.norvane.example/authorize"},
};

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

// What the shortcuts lead to, in the product's folder.
constexpr struct {
    const char16_t* file;
    const char* text;
} kDocuments[] = {
    {u"vx_en-US.url", "[InternetShortcut]\r\nURL=https://norvane.example/en"},
    {u"Doc\\License\\en\\license.txt", "License Agreement\n"},
    {u"Doc\\License\\de\\license.txt", "Lizenzvereinbarung\n"},
    {u"Doc\\License\\fr\\license.txt", "Contrat de licence\n"},
};

constexpr struct {
    const char16_t* key;
    const char16_t* name;
    const char16_t* file;  // in the product's folder
} kShortcuts[] = {
    {u"LaunchShortcutName", u"Norvane VPN", u"qmxui.exe"},
    {u"WebLinkShortcutName", u"Norvane on the Web", u"vx_en-US.url"},
    {u"LicenseAgreementShortcutName", u"License Agreement", u"Doc\\License\\en\\license.txt"},
    {u"UninstallShortcutName", u"Remove Norvane VPN", u"setup.exe"},
};

}  // namespace

void Install() {
    winapi::Files& files = winapi::Machine::Current().files();
    winapi::Registry& registry = winapi::Machine::Current().registry();
    const auto path = [](const char16_t* folder, std::u16string_view name) {
        return std::u16string(folder).append(u"\\").append(name);
    };

    for (const auto* folder : {kProductFolder, kDataFolder}) files.MakeFolder(folder);
    const std::u16string environment = path(u"HKLM", kEnvironmentKey);
    for (const auto& [name, value] : kEnvironment)
        if (!registry.GetText(environment, name)) registry.SetText(environment, name, value);
    if (!registry.GetText(environment, u"InstallDate"))
        registry.SetText(environment, u"InstallDate",
                         tuva::ToString16(tuva::DateTime::Now().ToEpochSeconds()));
    for (const auto* name : {u"PCID", u"WebVisitorId"})
        if (!registry.GetText(environment, name))
            registry.SetText(
                environment, name,
                tuva::text::Cast<tuva::string16_t>("{" + tuva::FormatGuid(tuva::NewGuid()) + "}"));
    registry.Create(path(u"HKLM", vx_product::KeyOf(vx_product::id::Vesp)));
    for (const auto& [file, texts] : kTexts)
        if (!files.Exists(path(kTextsFolder, file))) files.Write(path(kTextsFolder, file), texts);
    for (const auto& [file, text] : kDocuments)
        if (!files.Exists(path(kProductFolder, file))) files.Write(path(kProductFolder, file), text);

    const std::u16string shortcuts = path(u"HKLM", kProductKey) + u"\\Installer\\Shortcuts";
    const std::u16string menu = u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs\\Norvane VPN\\";
    for (const auto& [key, name, file] : kShortcuts) {
        if (registry.GetText(shortcuts, key)) continue;
        registry.SetText(shortcuts, key, name);
        winapi::WriteShortcut(files, menu + name + u".lnk", {path(kProductFolder, file), u""});
    }
}

}  // namespace host
