/*
 * Finds out which product this one was installed with, and keeps the answer as a number in the
 * bundle storage. After an installation it tries that storage, then a persisted parameter, then
 * the base product itself, and writes only if the storage had no known type. Requests for the type
 * read the storage alone, so they depend on that step having run. The tier check is independent of
 * this: it asks the suite through its facade and stores nothing.
 */
#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_id.h"
#include "bl/partner/base_product.h"
#include "bl/partner/bundle_info.h"
#include "bl/partner/bundle_storage.h"
#include "bl/partner/hux_facade.h"
#include "tuva/expect.h"

namespace bl::partner {
namespace {

using namespace product_platform;

// These numbers are stored, so changing one would give a new meaning to values already written. A
// product without a row is stored as unknown.
constexpr struct {
    ProductId product;
    std::uint32_t type;
} kBundleTypes[] = {
    {ProductId::Hux, 1},  {ProductId::Dov, 2},   {ProductId::Velm, 8},          {ProductId::MarloPc, 22},
    {ProductId::Fev, 65}, {ProductId::Vire, 81}, {ProductId::Norvane4win, 107},
};

// Determines after the installation which product this one came with, unless that is already stored.
class VpnBundleInfoProvider final
    : public Logic<VpnBundleInfoProvider, ManagedByHost,
                   Requires<ICompatibleBaseProductController, vesp::IHuxFacadeProvider>,
                   Uses<IBundleStandaloneStorage>, Serves<IVpnBundleInfoProvider>,
                   CreatedBy<IPostInstallEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x2AF147B0};
    static constexpr char kName[] = "VpnBundleInfoProvider";
    using Logic::Logic;

    tuva::result_t GetBundleProductType(std::uint32_t& type) override {
        return Guarded([&] {
            std::uint32_t stored = 0;
            // The caller's variable is set in this case too, so it never has to be read
            // uninitialized after sFalse.
            if (!Get<IBundleStandaloneStorage>().GetInstallationType(stored)) {
                TUVA_TRACE(tracer(), 700) << "ReadBundle error";
                type = kUnknownBundleType;
                return tuva::sFalse;
            }
            TUVA_TRACE(tracer(), 700) << "ReadBundle value:" << stored;
            type = stored;
            return tuva::sOk;
        });
    }

    // Answers sFalse for a missing facade and a failed query as well as for another tier, so
    // sFalse doesn't prove that the tier is different.
    tuva::result_t CheckHuxTier() override {
        return Guarded([&] {
            tuva::InterfacePtr<vesp::IHuxFacade> huxFacade;
            std::ignore = Get<vesp::IHuxFacadeProvider>().GetFacade(huxFacade);
            if (!huxFacade) return tuva::sFalse;
            std::uint32_t tierId = 0, unusedFeatureId = 0;
            if (Failed(TUVA_TRY(tracer(), huxFacade->GetTierInfo(tierId, unusedFeatureId))))
                return tuva::sFalse;
            TUVA_TRACE(tracer(), 800) << "HUX tier id = " << tierId;
            return tierId == 290 || tierId == 236 ? tuva::sOk : tuva::sFalse;
        });
    }

    tuva::result_t OnPostInstall(InstallReason) override {
        return Guarded([&] {
            std::uint32_t type = kUnknownBundleType;
            // With nothing stored the result is sFalse, which Check must let through, or the
            // fallbacks below would never run.
            tuva::Check(GetBundleProductType(type));
            TUVA_TRACE(tracer(), 700) << "BundleProductType is " << type;
            // A known type is kept, so a later installation event doesn't replace the first
            // answer.
            if (type != kUnknownBundleType) return;
            type = persistedType_;
            // The base product is asked only if the parameter is unknown too. An unknown outcome
            // is also written, but it counts as missing at the next installation event, which then
            // tries again.
            WriteBundleType(type != kUnknownBundleType ? type : DeriveBundleType());
        });
    }

private:
    // A failed write is only traced, and the installation event still succeeds.
    void WriteBundleType(std::uint32_t type) {
        if (!tuva::Expect(tracer(), Get<IBundleStandaloneStorage>().SetInstallationType(type),
                          "GetStorage(GetServiceLocator())->WriteBundle(bundleToStore)"))
            return;
        TUVA_TRACE(tracer(), 700) << "WriteBundleToSettings value:" << type;
    }

    std::uint32_t DeriveBundleType() {
        BaseProductInfo base;
        // A base product that gives no information is treated like one that calls itself
        // standalone.
        if (Get<ICompatibleBaseProductController>().GetInfo(base) != tuva::sOk ||
            base.productType == "standalone")
            return kStandaloneBundleType;
        const ProductId id = ProductIdFromProductType(base.productType);
        for (const auto& [product, type] : kBundleTypes)
            if (product == id) return type;
        TUVA_TRACE(tracer(), 300) << "Unknown bundleProductType: " << base.productType;
        return kUnknownBundleType;
    }

    // Only read: replaced by the bundle storage.
    PersistentParam<std::uint32_t> persistedType_{*this, {"", "BundleProductType"}, kUnknownBundleType};
};

}  // namespace

extern const LogicRegistryRecord kVpnBundleInfoProvider = LogicRegistryRecord::Of<VpnBundleInfoProvider>();

}  // namespace bl::partner
