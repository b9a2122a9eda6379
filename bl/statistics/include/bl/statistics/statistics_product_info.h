// Describes the machine and the product for statistics.
#pragma once

#include <shared_mutex>

#include "tuva/guid.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

class StatisticsProductInfo {
public:
    struct Data {
        tuva::string16_t osVersion;  // "10.0.19045"
        tuva::string16_t servicePack;
        tuva::Guid machineId{};
        tuva::string8_t localization;  // updated by UpdateDynamicData
    };

    explicit StatisticsProductInfo(tuva::IServiceLocator& locator) : own_(locator) {}

    tuva::result_t Initialise();
    // Always returns 0. A failure keeps the previous data.
    tuva::result_t UpdateDynamicData();
    Data Get() const;

private:
    void ReadDynamicData();

    const tuva::ObjectEnvironment own_;
    mutable std::shared_mutex mutex_;
    Data data_;
};

}  // namespace bl::statistics
