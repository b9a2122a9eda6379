// Objects that this product gives to the partner suite.
#pragma once

#include <memory>

#include "bl/core/context.h"
#include "bl/partner/vesp_facade.h"
#include "tuva/expect.h"
#include "tuva/windows/sync.h"

namespace vesp {

struct IVespFacadeControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x097B78C1};
    // Called on any thread when the suite disconnects. Also calls EndQuiet.
    virtual tuva::result_t NotifyDisconnecting() = 0;
};

// Shared by all objects of a registration. The suite may keep them longer, but its calls reach the product
// only while this link is open.
class SuiteLink {
public:
    explicit SuiteLink(const product_platform::LogicContext& context)
        : locator_(context.locator),
          tracer_(tuva::Get<tuva::ITracer>(*locator_)),
          container_(context.container) {
        tuva::Check(cutEvent_.Create(false));
    }

    void Cut() {
        cut_ = true;
        std::ignore = TUVA_TRY(tracer(), cutEvent_.Set());
    }
    bool IsOpen() const { return !cut_ && !container_->IsStopping(); }
    // Signaled by Cut, to end waiting calls.
    winapi::HANDLE cutEvent() const { return cutEvent_.get(); }

    // The suite's requests must go through this function.
    template <class Call>
    tuva::result_t Serve(Call&& call) const {
        return TUVA_EXPECT(tracer(), IsOpen()) ? tuva::Guarded(tracer(), call) : tuva::eNotReady;
    }

    tuva::IServiceLocator& locator() const { return *locator_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<product_platform::ILogicContainer> container_;
    std::atomic<bool> cut_ = false;
    tuva::windows::Event cutEvent_;
};
using Link = std::shared_ptr<const SuiteLink>;

// Resets the user activity and do-not-disturb settings that the suite has reported.
tuva::result_t EndQuiet(const SuiteLink& link);

tuva::InterfacePtr<IVespFacade> MakeVespFacade(Link link, IVespFacadeControl* control);
// Throws if a required logic is missing.
tuva::InterfacePtr<IVpnControl> MakeVpnClientController(Link link);
tuva::InterfacePtr<IVpnCapability> MakeVpnClientCapability(Link link);

}  // namespace vesp
