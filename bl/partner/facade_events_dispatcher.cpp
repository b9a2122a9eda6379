// Notifies the partner suite when the portal connection changes, so that it reads its own portal state again.
#include "bl/core/logic.h"
#include "bl/partner/hux_facade.h"
#include "tuva/host/portal_client.h"

namespace bl::partner {
namespace {

using namespace product_platform;

class HuxVespFacadeEventsDispatcher final
    : public Logic<HuxVespFacadeEventsDispatcher, Requires<vesp::IHuxFacadeProvider>,
                   Follows<ITolkConnectionStatusEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xFB4FE24D};
    static constexpr char kName[] = "HuxVespFacadeEventsDispatcher";

    using Logic::Logic;

    tuva::result_t OnConnectionStatusChanged(tolk::ConnectionStatus) override {
        return Guarded([&] {
            tuva::InterfacePtr<vesp::IHuxFacade> facade;
            if (Failed(Get<vesp::IHuxFacadeProvider>().GetFacade(facade))) return;
            // A suite that hangs must not block the portal's client.
            PushTask([this, facade] {
                TUVA_TRACE(tracer(), 700) << "Fire on tolk connected";
                std::ignore = facade->NotifyEvent(vesp::HuxEvent::TolkConnected);
            });
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kHuxVespFacadeEventsDispatcher =
    LogicRegistryRecord::Of<HuxVespFacadeEventsDispatcher>();

}  // namespace bl::partner
