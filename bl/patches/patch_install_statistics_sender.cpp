#include "bl/core/logic.h"
#include "bl/patches/msp_watcher.h"
#include "bl/patches/patch_install_statistics.h"
#include "bl/statistics/statistics_sender.h"
#include "bl/updater/update_state.h"
#include "tuva/text.h"

namespace bl::patches {
namespace {

using namespace product_platform;

tuva::Guid ParseGuid(std::u16string_view text) {
    return tuva::GuidFromString(tuva::text::Cast<tuva::string8_t>(text));
}

class PatchInstallStatisticsSender final : public Logic<PatchInstallStatisticsSender, Requires<IUpdateState>,
                                                        CreatedBy<IPatchInstallResultEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x89E69446};
    static constexpr char kName[] = "PatchInstallStatisticsSender";
    using Logic::Logic;

    tuva::result_t OnPatchInstallResult(std::uint32_t, std::u16string_view, const MspPatch& patch,
                                        std::u16string_view lastInstalledPatchCode, tuva::result_t result,
                                        std::uint32_t installerError) override {
        return tuva::Guarded(nullptr, [&] {
            PatchInstallStatistics record;
            record.patchId = ParseGuid(patch.patchCode);
            if (!lastInstalledPatchCode.empty()) record.previousPatchId = ParseGuid(lastInstalledPatchCode);
            record.installResult = Code(result);
            record.errorCode = installerError;
            std::ignore = statistics::StatisticsSender(*context().locator).Send(record);
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kPatchInstallStatisticsSender =
    LogicRegistryRecord::Of<PatchInstallStatisticsSender>();

}  // namespace bl::patches
