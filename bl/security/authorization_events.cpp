#include "bl/security/authorization_events.h"

#include "bl/core/package.h"

namespace bl::security {
namespace {

using namespace huxwend_common;
using tuva::result_t;
using Sink = IAuthorizationEventSink;

class AuthorizationEventsRelay final : public tuva::Implements<Sink, IAuthorizationEventSubscription> {
public:
    static constexpr tuva::ClassId kClassId{0xA37C3097};

    explicit AuthorizationEventsRelay(tuva::IServiceLocator&) {}

    result_t OnAuthorizationEvent(const AuthorizationEvent& event) override {
        sinks_.Fire([&](Sink& sink) noexcept { return sink.OnAuthorizationEvent(event); });
        return tuva::sOk;
    }

    result_t Subscribe(Sink* sink) override { return sinks_.Subscribe(sink); }
    result_t Unsubscribe(Sink* sink) override { return sinks_.Remove(sink); }
    result_t UnsubscribeAndWait(Sink* sink) override { return sinks_.RemoveAndWait(sink); }

private:
    tuva::EventList<Sink> sinks_;
};

}  // namespace

using product_platform::ServiceObject;
extern const ServiceObject kAuthorizationEventsRelay = ServiceObject::Of<AuthorizationEventsRelay>();

}  // namespace bl::security
