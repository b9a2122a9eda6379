// Limits how often the product asks for proxy credentials.
#pragma once

#include <algorithm>
#include <mutex>
#include <optional>

#include "winapi/time.h"

namespace bl::network {

class PromptLimits {
public:
    // Each further cancellation triples the quiet period, up to kLongestQuietMs.
    void OnCancelled() {
        std::scoped_lock lock(mutex_);
        quietMs_ = cancelledAt_ ? std::min(3 * quietMs_, kLongestQuietMs) : kFirstQuietMs;
        cancelledAt_ = winapi::GetTickCount();
    }
    void EndQuiet() {
        std::scoped_lock lock(mutex_);
        cancelledAt_.reset();
    }
    bool IsQuiet() const {
        std::scoped_lock lock(mutex_);
        return cancelledAt_ && winapi::GetTickCount() - *cancelledAt_ < quietMs_;
    }

    // Consecutive answers that weren't confirmed as valid.
    void CountUselessAnswer() { ++uselessAnswers_; }
    void ForgetUselessAnswers() { uselessAnswers_ = 0; }
    bool IsAnnoying() const { return uselessAnswers_ >= kMostUselessAnswers; }

private:
    static constexpr std::uint32_t kFirstQuietMs = 3000;
    static constexpr std::uint32_t kLongestQuietMs = 30'000;
    static constexpr std::uint32_t kMostUselessAnswers = 3;

    std::atomic<std::uint32_t> uselessAnswers_ = 0;
    mutable std::mutex mutex_;
    std::optional<std::uint32_t> cancelledAt_;  // tick count, which wraps around
    std::uint32_t quietMs_ = 0;
};

}  // namespace bl::network
