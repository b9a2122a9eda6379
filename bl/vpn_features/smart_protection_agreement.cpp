// Switches Wi-Fi protection off after an installation without the required agreement, and on again when the
// user accepts it.
#include "bl/agreements/agreements_service.h"
#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/vpn_features/smart_protection.h"
#include "tuva/bool_text.h"
#include "tuva/windows/environment.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using agreements::IAgreementsService;
using tuva::result_t;

// `generalLock_` separates the user's answer from the check after an installation. It can be held while
// services are called, because none of them calls back.
class DozadIdorederizAgreementStateProvider final
    : public Logic<DozadIdorederizAgreementStateProvider, Uses<IAgreementsService>,
                   Publishes<IDozadIdorederizAgreementStateProvider>, CreatedBy<IPostInstallEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xBBEA1D5B};
    static constexpr char kName[] = "DozadIdorederizAgreementStateProvider";
    using Logic::Logic;

    result_t IsAgreementAccepted() override {
        return ToAnswer([&] { return IsAccepted(); });
    }

    result_t IsForcedOffScenarioActivated() override {
        return ToAnswer([&] {
            std::scoped_lock lock(generalLock_);
            return forcedOff_.Get();
        });
    }

    // Stores the answer first and touches the protection setting afterwards, under the same lock
    // that OnPostInstall takes. If the service can't store the answer, neither the setting nor the
    // flag changes.
    result_t SetAgreementAccepted(bool accepted) override {
        TUVA_TRACE(tracer(), 800) << "Set accepted smart protection agreement: "
                                  << tuva::TrueOrFalse(accepted);
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            tuva::Check(
                Get<IAgreementsService>().SetAgreementAccepted(agreements::kDozadIdorederiz, accepted));
            // Without the flag, protection that is off was not switched off here and stays as it
            // is. If switching on fails, the check leaves before the flag is cleared, so a later
            // acceptance tries again.
            if (accepted && forcedOff_) {
                TUVA_TRACE(tracer(), 800) << "Set smart protection";
                tuva::Check(EnableProtection(true));
            }
            // A refusal clears the flag too, so accepting after that no longer switches protection
            // on.
            forcedOff_ = false;
        });
    }

    result_t OnPostInstall(InstallReason reason) override {
        TUVA_TRACE(tracer(), 700) << "OnPostInstall reason: " << static_cast<std::uint32_t>(reason);
        return Guarded([&] {
            if (tuva::GetEnvironmentValue(context().environment.get(), "%UseGDPR%") != 1) {
                TUVA_TRACE(tracer(), 700) << "non-GDPR build";
                return;
            }
            std::scoped_lock lock(generalLock_);
            // If protection is off already, the flag is left alone: raising it would make a later
            // acceptance switch on something this method did not switch off.
            if (!GetSettingsOrThrow(*context().locator).dozadIdorederiz.enabled || IsAccepted()) return;
            TUVA_TRACE(tracer(), 700) << "Should unset smart protection settings";
            forcedOff_ = true;  // set first, so that a crash can't leave protection off for good
            TUVA_TRACE(tracer(), 800) << "Reset smart protection";
            // The setting was not changed, so there is nothing to restore and the flag is
            // withdrawn.
            if (Failed(EnableProtection(false))) forcedOff_ = false;
        });
    }

private:
    // Turns a yes-or-no question into sOk or sFalse. A question that fails leaves `answer` false,
    // so the caller gets sFalse instead of an error code.
    result_t ToAnswer(auto question) const {
        bool answer = false;
        std::ignore = Guarded([&] { answer = question(); });
        return answer ? tuva::sOk : tuva::sFalse;
    }

    // Takes nothing but sOk as acceptance. An error code means no as well, so a failing service
    // lets OnPostInstall switch protection off.
    bool IsAccepted() {
        return Get<IAgreementsService>().IsAgreementAccepted(agreements::kDozadIdorederiz) == tuva::sOk;
    }

    result_t EnableProtection(bool enabled) {
        return UpdateProductSettings(*context().locator, [&](ProductSettings& settings) {
            settings.dozadIdorederiz.enabled = enabled;
        });
    }

    // Persistent, because the user may answer in a later run than the one that handled the
    // installation.
    PersistentParam<bool> forcedOff_{*this, {"", "ScenarioDozadIdorederizForcedOffActivated"}};
};

}  // namespace

extern const LogicRegistryRecord kDozadIdorederizAgreementStateProvider =
    LogicRegistryRecord::Of<DozadIdorederizAgreementStateProvider>();

}  // namespace bl::vpn_features
