// A command for the vendor's products on the machine.
#include <algorithm>
#include <semaphore>

#include "bl/partner/product_detector.h"
#include "host/console/console.h"
#include "host/partner/installation.h"

namespace host::product {
namespace {

using namespace product_platform;
using namespace vx_product;

struct Listener final : tuva::Implements<IVxProductDetectorEvents> {
    tuva::result_t OnProductStateChanged(id, InstallState) override { return changes.release(), tuva::sOk; }
    std::counting_semaphore<> changes{0};
};

// Adds or removes a product, as its installer would. Then waits until the detector has noticed.
void Change(World& world, IVxProductDetector& detector, std::string_view step, std::string_view name) {
    const auto product = std::ranges::find(kProducts, name, &Product::name);
    if (product == kProducts.end() || product->upgradeCode.empty())
        throw std::runtime_error("expected a product, such as Tarq2");
    if (product->id == id::Vesp && step == "remove")
        throw std::runtime_error("the product can't remove itself");
    if (partner::IsInstalled(product->id) == (step == "add")) return;

    const auto listener = tuva::Make<Listener>();
    tuva::Check(detector.Subscribe(listener.get()));
    step == "add" ? partner::Install(world, product->id) : partner::Remove(world, product->id);
    // Yorv's installation never counts as finished, so the detector doesn't announce it.
    const bool unfinished = product->id == id::Yorv;
    std::ignore = listener->changes.try_acquire_for(std::chrono::seconds(unfinished ? 1 : 10));
    std::ignore = detector.Unsubscribe(listener.get());
}

void ListOrChange(Console& console, Arguments arguments) {
    const auto detector = tuva::Get<IVxProductDetector>(*console.host.locator);
    if (!arguments.empty()) Change(console.host.world, *detector, arguments[0], arguments[1]);
    for (const Product& product : kProducts) {
        InstallState state = InstallState::Invalid;
        std::ignore = detector->GetState(product.id, state);
        if (state != InstallState::NotInstalled)
            console.Say(std::string(product.name).append(": ").append(NameOf(state)));
    }
}

}  // namespace

extern const Command kOtherProducts{
    "products", "[add|remove PRODUCT]", "List, add, or remove the vendor's products on the machine",
    ListOrChange,
    "\"products add Tarq2\" does what its installer would do. The product detects the change by itself.\n"
    "Hux is the partner suite; see \"help partner\"."};

}  // namespace host::product
