// Creates the host's garbage collector at the first VPN connection or on request, and keeps it.
#include "bl/core/logic.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/periodic_gc.h"
#include "tuva/host/garbage_collector.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

class PeriodicGCController final
    : public Logic<PeriodicGCController, Publishes<IPeriodicGCController>, Follows<IVpnConnectionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x20D5DFAD};
    static constexpr char kName[] = "PeriodicGCController";

    using Logic::Logic;

    result_t Start() override {
        TUVA_TRACE(tracer(), 700) << "Start controller";
        return Guarded([&] { EnsureCollector(); });
    }

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        return Guarded([&] {
            if (IsConnected(now.state)) EnsureCollector();
        });
    }

private:
    // Get the collector under the lock, or two threads could each create one.
    void EnsureCollector() {
        std::scoped_lock lock(generalLock_);
        if (collector_) return;
        TUVA_TRACE(tracer(), 700) << "Create periodic garbage collector";
        tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, collector_));
    }

    tuva::InterfacePtr<tuva::IGarbageCollector> collector_;
};

}  // namespace

extern const LogicRegistryRecord kPeriodicGCController = LogicRegistryRecord::Of<PeriodicGCController>();

}  // namespace bl::vpn_features
