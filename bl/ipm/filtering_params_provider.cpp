// Provides the facts about this installation that the engine's filters use. Nothing is cached.
#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreement_ids.h"
#include "bl/core/custom_build_info.h"
#include "bl/core/logic.h"
#include "bl/core/product_hotfix.h"
#include "bl/ipm/filtering_params.h"
#include "bl/portal/identity.h"
#include "bl/portal/status.h"
#include "bl/portal/tolk.h"
#include "bl/product/browser_info.h"
#include "bl/product/product_locale.h"
#include "internals.h"
#include "tuva/host/system_info.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/system.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace licensing::agreements;
using ipm_pdk::FilteringParam;
using tolk::facade::IDeviceInfoProvider;
using tuva::any_struct_t;
using tuva::result_t;
using tuva::sOk;
using tuva::string8_t;
using tuva::variant_t;
using Names = tuva::vector_t<string8_t>;

constexpr std::uint32_t kFirstBuildWithRevision = 15063, kFirstBuildWithNewBrowser = 18362;
constexpr std::uint32_t kWindowsPlatform = 1;

class FilteringParamsProvider final
    : public Logic<FilteringParamsProvider, WithPipeline, Requires<IProductHotfix>,
                   Uses<IDeviceInfoProvider, tuva::IIpmLocaleCustomizer>,
                   Serves<IFilteringParamsProviderControl>, Publishes<ipm_pdk::IFilteringParamsProvider>,
                   Listens<IAcceptanceFactChangedEvent, ITolkStatusEvents, ILocalizationChangedEvent,
                           ITolkConnectionStatusEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x78FB8538};
    static constexpr char kName[] = "FilteringParamsProvider";

    explicit FilteringParamsProvider(Context context) : Logic(std::move(context)), locales_(Locator()) {
        Get<IDeviceInfoProvider>();
    }

    result_t GetAllParams(tuva::vector_t<FilteringParam>& params) override {
        TUVA_TRACE(tracer(), 700) << "GetAllParams";
        return Guarded([&] {
            tuva::vector_t<FilteringParam> present;
            for (const auto& [name, handler] : kParams)
                if (variant_t value = (this->*handler)(); !value.IsEmpty())
                    present.push_back({string8_t(name), std::move(value)});
            for (const FilteringParam& param : present) {
                TUVA_TRACE(tracer(), 700) << param.name << " = " << param.value;
            }
            params = std::move(present);
        });
    }

    result_t GetParam(std::string_view name, variant_t& value) override {
        return Guarded([&] {
            const auto param = std::ranges::find(kParams, name, &Param::name);
            variant_t found = param == std::end(kParams) ? variant_t() : (this->*param->handler)();
            if (found.IsEmpty()) {
                TUVA_TRACE(tracer(), 700)
                    << name << ", rc: " << tuva::trace::WriteHex32{Code(tuva::eNotFound)};
                return tuva::eNotFound;
            }
            TUVA_TRACE(tracer(), 700) << name << " = " << found;
            value = std::move(found);
            return sOk;
        });
    }

    // --- Changes

    void SubscribeToChanges() override { SubscribeTo(ListenedList()); }
    void UnsubscribeFromChanges() override { UnsubscribeFrom(ListenedList()); }

    void InvalidateAllParams() override {
        Names names;
        for (const Param& param : kParams) names.emplace_back(param.name);
        std::ignore = InvalidateParamsAsync(std::move(names));
    }

    result_t OnAcceptanceFactChanged(const AgreementAcceptanceFact& fact) override {
        return fact.agreementId == bl::agreements::kEula ? sOk : InvalidateParamsAsync({"Agreements"});
    }
    result_t OnTolkStatusChanged(PortalStatus) override { return InvalidateParamsAsync({"TolkStatus"}); }
    void OnLocalizationChanged(std::string_view, std::string_view) override {
        std::ignore = InvalidateParamsAsync({ipm_pdk::kLocalizationParam, "LocalizationList"});
    }
    result_t OnConnectionStatusChanged(tolk::ConnectionStatus status) override {
        using enum tolk::ConnectionStatus;
        return status == Unregistered || status == Connected ? InvalidateParamsAsync({"TolkUserId"}) : sOk;
    }

private:
    tuva::IServiceLocator& Locator() const { return *context().locator; }
    tuva::IEnvironment* Environment() const { return context().environment.get(); }

    template <class... E>
    void SubscribeTo(TypeList<E...>) {
        ((std::ignore = Subscribe<E>()), ...);
    }
    template <class... E>
    void UnsubscribeFrom(TypeList<E...>) {
        ((std::ignore = IsSubscribed<E>() ? Unsubscribe<E>() : sOk), ...);
    }

    result_t InvalidateParamsAsync(Names names) {
        return TUVA_TRY(tracer(), PushSequentialTask([this, names] { InvalidateParams(names); }));
    }

    // The loader and the controller depend on this logic, so they can't be in `Requires`.
    void InvalidateParams(const Names& names) {
        TUVA_TRACE(tracer(), 700) << "Going to invalidate " << tuva::text::Join(names, ", ");
        tuva::InterfacePtr<ipm_pdk::IIpmParamsManager> manager;
        tuva::Check(tuva::Get<IIpmComponentLoader>(Locator())->GetParamsManager(manager));
        const result_t invalidated = manager->InvalidateParams(names);
        TUVA_TRACE(tracer(), 700) << "Invalidate result: " << tuva::trace::WriteHex32{Code(invalidated)};
        if (invalidated != ipm_pdk::sContentUpdateRequired) return;

        TUVA_TRACE(tracer(), 700) << "Going to update content...";
        const result_t updated =
            tuva::Get<IIpmServerRequestController>(Locator())->UpdateContent(kAllContent);
        TUVA_TRACE(tracer(), 700) << "UpdateContent result: " << updated;
    }

    // --- Parameters. Empty values are omitted, and an exception fails the whole request.

    template <class Source>
    variant_t AbsentIfItThrows(Source source) {
        variant_t value;
        std::ignore = Guarded([&] { value = source(); });
        return value;
    }

    variant_t Agreements() {
        const auto manager = tuva::Get<IAgreementsManager>(Locator());
        tuva::vector_t<AgreementDescription> configured;
        tuva::vector_t<AgreementAcceptanceFact> facts;
        RequireOk(manager->GetAgreements(configured));
        RequireOk(manager->GetAllAcceptanceFacts(facts));
        ::ipm::Agreements all;
        for (const AgreementDescription& agreement : configured) {
            const auto fact = std::ranges::find(facts, agreement.id, &AgreementAcceptanceFact::agreementId);
            all.agreements.push_back(
                {agreement.id, agreement.version, fact != facts.end() && fact->accepted});
        }
        return any_struct_t(all);
    }

    static void RequireOk(result_t result) {
        if (result != sOk) throw tuva::CheckResultFailedException(result);
    }

    variant_t ApplicationId() {
        return AbsentIfItThrows([&] {
            std::uint32_t id = 0;
            tuva::Check(tuva::Get<ICustomBuildInfoProvider>(Locator())->GetApplicationId(id));
            return id;
        });
    }

    variant_t ApplicationVersion() {
        const string8_t text = tuva::GetEnvironmentString(Environment(), "ProductVersion");
        const tuva::Version version = tuva::ParseVersion(text.empty() ? tuva::ModuleVersionText() : text);
        tuva::string16_t patch;
        tuva::Check(Get<IProductHotfix>().GetLastHotfixName(patch));
        return any_struct_t(::ipm::ApplicationVersion{version.Major, version.Minor, version.Build,
                                                      version.Compilation, tuva::text::Utf16ToUtf8(patch)});
    }

    variant_t Browser() {
        const bool isNew = tuva::system::IsWindowsBuildAtLeast(kFirstBuildWithNewBrowser);
        const tuva::string16_t folder =
            tuva::GetEnvironmentString(Environment(), isNew ? u"%WebView2PathWin10%" : u"%WebView2PathWin7%");
        BrowserInfo browser;
        if (TUVA_TRY(tracer(), GetBrowserInfo(folder, browser)) != sOk) return {};
        return any_struct_t(browser);
    }

    variant_t HardwareId() {
        tolk::facade::DeviceInfo device;
        if (Failed(TUVA_TRY(tracer(), Get<IDeviceInfoProvider>().GetDeviceInfo(device)))) return {};
        return device.hardwareId;
    }

    variant_t Localization() {
        tuva::LocalePair locale;
        if (Failed(TUVA_TRY(tracer(), locales_.GetLocale(locale)))) return {};
        if (auto* const customizer = Find<tuva::IIpmLocaleCustomizer>())
            std::ignore = customizer->CustomizeLocale(tuva::LocalePair(locale), locale.tag);
        return locale.tag;
    }

    variant_t LocalizationList() { return tuva::GetEnvironmentString(Environment(), "%LocalizationList%"); }

    variant_t OsInfo() {
        return AbsentIfItThrows([&] {
            const auto system = tuva::TryGet<tuva::ISystemInfoProvider>(Locator());
            std::uint32_t bitness = 0;
            bool is64 = false;
            const bool wide = system && Succeeded(system->GetOsBitness(bitness, is64)) && is64;
            tuva::system::OsVersion os;
            if (Failed(tuva::system::GetOsVersion(os))) os = {};
            const std::uint32_t revision =
                os.build >= kFirstBuildWithRevision ? tuva::system::ReadOsUbr() : 0;
            return any_struct_t(
                ::ipm::Os{kWindowsPlatform, wide ? 64u : 32u, {os.major, os.minor, os.build, revision}});
        });
    }

    variant_t ZivaId() { return tuva::GetEnvironmentValue(Environment(), "ZivaId"); }

    variant_t RebrandingCode() {
        tuva::LocalePair locale;
        if (Failed(TUVA_TRY(tracer(), locales_.GetLocale(locale)))) return {};
        return locale.rebranding;
    }

    variant_t TolkStatus() {
        tuva::InterfacePtr<ITolkStatus> portal;
        PortalStatus status{};
        if (Failed(TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(Locator(), portal))) ||
            Failed(TUVA_TRY(tracer(), portal->GetTolkStatus(status))))
            return {};
        return status > PortalStatus::Connected ? 1u : static_cast<std::uint32_t>(status) + 1;
    }

    variant_t TolkUserId() {
        return AbsentIfItThrows([&]() -> variant_t {
            string8_t id;
            const result_t result = tuva::Get<ITolk>(Locator())->GetUserId(id);
            if (result == sOk) return id;
            TUVA_TRACE(tracer(), 500)
                << "TolkUserId not found, rc = " << tuva::trace::WriteHex32{Code(result)};
            return {};
        });
    }

    using Self = FilteringParamsProvider;
    struct Param {
        std::string_view name;
        variant_t (Self::*handler)();
    };
    // Sorted by name, in byte order.
    static constexpr Param kParams[] = {
        {"Agreements", &Self::Agreements},
        {"ApplicationId", &Self::ApplicationId},
        {"ApplicationVersion", &Self::ApplicationVersion},
        {"BrowserInfo", &Self::Browser},
        {"HardwareId", &Self::HardwareId},
        {ipm_pdk::kLocalizationParam, &Self::Localization},
        {"LocalizationList", &Self::LocalizationList},
        {"OsInfo", &Self::OsInfo},
        {"RebrandingCode", &Self::RebrandingCode},
        {"TolkStatus", &Self::TolkStatus},
        {"TolkUserId", &Self::TolkUserId},
        {"ZivaId", &Self::ZivaId},
    };

    const tuva::LocaleProvider locales_;
};

}  // namespace

extern const LogicRegistryRecord kFilteringParamsProvider =
    LogicRegistryRecord::Of<FilteringParamsProvider>();

}  // namespace bl::ipm
