// Fixture with the partner logics, the emulated suite, and a fake product detector.
#pragma once

#include <future>

#include "bl/agreements/acceptance_events.h"
#include "bl/core/lifecycle.h"
#include "bl/partner/base_product.h"
#include "bl/partner/compatible_products.h"
#include "bl/partner/hux_facade_events.h"
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"
#include "winapi/machine/modules.h"

namespace bl::partner {

extern const product_platform::LogicRegistryRecord kCompatibleBaseProductController, kHuxFacadeUiNavigator,
    kHuxVespFacadeConnection;

struct SuiteFixture : vesp::LogicTest {
    using id = vx_product::id;
    using result_t = tuva::result_t;

    struct Detector final : tuva::Implements<product_platform::IVxProductDetector> {
        using Sink = product_platform::IVxProductDetectorEvents;
        static vx_product::InstallState StateOf(id product) {
            using enum vx_product::InstallState;
            return host::partner::IsInstalled(product) ? Installed : NotInstalled;
        }
        result_t GetState(id product, vx_product::InstallState& state) override {
            return state = StateOf(product), tuva::sOk;
        }
        result_t Subscribe(Sink* sink) override { return sinks.Subscribe(sink); }
        result_t Unsubscribe(Sink* sink) override { return sinks.Unsubscribe(sink); }
        void Announce(id product) { sinks.Fire(&Sink::OnProductStateChanged, product, StateOf(product)); }

        tuva::EventList<Sink> sinks;
    };

    struct Witness final : tuva::Implements<vesp::IHuxVespFacadeConnectionEvents> {
        result_t OnFacadeConnected(vesp::IHuxFacade* connected) override {
            return facade = tuva::InterfacePtr(connected), heard += '+', tuva::sOk;
        }
        result_t OnFacadeDisconnected() override { return heard += '-', tuva::sOk; }

        std::string heard;
        tuva::InterfacePtr<vesp::IHuxFacade> facade;
    };

    SuiteFixture() {
        using product_platform::ProductId;
        Put<product_platform::IVxProductDetector>(detector);
        Put<agreements::IAgreementsService>(agreements);
        PutEvents<licensing::agreements::IAcceptanceFactChangedEvent>();
        for (const auto* record :
             {&kCompatibleBaseProductController, &kHuxFacadeUiNavigator, &kHuxVespFacadeConnection})
            Register(*record);
        container().SetCustomizer(
            product_platform::kCompatibleBaseProductControllerClass,
            [](tuva::IObject* logic) {
                auto& products = static_cast<product_platform::ICompatibleProductsConfiguration&>(*logic);
                tuva::Check(
                    products.SetSupportedProducts({{id::Hux, ProductId::Hux}, {id::Velto, ProductId::Vire}}));
                tuva::Check(products.SetMinimalVersion(19));
            },
            product_platform::ICompatibleProductsConfiguration::kIid);
    }
    ~SuiteFixture() override {
        Stop();
        EXPECT_FALSE(suite.IsProductRegistered());
    }

    void Settle() override {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        for (std::uint64_t tasks = ~0; std::exchange(tasks, pools->tasksAdded()) != tasks;) {
            LogicTest::Settle();
            ASSERT_TRUE(suite.AwaitIdle(deadline));
        }
    }

    void Start() {
        Subscribe<vesp::IHuxVespFacadeConnectionEvents>(witness.get());
        Fire(&product_platform::IStartupEvent::OnStartup, true);
        Settle();
        Fire(&product_platform::IStartupDelayedEvent::OnStartupDelayed);
    }
    void StartConnected() {
        Install();
        Start();
        ASSERT_EQ(Heard(), "+");
    }
    void GoToStop() {
        stopping = true;
        Fire(&product_platform::IGoingToStopEvent::OnGoingToStop);
    }
    void Install(id product = id::Hux) {
        host::partner::Install(world, product);
        detector->Announce(product);
    }
    void Remove(id product = id::Hux) {
        host::partner::Remove(world, product);
        detector->Announce(product);
    }
    // Returns the events since the last call.
    std::string Heard() { return Settle(), std::exchange(witness->heard, {}); }
    static std::u16string PathOf(std::u16string_view library) {
        return host::partner::FolderOf(id::Hux).append(u"\\").append(library);
    }

    host::World world;
    host::partner::Suite& suite = world.Get<host::partner::Suite>();
    const tuva::InterfacePtr<Detector> detector = tuva::Make<Detector>();
    const tuva::InterfacePtr<Witness> witness = tuva::Make<Witness>();
    const tuva::InterfacePtr<vesp::FakeAgreements> agreements = tuva::Make<vesp::FakeAgreements>("Eula");
};

}  // namespace bl::partner
