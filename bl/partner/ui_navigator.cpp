// Opens windows of the partner suite, and starts the suite if its service is stopped.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/partner/base_product.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/partner/hux_ui_control.h"
#include "tuva/expect.h"
#include "tuva/windows/sync.h"
#include "winapi/processes.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

// Returns a longer limit under Application Verifier or page heap, which slow everything down.
std::uint32_t WaitLimitMs() {
    // One set flag is enough to raise the limit from 90 to 270 seconds.
    constexpr winapi::ULONG kChecks = winapi::FLG_APPLICATION_VERIFIER | winapi::FLG_HEAP_PAGE_ALLOCS;
    return winapi::RtlGetNtGlobalFlags() & kChecks ? 270'000 : 90'000;
}

class HuxFacadeUiNavigator final
    : public Logic<HuxFacadeUiNavigator, Requires<IHuxFacadeProvider, ICompatibleBaseProductController>,
                   Publishes<IHuxUiControl>, Follows<IHuxVespFacadeConnectionEvents>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x92A09F13};
    static constexpr char kName[] = "HuxFacadeUiNavigator";

    explicit HuxFacadeUiNavigator(Context context) : Logic(std::move(context)) {
        tuva::Check(facadeReady_.Create(true));
    }

    // Asks for a facade first, so a connected suite is reached without any wait. Otherwise the
    // suite is started, and the facade is looked up again after the wait, because the event
    // carries no pointer.
    result_t Navigate(std::uint32_t controlId) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "IHuxUiControl::Navigate, control id = " << controlId;
            // Held through the start and the wait. A caller queued here looks for the facade
            // itself once it gets the lock, so it can use the suite that the previous caller
            // started.
            std::scoped_lock lock(navigationLock_);
            auto huxFacade = FindFacade();
            // Each step needs the one before it. The last lookup can still come back empty, for
            // example if the facade disconnects right after the signal, and the caller then gets
            // eNotReady.
            if (!huxFacade && StartSuite() && WaitForFacade()) huxFacade = FindFacade();
            if (!huxFacade) return tuva::eNotReady;
            TUVA_TRACE(tracer(), 800) << "IHuxUiControl::Navigate, ready to navigate";
            const result_t result = TUVA_TRY(tracer(), huxFacade->Navigate(controlId));
            // Success codes other than sOk are not passed on.
            return Failed(result) ? result : tuva::sOk;
        });
    }

    result_t OnFacadeConnected(IHuxFacade*) override { return facadeReady_.Set(); }
    // The product's stop also disconnects the suite. Keep the event signaled then, because it ends the wait.
    result_t OnFacadeDisconnected() override {
        // Without the reset, a later wait would end at once on the signal of a connection that is
        // gone.
        return IsStopping() ? facadeReady_.Set() : facadeReady_.Reset();
    }
    result_t OnGoingToStop() override { return facadeReady_.Set(); }

private:
    tuva::InterfacePtr<IHuxFacade> FindFacade() {
        tuva::InterfacePtr<IHuxFacade> facade;
        // An empty pointer already tells the callers that there is no facade, so the result adds
        // nothing.
        std::ignore = Get<IHuxFacadeProvider>().GetFacade(facade);
        return facade;
    }

    // The stop's signal wakes only one caller, so the others check for themselves.
    bool IsAlive() { return TUVA_EXPECT(tracer(), !IsStopping()); }

    // True means that the start was requested successfully, not that the facade is there yet.
    bool StartSuite() {
        if (!IsAlive()) return false;
        ICompatibleBaseProductController& suite = Get<ICompatibleBaseProductController>();
        bool isInstallationCompleted = false;
        result_t rc = suite.IsInstallationCompleted(isInstallationCompleted);
        if (!TUVA_EXPECT(tracer(), (rc == tuva::sOk) && isInstallationCompleted)) return false;
        rc = suite.IsServiceRunning();
        // Only sFalse leads to a start. If the service already runs, or the query fails, Navigate
        // gives up without waiting.
        if (!TUVA_EXPECT(tracer(), rc == tuva::sFalse)) return false;
        TUVA_TRACE(tracer(), 700) << "Hux not running, try to start it";
        return Succeeded(TUVA_TRY(tracer(), suite.StartProduct()));
    }

    bool WaitForFacade() {
        // The product may have begun to stop while StartProduct ran.
        if (!IsAlive()) return false;
        const std::uint32_t limit = WaitLimitMs();
        const result_t waited = TUVA_TRY(tracer(), facadeReady_.Wait(limit));
        if (waited == tuva::sFalse) {
            TUVA_TRACE(tracer(), 700) << "Hux waiting timeout. Passed = " << limit << " ms";
        } else if (waited == tuva::sOk) {
            TUVA_TRACE(tracer(), 700) << "IHuxUiControl::Navigate, facade connection event received";
        }
        return waited == tuva::sOk;
    }

    tuva::windows::Event facadeReady_;
    std::mutex navigationLock_;  // held while waiting, so that only one caller starts the suite
};

}  // namespace

// A const object has internal linkage by default, so extern is needed to make it visible to other
// source files.
extern const LogicRegistryRecord kHuxFacadeUiNavigator = LogicRegistryRecord::Of<HuxFacadeUiNavigator>();

}  // namespace bl::partner
