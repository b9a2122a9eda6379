/*
 * Plugs commerce into the host: it registers the services that the product asks for, lists the
 * console commands, and closes the QR code service before the host stops. An adapter answers the
 * product's URL placeholders from the host's environment.
 */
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
        // An unset variable shows by its placeholder coming back unchanged. Without this check the
        // caller would take the placeholder itself for a URL. `url` stays untouched on both
        // failures.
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

// The name "offers" appears twice, once for the word renew and once for codes. `Commands` accepts
// that because both entries belong to the same package.
constexpr Command kCommands[] = {
    {"catalog", "", "List the products on sale", SayCatalog,
     "The product asks static.norvane.example, or %GetProductCatalogEndpointUrl% if it is set.\n"
     "To provide that server, use Route and TrustedRoot in host.ini (see --help)."},
    {"offers", "renew", "Show the prices of a renewal", SayRenewalOffers},
    {"offers", "CODE...", "Show the prices of products", SayPurchaseOffers,
     "Run \"flag bl.AcquisitionOfferV2 1\" first.\n"
     "The product asks offers.norvane.example, or %OfferProductMethodUrl% if it is set."},
    {"qr", "", "Draw the QR code that opens the vendor's mobile page on a phone", DrawQrCode},
};

}  // namespace

extern const Package kPackage{
    .serve = Serve,
    .beforeStop = [](Host& host) { host.Get<QrCodeService>().Close(); },
    .subject = "Buying",
    .commands = kCommands,
};

}  // namespace host::commerce
