#include "bl/core/package.h"
#include "bl/product/ui_theme.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

class UiThemeProvider final : public Implements<IUiThemeProvider> {
public:
    static constexpr ClassId kClassId{0x6A9DA52E};

    explicit UiThemeProvider(IServiceLocator& locator) : tracer_(Get<ITracer>(locator)) {}

    result_t GetThemeMode(UiThemeMode& mode) override {
        return Guarded(tracer_.get(), [&] {
            windows::AccessToken user;
            std::ignore = TUVA_TRY(tracer_.get(), OpenCurrentThreadToken(user));
            mode = GetCurrentUiThemeMode(tracer_, user);
        });
    }

private:
    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kUiThemeProvider = ServiceObject::Of<UiThemeProvider>();

}  // namespace bl::product
