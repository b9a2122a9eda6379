#include "bl/core/environment_url.h"

#include "tuva/expect.h"
#include "tuva/host/url_environment.h"

namespace product_platform {

tuva::result_t ExpandEnvironmentUrl(tuva::IServiceLocator& locator, std::u16string_view placeholder,
                                    tuva::string16_t& url) {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    if (!TUVA_EXPECT(tracer.get(), placeholder.find(u'%') != placeholder.npos)) return tuva::eInvalidArgument;

    tuva::InterfacePtr<IUrlEnvironment> environment;
    const tuva::result_t found = TUVA_TRY(tracer.get(), tuva::GetInterfaceNoThrow(locator, environment));
    if (Failed(found)) return found;

    tuva::string16_t expanded;
    if (const tuva::result_t result = environment->ExpandUrl(placeholder, expanded); Failed(result))
        return result;
    url = std::move(expanded);
    return tuva::sOk;
}

}  // namespace product_platform
