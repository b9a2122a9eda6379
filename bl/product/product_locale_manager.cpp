#include <map>

#include "bl/core/logic.h"
#include "bl/core/product_info.h"
#include "bl/product/product_information.h"
#include "bl/product/product_locale.h"
#include "localizer.h"
#include "tuva/expect.h"
#include "tuva/host/environment.h"
#include "tuva/host/localization.h"
#include "tuva/host/storage.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::product {

using namespace product_platform;

class ProductLocaleManager final
    : public Logic<
          ProductLocaleManager, Requires<IProductInformationProvider>, Uses<tuva::IEnvironment>,
          Publishes<IProductLocale, IProductLocaleControl, IProductLocaleManager, IProductLocaleQuery>,
          Fires<ILocalizationChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xB6C459C5};
    static constexpr char kName[] = "loc";

    explicit ProductLocaleManager(LogicBase::Context context)
        : Logic(std::move(context)), locale_(ReadEnvironment("%Localization%")) {}

    tuva::string16_t GetString(const char* key) override;
    tuva::string8_t GetLocale() override {
        std::scoped_lock lock(generalLock_);
        return locale_;
    }
    tuva::vector_t<tuva::string8_t> GetLocalizationList() override;

    tuva::result_t SetLocale(std::string_view locale) override {
        return Guarded([&] { return ChangeLocale(locale); });
    }

    tuva::result_t GetLocale(tuva::string8_t& locale) override {
        return Guarded([&] { locale = GetLocale(); });
    }
    tuva::result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>& locales) override {
        return Guarded([&] { locales = GetLocalizationList(); });
    }
    bool IsAutoLocalizationDisabled() override { return ReadEnvironment("%LocalizationAuto%", "1") != "1"; }

private:
    tuva::string8_t ReadEnvironment(std::string_view name, std::string_view otherwise = {}) {
        return tuva::GetEnvironmentString(Find<tuva::IEnvironment>(), name, otherwise);
    }

    tuva::result_t ChangeLocale(std::string_view wanted);
    std::optional<tuva::string8_t> FixLocale(std::string_view wanted);
    tuva::result_t WriteLocalizationToEnvironment(std::string_view locale);

    tuva::InterfacePtr<tuva::ILocalizer> GetLocalizer(std::u16string_view component);
    tuva::string16_t GetProductFullName();

    // Held from writing the registry until all subscribers are notified, so that they end up with the same
    // language. Reading doesn't need it.
    std::recursive_mutex changeLock_;
    // Both are guarded by generalLock_. The localizers use `locale_`.
    tuva::string8_t locale_;
    std::map<tuva::string16_t, tuva::InterfacePtr<tuva::ILocalizer>, std::less<>> localizers_;
};

tuva::vector_t<tuva::string8_t> ProductLocaleManager::GetLocalizationList() {
    const tuva::string8_t list = ReadEnvironment("%LocalizationList%");
    tuva::vector_t<tuva::string8_t> locales;
    for (const std::string_view locale : tuva::text::Split(list, ";")) locales.emplace_back(locale);
    return locales;
}

// Returns the locale itself if it's installed, or else the first match by prefix, in either direction.
std::optional<tuva::string8_t> ProductLocaleManager::FixLocale(std::string_view wanted) {
    const tuva::vector_t<tuva::string8_t> installed = GetLocalizationList();
    if (std::ranges::find(installed, wanted) != installed.end()) return tuva::string8_t(wanted);
    for (const tuva::string8_t& locale : installed) {
        if (!locale.empty() && (wanted.starts_with(locale) || locale.starts_with(wanted))) return locale;
    }
    return std::nullopt;
}

tuva::result_t ProductLocaleManager::ChangeLocale(std::string_view wanted) {
    const std::optional<tuva::string8_t> locale = FixLocale(wanted);
    if (!TUVA_EXPECT(tracer(), locale.has_value())) return tuva::eUnexpected;
    std::scoped_lock change(changeLock_);
    const tuva::string8_t old = GetLocale();
    if (*locale == old) return tuva::sOk;

    const tuva::result_t written = TUVA_TRY(tracer(), WriteLocalizationToEnvironment(*locale));
    if (Failed(written)) return written;
    TUVA_TRACE(tracer(), 700) << "New service localization: " << *locale;
    {
        std::scoped_lock lock(generalLock_);
        locale_ = *locale;
        localizers_.clear();
    }
    Fire(&ILocalizationChangedEvent::OnLocalizationChanged, old, *locale);
    return tuva::sOk;
}

tuva::result_t ProductLocaleManager::WriteLocalizationToEnvironment(std::string_view locale) {
    const tuva::string16_t key =
        u"HKLM\\" + product_info::GetProductInfo().GetProductEnvironmentRegistryPath();
    tuva::InterfacePtr<tuva::IStorage> environment;
    const tuva::result_t opened =
        TUVA_TRY(tracer(), tuva::Get<tuva::IRegistryStorageFactory>(*context().locator)
                               ->CreateRegistryStorage(tuva::text::Utf16ToUtf8(key), environment, false));
    if (Failed(opened)) return opened;
    return TUVA_TRY(tracer(), environment->SetValue("Localization", tuva::string8_t(locale)));
}

tuva::InterfacePtr<tuva::ILocalizer> ProductLocaleManager::GetLocalizer(std::u16string_view component) {
    std::scoped_lock lock(generalLock_);
    const auto known = localizers_.find(component);
    if (known != localizers_.end()) return known->second;
    auto localizer = MakeLocalizer(*context().locator, component, locale_);
    localizers_.emplace(component, localizer);
    return localizer;
}

tuva::string16_t ProductLocaleManager::GetString(const char* key) {
    tuva::Check(key != nullptr);
    const std::string_view name = key;
    if (name == "$ProductName" || name == "ProductNameDetailed") return GetProductFullName();

    const auto wide = tuva::text::Cast<tuva::string16_t>(name);
    tuva::string16_t text;
    std::ignore = Guarded([&] {
        if (Failed(GetLocalizer(u"zorlkrnl")->GetString(wide, text))) text.clear();
    });
    return text.empty() && !name.starts_with("ZORL") ? wide : text;
}

tuva::string16_t ProductLocaleManager::GetProductFullName() {
    tuva::string16_t name;
    const tuva::result_t result = Guarded([&] {
        tuva::string16_t type;
        tuva::Check(Get<IProductInformationProvider>().GetProductType(type));
        tuva::Check(GetLocalizer(u"common")->GetString(u"ProductName_" + type + u"_Full", name));
    });
    if (Succeeded(result)) return name;
    TUVA_TRACE(tracer(), 300) << "ProductName unknown - set to DOV";
    return u"Norvane";
}

extern const LogicRegistryRecord kProductLocaleManager = LogicRegistryRecord::Of<ProductLocaleManager>();

}  // namespace bl::product
