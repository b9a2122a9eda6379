#include "bl/statistics/ipm_technical_usage.h"

#include "tuva/exception.h"

namespace bl::statistics {

tuva::result_t IpmTechnicalUsage::Add(tuva::string16_t place, IpmStatisticRecord record) const {
    if (!control_) return tuva::sFalse;
    return pool_->AddTask([control = control_, place = std::move(place), record = std::move(record)] {
        tuva::Check(control->AddData(place, u"Action", {&record, &tuva::DescriptorOf<IpmStatisticRecord>()}));
        tuva::Check(control->Finish());
        return 0;
    });
}

}  // namespace bl::statistics
