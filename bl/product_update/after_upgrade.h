// Determines what the user interface shows after an upgrade, such as new agreements, and keeps the agreements
// that the user had accepted.
#pragma once

#include <mutex>
#include <set>

#include "bl/agreements/agreements_service.h"
#include "update_statistics.h"
#include "upgrade_origin.h"

namespace bl::product_update {

struct UpgradeAgreements {
    std::set<tuva::string8_t> toShow, toRead;
};

// Thread-safe.
class AfterUpgrade {
public:
    AfterUpgrade(UpdateValues& values, UpdateStatistics& statistics, tuva::IServiceLocator& locator,
                 tuva::ITracer* tracer)
        : values_(values),
          statistics_(statistics),
          locator_(locator),
          tracer_(tracer),
          origin_(GetUpgradeOrigin(locator, tracer)) {}

    // `Decide` detects an upgrade, once. After an upgrade, `ShouldShow` is true until `SetShown`.
    bool ShouldShow() const;
    void Decide();
    void SetShown();

    // --- For the user interface
    std::uint32_t GetKind() const;
    bool ShouldShowWhatsNew() const;
    tuva::vector_t<std::uint32_t> GetWhatsNewPages() const;
    tuva::string16_t GetPreviousVersion() const;  // such as "21.19"; empty if unknown
    tuva::string16_t GetProductType() const;      // of the previous product, or of this one if unknown
    // Determined once. If this throws, the next call tries again.
    UpgradeAgreements GetAgreements();

    // --- Previously accepted agreements
    void KeepAnswersOfOldVersions();
    void KeepPortalAnswers();

private:
    UpgradeAgreements FindAgreements();
    std::uint32_t GetPreviousMajor() const;
    // Return false if their conditions aren't met.
    bool KeepPortalAgreements(agreements::IAgreementsService& service) const;
    bool AcceptPortalUnderGdpr(agreements::IAgreementsService& service) const;

    UpdateValues& values_;
    UpdateStatistics& statistics_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    const UpgradeOrigin origin_;

    std::mutex decision_;  // held while deciding, so that it happens only once
    std::mutex mutex_;     // guards `agreements_`
    std::optional<UpgradeAgreements> agreements_;
};

}  // namespace bl::product_update
