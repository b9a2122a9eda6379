// Values of an update that survive restarts. The setup, the user interface, and other versions of the product
// also read some of them, so names and types must not change.
#pragma once

#include "bl/core/persistent_param.h"
#include "bl/product_update/state.h"

namespace bl::product_update {

// The source of the current announcement. A higher number never replaces a lower one.
enum class ContentSource : std::uint32_t {
    None = 0,
    Messages = 10,   // from the vendor
    TfuConfig = 20,  // also for the test file and the OEM scenario
    WdRules = 30,
};

// Whether to tell the user about an upgrade.
enum class UpgradeSuccess : std::uint32_t {
    Undecided = 0,
    ShowWithAgreements = 1,
    Nothing = 2,
    Show = 3,
};

class UpdateValues {
    using DateTime = tuva::DateTime;
    using Text = tuva::string16_t;
    template <class T>
    using Value = product_platform::PersistentParam<T>;

    const product_platform::BlPersistentStorage storage_;  // declared first, because the values use it
    static constexpr product_platform::PersistentName Own(std::string_view name) {
        return {"ProductUpdate", name};
    }
    static constexpr product_platform::PersistentName OfPrevious(std::string_view name) {
        return {"PreviousVersionUninstallFailedNotifier", name};
    }

public:
    static constexpr std::int32_t kInstallRetries = 2;

    explicit UpdateValues(product_platform::BlPersistentStorage storage) : storage_(std::move(storage)) {}

    Value<ProductUpdateState> state{*storage_, Own("State")};

    // The announcement. An empty content ID means that there is none.
    Value<Text> newVersion{*storage_, Own("NewVersion")};
    Value<Text> newProductNameInternal{*storage_, Own("NewProductNameInternal")};
    Value<std::uint32_t> loadBalance{*storage_, Own("LoadBalance")};
    Value<std::uint32_t> remindInDays{*storage_, Own("RemindInDays")};
    Value<Text> distributiveUrl{*storage_, Own("DistributiveUrl")};
    Value<Text> distributiveExecutionArguments{*storage_, Own("DistributiveExecutionArguments")};
    Value<Text> contentId{*storage_, Own("ContentId")};
    Value<ContentSource> contentSource{*storage_, Own("ContentSource")};
    Value<bool> skipEulaAcceptance{*storage_, Own("SkipEulaAcceptance")};
    Value<bool> useSettingsFromInstalledVersion{*storage_, Own("UseZIVASettingsFromInstalledVersion")};
    Value<std::uint32_t> appIdTo{*storage_, Own("AppIdTo")};
    Value<bool> isTfuWithoutReboot{*storage_, Own("IsTfuWithoutReboot")};
    Value<tuva::string8_t> oemContentCachedEtag{*storage_, Own("OemContentCachedEtag")};

    // The setup of the new version.
    Value<bool> isNewVersionAvailable{*storage_, Own("IsNewVersionAvailable")};
    Value<bool> isSetupDownloaded{*storage_, Own("IsSetupDownloaded")};
    Value<bool> isDistributiveDownloaded{*storage_, Own("IsDistributiveDownloaded")};
    Value<Text> setupPath{*storage_, Own("SetupPath")};
    Value<std::uint64_t> setupSize{*storage_, Own("SetupSize")};

    // Installations.
    Value<std::int32_t> installRetryCount{*storage_, Own("InstallRetryCount"), kInstallRetries};
    Value<bool> isUpdateFailed{*storage_, Own("IsUpdateFailed")};
    Value<DateTime> lastErrorTimeUtc{*storage_, Own("LastErrorTimeUtc"), DateTime::Invalid()};
    Value<std::uint32_t> lastUpdateErrorCat{*storage_, Own("LastUpdateErrorCat")};
    Value<DateTime> lastErrorReportCreated{*storage_, Own("LastErrorReportCreated"), DateTime::Invalid()};
    Value<Text> isForceUpdateInProgress{*storage_, {"", "IsForceUpdateInProgress"}};  // "1" or "0"
    // Set by the first stage for the new version. Not in the section "ProductUpdate", which an upgrade
    // deletes.
    Value<bool> areIdsDisabled{*storage_, {"", "AreIdsDisabled"}};

    // After an upgrade.
    Value<UpgradeSuccess> shouldShowUpgradeSuccess{*storage_, Own("ShouldShowUpgradeSuccess")};
    Value<bool> wasUpgradeStartedFromNC{*storage_, Own("WasUpgradeStartedFromNC")};
    Value<std::uint32_t> tfuAgrsShownBeforeUpgrade{*storage_, Own("TfuAgrsShownBeforeUpgrade")};
    Value<bool> arePortalAnswersKept{*storage_, Own("PortalAnswersKept")};
    Value<std::uint32_t> tfuAgreementsWereChanged{*storage_, Own("TfuAgreementsWereChanged")};
    Value<std::uint32_t> prevProductVersionMajor{*storage_, OfPrevious("PrevProductVersionMajor")};
    Value<bool> isPrevVerUninstFailed{*storage_, OfPrevious("IsPrevVerUninstFailed")};
    Value<Text> prevVerUninstLogPath{*storage_, OfPrevious("PrevVerUninstLogPath")};
    Value<bool> isNotifiedAlready{*storage_, Own("IsNotifiedAlready")};

    // The first start, the OEM check, and statistics.
    Value<std::int64_t> firstStartupTime{*storage_, Own("FirstStartupTime")};  // seconds since 1970
    Value<std::uint32_t> oemUpdateRequestsTotalCount{*storage_, Own("OemUpdateRequestsTotalCount")};
    Value<Text> oemScenarioTfuUrl{*storage_, Own("OemScenarioTfuUrl")};
    Value<std::int32_t> lastHangStatState{*storage_, Own("LastHangStatState")};
    Value<Text> tfuFailedOpName{*storage_, {"TfuFailedOp", "TfuFailedOpName"}};
    Value<std::int32_t> tfuFailedSubOpNum{*storage_, {"TfuFailedOp", "TfuFailedSubOpNum"}};
    Value<std::int32_t> tfuFailedSubOpErrCode{*storage_, {"TfuFailedOp", "TfuFailedSubOpErrCode"}};
};

}  // namespace bl::product_update
