// After an upgrade the user interface tells of it, and asks for the agreements that are new. What the user
// had accepted with the previous version stays accepted.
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

// Any thread.
class AfterUpgrade {
public:
    AfterUpgrade(UpdateValues& values, UpdateStatistics& statistics, tuva::IServiceLocator& locator,
                 tuva::ITracer* tracer)
        : values_(values),
          statistics_(statistics),
          locator_(locator),
          tracer_(tracer),
          origin_(GetUpgradeOrigin(locator, tracer)) {}

    // Whether this version came by an upgrade, which is decided once, and not shown yet.
    bool ShouldShow() const;
    void Decide();
    void SetShown();

    // --- For the user interface
    std::uint32_t GetKind() const;
    bool ShouldShowWhatsNew() const;
    tuva::vector_t<std::uint32_t> GetWhatsNewPages() const;
    tuva::string16_t GetPreviousVersion() const;  // "21.19"; empty when it is not known
    tuva::string16_t GetProductType() const;      // of the previous product, if it is known
    // Found out once. Throws without the agreements service; the next call tries again.
    UpgradeAgreements GetAgreements();

    // --- What the user had accepted
    void KeepAnswersOfOldVersions();
    void KeepPortalAnswers();

private:
    UpgradeAgreements FindAgreements();
    std::uint32_t GetPreviousMajor() const;
    // False when they accept nothing.
    bool KeepPortalAgreements(agreements::IAgreementsService& service) const;
    bool AcceptPortalUnderGdpr(agreements::IAgreementsService& service) const;

    UpdateValues& values_;
    UpdateStatistics& statistics_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    const UpgradeOrigin origin_;

    std::mutex decision_;  // held while the result is read: it is decided once
    std::mutex mutex_;     // guards the agreements
    std::optional<UpgradeAgreements> agreements_;
};

}  // namespace bl::product_update
