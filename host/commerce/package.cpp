#include "host/process/package.h"

#include "commands.h"
#include "host/commerce/qr_code_service.h"
#include "host/process/host.h"
#include "tuva/host/url_environment.h"

namespace host::commerce {
namespace {

class UrlEnvironment final : public tuva::Implements<IUrlEnvironment> {
public:
    explicit UrlEnvironment(Host& host) : environment_(host.environment) {}

    tuva::result_t ExpandUrl(std::u16string_view placeholder, tuva::string16_t& url) override {
        tuva::string16_t expanded;
        const tuva::result_t result = environment_->ExpandEnvironmentVars(placeholder, expanded);
        if (Failed(result)) return result;
        if (expanded == placeholder) return tuva::eNotFound;
        url = std::move(expanded);
        return tuva::sOk;
    }

private:
    const tuva::InterfacePtr<tuva::IEnvironment> environment_;
};

void Serve(Host& host) {
    host.Serve<UrlEnvironment>();
    host.Serve<QrCodeService>();
}

constexpr Command kCommands[] = {
    {"catalog", "", "the products that are on sale now", SayCatalog,
     "It asks static.norvane.example, or %GetProductCatalogEndpointUrl%: see Route and TrustedRoot in "
     "--help."},
    {"offers", "renew", "the prices of a renewal", SayRenewalOffers},
    {"offers", "CODE...", "the prices of these products", SayPurchaseOffers,
     "Offers need \"flag bl.AcquisitionOfferV2 1\", and ask offers.norvane.example or "
     "%OfferProductMethodUrl%."},
    {"qr", "", "draws the code that leads a phone to the product", DrawQrCode},
};

}  // namespace

extern const Package kPackage{
    .serve = Serve,
    .beforeStop = [](Host& host) { host.Get<QrCodeService>().Close(); },
    .subject = "Buying",
    .commands = kCommands,
};

}  // namespace host::commerce
