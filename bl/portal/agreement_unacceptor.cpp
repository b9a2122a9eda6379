// Revokes the portal's agreements when the product signs out, because they belong to the account.
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/portal/identity.h"
#include "bl/portal/tolk.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using agreements::IAgreementsService;
using tolk::ConnectionStatus;
using tuva::result_t;

class MyNorvaneAgreementUnacceptor final
    : public Logic<MyNorvaneAgreementUnacceptor, Publishes<IMyNorvaneAgreementUnacceptor>,
                   Listens<ITolkConnectionStatusEvent>, CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x1D001D0C};
    static constexpr char kName[] = "MyNorvaneAgreementUnacceptor";

    explicit MyNorvaneAgreementUnacceptor(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<ITolkConnectionStatusEvent>();
    }

    result_t SkipNextReset() override {
        skipNext_ = true;
        return tuva::sOk;
    }
    result_t CancelSkipNextReset() override {
        skipNext_ = false;
        return tuva::sOk;
    }

    result_t SuppressResets() override {
        if (++suppressions_ != 1) return tuva::sFalse;
        TUVA_TRACE(tracer(), 700) << "Suppressed";
        return tuva::sOk;
    }
    result_t ResumeResets() override {
        if (--suppressions_ != 0) return tuva::sFalse;
        TUVA_TRACE(tracer(), 700) << "Resumed";
        ConnectionStatus connectionStatus{};
        if (const result_t result = TUVA_TRY(tracer(), GetConnectionStatus(connectionStatus)); Failed(result))
            return result;
        return connectionStatus == ConnectionStatus::Unregistered ? ResetAgreements() : tuva::sOk;
    }

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        const bool resets = status == ConnectionStatus::Unregistered && TakeWishForReset();
        {
            std::scoped_lock lock(generalLock_);
            TraceStatuses("OnConnectionStatusChanged: ", status);
            if (!resets) lastStatus_ = status;
        }
        return resets ? ResetAgreements() : tuva::sOk;
    }

    result_t OnStartupDelayed() override {
        ConnectionStatus status{};
        if (const result_t result = GetConnectionStatus(status); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Can't get connection status, error: " << result;
            return result;
        }
        {
            std::scoped_lock lock(generalLock_);
            TraceStatuses("OnStartupDelayed: ", status);
            const bool stoppedWhileLeaving =
                status == ConnectionStatus::Unregistered && lastStatus_ == ConnectionStatus::Unregistering;
            if (!stoppedWhileLeaving || !TakeWishForReset()) return tuva::sOk;
            TUVA_TRACE(tracer(), 700) << "Need to reset acceptance of agreements because we weren't able to "
                                         "do that in previous session";
        }
        return ResetAgreements();
    }

private:
    // Uses up a skip even while resets are suppressed.
    bool TakeWishForReset() { return !skipNext_.exchange(false) && suppressions_ == 0; }

    void TraceStatuses(const char* event, ConnectionStatus status) const {
        TUVA_TRACE(tracer(), 700) << event << "last connection status " << lastStatus_.Get()
                                  << ", current connection status " << status;
    }

    result_t GetConnectionStatus(ConnectionStatus& status) const {
        tuva::InterfacePtr<ITolkClientInfoProvider> tolkInfoProvider;
        const result_t found =
            TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*context().locator, tolkInfoProvider),
                         "tuva::GetInterface(GetServiceLocator(), tolkInfoProvider.Ref())");
        return Failed(found) ? found : TUVA_TRY(tracer(), tolkInfoProvider->GetConnectionStatus(status));
    }

    // If revoking fails, the stored status makes the next start try again.
    result_t ResetAgreements() {
        SetLastStatus(ConnectionStatus::Unregistering);
        const result_t result = WithdrawAgreements();
        if (Succeeded(result)) SetLastStatus(ConnectionStatus::Unregistered);
        return result;
    }
    void SetLastStatus(ConnectionStatus status) {
        std::scoped_lock lock(generalLock_);
        lastStatus_ = status;
    }

    result_t WithdrawAgreements() const {
        static constexpr std::pair<std::string_view, const char*> kResets[] = {
            {agreements::kMyNorvane, "ResetAgreement(agreementsService, agreement::MyNorvane)"},
            {agreements::kMyNorvaneLite, "ResetAgreement(agreementsService, agreement::MyNorvaneLite)"},
            {agreements::kMyNorvaneFeatures,
             "ResetAgreement(agreementsService, agreement::MyNorvaneFeatures)"},
        };
        tuva::InterfacePtr<IAgreementsService> service;
        const result_t found =
            TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*context().locator, service),
                         "tuva::GetInterface(GetServiceLocator(), agreementsService.Ref())");
        if (Failed(found)) return found;
        for (const auto& [id, step] : kResets)
            if (const result_t result = TraceFailure(tracer(), ResetAgreement(service.get(), id), step);
                Failed(result))
                return result;
        return tuva::sOk;
    }

    result_t ResetAgreement(IAgreementsService* agreementsService, std::string_view agreementId) const {
        const result_t accepted = agreementsService->IsAgreementAccepted(agreementId);
        TUVA_TRACE(tracer(), 700) << agreementId << " agreement status "
                                  << tuva::trace::WriteHex32{Code(accepted)};
        if (accepted != tuva::sOk) return tuva::sOk;
        return TUVA_TRY(tracer(), agreementsService->SetAgreementAccepted(agreementId, false));
    }

    std::atomic<bool> skipNext_ = false;
    std::atomic<std::uint32_t> suppressions_ = 0;
    PersistentParam<ConnectionStatus> lastStatus_{*this, "LastConnectionStatus"};  // under `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kMyNorvaneAgreementUnacceptor =
    LogicRegistryRecord::Of<MyNorvaneAgreementUnacceptor>();

}  // namespace bl::portal
