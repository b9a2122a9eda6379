/*
 * Waits for an event in slices of one minute and gives up after five silent ones in a row.
 */
#include "tuva/windows/silence_guard.h"

#include "tuva/exception.h"

namespace tuva::windows {

SilenceGuard::SilenceGuard() {
    Check(ended_.Create(false));
}

bool SilenceGuard::AwaitEnd() {
    constexpr std::uint32_t kSilenceMs = 60'000;
    constexpr int kMostSilences = 5;
    for (int silences = 0; silences < kMostSilences;) {
        const result_t waited = ended_.Wait(kSilenceMs);
        if (waited != sFalse) return Succeeded(waited);
        // The exchange also clears the flag, so a sound restarts the count once.
        silences = heard_.exchange(false) ? 0 : silences + 1;
    }
    return false;
}

}  // namespace tuva::windows
