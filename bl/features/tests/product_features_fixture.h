// The provider of product features, with fake subscribers and controllers.
#pragma once

#include "bl/core/product_features.h"
#include "testing/logic_test.h"

namespace bl::features {

using namespace product_platform;

extern const LogicRegistryRecord kProductFeatureProvider;

// One object plays both the event subscribers and the feature controller. It hands out the names
// and blocks a test has set, and records what it is told as short strings that tests compare
// whole.
struct Neighbour final
    : tuva::Implements<IAskForFeaturesEvent, IRegisterFeatureControllersEvent, IInitializeBlockFeaturesEvent,
                       IProductFeatureProviderEvents, IProductFeatureController> {
    tuva::result_t OnAskForFeatures(ProductFeatures& all, ProductFeatures& none) override {
        ++asked;
        // Runs before the lists are filled, so the hook acts while the catalogue is still loading.
        if (whenAsked) whenAsked();
        all.insert(all.end(), available.begin(), available.end());
        none.insert(none.end(), unavailable.begin(), unavailable.end());
        // Returned after the names are added, so a failing answer still leaves them in the lists.
        return answer;
    }
    tuva::result_t OnRegisterFeatureControllers(IProductFeatureControllerRegistry& registry) override {
        registry.RegisterControllers(available, this);
        registry.RegisterControllers(available, nullptr);  // rejected
        registry.RegisterController("unknown", this);
        return tuva::sOk;
    }
    tuva::result_t OnInitializeBlockFeatures(tuva::vector_t<BlockFeaturesRecord>& all) override {
        all.insert(all.end(), blocks.begin(), blocks.end());
        return tuva::sOk;
    }
    tuva::result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>& changes) override {
        for (const auto& [name, state, reasons] : changes) {
            heard.append(name).append(state == FeatureState::Blocked ? "-" : "+");
            for (const auto& reason : reasons) heard.append(reason);
            heard += ' ';
        }
        // The bar separates events: two changes in one event read "a+ b+ |", in two events "a+ |b+
        // |".
        return heard += '|', tuva::sOk;
    }
    tuva::result_t OnFeatureAllowed(std::string_view name) override {
        return controlled.append(name) += "+ ", tuva::sOk;
    }
    tuva::result_t OnFeatureBlocked(std::string_view name) override {
        controlled.append(name) += "- ";
        // The hook is emptied before it runs, so it can change blocks without calling itself
        // again, and it stays cleared even if it throws.
        if (const auto once = std::exchange(whenBlocked, {})) once();
        return tuva::sOk;
    }

    ProductFeatures available, unavailable;
    tuva::vector_t<BlockFeaturesRecord> blocks;
    tuva::result_t answer = tuva::sOk;
    std::function<void()> whenAsked, whenBlocked;

    // Lets tests tell a reused catalogue from a second load.
    int asked = 0;
    std::string heard, controlled;  // "a-R a+ |": a blocked for R, a enabled, end of event
};

struct ProductFeaturesFixture : vesp::LogicTest {
    ProductFeaturesFixture() {
        // Has to be set before the first query, because a load that fails on the product type
        // isn't repeated.
        environment->Set(u"ProductType", u"vesp");
        Register(kProductFeatureProvider);
        // Out of order, and with near misses: "a.b" and "a.b.c" are parts of "a", but "ab" and
        // "a-b" only share its first letter.
        neighbour->available = {"ab", "a.b.c", "a", "a.b", "a-b"};
        Subscribe<IAskForFeaturesEvent>(neighbour.get());
        Subscribe<IRegisterFeatureControllersEvent>(neighbour.get());
        Subscribe<IInitializeBlockFeaturesEvent>(neighbour.get());
        Subscribe<IProductFeatureProviderEvents>(neighbour.get());
    }

    tuva::InterfacePtr<IProductFeatureProvider> Provider() { return Get<IProductFeatureProvider>(); }
    FeatureState StateOf(std::string_view name) {
        // If the provider reported success without writing a state, callers would see 9.
        auto state = FeatureState{9};
        EXPECT_EQ(Provider()->GetFeatureState(name, state), tuva::sOk);
        return state;
    }
    void Block(std::string_view reason, const ProductFeatures& features) {
        EXPECT_EQ(Get<IProductFeatureBlockManager>()->SetBlockedFeatures(reason, features), tuva::sOk);
    }
    // Status events may still be pending when Block returns, so they are delivered before the
    // record is taken. Taking it also clears it, so each comparison covers only what came since
    // the last one.
    std::string Heard() { return Settle(), std::exchange(neighbour->heard, {}); }
    // Doesn't settle first: controller calls have already been made when Block returns.
    std::string Controlled() { return std::exchange(neighbour->controlled, {}); }

    const tuva::InterfacePtr<Neighbour> neighbour = tuva::Make<Neighbour>();
};

}  // namespace bl::features
