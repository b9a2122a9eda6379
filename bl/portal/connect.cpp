// Signs the product in to the portal, and out. Both calls wait for the client's events, the time limit, or
// the stop.
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/tolk.h"
#include "bl/product/product_information.h"
#include "tuva/expect.h"
#include "tuva/host/portal_accounts.h"
#include "tuva/text.h"
#include "tuva/windows/sync.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using namespace tolk;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kTimeoutMs = 300'000;

using Undone = std::shared_ptr<void>;  // something to undo when the last copy is destroyed

// The portal calls these two callbacks before its own functions return.
struct SessionCallback final : tuva::Implements<ISignInSessionCallback> {
    explicit SessionCallback(tuva::ITracer* tracer) : tracer(tracer) {}

    result_t OnSessionCreated(result_t outcome, const Captcha& captcha, ISignInSession* created) override {
        result = outcome;
        captchaExists = !captcha.data.empty();
        session = InterfacePtr(created);
        TUVA_TRACE(tracer.get(), 700)
            << "SignIn session created, result: " << result << ", captcha exists: " << captchaExists;
        return tuva::sOk;
    }

    const InterfacePtr<tuva::ITracer> tracer;
    result_t result = tuva::eUnspecifiedError;
    bool captchaExists = false;
    InterfacePtr<ISignInSession> session;
};

struct LoginCallback final : tuva::Implements<ILoginCallback> {
    explicit LoginCallback(tuva::ITracer* tracer) : tracer(tracer) {}

    result_t OnLoginSucceeded(const AuthenticationToken& received) override {
        token = received;
        result = tuva::sOk;
        TUVA_TRACE(tracer.get(), 700) << "Login completed";
        return tuva::sOk;
    }
    result_t OnSessionError(result_t error) override { return Fail("Session", error); }
    result_t OnCaptchaError(result_t error) override { return Fail("Captcha", error); }
    result_t OnCredentialsError(result_t error) override { return Fail("Credentials", error); }
    result_t OnSecretCodeRequired() override {
        TUVA_TRACE(tracer.get(), 700) << "Secret code required";
        result = sSecretCodeRequired;
        return tuva::sOk;
    }

    result_t Fail(const char* kind, result_t error) {
        TUVA_TRACE(tracer.get(), 300) << kind << " error, result code: " << error;
        result = error;
        return tuva::sOk;
    }

    const InterfacePtr<tuva::ITracer> tracer;
    result_t result = tuva::eUnspecifiedError;
    AuthenticationToken token;
};

void CheckFinished(const InterfacePtr<IOperationController>& controller) {
    tuva::Check(controller && !controller->IsRunning());
}

class TolkConnect final
    : public Logic<TolkConnect, Requires<IProductInformationProvider>, MayUse<IFeatureFlags>,
                   Publishes<ITolkConnect>, Listens<ITolkConnectionStatusEvent, ITolkRegistrationEvents>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x28F4D2CF};
    static constexpr char kName[] = "TolkConnect";

    explicit TolkConnect(Context context) : Logic(std::move(context)) {
        tuva::Check(connected_.Create(/*autoReset=*/true));
        tuva::Check(disconnected_.Create(/*autoReset=*/true));
    }

    result_t ConnectToTolk(std::string_view login, std::string_view password) override {
        TUVA_TRACE(tracer(), 700) << "Start connecting";
        if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eOperationCancelled;
        return OneAtATime([&] {
            InterfacePtr<ITolkClient> client;
            ConnectionStatus status{};
            result_t result = TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, client));
            if (Succeeded(result)) result = TUVA_TRY(tracer(), client->GetConnectionStatus(status));
            if (Failed(result)) return result;
            if (status != ConnectionStatus::Unregistered) {
                TUVA_TRACE(tracer(), 500) << "Tolk is in wrong status " << status;
                return tuva::eUnexpected;
            }
            result = Guarded([&] { return Connect(*client, login, password); });
            if (result != tuva::sOk) std::ignore = client->CancelRegistration();
            return result;
        });
    }

    result_t DisconnectFromTolk() override {
        TUVA_TRACE(tracer(), 700) << "Should wait unregister from tolk";
        if (IsStoppingTraced()) return tuva::eOperationCancelled;
        return OneAtATime([&] { return Disconnect(); });
    }

    // --- Events that end a wait

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        TUVA_TRACE(tracer(), 700) << "connection status changed to " << status;
        if (status == ConnectionStatus::Connected) return connected_.Set();
        return status == ConnectionStatus::Unregistered ? disconnected_.Set() : tuva::sOk;
    }

    result_t OnRegistered(bool) override { return tuva::sOk; }
    result_t OnRegistrationError(result_t error) override {
        TUVA_TRACE(tracer(), 700) << "Registration error";
        registrationError_.store(error);
        return EndWaits();
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "Cancel connection if need";
        return EndWaits();
    }

private:
    result_t EndWaits() {
        std::ignore = connected_.Set();
        std::ignore = disconnected_.Set();
        return tuva::sOk;
    }

    bool IsStoppingTraced() const { return !tuva::Expect(tracer(), !IsStopping(), "Product is stopping"); }

    // Returns false if the product stops, because the reset may have erased that signal.
    bool PrepareWait(const tuva::windows::Event& event) const {
        tuva::Check(event.Reset());
        return !IsStoppingTraced();
    }

    template <class Operation>
    result_t OneAtATime(Operation operation) {
        if (busy_.exchange(true)) {
            TUVA_TRACE(tracer(), 500) << "Logic is not ready;";
            return tuva::eNotReady;
        }
        const result_t result = Guarded(operation);
        busy_ = false;
        return result;
    }

    template <class E>
    [[nodiscard]] Undone ListenTo() {
        tuva::Check(Subscribe<E>());
        return {nullptr, [this](void*) { std::ignore = Unsubscribe<E>(); }};
    }

    // --- Signing in

    result_t Connect(ITolkClient& client, std::string_view login, std::string_view password) {
        const Undone subscriptions[] = {ListenTo<ITolkConnectionStatusEvent>(),
                                        ListenTo<ITolkRegistrationEvents>()};
        registrationError_.store(tuva::sOk);
        AcceptAgreements();

        InterfacePtr<ISignInSession> session;
        if (const result_t result = CreateSession(session); Failed(result)) return result;
        const auto callback = tuva::Make<LoginCallback>(tracer());
        InterfacePtr<IOperationController> controller;
        tuva::Check(session->Login({tuva::string8_t(login), tuva::sensitive_string8_t(password)}, {},
                                   callback.get(), controller));
        CheckFinished(controller);
        TUVA_TRACE(tracer(), 700) << "Login finished, result - " << callback->result;
        if (callback->result != tuva::sOk) return callback->result;
        return Register(client, tuva::text::Cast<tuva::string16_t>(login), callback->token);
    }

    void AcceptAgreements() const {
        InterfacePtr<agreements::IAgreementsService> service;
        tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, service));
        for (const std::string_view id : {agreements::kMyNorvane, agreements::kMyNorvaneFeatures}) {
            const result_t state = service->GetAgreementState(id);
            if (state == tuva::sFalse || state == tuva::eInvalidState) {
                TUVA_TRACE(tracer(), 700) << "Accepting agreement " << id << " on tolk connection";
                tuva::Check(service->SetAgreementAccepted(id, true));
            } else if (state != tuva::sOk) {
                TUVA_TRACE(tracer(), 500) << "Failed to get agreement " << id << " due to " << state;
            }
        }
    }

    result_t CreateSession(InterfacePtr<ISignInSession>& session) const {
        InterfacePtr<IAccountAccessor> accessor;
        tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, accessor));
        const auto callback = tuva::Make<SessionCallback>(tracer());
        InterfacePtr<IOperationController> controller;
        tuva::Check(accessor->CreateSignInSession(callback.get(), controller));
        CheckFinished(controller);
        if (Failed(callback->result)) return callback->result;
        tuva::Check(callback->session != nullptr);
        if (callback->captchaExists) return eCaptchaRequired;
        TUVA_TRACE(tracer(), 700) << "Session created";
        session = std::move(callback->session);
        return tuva::sOk;
    }

    result_t Register(ITolkClient& client, std::u16string_view login, const AuthenticationToken& token) {
        TUVA_TRACE(tracer(), 700) << "Should wait registration by token";
        if (!PrepareWait(connected_)) return tuva::eOperationCancelled;
        tuva::Check(client.RegisterByToken(login, token.text.view()));
        tuva::Check(connected_.Wait(kTimeoutMs));

        ConnectionStatus status{};
        if (Failed(client.GetConnectionStatus(status))) {
            TUVA_TRACE(tracer(), 300) << "Can't get connection status";
        } else if (status == ConnectionStatus::Connected) {
            return tuva::sOk;
        }
        const result_t error = registrationError_;
        TUVA_TRACE(tracer(), 300) << "Connection status is << " << status << ", connectionResult is " << error
                                  << ", registration canceled";
        return FailureOfWait(error, "Tolk error ", "Tolk connection timeout");
    }

    // --- Signing out

    result_t Disconnect() {
        const Undone subscription = ListenTo<ITolkConnectionStatusEvent>();
        registrationError_.store(tuva::sOk);
        InterfacePtr<ITolkClient> client;
        tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, client));
        ConnectionStatus status{};
        tuva::Check(client->GetConnectionStatus(status));
        if (status == ConnectionStatus::Unregistered) {
            TUVA_TRACE(tracer(), 700) << "Product already disconnected";
            return tuva::sOk;
        }
        if (status != ConnectionStatus::Connected) {
            TUVA_TRACE(tracer(), 700) << "Can't disconnect. Product in status " << status;
            return tuva::eUnspecifiedError;
        }

        if (!PrepareWait(disconnected_)) return tuva::eOperationCancelled;
        tuva::Check(client->Unregister());
        const result_t waitResult = disconnected_.Wait(kTimeoutMs);
        if (Failed(TUVA_TRY(tracer(), waitResult))) return waitResult;
        if (const result_t result = TUVA_TRY(tracer(), client->GetConnectionStatus(status)); Failed(result))
            return result;
        if (status == ConnectionStatus::Unregistered) return tuva::sOk;
        return FailureOfWait(registrationError_, "Error while disconnect ", "Disconnect timeout");
    }

    result_t FailureOfWait(result_t reported, const char* error, const char* timeout) const {
        if (Failed(reported)) {
            TUVA_TRACE(tracer(), 300) << error << reported;
            return reported;
        }
        TUVA_TRACE(tracer(), 300) << timeout;
        return tuva::eOperationTimeout;
    }

    tuva::windows::Event connected_, disconnected_;
    std::atomic<result_t> registrationError_ = tuva::sOk;  // set before a wait ends
    std::atomic<bool> busy_ = false;
};

}  // namespace

extern const LogicRegistryRecord kTolkConnect = LogicRegistryRecord::Of<TolkConnect>();

}  // namespace bl::portal
