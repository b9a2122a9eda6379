/*
 * Traces failed requests and announces them to subscribers from a pushed task, so that whoever
 * reports a failure, possibly under the lock that guards the delivery of answers, doesn't run the
 * handlers itself.
 */
#include "bl/core/logic.h"
#include "bl/vpn/infra_errors.h"
#include "tuva/expect.h"

namespace bl::vpn {
namespace {

using namespace product_platform;

using Subscription = tuva::ISubscriptionTo<vesp::IInfraRequestErrorPublisherEvents>;

class InfraRequestErrorPublisher final
    : public Logic<InfraRequestErrorPublisher, Serves<vesp::IInfraRequestErrorPublisher>,
                   Publishes<tuva::EventSource<Subscription>>> {
public:
    static constexpr tuva::ClassId kClassId{0x2DCFE72E};
    static constexpr char kName[] = "InfraRequestErrorPublisher";
    using Logic::Logic;

    tuva::result_t PublishError(const vesp::ErrorInfo& error) override {
        TUVA_TRACE(tracer(), 800) << "ErrorInfo:\n\t\tRequest: " << static_cast<std::uint32_t>(error.request)
                                  << "\n\t\tError: " << tuva::trace::WriteHex32{error.error}
                                  << "\n\t\tRetryScheduled: " << (error.retryScheduled ? "yes" : "no")
                                  << "\n\t\tParam: " << error.param;
        // During a stop the error is traced but not fired, and the caller still gets success.
        if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::sOk;
        return Guarded([&] {
            // The task holds its own copy of `error`, because the caller's object, a temporary in
            // `InfraRequests::Publish`, may be gone when it runs.
            PushTask([this, error] {
                Fire(&vesp::IInfraRequestErrorPublisherEvents::OnInfraRequestError, error);
            });
        });
    }

private:
    using tuva::EventSource<Subscription>::Fire;
};

}  // namespace

extern const LogicRegistryRecord kInfraRequestErrorPublisher =
    LogicRegistryRecord::Of<InfraRequestErrorPublisher>();

}  // namespace bl::vpn
