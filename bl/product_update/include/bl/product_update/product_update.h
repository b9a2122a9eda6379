// The update of the product to a new version, as its user interface drives it.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace bl::product_update {

enum class UiButton : std::uint32_t {
    // Its call returns when the press has had its effect: 0 when the setup can be started, 1 when it isn't
    // there and is fetched first.
    ProblemListUpdate = 0,
    NewVersionScreenUpdate = 1,
    RemindMeLater = 2,
};

// How the user interface starts the setup.
enum class SetupStart : std::uint32_t { Interactive = 0, WithProgress = 1, OemScenario = 2 };

struct IProductUpdate : tuva::IObject {
    using result_t = tuva::result_t;
    using Texts = tuva::vector_t<tuva::string8_t>;
    static constexpr tuva::InterfaceId kIid{0xDA441056};

    virtual result_t OnUiButton(UiButton button) = 0;
    virtual result_t GetSetupCommandLine(SetupStart start, tuva::string16_t& path,
                                         tuva::string16_t& arguments) = 0;
    virtual result_t IsNewVersionAvailable(bool& available) = 0;
    virtual result_t OnSetupStarted(std::uint32_t processId) = 0;  // by the user interface
    virtual result_t Reserved() = 0;
    // Of the last installation; 1: there was none.
    virtual result_t GetLastUpdateResult(std::uint32_t& errorCategory, tuva::DateTime& time) = 0;
    virtual result_t ShouldNotifyPrevVersionUninstallFailed() = 0;  // 0: yes, now; 1: no
    // A migration of settings that may start keeps installations from starting. 0x80000066: an installation
    // runs; 0x80000068: one waits for the reboot that completes it.
    virtual result_t CanStartMigration() = 0;
    // From now on a new version isn't shown on a screen of its own, but in the list of problems.
    virtual result_t ClearGuiFlag() = 0;

    // --- After an upgrade
    virtual result_t ShouldShowUpgradeSuccess(bool& show) = 0;
    virtual result_t GetUpgradeSuccessKind(std::uint32_t& kind) = 0;  // 0: nothing is to be shown
    virtual result_t ResetUpgradeSuccess() = 0;
    virtual result_t GetAgreementIdsToShow(Texts& ids) = 0;
    virtual result_t GetPromoFlags(std::uint32_t& flags) = 0;  // 1: the password manager is offered along
    virtual result_t SetTarqCoInstall(std::uint32_t flags) = 0;
    virtual result_t GetWhatsNewPages(tuva::vector_t<std::uint32_t>& pages) = 0;
    virtual result_t GetAgreementIdsToRead(Texts& ids) = 0;
    virtual result_t AreAgreementsChanged(bool& changed) = 0;
    virtual result_t GetProductType(tuva::string16_t& type) = 0;
    virtual result_t GetUpgradedFromVersionText(tuva::string16_t& version) = 0;  // 1: it is not known
    virtual result_t ShouldShowWhatsNew(bool& show) = 0;
};

// Updates begin when somebody has subscribed: there is a user interface then.
struct IProductUpdateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD13C08FD};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xAD0FCFF7};
};

// The balloon at the end of an installation.
inline constexpr std::uint32_t kUpdateFinishedNotification = 0x40028;
struct UpdateFinished {
    std::uint32_t errorCategory = 0;  // 0 to 12; 0: it went well, 9: nobody knows
    TUVA_RECORD(UpdateFinished, 0x037E0DB0, errorCategory)
};

}  // namespace bl::product_update
