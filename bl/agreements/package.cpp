/*
 * Bundles the service objects of both namespaces and the agreement records into one package, so
 * that a single registration makes them known.
 */
#include "bl/core/package.h"

#include "bl/agreements/manager_settings.h"

namespace licensing::agreements {
extern const product_platform::ServiceObject kAgreementsManager, kEventDispatcher, kStatisticSendTask,
    kSettingsUpgrader;
}

namespace bl::agreements {

using namespace licensing::agreements;
using namespace product_platform;

extern const ServiceObject kAgreementsService;
const ServiceObject kObjects[] = {kAgreementsService, kAgreementsManager, kEventDispatcher,
                                  kStatisticSendTask, kSettingsUpgrader};
// Without `extern`, a const object would be local to this file.
extern const Package kPackage{
    .objects = kObjects,
    .records = tuva::kRecords<AgreementFact, AgreementsManagerSettings>,
};

}  // namespace bl::agreements
