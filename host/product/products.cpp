// The maker's products on this machine.
#include <algorithm>
#include <semaphore>

#include "bl/product/product_detector.h"
#include "host/console/console.h"
#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace host::product {
namespace {

using namespace product_platform;
using namespace vx_product;

struct Listener final : tuva::Implements<IVxProductDetectorEvents> {
    tuva::result_t OnProductStateChanged(id, InstallState) override { return changes.release(), tuva::sOk; }
    std::counting_semaphore<> changes{0};
};

// As an installer would. The detector finds it out by itself.
void Change(IVxProductDetector& detector, std::string_view step, std::string_view name) {
    const auto product = std::ranges::find(kProducts, name, &Product::name);
    if (product == kProducts.end() || product->upgradeCode.empty())
        throw std::runtime_error("say a product such as Tarq2");
    if (product->id == id::Vesp && step == "remove")
        throw std::runtime_error("the product can't remove itself");
    const std::u16string key = u"HKLM\\" + KeyOf(product->id);
    winapi::Registry& registry = winapi::Machine::Current().registry();
    if (registry.Exists(key) == (step == "add")) return;

    const auto listener = tuva::Make<Listener>();
    tuva::Check(detector.Subscribe(listener.get()));
    step == "add" ? registry.Create(key) : registry.Delete(key);
    // An installation that hasn't finished is not announced.
    std::ignore = listener->changes.try_acquire_for(std::chrono::seconds(1));
    std::ignore = detector.Unsubscribe(listener.get());
}

void ListOrChange(Console& console, Arguments arguments) {
    const auto detector = tuva::Get<IVxProductDetector>(*console.host.locator);
    if (!arguments.empty()) Change(*detector, arguments[0], arguments[1]);
    for (const Product& product : kProducts) {
        InstallState state = InstallState::Invalid;
        std::ignore = detector->GetState(product.id, state);
        if (state != InstallState::NotInstalled)
            console.Say(std::string(product.name).append(": ").append(NameOf(state)));
    }
}

}  // namespace

extern const Command kOtherProducts{
    "products", "[add|remove PRODUCT]", "lists the maker's products on this machine", ListOrChange,
    "\"products add Tarq2\" does what its installer would; the product finds that out by itself."};

}  // namespace host::product
