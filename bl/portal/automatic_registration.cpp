// Allows one automatic registration at a time, which ends when the portal has answered.
#include "bl/portal/automatic_registration.h"

#include <algorithm>
#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "tuva/expect.h"
#include "tuva/host/portal_client.h"
#include "tuva/host/vpn_results.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tuva::result_t;

class TolkAutomaticRegistrationLogic final
    : public Logic<TolkAutomaticRegistrationLogic, Requires<ITolkAutomaticRegistrationNotifications>,
                   Serves<ITolkAutomaticRegistration>, Publishes<IAutomaticRegistrationIdle>,
                   Listens<ITolkConnectionStatusEvent, ITolkRegistrationEvents>, CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x2337B9F1};
    static constexpr char kName[] = "TolkAutomaticRegistrationLogic";
    using Logic::Logic;

    result_t SetFlowState(std::string_view flow, FlowState state) override {
        TUVA_TRACE(tracer(), 700) << "Tolk auto activation \"" << flow
                                  << "\" new state: " << static_cast<std::uint32_t>(state);
        std::scoped_lock lock(generalLock_);
        const auto running = InProcess();
        if (state == FlowState::InProcess && running != flows_.end() && running->first != flow) {
            TUVA_TRACE(tracer(), 300)
                << "Can't start auto registration " << running->first << " is already in process";
            return tuva::eAlreadyDone;
        }
        return Guarded([&] { flows_[std::string(flow)] = state; });
    }

    result_t GetFlowState(std::string_view flow, FlowState& state) override {
        std::scoped_lock lock(generalLock_);
        const auto entry = flows_.find(flow);
        if (entry == flows_.end()) return tuva::eNotFound;
        state = entry->second;
        return tuva::sOk;
    }

    bool IsIdle() override {
        std::scoped_lock lock(generalLock_);
        return std::ranges::all_of(flows_, [](const auto& flow) { return flow.second == FlowState::Idle; });
    }

    result_t OnStartup(bool) override {
        if (const result_t result = Subscribe<ITolkRegistrationEvents>(); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Failed to subscribe to TOLK account status events, rc = "
                                      << tuva::trace::WriteHex32{Code(result)};
        }
        return Guarded([&] { tuva::Check(Subscribe<ITolkConnectionStatusEvent>()); });
    }

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        using enum ConnectionStatus;
        TUVA_TRACE(tracer(), 700) << "OnConnectionStatusChanged: " << status;
        return Guarded([&] {
            if (status == Unregistered) std::ignore = Notifications().RemoveAutoRegisterNotification();
            if (status == Unregistered || status == Registered || status == Connected) EndFlow();
        });
    }

    result_t OnRegistered(bool) override { return tuva::sOk; }

    result_t OnRegistrationError(result_t error) override {
        TUVA_TRACE(tracer(), 700) << "OnRegistrationFailed: result " << error;
        if (!tuva::Expect(tracer(), EndFlow(),
                          "currentAutomaticRegistrationIterator != m_autoRegistrationStates.end()") ||
            error == vpn_client_facade::eAgreementNotAccepted)
            return tuva::sOk;
        return Guarded([&] { return Notifications().ShowConnectionFailureNotification(error); });
    }

private:
    using Flows = std::map<std::string, FlowState, std::less<>>;

    ITolkAutomaticRegistrationNotifications& Notifications() {
        return Get<ITolkAutomaticRegistrationNotifications>();
    }

    // At most one flow is in process.
    Flows::iterator InProcess() {
        return std::ranges::find(flows_, FlowState::InProcess, &Flows::value_type::second);
    }

    // Returns false if no flow was in process.
    bool EndFlow() {
        std::scoped_lock lock(generalLock_);
        const auto running = InProcess();
        if (running == flows_.end()) return false;
        running->second = FlowState::Idle;
        return true;
    }

    Flows flows_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kTolkAutomaticRegistration =
    LogicRegistryRecord::Of<TolkAutomaticRegistrationLogic>();

}  // namespace bl::portal
