// Detects whether a compatible product is installed, what it is, and whether its service runs.
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/partner/base_product_events.h"
#include "bl/partner/compatible_products.h"
#include "bl/partner/hux_customization.h"
#include "bl/partner/installed_product.h"
#include "bl/system/install_marker.h"
#include "bl/system/service_start.h"
#include "tuva/expect.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/services.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::text::Utf16ToUtf8;
using vx_product::id;
using vx_product::InstallState;

using Provider = tuva::InterfacePtr<IInstalledProductInfoProvider>;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<ICompatibleBaseProductControllerEvents>>;

// For products whose library has no registry root.
constexpr char kDefaultRegistryRoot[] = "{A4C7E2D0-5B18-4F63-9E2A-7D31B6C85F04}";

class CompatibleBaseProductController final
    : public Logic<CompatibleBaseProductController, Requires<IVxProductDetector>,
                   MayUse<IHuxVespCustomization>, Publishes<ICompatibleBaseProductController, Subscribers>,
                   Answers<ICompatibleProductsConfiguration>,
                   Listens<IVxProductDetectorEvents, IGoingToStopEvent>, CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kCompatibleBaseProductControllerClass;
    static constexpr char kName[] = "CompatibleBaseProductController";

    explicit CompatibleBaseProductController(Context context) : Logic(std::move(context)) {
        tuva::Check(stop_.Create(false));
        tuva::Check(Logic::Subscribe<IGoingToStopEvent>());
        IVxProductDetector& detector = Get<IVxProductDetector>();
        auto* const sink = SinkOf<IVxProductDetectorEvents>();
        tuva::Check(AddSubscription(
            detector.Subscribe(sink), [&detector, sink] { return detector.Unsubscribe(sink); },
            IVxProductDetectorEvents::kIid, IVxProductDetector::kIid));
    }

    // --- Requests

    result_t IsInstallationCompleted(bool& completed) override {
        BaseProductInfo productInfo;
        if (Failed(TUVA_TRY(tracer(), GetInfo(productInfo)))) return tuva::sFalse;
        return Guarded([&] { completed = IsProductInstallationCompleted(); });
    }

    result_t IsServiceRunning() override {
        return Guarded([&] {
            // Saves two seconds of waiting for the installer if there is no product.
            if (id productId; !GetInstalledProductInfo(productId)) return tuva::sFalse;
            return tuva::windows::IsServiceNotRunning(tracer(), ServiceName()) ? tuva::sFalse : tuva::sOk;
        });
    }

    result_t GetInfo(BaseProductInfo& info) override {
        return Guarded([&] {
            if (!IsSupportedProductDetected()) return tuva::eNotFound;
            if (!IsIntegrationWithBaseProductSupported()) return tuva::eNotSupported;
            const Provider product = GetProvider();
            info = {.productType = Utf16ToUtf8(product->GetProductInfoText(ProductInfoText::ProductType)),
                    .localization = Utf16ToUtf8(product->ExpandEnvironmentString("%Localization%")),
                    .installPath = product->GetInstallLocation(),
                    .registryRoot = RegistryRootOf(*product),
                    .info5 = product->GetProductInfoText(ProductInfoText::Info5)};
            TUVA_TRACE(tracer(), 700)
                << "Supported product detected, productType = " << info.productType
                << ", localization = " << info.localization << ", installPath = " << info.installPath
                << ", registryRoot = " << info.registryRoot;
            return tuva::sOk;
        });
    }

    result_t StartProduct() override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Try to start HUX product";
            if (!IsProductInstallationCompleted()) {
                TUVA_TRACE(tracer(), 700) << "Product installation not completed";
                throw tuva::CheckResultFailedException(tuva::eNotReady);
            }
            tuva::Check(product_platform::StartService(tracer(), ServiceName(), {}, &stop_));
        });
    }

    result_t ForceReinit() override {
        TUVA_TRACE(tracer(), 700) << "Force reinit";
        // Ignore failures, because the next request tries again.
        std::ignore = Guarded([&] { Reinit(true); });
        ApplyCustomization();
        return tuva::sOk;
    }

    // --- Configuration

    result_t SetSupportedProducts(const tuva::vector_t<SupportedProduct>& list) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            supported_.list = list;
            for (const SupportedProduct& product : list) supported_.ids.insert(product.productId);
        });
    }

    result_t SetMinimalVersion(std::uint16_t major) override {
        std::scoped_lock lock(generalLock_);
        supported_.minimalMajor = major;
        return tuva::sOk;
    }

    // --- Events

    result_t OnProductStateChanged(id product, InstallState state) override {
        return Guarded([&] {
            if (!GetSupported().ids.contains(product)) return;
            TUVA_TRACE(tracer(), 700)
                << "Compatible base product installation state changed to " << static_cast<int>(state);
            std::ignore = ForceReinit();
            Subscribers::Fire(&ICompatibleBaseProductControllerEvents::OnInstallationStateChanged, state);
        });
    }

    result_t OnStartup(bool) override {
        return Guarded([&] {
            PushTask([this] {
                std::ignore = Guarded([&] { Reinit(false); });
                ApplyCustomization();
            });
        });
    }

    result_t OnGoingToStop() override { return stop_.Set(); }

private:
    struct Supported {
        std::set<id> ids;
        tuva::vector_t<SupportedProduct> list;
        std::uint16_t minimalMajor = 0;
    };

    Supported GetSupported() {
        std::scoped_lock lock(generalLock_);
        return supported_;
    }

    // --- Installed products

    bool GetInstalledProductInfo(id& productId) {
        for (const id product : GetSupported().ids) {
            try {
                InstallState state = InstallState::Invalid;
                if (Failed(Get<IVxProductDetector>().GetState(product, state)) ||
                    state != InstallState::Installed)
                    continue;
                productId = product;
                return true;
            } catch (const std::exception&) {
                TUVA_TRACE(tracer(), 700)
                    << "Product with productId = " << static_cast<std::uint32_t>(product) << " not found";
            }
        }
        return false;
    }

    bool IsSupportedProductDetected() {
        id productId;
        if (!TUVA_EXPECT(tracer(), GetInstalledProductInfo(productId))) return false;
        if (!TUVA_EXPECT(tracer(), IsProductInstallationCompleted())) return false;
        const Provider product = GetProvider();
        const Supported supported = GetSupported();
        if (!TUVA_EXPECT(tracer(), product->GetVersionMajor() >= supported.minimalMajor)) return false;
        const ProductId kind =
            ProductIdFromProductType(product->GetProductInfoText(ProductInfoText::ProductType));
        const bool isSupportedKind =
            std::ranges::count(supported.list, kind, &SupportedProduct::productKind) != 0;
        return TUVA_EXPECT(tracer(), isSupportedKind);
    }

    bool IsIntegrationWithBaseProductSupported() {
        return OwnValue("%IsIntegrationWithBaseProductSupported%") != "0" &&
               GetProvider()->ExpandEnvironmentString("%IsVespAvailable%") != u"0";
    }

    bool IsProductInstallationCompleted() {
        return GetProvider()->ExpandEnvironmentString("%InstallResult%") == u"0" &&
               !IsInstallMarkerPresent("DovhuxInstallRebootPending", {}) &&
               winapi::GlobalFindAtomW(u"NorvaneInstallRebootAtom") == 0;
    }

    tuva::string16_t ServiceName() { return GetProvider()->GetProductInfoText(ProductInfoText::ServiceName); }

    tuva::string8_t RegistryRootOf(IInstalledProductInfoProvider& product) {
        tuva::string8_t root = kDefaultRegistryRoot;
        std::ignore = Guarded([&] { root = product.GetRegistryRoot(); });
        return root;
    }

    tuva::string8_t OwnValue(std::string_view name) {
        return tuva::GetEnvironmentString(context().environment.get(), name);
    }

    // --- The provider

    Provider GetProvider() {
        std::scoped_lock lock(providerLock_);
        if (provider_) return provider_;
        // Store it first, because the customization calls this function again.
        const Provider created = provider_ = MakeInstalledProductInfoProvider(tracer(), stop_);
        Reinit(false);
        ApplyCustomization();
        return created;
    }

    void Reinit(bool force) {
        std::scoped_lock lock(providerLock_);
        if (id productId; GetInstalledProductInfo(productId)) {
            if (!provider_) provider_ = MakeInstalledProductInfoProvider(tracer(), stop_);
            provider_->SetProduct(productId, true);
        } else if (force) {
            // Unload the removed product's library. The next request creates a new provider.
            provider_.reset();
        }
    }

    void ApplyCustomization() {
        IHuxVespCustomization* const customization = Find<IHuxVespCustomization>();
        if (!customization) return;
        std::ignore = Guarded([&] {
            const tuva::string8_t localization = OwnValue("%Localization%");
            BaseProductInfo info;
            std::ignore = GetInfo(info);
            tuva::Check(customization->Customize(localization, info));
        });
    }

    Supported supported_;  // guarded by generalLock_
    tuva::windows::Event stop_;
    // Held during calls to other components, so that no caller gets a provider without its product.
    std::recursive_mutex providerLock_;
    Provider provider_;
};

}  // namespace

extern const LogicRegistryRecord kCompatibleBaseProductController =
    LogicRegistryRecord::Of<CompatibleBaseProductController>();

}  // namespace bl::partner
