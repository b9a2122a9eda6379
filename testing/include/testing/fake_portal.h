// Fakes of the host's portal client and the logics for automatic registration. They send no events; fire them
// in the test.
#pragma once

#include <gmock/gmock.h>

#include <map>

#include "bl/portal/automatic_registration.h"
#include "bl/portal/client_settings.h"
#include "bl/portal/identity.h"

namespace vesp {

struct FakePortalClient
    : tuva::Implements<tolk::ITolkClient, tolk::IClientSettings, ITolkClientInfoProvider> {
    using result_t = tuva::result_t;

    result_t GetConnectionStatus(tolk::ConnectionStatus& now) override { return now = status, readResult; }
    result_t GetAccountLogin(tuva::string16_t& now) override { return now = login, readResult; }
    result_t GetSettings(tolk::facade::FacadeSettings& now) override { return now = settings, readResult; }
    MOCK_METHOD(result_t, RefreshAccountInfo, (std::uint32_t&, std::uint32_t&), (override));
    MOCK_METHOD(result_t, GetUserId, (tuva::string8_t&), (override));
    MOCK_METHOD(result_t, Reserved1, (), (override));
    MOCK_METHOD(result_t, Reserved2, (), (override));
    MOCK_METHOD(result_t, GetAnonymousState, (tolk::AnonymousState&), (override));
    MOCK_METHOD(result_t, RegisterByToken, (std::u16string_view, std::string_view), (override));
    MOCK_METHOD(result_t, RegisterByOneTimePassword,
                (std::u16string_view, std::string_view, std::string_view), (override));
    MOCK_METHOD(result_t, Unregister, (), (override));
    MOCK_METHOD(result_t, CancelRegistration, (), (override));
    MOCK_METHOD(result_t, Start, (), (override));

    std::atomic<tolk::ConnectionStatus> status = tolk::ConnectionStatus::Unregistered;
    tuva::string16_t login;
    tolk::facade::FacadeSettings settings;
    result_t readResult = tuva::sOk;  // of the unmocked functions
};

struct FakeAutomaticRegistration
    : tuva::Implements<product_platform::ITolkAutomaticRegistration,
                       product_platform::ITolkAutomaticRegistrationNotifications> {
    using result_t = tuva::result_t;
    using FlowState = product_platform::FlowState;

    result_t SetFlowState(std::string_view flow, FlowState state) override {
        if (state == FlowState::InProcess && anotherIsInProcess) return tuva::eAlreadyDone;
        return flows[std::string(flow)] = state, tuva::sOk;
    }
    result_t GetFlowState(std::string_view flow, FlowState& state) override {
        const auto found = flows.find(std::string(flow));
        return found == flows.end() ? tuva::eNotFound : (state = found->second, tuva::sOk);
    }
    MOCK_METHOD(result_t, ShowConnectionFailureNotification, (result_t), (override));
    MOCK_METHOD(result_t, ShowAutoRegisterNotification, (std::u16string_view), (override));
    MOCK_METHOD(result_t, RemoveAutoRegisterNotification, (), (override));

    std::map<std::string, FlowState> flows;
    bool anotherIsInProcess = false;
};

}  // namespace vesp
