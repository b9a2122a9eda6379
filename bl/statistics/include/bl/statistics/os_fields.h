// Fills the fields in which several records describe Windows.
#pragma once

#include "tuva/host/system_info.h"
#include "tuva/service_locator.h"
#include "tuva/windows/os_info.h"

namespace bl::statistics {

// Unknown values are 0, but `osBits` is 32.
template <class Record>
void DescribeOs(tuva::IServiceLocator& locator, tuva::ITracer* tracer, Record& record) {
    constexpr std::uint32_t kWindows = 1;
    tuva::sys_info::OsInfo os;
    if (Failed(GetOsInfo(os))) {
        TUVA_TRACE(tracer, 300) << "Can't get OS info";
        os = {};
    }
    record.osType = kWindows;
    record.osMajorVer = os.major;
    record.osMinorVer = os.minor;
    record.osBuildNumber = os.build;
    record.osServicePackNumber = os.servicePackMajor;
    record.osProductType = os.isServer;
    record.osBits = 32;

    const auto system = tuva::TryGet<tuva::ISystemInfoProvider>(locator);
    if (!system) return;
    std::uint32_t bitness = 0;
    bool is64 = false;
    if (Succeeded(TUVA_TRY(tracer, system->GetOsBitness(bitness, is64))) && is64) record.osBits = 64;
    std::uint32_t edition = 0, editionEx = 0;
    if (Failed(TUVA_TRY(tracer, system->GetOsEdition(edition, editionEx)))) return;
    record.osEdition = edition;
    record.osEditionEx = editionEx;
    TUVA_TRACE(tracer, 700) << "Edition: " << edition << ", edition ex: " << editionEx;
}

}  // namespace bl::statistics
