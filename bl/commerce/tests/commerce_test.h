// Fixture with the three logics and a simulated portal.
#pragma once

#include "bl/commerce/product_catalog.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/registration.h"
#include "bl/product/url_template.h"
#include "host/framework/documents.h"
#include "records.h"
#include "testing/fake_portal.h"
#include "testing/logic_test.h"
#include "tuva/host/portal_rest.h"

namespace bl::commerce {

using namespace product_platform;
using namespace std::chrono_literals;
using tuva::InterfacePtr;
using tuva::result_t;

extern const LogicRegistryRecord kAcquisitionOfferProvider, kProductCatalogProvider, kQrCodeRequester;

// Factory and client in one object. Each client that is created is this object, so `requests` and
// `waiting` survive a restart of the logics.
struct FakeRest final : tuva::Implements<tolk::IRestClientFactory, tolk::IRestClientAsync> {
    result_t CreateRestClient(InterfacePtr<tolk::IRestClientAsync>& client) override {
        return client = InterfacePtr<tolk::IRestClientAsync>(this), tuva::sOk;
    }
    // Doesn't answer by itself: the request stays open until `Answer` is called. There is one slot
    // for the callback, so a further request replaces the one that waits.
    result_t GetAsync(const tolk::RestRequest& request, tolk::IRestResponseCallback* callback,
                      RequestHandle&) override {
        // A refused request leaves no trace, so `requests` counts accepted ones only.
        if (Failed(refusal)) return refusal;
        requests.push_back(request);
        waiting = InterfacePtr(callback);
        return tuva::sOk;
    }
    void Answer(const tolk::RestResponse& response, result_t result = tuva::sOk) {
        ASSERT_TRUE(waiting);
        // The slot is emptied before the call, because the callback may start the next request,
        // which puts its own callback there. Clearing it afterwards would lose that one.
        EXPECT_EQ(std::exchange(waiting, nullptr)->OnResponse(result, response), tuva::sOk);
    }

    result_t refusal = tuva::sOk;
    std::vector<tolk::RestRequest> requests;
    InterfacePtr<tolk::IRestResponseCallback> waiting;
};

struct PortalWithRest final : vesp::FakePortalClient {
    // Diverts just the factory interface, which is what `CreateRestClient` asks the portal for.
    // The rest behaves as in the base class.
    result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        return iid == tolk::IRestClientFactory::kIid ? rest->QueryInterface(iid, out)
                                                     : FakePortalClient::QueryInterface(iid, out);
    }
    const InterfacePtr<FakeRest> rest = tuva::Make<FakeRest>();
};

struct FakeProduct final : tuva::Implements<ITolkRegistration, IFeatureFlags, IParamResolver> {
    result_t AddRegistrationProduct(PortalApplicationId) override { return tuva::eNotImplemented; }
    result_t GetRegistrationProducts(tuva::vector_t<PortalApplicationId>&) override {
        return tuva::eNotImplemented;
    }
    result_t GetApplicationId(PortalApplicationId& own) override {
        return own = PortalApplicationId{17}, tuva::sOk;
    }
    // `sFalse` is a success code as well, so only a comparison with `sOk` tells whether a feature
    // is on.
    result_t IsFeatureEnabled(std::string_view name) override {
        return name == "bl.AcquisitionOfferV2" ? tuva::sOk : tuva::sFalse;
    }
    result_t GetFeatureValue(std::string_view, tuva::string8_t&) override { return tuva::eNotFound; }
    // The value `vesp` turns up as `act-pid` in the offer tests that pass no id.
    result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) override {
        return name == u"ApplicationType" ? (value = u"vesp", tuva::sOk) : tuva::eNotFound;
    }
    result_t ResolveUrlParameter(std::u16string_view, tuva::string16_t&) override {
        return tuva::eNotImplemented;
    }
};

// Records what a provider reports, in order, and can run one action from inside the callback.
template <class Payload>
struct Heard final : tuva::Implements<IRequestCallback<Payload>> {
    // Stores the payload first and then shares the path of `OnError`, so `then` runs for success
    // and failure alike and already sees the new `last`.
    result_t OnResult(const Payload& payload) override { return last = payload, OnError(tuva::sOk); }
    result_t OnError(result_t result) override {
        results.push_back(result);
        // The action is removed before it runs, so a result that arrives during it doesn't start
        // it again. The result is already recorded if the action throws.
        if (then) std::exchange(then, nullptr)();
        return tuva::sOk;
    }
    std::vector<result_t> Take() { return std::exchange(results, {}); }

    std::vector<result_t> results;  // 0 means `OnResult`
    // The payload of the latest success; neither an error nor `Take` clears it.
    Payload last;
    std::function<void()> then;
};

struct CommerceTest : vesp::LogicTest {
    CommerceTest() {
        // One object is registered for all three interfaces. The services go in before the logics
        // are registered, so the logics can find them from the start.
        const auto product = tuva::Make<FakeProduct>();
        Put<ITolkRegistration>(product);
        Put<IFeatureFlags>(product);
        Put<IParamResolver>(product);
        Put<tolk::ITolkClient>(portal);
        Put<tuva::IJsonStorageFactory>(tuva::Make<host::JsonStorageFactory>());
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        // Source of the default `region=US` and `language=en` in offer requests; tests change it
        // to vary the locale.
        environment->Set(u"Localization", u"en-US");
        Register(kAcquisitionOfferProvider);
        Register(kProductCatalogProvider);
        Register(kQrCodeRequester);
    }

    const InterfacePtr<PortalWithRest> portal = tuva::Make<PortalWithRest>();
    // Bound through `portal`, which must therefore be declared first: members are initialized in
    // the order of declaration.
    FakeRest& rest = *portal->rest;
    RequestHandle handle;
};

}  // namespace bl::commerce
