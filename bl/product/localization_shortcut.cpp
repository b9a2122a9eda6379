#include <map>
#include <vector>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/product/product_locale.h"
#include "bl/product/url_template.h"
#include "localizer.h"
#include "shell_link.h"
#include "shortcut_renamer.h"
#include "tuva/host/environment.h"
#include "tuva/host/localization.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/com.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "winapi/shell.h"

namespace bl::product {

using namespace product_platform;
namespace fs = tuva::filesystem;

namespace {

constexpr std::string_view kShortcuts[] = {"LaunchShortcut", "WebLinkShortcut", "LicenseAgreementShortcut",
                                           "UninstallShortcut"};

constexpr char kBetweenLocales[] = "?";

// Returns whether the text looks like "en" or "pt-BR".
bool IsLanguage(std::u16string_view name) {
    const std::size_t dash = name.find(u'-');
    const auto isWord = [](std::u16string_view word) {
        return !word.empty() && std::ranges::all_of(word, [](char16_t unit) {
            return (unit | 0x20) >= u'a' && (unit | 0x20) <= u'z';
        });
    };
    return isWord(name.substr(0, dash)) && (dash == name.npos || isWord(name.substr(dash + 1)));
}

// Returns the locale, followed by its shorter forms: "de-AT", "de".
std::vector<tuva::string16_t> LocaleFallbacks(std::string_view locale) {
    std::vector<tuva::string16_t> languages;
    for (std::size_t end = locale.size(); end != locale.npos; end = locale.rfind('-')) {
        locale = locale.substr(0, end);
        languages.push_back(tuva::text::Cast<tuva::string16_t>(locale));
    }
    return languages;
}

// Replaces the language in paths such as ...\Doc\Help\en\Guide.pdf. Returns other paths unchanged.
tuva::string16_t WithLanguage(const tuva::string16_t& path, std::u16string_view language) {
    for (std::size_t end = path.rfind(u'\\'); end != path.npos && end > 0;) {
        const std::size_t before = path.rfind(u'\\', end - 1);
        if (before == path.npos) break;
        const std::u16string_view whole = path;
        if (IsLanguage(whole.substr(before + 1, end - before - 1)) &&
            tuva::text::ContainsIgnoreCase(whole.substr(0, before), u"\\Doc\\"))
            return tuva::string16_t(path).replace(before + 1, end - before - 1, language);
        end = before;
    }
    return path;
}

}  // namespace

// Keeps the Start menu entries and the web link in the product's language. The next language change or start
// completes an interrupted update.
class LocalizationShortcut final
    : public Logic<LocalizationShortcut, Uses<tuva::IEnvironment, IProductLocaleManager, IParamResolver>,
                   Publishes<ILocalizationShortcut>, CreatedBy<ILocalizationChangedEvent, IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x07D82481};
    static constexpr char kName[] = "LocalizationShortcut";
    using Logic::Logic;

    tuva::result_t GetShortcutInfo(std::string_view shortcut, ShortcutInfo& info) override;
    void OnLocalizationChanged(std::string_view oldLocale, std::string_view newLocale) override;
    tuva::result_t OnStartup(bool) override;

private:
    tuva::string16_t GetLocalizedText(tuva::ILocalizer& localizer, std::string_view key) {
        tuva::string16_t text;
        const tuva::result_t result = localizer.GetString(tuva::text::Cast<tuva::string16_t>(key), text);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Get localizer string failed, key= " << key << ", err=" << result;
            return {};
        }
        return ResolveTemplateParameters(text);
    }
    tuva::string16_t ResolveTemplateParameters(const tuva::string16_t& text) {
        if (text.find_first_of(u"<&") == text.npos) return text;  // no placeholders
        return ResolveUrlTemplate(tracer(), Get<IParamResolver>(), text, false);
    }

    void ApplyLocalization(std::string_view locale);
    bool RenameShortcuts(std::string_view locale);  // false if a shortcut may still have its old name
    void UpdateShortcutFile(const tuva::string16_t& path, std::string_view locale, const ShortcutInfo& info);

    tuva::string16_t GetWebLinkPath(std::string_view locale);
    void UpdateWebLink(std::string_view locale);

    // Guarded by generalLock_:
    PersistentParam<tuva::string8_t> appliedLocale_{*this, "AppliedLocale"};  // empty: as installed
    ShortcutRenamer renamer_{*this, kName};
};

tuva::result_t LocalizationShortcut::GetShortcutInfo(std::string_view shortcut, ShortcutInfo& info) {
    return Guarded([&] {
        tuva::string8_t locale;
        tuva::Check(Get<IProductLocaleManager>().GetLocale(locale));
        const auto localizer = MakeLocalizer(*context().locator, u"shortcuts", locale);
        info.nameKey = tuva::string8_t(shortcut) + "Name";
        info.name = GetLocalizedText(*localizer, info.nameKey);
        if (info.name.empty()) {
            TUVA_TRACE(tracer(), 300) << "Localized name for shortcut '" << info.nameKey << "' not found";
            return tuva::eUnspecifiedError;
        }
        info.description = GetLocalizedText(*localizer, tuva::string8_t(shortcut) + "Desc");
        return tuva::sOk;
    });
}

void LocalizationShortcut::OnLocalizationChanged(std::string_view oldLocale, std::string_view newLocale) {
    TUVA_TRACE(tracer(), 700) << "Changing locale from " << oldLocale << " to " << newLocale;
    std::ignore = Guarded([&] { ApplyLocalization(newLocale); });
}

tuva::result_t LocalizationShortcut::OnStartup(bool) {
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        tuva::string8_t locale;
        tuva::Check(Get<IProductLocaleManager>().GetLocale(locale));
        if (appliedLocale_.Get().empty()) appliedLocale_ = locale;
        if (appliedLocale_.Get() != locale) ApplyLocalization(locale);
    });
}

void LocalizationShortcut::ApplyLocalization(std::string_view locale) {
    const tuva::windows::ComInitializeGuard com;
    std::scoped_lock lock(generalLock_);
    appliedLocale_ = kBetweenLocales;
    renamer_.Settle();
    bool renamed = RenameShortcuts(locale);
    renamed &= renamer_.RemoveReplaced();
    UpdateWebLink(locale);
    if (renamed) appliedLocale_ = tuva::string8_t(locale);
}

bool LocalizationShortcut::RenameShortcuts(std::string_view locale) {
    const auto localizer = MakeLocalizer(*context().locator, u"shortcuts", locale);
    std::map<tuva::string16_t, ShortcutInfo, std::less<>> renamed;  // keyed by the old name
    for (const std::string_view shortcut : kShortcuts) {
        const tuva::string8_t nameKey = tuva::string8_t(shortcut) + "Name";
        const tuva::string16_t oldName = renamer_.GetName(nameKey);
        if (oldName.empty()) continue;
        const tuva::string16_t newName = GetLocalizedText(*localizer, nameKey);
        if (newName.empty()) continue;
        renamed.try_emplace(
            oldName,
            ShortcutInfo{nameKey, newName, GetLocalizedText(*localizer, tuva::string8_t(shortcut) + "Desc")});
    }

    const tuva::string16_t folder = fs::GetFolderPath(winapi::CSIDL_COMMON_PROGRAMS);
    tuva::Check(fs::IsExists(folder) == tuva::sOk);
    std::vector<tuva::string16_t> files;
    const tuva::result_t collected = fs::CollectFiles(tracer(), folder, files);
    tuva::Check(collected);
    bool all = collected == tuva::sOk;
    for (const tuva::string16_t& path : files) {
        if (!tuva::text::EqualsIgnoreCase(fs::GetFileExtension(path), u"lnk")) continue;
        const auto entry = renamed.find(ShortcutRenamer::NameOf(path));
        if (entry == renamed.end()) continue;

        const ShortcutInfo& info = entry->second;
        UpdateShortcutFile(path, locale, info);
        all &= renamer_.Rename(path, info);
    }
    return all;
}

void LocalizationShortcut::UpdateShortcutFile(const tuva::string16_t& path, std::string_view locale,
                                              const ShortcutInfo& info) {
    TUVA_TRACE(tracer(), 700) << "Shortcut path = " << path;
    if (locale.empty()) return;
    ShellLink link(path);
    const tuva::string16_t target = link.GetShellLinkRawPath();
    TUVA_TRACE(tracer(), 700) << "Target field in shortcut = " << target;

    if (fs::GetFileName(target).find(u".url") != std::u16string_view::npos) {
        link.SetTarget(GetWebLinkPath(locale));
    } else {
        for (const tuva::string16_t& language : LocaleFallbacks(locale)) {
            const tuva::string16_t candidate = WithLanguage(target, language);
            const tuva::result_t exists = fs::IsExists(candidate);
            tuva::Check(exists);
            if (exists != tuva::sOk) continue;
            TUVA_TRACE(tracer(), 700) << "New target field in shortcut = " << candidate;
            link.SetTarget(candidate);
            break;
        }
    }
    link.SetDescription(info.description);
    link.Save();
}

tuva::string16_t LocalizationShortcut::GetWebLinkPath(std::string_view locale) {
    tuva::string16_t path = tuva::GetEnvironmentString(&Get<tuva::IEnvironment>(), u"%ProductRoot%");
    tuva::Check(!path.empty());
    fs::PathAppend(path, u"vx_" + tuva::text::Cast<tuva::string16_t>(locale) + u".url");
    return path;
}

void LocalizationShortcut::UpdateWebLink(std::string_view locale) {
    const auto localizer = MakeLocalizer(*context().locator, u"Weblink", locale);
    tuva::string16_t text;
    const bool known = Succeeded(TUVA_TRY(tracer(), localizer->GetString(u"WebLinkAddress", text)));
    const tuva::string16_t address = known ? ResolveTemplateParameters(text) : u"";
    const bool mayHoldSecret = tuva::text::ContainsIgnoreCase(text, u"token");
    TUVA_TRACE(tracer(), 700) << "new web link address in vx*.url: " << (mayHoldSecret ? text : address);
    const tuva::string16_t path = GetWebLinkPath(locale);
    if (address.empty() && fs::IsExists(path) == tuva::sOk) return;  // the old address is better than none

    tuva::InterfacePtr<tuva::IIO> file;
    tuva::Check(fs::File::Open(path, fs::kWrite, fs::Disposition::CreateAlways, file));
    TUVA_TRACE(tracer(), 700) << "Created file " << path;
    tuva::Check(tuva::WriteAll(*file, "[InternetShortcut]\r\nURL=" + tuva::text::Utf16ToUtf8(address)));
}

extern const LogicRegistryRecord kLocalizationShortcut = LogicRegistryRecord::Of<LocalizationShortcut>();

}  // namespace bl::product
