#include "after_upgrade.h"

#include "bl/portal/automatic_registration.h"
#include "setup_result.h"
#include "switches.h"
#include "tuva/host/environment.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::product_update {

using namespace tuva;
using namespace agreements;
using product_platform::ProductId;

namespace {

// Values of "TfuAgrsShownBeforeUpgrade": which agreements the setup has shown.
enum ShownBefore : std::uint32_t { kNothing = 0, kAll = 2, kAllButEula = 3 };

constexpr std::string_view kVpnStatements[] = {kPangoVpnStatement, kRuvuVpnStatement, kSdWanRuVpnStatement,
                                               kSdWanGlobalVpnStatement};

}  // namespace

bool AfterUpgrade::ShouldShow() const {
    const UpgradeSuccess success = values_.shouldShowUpgradeSuccess;
    return success == UpgradeSuccess::ShowWithAgreements || success == UpgradeSuccess::Show;
}

void AfterUpgrade::SetShown() {
    values_.shouldShowUpgradeSuccess = UpgradeSuccess::Nothing;
    statistics_.SendDeferred();
}

void AfterUpgrade::Decide() {
    {
        const std::scoped_lock lock(decision_);
        if (values_.shouldShowUpgradeSuccess != UpgradeSuccess::Undecided) return;
        TUVA_TRACE(tracer_, 700) << "Update should show successfully upgraded flag";
        std::optional<SetupResult> result;
        for (const UpdateRegistryLocation& location : GetSetupResultLocations(locator_)) {
            result = ReadSetupResult(location, tracer_);
            TUVA_TRACE(tracer_, 700) << "Check path: " << location.KeyPath()
                                     << ", result: " << result.has_value();
            if (result) break;
        }
        UpgradeSuccess success = UpgradeSuccess::Nothing;
        if (result) {
            TUVA_TRACE(tracer_, 700) << "Err cat : " << result->errorCategory
                                     << ", err code : " << result->errorCode
                                     << ", was OEM update scenario: " << result->wasOemUpdateScenario;
            if (result->errorCategory == SetupResult::kSuccess) {
                success = IsEnvironmentSwitchOn(locator_, u"%ShouldShowNewAgreements%")
                              ? UpgradeSuccess::ShowWithAgreements
                              : UpgradeSuccess::Show;
                statistics_.SendLaunchedOnNewVersion();
            }
        }
        values_.wasUpgradeStartedFromNC = result && result->wasStartedFromNC;
        values_.shouldShowUpgradeSuccess = success;  // last, so that an interrupted decision is repeated
    }
    statistics_.SendDeferred();
}

// --- For the user interface

std::uint32_t AfterUpgrade::GetKind() const {
    if (!ShouldShow()) return 0;
    const bool isBrief = (origin_.Is(21, 3) && origin_.scenario == 2) ||
                         (origin_.scenario == 1 && !values_.wasUpgradeStartedFromNC);
    return isBrief ? 1 : 2;
}

bool AfterUpgrade::ShouldShowWhatsNew() const {
    return !origin_.Is(21, 3) || origin_.scenario != 2;
}

std::uint32_t AfterUpgrade::GetPreviousMajor() const {
    const std::uint32_t stored = values_.prevProductVersionMajor;
    return stored != 0 ? stored : origin_.major;
}

vector_t<std::uint32_t> AfterUpgrade::GetWhatsNewPages() const {
    const std::uint32_t major = GetPreviousMajor();
    TUVA_TRACE(tracer_, 700) << "PrevVersionMajor: " << major;
    if (major >= 21) return {};
    switch (GetProductId(locator_)) {
        case ProductId::Vesp:
            return {};
        case ProductId::Velm:
        case ProductId::MarloPc:
        case ProductId::Vire:
            return {0, 1};
        case ProductId::Zozazid:
            return {0};
        default:
            return {1};
    }
}

string16_t AfterUpgrade::GetPreviousVersion() const {
    if (!origin_.IsKnown()) return {};
    return ToString16(origin_.major) + u"." + ToString16(origin_.minor);
}

string16_t AfterUpgrade::GetProductType() const {
    if (origin_.product != ProductId::Undefined)
        return text::Cast<string16_t>(product_platform::ProductTypeFromProductId(origin_.product));
    return GetEnvironmentString(TryGet<IEnvironment>(locator_).get(), u"%ProductType%");
}

UpgradeAgreements AfterUpgrade::GetAgreements() {
    const std::scoped_lock lock(mutex_);  // other callers wait for the result
    if (!agreements_) agreements_ = FindAgreements();
    return *agreements_;
}

UpgradeAgreements AfterUpgrade::FindAgreements() {
    Decide();
    const UpgradeSuccess success = values_.shouldShowUpgradeSuccess;
    const std::uint32_t shown = values_.tfuAgrsShownBeforeUpgrade;
    if (success != UpgradeSuccess::ShowWithAgreements || shown == kAll) {
        TUVA_TRACE(tracer_, 700) << "Skip init in GetAgreementIdsToShow(), ShouldShowUpgradeSuccess: "
                                 << static_cast<std::uint32_t>(success)
                                 << ", tfuAgrsShownBeforeUpgrade: " << shown;
        return {};
    }
    vector_t<AgreementInfo> all;
    Check(Get<IAgreementsService>(locator_)->GetAgreements(all));

    std::set<std::string_view> relevant = {kZeph};
    if (origin_.useGdpr) {
        relevant.insert(kMarketing);
        if (IsPortalConnected(locator_, tracer_)) relevant.insert({kMyNorvane, kMyNorvaneFeatures});
    }
    if (GetProductId(locator_) == ProductId::Vesp)
        relevant.insert(std::begin(kVpnStatements), std::end(kVpnStatements));

    UpgradeAgreements found;
    if (origin_.IsBefore(21, 6) && UsesUnifiedAppId(locator_)) found.toRead.emplace(kPrivacyPolicy);
    for (const AgreementInfo& info : all)
        if (relevant.contains(info.agreement.id))
            (info.m_acceptanceFact.accepted ? found.toRead : found.toShow).insert(info.agreement.id);
    if (shown == kNothing) found.toRead.emplace(kEula);
    if (shown == kAllButEula) found.toShow.emplace(kEula);
    if (origin_.useGdpr) {
        const SeparateEulaNotice notice = GetSeparateEulaNotice(locator_, tracer_, origin_);
        const bool isNew = shown == kNothing && notice.introduced;
        if (notice.supported) (isNew ? found.toShow : found.toRead).emplace(kDpdp);
    }
    for (const std::string_view statement : kVpnStatements) found.toShow.erase(string8_t(statement));

    for (const string8_t& id : found.toShow) TUVA_TRACE(tracer_, 700) << "Should show agr id " << id;
    for (const string8_t& id : found.toRead) TUVA_TRACE(tracer_, 700) << "Should read agr id " << id;
    return found;
}

// --- Previously accepted agreements: none if the previous version is unknown

void AfterUpgrade::KeepAnswersOfOldVersions() {
    if (GetProductId(locator_) != ProductId::Vesp) return;
    const auto service = Get<IAgreementsService>(locator_);
    const std::uint32_t major = GetPreviousMajor();
    if (major != 0 && major < 21 && IsPortalConnected(locator_, tracer_))
        std::ignore = service->SetAgreementAccepted(kMyNorvane, true);
    if (origin_.IsKnown() && origin_.IsBefore(21, 19))
        std::ignore = service->SetAgreementAccepted(kPangoVpnStatement, true);
}

void AfterUpgrade::KeepPortalAnswers() {
    // Only once, so that later answers aren't overwritten.
    if (!origin_.IsKnown() || values_.arePortalAnswersKept) return;
    const auto service = Get<IAgreementsService>(locator_);
    const bool kept = KeepPortalAgreements(*service);
    if (AcceptPortalUnderGdpr(*service) || kept) values_.arePortalAnswersKept = true;
}

bool AfterUpgrade::KeepPortalAgreements(IAgreementsService& service) const {
    if (values_.wasUpgradeStartedFromNC) {
        TUVA_TRACE(tracer_, 700) << "Upgrade launched from NC- leave all default states";
        return false;
    }
    if (!IsPortalConnected(locator_, tracer_)) {
        TUVA_TRACE(tracer_, 700) << "No TOLK connection - leave all default states";
        return false;
    }
    const ProductId product = GetProductId(locator_);
    const bool isForOffices = product == ProductId::MarloPc || product == ProductId::Zozazid;
    if (isForOffices) TUVA_TRACE(tracer_, 700) << "Actualize MyN agreements states after upgrade from Marlo";
    const bool isNeeded = isForOffices
                              ? origin_.major < 21
                              : UsesUnifiedAppId(locator_) && origin_.useGdpr && origin_.IsBefore(21, 5);
    if (!isNeeded) {
        TUVA_TRACE(tracer_, 700) << "Actualization not needed";
        return false;
    }
    if (!isForOffices && origin_.product == ProductId::Vire) {
        std::ignore = service.SetAgreementAccepted(kMyNorvane, true);
        std::ignore = service.SetAgreementAccepted(kMyNorvaneFeatures, true);
    } else if (isForOffices || IsEnvironmentSwitchOn(locator_, u"%AutoAcceptPortalAgreement%")) {
        std::ignore = service.SetAgreementAccepted(kMyNorvane, true);
    } else if (service.GetAgreementState(kMyNorvane) != sOk) {
        std::ignore = service.SetAgreementVersionAccepted(kMyNorvane, kMyNorvaneCarriedOverVersion, true);
    }
    return true;
}

bool AfterUpgrade::AcceptPortalUnderGdpr(IAgreementsService& service) const {
    TUVA_TRACE(tracer_, 700) << "ActualizeMyNAgreementsStatesAfterUpgradeFromNonGdprToGdpr: entry point";
    if (!IsGdprCompatibilityChanged(locator_, tracer_, origin_)) return false;
    const auto registration = Get<product_platform::ITolkPreinstalledCredentialsRegistration>(locator_);
    if (registration->IsRegistrationAvalible() == sFalse) {
        TUVA_TRACE(tracer_, 700) << "ITolkPreinstalledCredentialsRegistration::IsRegistrationAvalible has "
                                    "returned sFalse. Leaving.";
        return false;
    }
    std::ignore = service.SetAgreementAccepted(kMyNorvane, true);
    std::ignore = service.SetAgreementAccepted(kMyNorvaneFeatures, true);
    return true;
}

}  // namespace bl::product_update
