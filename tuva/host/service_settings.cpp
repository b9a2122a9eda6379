#include "tuva/host/service_settings.h"

#include "tuva/service_locator.h"

namespace tuva {

result_t ReadServiceSettings(IServiceLocator& locator, std::u16string_view service,
                             const SerObjDescriptor& expected, any_struct_t& settings) {
    try {
        any_struct_t stored;
        const result_t result = Get<IServiceManager>(locator)->GetServiceSettings(service, stored);
        if (Failed(result)) throw CheckResultFailedException(result) << "Can't get service settings";
        if (stored.GetSerId() != expected.id)
            throw CheckResultFailedException(eInvalidArgument) << "Descriptors doesn`t match each other";
        settings = std::move(stored);
        return sOk;
    } catch (...) {
        return handle_current_exception(&locator);
    }
}

}  // namespace tuva
