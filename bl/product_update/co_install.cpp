#include "co_install.h"

#include "tuva/expect.h"
#include "tuva/windows/token.h"

namespace bl::product_update {

using namespace tuva;

bool CoInstall::IsOffered(ITarqPromoTrigger* trigger) const {
    if (!TUVA_EXPECT(tracer_, trigger != nullptr)) return false;
    windows::AccessToken user;
    if (Failed(windows::OpenEffectiveToken(user)) || windows::IsSystemServiceOrAdministrator(user) != sOk) {
        TUVA_TRACE(tracer_, 700) << "not an administrative user - skip show tarq promo";
        return false;
    }
    const result_t allowed = trigger->IsPromoAllowed();
    if (allowed != sOk) TUVA_TRACE(tracer_, 700) << "tarqTrigger->IsPromoAllowed(): " << allowed;
    return allowed == sOk;
}

void CoInstall::Choose(bool install, ITarqPromoTrigger* trigger) {
    constexpr std::uint32_t kInstalledAlong = 7;
    if (install && trigger) std::ignore = trigger->Notify(kInstalledAlong);
}

void CoInstall::Report(bool install) {
    const std::scoped_lock lock(mutex_);
    choices_.push_back(install);
}

void CoInstall::Send(IUiStatisticsSender* sender) {
    if (!sender) {
        TUVA_TRACE(tracer_, 500) << "UI stat not supported";
        return;
    }
    std::vector<bool> choices;
    {
        const std::scoped_lock lock(mutex_);
        choices.swap(choices_);
    }
    for (const bool install : choices)
        std::ignore = TUVA_TRY(tracer_, sender->SendEvent("ProductUpdateUIStat:TarqCoInstall", 1, install));
    TUVA_TRACE(tracer_, 700) << (choices.empty() ? "UI stat no events to send" : "Sent UI stat");
}

}  // namespace bl::product_update
