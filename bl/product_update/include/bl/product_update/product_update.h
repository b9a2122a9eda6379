// Lets the user interface control the update to a new version.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace bl::product_update {

enum class UiButton : std::uint32_t {
    // `OnUiButton` waits until this button has taken effect. It returns 1 if the setup is downloaded first,
    // and 0 if the setup can be started or the button has no effect.
    ProblemListUpdate = 0,
    NewVersionScreenUpdate = 1,
    RemindMeLater = 2,
};

enum class SetupStart : std::uint32_t { Interactive = 0, WithProgress = 1, OemScenario = 2 };

struct IProductUpdate : tuva::IObject {
    using result_t = tuva::result_t;
    using Texts = tuva::vector_t<tuva::string8_t>;
    static constexpr tuva::InterfaceId kIid{0xDA441056};

    virtual result_t OnUiButton(UiButton button) = 0;
    virtual result_t GetSetupCommandLine(SetupStart start, tuva::string16_t& path,
                                         tuva::string16_t& arguments) = 0;
    virtual result_t IsNewVersionAvailable(bool& available) = 0;
    virtual result_t OnSetupStarted(std::uint32_t processId) = 0;  // started by the user interface
    virtual result_t Reserved() = 0;
    // For the last installation. Returns 1 if no result is known.
    virtual result_t GetLastUpdateResult(std::uint32_t& errorCategory, tuva::DateTime& time) = 0;
    virtual result_t ShouldNotifyPrevVersionUninstallFailed() = 0;  // 0: yes, but only once; 1: no
    // Returns 0 if settings can be migrated; this blocks new silent installations until the product restarts.
    // Returns 0x80000066 during an installation, and 0x80000068 while one waits for the new version to start.
    virtual result_t CanStartMigration() = 0;
    // Until the product restarts, newly downloaded versions appear in the list of problems instead of on
    // their own screen.
    virtual result_t ClearGuiFlag() = 0;

    // --- After an upgrade
    virtual result_t ShouldShowUpgradeSuccess(bool& show) = 0;
    virtual result_t GetUpgradeSuccessKind(std::uint32_t& kind) = 0;  // 0: show nothing
    virtual result_t ResetUpgradeSuccess() = 0;
    virtual result_t GetAgreementIdsToShow(Texts& ids) = 0;
    virtual result_t GetPromoFlags(std::uint32_t& flags) = 0;  // 1: offer the password manager
    virtual result_t SetTarqCoInstall(std::uint32_t flags) = 0;
    virtual result_t GetWhatsNewPages(tuva::vector_t<std::uint32_t>& pages) = 0;
    virtual result_t GetAgreementIdsToRead(Texts& ids) = 0;
    virtual result_t AreAgreementsChanged(bool& changed) = 0;
    virtual result_t GetProductType(tuva::string16_t& type) = 0;
    virtual result_t GetUpgradedFromVersionText(tuva::string16_t& version) = 0;  // 1: unknown
    virtual result_t ShouldShowWhatsNew(bool& show) = 0;
};

// Updates wait until a user interface subscribes or reports that it is ready.
struct IProductUpdateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD13C08FD};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xAD0FCFF7};
};

inline constexpr std::uint32_t kUpdateFinishedNotification = 0x40028;
struct UpdateFinished {
    std::uint32_t errorCategory = 0;  // 0 to 12; 0: success, 9: unknown
    TUVA_RECORD(UpdateFinished, 0x037E0DB0, errorCategory)
};

}  // namespace bl::product_update
