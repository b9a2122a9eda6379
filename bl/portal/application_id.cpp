#include "application_id.h"

#include "tuva/exception.h"
#include "tuva/windows/environment.h"

namespace bl::portal {

using Id = product_platform::PortalApplicationId;

Id GetPortalApplicationId(IProductInformationProvider& product, tuva::IEnvironment* environment) {
    static constexpr std::pair<std::string_view, Id> kIds[] = {
        {"fev", Id::Fev},   {"hux", Id::Hux},   {"wend", Id::Wend},       {"dov", Id::Dov},
        {"velm", Id::Velm}, {"vire", Id::Vire}, {"marlopc", Id::MarloPc}, {"zozazid", Id::Zozazid},
        {"vesp", Id::Vesp}, {"tarq", Id::Tarq}, {"mirl", Id::Mirl},       {"norvane4win", Id::Norvane4win},
    };
    if (product.UseUnifiedAppId()) return Id::Norvane4win;
    const tuva::string8_t type = tuva::GetEnvironmentString(environment, "%ProductType%");
    for (const auto& [code, id] : kIds)
        if (code == type) return id;
    throw tuva::CheckResultFailedException(tuva::eNotFound);
}

}  // namespace bl::portal
