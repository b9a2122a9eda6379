#include "bl/partner/product_detector.h"
#include "testing/product/product_test.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace product_platform;

struct Witness final : tuva::Implements<IVxProductDetectorEvents> {
    explicit Witness(Console& console) : voice(console.voice) {}
    tuva::result_t OnProductStateChanged(vx_product::id, vx_product::InstallState state) override {
        return voice->Say(NameOf(state)), tuva::sOk;
    }
    const std::shared_ptr<Voice> voice;
};

using ProductsTest = ProductTest;

TEST_F(ProductsTest, DetectsAProductByItsRegistryKey) {
    Start();
    EXPECT_EQ(Run("products"), "Vesp: Installed\n");
    const auto witness = tuva::Make<Witness>(console());
    EXPECT_EQ(Get<IVxProductDetector>()->Subscribe(witness.get()), tuva::sOk);
    machine.registry().Create(u"HKLM\\" + vx_product::KeyOf(vx_product::id::Tarq2));
    EXPECT_EQ(Await("Installed"), "Installed\n");
    EXPECT_EQ(Run("products"), "Tarq2: Installed\nVesp: Installed\n");
}

}  // namespace
}  // namespace host
