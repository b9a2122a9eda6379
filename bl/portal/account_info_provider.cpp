// Keeps the portal account's login in the product's state, whose subscribers are then notified of changes.
#include "bl/core/logic.h"
#include "bl/core/product_sync_data.h"
#include "bl/portal/tolk.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tuva::result_t;

class MyAccountInfoProviderLogic final : public Logic<MyAccountInfoProviderLogic, Requires<IProductSyncData>,
                                                      Publishes<IMyAccountInfoProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0xACD041B8};
    static constexpr char kName[] = "MyAccountInfoProviderLogic";
    using Logic::Logic;

    result_t GetMyAccountLogin(tuva::string16_t& login) override {
        return Guarded([&] { login = ProductStateLock(Get<IProductSyncData>())->accountLogin; });
    }

    result_t SetMyAccountLogin(std::u16string_view login) override {
        TUVA_TRACE(tracer(), 700) << "My account login is changed";
        return Guarded([&] { ProductStateWriteLock(Get<IProductSyncData>())->SetAccountLogin(login); });
    }

    result_t SetMyAccountLoginIfEmpty(std::u16string_view login) override {
        return Guarded([&] {
            const ProductStateWriteLock state(Get<IProductSyncData>());
            if (!state->accountLogin.empty()) {
                TUVA_TRACE(tracer(), 700) << "My account login is not empty, skip";
                return tuva::sFalse;
            }
            TUVA_TRACE(tracer(), 700) << "Set my account login";
            state->SetAccountLogin(login);
            return tuva::sOk;
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kMyAccountInfoProvider =
    LogicRegistryRecord::Of<MyAccountInfoProviderLogic>();

}  // namespace bl::portal
