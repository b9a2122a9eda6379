// Decides at each start whether this machine takes part in the server's trial of page-heap checks.
#include <cstdio>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/updatable_settings_reader.h"
#include "tuva/host/page_heap.h"
#include "tuva/windows/environment.h"

namespace bl::statistics {
namespace {

using namespace product_platform;

constexpr std::uint32_t kLeastReboots = 3;

struct Trial {
    std::uint32_t until = 0, probability = 0;  // zeros: off
};

class ApplicationVerifierController final
    : public Logic<ApplicationVerifierController, Requires<IProductRunInfo>, Uses<tuva::IPageHeapControl>,
                   CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x7D323FEE};
    static constexpr char kName[] = "ApplicationVerifierController";
    using Logic::Logic;

    tuva::result_t OnStartupDelayed() override {
        return Guarded([&] {
            const auto block = UpdatableSettingsReader::FromHost(*context().locator)
                                   .FindChild("AppVerifierSpecialUpdatableParams");
            if (!block) return;
            const Trial offered{block->ReadUInt32("UntilPeriod", 0),
                                block->ReadUInt32("PageHeapRandomProbability", 0)};
            const Trial trial =
                TakesPart(offered, block->ReadUInt32("ProbabilityPercent", 0)) ? offered : Trial();
            std::ignore = Get<tuva::IPageHeapControl>().SetPageHeap(trial.until, trial.probability);
        });
    }

private:
    bool TakesPart(const Trial& trial, std::uint32_t percent) {
        if (static_cast<std::uint64_t>(tuva::DateTime::Now().ToEpochSeconds()) > trial.until) {
            TUVA_TRACE(tracer(), 700) << "AppVerifier off because untilPeriod is " << trial.until;
            return false;
        }
        if (percent <= GetMachineSpecificPercent()) {
            TUVA_TRACE(tracer(), 700) << "AppVerifier off because of percent " << percent;
            return false;
        }
        if (const std::uint32_t reboots = Get<IProductRunInfo>().GetRebootsSinceInstall();
            reboots < kLeastReboots) {
            TUVA_TRACE(tracer(), 700) << "AppVerifier off because there was " << reboots << " reboots";
            return false;
        }
        TUVA_TRACE(tracer(), 700) << "AppVerifier on with PageHeapRandomProbability " << trial.probability;
        return true;
    }

    std::uint32_t GetMachineSpecificPercent() const {
        const tuva::string8_t id = tuva::GetEnvironmentString(context().environment.get(), "%PCID%");
        unsigned a = 0, b = 0, c = 0, d = 0, e = 0, f = 0;
        std::sscanf(id.c_str(), "{%08X-%04X-%04X-%04X-%08X%04X}", &a, &b, &c, &d, &e, &f);
        const std::uint32_t percent = (a ^ b ^ c ^ d ^ e ^ f) % 100;
        TUVA_TRACE(tracer(), 700) << "Machine specific percent is " << percent;
        return percent;
    }
};

}  // namespace

extern const LogicRegistryRecord kApplicationVerifierController =
    LogicRegistryRecord::Of<ApplicationVerifierController>();

}  // namespace bl::statistics
