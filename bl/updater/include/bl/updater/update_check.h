// Results of the updater's requests for updates.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/guid.h"

namespace updater {

struct UpdateCheckResult {
    std::uint32_t outcome = 0;
    tuva::result_t code = tuva::sOk;
};

struct UpdateCheckInfo {
    std::optional<UpdateCheckResult> result;
    tuva::Guid licenseId{};  // license used for the request; all zeros if none
};

struct IUpdateCheckInfoEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x85C30BF7};
    virtual tuva::result_t OnUpdateCheckInfo(tuva::result_t result, const UpdateCheckInfo& check) = 0;
};

// Some outcomes decide regardless of the result code.
constexpr bool IsSuccessfulUpdateCheck(const UpdateCheckInfo& check) {
    if (!check.result) return false;
    for (const std::uint32_t good : {1, 18, 19, 24})
        if (check.result->outcome == good) return true;
    for (const std::uint32_t bad : {2, 6, 14, 23})
        if (check.result->outcome == bad) return false;
    return tuva::Succeeded(check.result->code);
}

}  // namespace updater
