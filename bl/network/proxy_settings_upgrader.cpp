// Migrates the proxy settings of an older installation.
#include <algorithm>

#include "bl/core/package.h"
#include "bl/network/proxy.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/settings_store.h"
#include "proxy_password.h"
#include "tuva/host/upgrade.h"
#include "tuva/letter_case.h"

namespace bl::network {
namespace {

using namespace tuva;

// Ignores case. Returns null if there is no such name.
template <class Text>
const Text* Find(const vector_t<Text>& names, const typename Text::value_type* wanted) {
    const auto found =
        std::ranges::find_if(names, [&](const Text& name) { return text::EqualsIgnoreCase(name, wanted); });
    return found == names.end() ? nullptr : &*found;
}

ProxySettings Read(ISettingsStore& store, std::u16string_view name) {
    any_struct_t settings;
    Check(store.GetServiceSettingsByName(name, settings));
    return Cast<ProxySettings>(settings);
}

void Overwrite(ProxySettings& settings, const ost::ProxyBlock& old) {
    settings.useProxy = old.useProxy != 0;
    settings.useIEProxySettings = old.useSystemSettings != 0;
    settings.bypassLocalAddresses = old.bypassLocal != 0;
    settings.host = old.host;
    settings.port = old.port;
    settings.userName = old.userName;
    settings.password = old.password;
    settings.useAuth = old.useAuthentication != 0;
}

class ProxySettingsUpgrader final : public Implements<ISettingsUpgrader> {
public:
    static constexpr ClassId kClassId = kProxySettingsUpgraderClass;

    explicit ProxySettingsUpgrader(IServiceLocator& locator)
        : locator_(&locator), tracer_(MakeComponentTracer(locator, "ProxySettingsUpgrader")) {}

    result_t Upgrade(ISettingsStore*, ISettingsStore* old, ISettingsStore* newDefaults,
                     ISettingsStore* now) override {
        if (!old || !newDefaults || !now) return eInvalidArgument;
        return Guarded(tracer_.get(), [&] {
            std::optional<ProxySettings> settings = ReadOld(*old, *newDefaults);
            if (!settings) return;
            if (!settings->password.empty() && !DecryptPassword(*locator_, tracer_.get(), settings->password))
                settings->password.clear();
            Check(now->SetServiceSettingsByName(kProxySettingsService,
                                                {&*settings, &DescriptorOf<ProxySettings>()}));
        });
    }

private:
    // Returns `std::nullopt` if there are no old settings.
    std::optional<ProxySettings> ReadOld(ISettingsStore& old, ISettingsStore& newDefaults) {
        const auto profiles = InterfacePtr(&old).As<ost::IOstrelSettingsStore>();
        if (!profiles) throw BadQueryInterfaceException(ost::IOstrelSettingsStore::kIid);
        vector_t<string16_t> oldServices, newServices;
        vector_t<string8_t> oldProfiles;
        Check(old.GetServiceNames(oldServices));
        Check(profiles->GetProfileNames(oldProfiles));
        Check(newDefaults.GetServiceNames(newServices));
        const string16_t* const defaults = Find(newServices, kProxySettingsService);
        Check(defaults != nullptr);

        if (const string16_t* const service = Find(oldServices, kProxySettingsService)) {
            TUVA_TRACE(tracer_.get(), 700) << "Upgrade from previous TUVA version";
            return Read(old, *service);
        }
        const string8_t* const profile = Find(oldProfiles, "Product");
        if (!profile) return std::nullopt;
        TUVA_TRACE(tracer_.get(), 700) << "Upgrade from Ostrel to TUVA";
        ost::SerializablePtr record;
        Check(profiles->GetProfileSettings(*profile, record));
        const auto* const product = record.As<ost::cBLSettingsBase>();
        Check(product != nullptr);
        ProxySettings settings = Read(newDefaults, *defaults);
        Overwrite(settings, product->proxy);
        return settings;
    }

    const InterfacePtr<IServiceLocator> locator_;
    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

extern const product_platform::ServiceObject kProxySettingsUpgrader =
    product_platform::ServiceObject::Of<ProxySettingsUpgrader>();

}  // namespace bl::network
