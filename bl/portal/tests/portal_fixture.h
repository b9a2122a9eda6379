#pragma once

#include "bl/core/lifecycle.h"
#include "bl/portal/tolk.h"
#include "bl/product/product_information.h"
#include "testing/fake_agreements.h"
#include "testing/fake_portal.h"
#include "testing/fake_product_sync_data.h"
#include "testing/logic_test.h"

namespace bl::portal {

using namespace product_platform;
using namespace testing;
using tolk::ConnectionStatus;
using tuva::InterfacePtr;
using tuva::Make;
using tuva::result_t;

extern const LogicRegistryRecord kMyAccountInfoProvider, kMyNorvaneAgreementUnacceptor,
    kTolkAutomaticRegistration, kTolkAutomaticRegistrationNotifications, kTolkConnect, kTolkLogic,
    kTolkPreinstalledCredentialsProvider, kTolkPreinstalledCredentialsRegistration, kTolkSettingsCustomizer,
    kTolkStatus;

struct FakeProduct final : tuva::Implements<IProductInformationProvider> {
    result_t GetProductType(tuva::string16_t&) override { return tuva::eNotImplemented; }
    result_t GetProductName(tuva::string16_t&) override { return tuva::eNotImplemented; }
    result_t GetProductVersion(tuva::string16_t&) override { return tuva::eNotImplemented; }
    bool UseUnifiedAppId() override { return unified; }
    bool unified = false;
};

struct PortalTest : vesp::LogicTest {
    PortalTest() {
        environment->Set(u"ProductType", u"vesp");
        Put<tolk::ITolkClient>(client);
        Put<ITolkClientInfoProvider>(client);
        Put<IProductInformationProvider>(product);
        Put<IProductSyncData>(state);
        Put<agreements::IAgreementsService>(agreements);
        PutEvents<ITolkConnectionStatusEvent>();
        PutEvents<ITolkRegistrationEvents>();
    }

    void Become(ConnectionStatus status) {
        client->status = status;
        Fire(&ITolkConnectionStatusEvent::OnConnectionStatusChanged, status);
    }
    bool IsAccepted(std::string_view id) { return agreements->IsAgreementAccepted(id) == tuva::sOk; }

    const InterfacePtr<vesp::FakePortalClient> client = Make<StrictMock<vesp::FakePortalClient>>();
    const InterfacePtr<FakeProduct> product = Make<FakeProduct>();
    const InterfacePtr<vesp::FakeProductSyncData> state = Make<vesp::FakeProductSyncData>();
    const InterfacePtr<vesp::FakeAgreements> agreements = Make<vesp::FakeAgreements>();
};

}  // namespace bl::portal
