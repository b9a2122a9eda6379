#include <algorithm>

#include "bl/notifications/product_states.h"
#include "ostrel/records/profile.h"
#include "reporters.h"
#include "tuva/expect.h"
#include "tuva/text.h"

namespace bl::statistics {
namespace {

using product_platform::IProductStateProvider;
using tuva::string8_t;
using tuva::trace::WriteHex32;

constexpr std::uint32_t kProductState = 1;  // type of error
constexpr ost::TaskState kSwitchedOff{0xD0};
constexpr std::string_view kUnreportedStates[] = {"ProductGamingMode",  "ProductLightDndMode",
                                                  "ProductFullDndMode", "NotImportantTasksDisabled",
                                                  "TasksMalfunction",   "AntiSpamNeedTraining"};

}  // namespace

void StateReporter::Process() {
    for (const string8_t& state : TakeNewStates()) {
        TUVA_TRACE(logic_.tracer(), 500) << "ProcessProductStates: new state: " << state;
        if (IsWorthAReport(state)) {
            std::ignore = events_.Send(
                {.error_type = kProductState, .error_info = tuva::text::Cast<tuva::string16_t>(state)});
        } else {
            TUVA_TRACE(logic_.tracer(), 700) << "ProcessProductStates: state " << state << " is filtered out";
        }
    }
}

tuva::vector_t<string8_t> StateReporter::TakeNewStates() {
    tuva::vector_t<string8_t> states;
    const auto provider = tuva::TryGet<IProductStateProvider>(*logic_.context().locator);
    if (!TUVA_EXPECT(logic_.tracer(), !!provider) ||
        !TUVA_EXPECT(logic_.tracer(), Succeeded(provider->GetStates(states))))
        states.clear();

    std::scoped_lock lock(mutex_);
    const auto known = std::exchange(known_, {states.begin(), states.end()});
    std::erase_if(states, [&](const string8_t& state) { return known.contains(state); });
    return states;
}

bool StateReporter::IsWorthAReport(std::string_view state) const {
    if (std::ranges::count(kUnreportedStates, state)) return false;
    if (state != "ProtectionNotRunning" && state != "TasksNotRunning") return true;

    ost::cProfileBase protection;
    const ost::error_t read =
        logic_.context().container->GetTaskManager()->GetProfileInfo("Protection", protection);
    if (Failed(read)) {
        TUVA_TRACE(logic_.tracer(), 700)
            << "FilterProductState: Can't get protection profile, " << WriteHex32{Code(read)};
        return true;
    }
    TUVA_TRACE(logic_.tracer(), 700) << "FilterProductState: protection state = "
                                     << WriteHex32{static_cast<std::uint32_t>(protection.state)};
    return protection.state != ost::TaskState::Starting && protection.state != kSwitchedOff;
}

}  // namespace bl::statistics
