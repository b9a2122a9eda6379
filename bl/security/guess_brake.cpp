#include "guess_brake.h"

#include <mutex>

#include "bl/core/logic.h"
#include "bl/security/outside_calls.h"
#include "tuva/windows/token.h"

namespace bl::security {
namespace {

using namespace product_platform;
using tuva::result_t;

class GuessBrake final : public Logic<GuessBrake, Publishes<IGuessBrake>> {
public:
    static constexpr tuva::ClassId kClassId{0x5E1F0B7B};
    static constexpr char kName[] = "GuessBrake";
    using Logic::Logic;

    void Shutdown() override { callers_.End(); }

    result_t Hold() override {
        constexpr std::uint32_t kFiveSeconds = 5000;
        const std::scoped_lock oneAfterTheOther(turn_);
        return callers_.Wait(kFiveSeconds) ? tuva::sOk : tuva::sFalse;
    }

private:
    CallerDelay callers_{*this};
    std::mutex turn_;
};

}  // namespace

void HoldGuess(tuva::IServiceLocator& locator) {
    tuva::InterfacePtr<IGuessBrake> brake;
    {
        const tuva::windows::RevertToSelfScope asService;  // the logic may be created here
        brake = tuva::TryGet<IGuessBrake>(locator);
    }
    if (brake) std::ignore = brake->Hold();
}

extern const LogicRegistryRecord kGuessBrake = LogicRegistryRecord::Of<GuessBrake>();

}  // namespace bl::security
