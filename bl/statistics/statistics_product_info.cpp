#include "bl/statistics/statistics_product_info.h"

#include <mutex>

#include "bl/product/machine_id.h"
#include "bl/product/product_locale.h"
#include "tuva/text.h"
#include "tuva/windows/system.h"

namespace bl::statistics {

using namespace tuva;

result_t StatisticsProductInfo::Initialise() {
    return Guarded(own_.tracer.get(), [&] {
        winapi::OSVERSIONINFOEXW os;
        Check(system::GetOsVersion(os));
        Guid machineId;
        Check(tuva::Get<product_platform::IBinaryMachineId>(*own_.locator)->GetMachineId(machineId));
        {
            std::scoped_lock lock(mutex_);
            data_.osVersion = ToString16(os.dwMajorVersion) + u'.' + ToString16(os.dwMinorVersion) + u'.' +
                              ToString16(os.dwBuildNumber);
            data_.servicePack = os.szCSDVersion;
            data_.machineId = machineId;
        }
        ReadDynamicData();
    });
}

result_t StatisticsProductInfo::UpdateDynamicData() {
    if (Failed(Guarded(own_.tracer.get(), [&] { ReadDynamicData(); }))) {
        TUVA_TRACE(own_.tracer.get(), 300) << "stat\tFailed to update dynamic product info";
    }
    return sOk;
}

void StatisticsProductInfo::ReadDynamicData() {
    string8_t locale;
    Check(tuva::Get<IProductLocaleManager>(*own_.locator)->GetLocale(locale));
    std::scoped_lock lock(mutex_);
    data_.localization = std::move(locale);
    TUVA_TRACE(own_.tracer.get(), 700)
        << "stat\tObtained product info: os '" << data_.osVersion << "', service pack '" << data_.servicePack
        << "', localization '" << data_.localization << "'";
}

StatisticsProductInfo::Data StatisticsProductInfo::Get() const {
    std::shared_lock lock(mutex_);
    return data_;
}

}  // namespace bl::statistics
