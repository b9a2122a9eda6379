#pragma once

#include <condition_variable>
#include <mutex>

#include "host/console/console.h"
#include "host/http/failures.h"
#include "host/http/login.h"
#include "host/process/require.h"

namespace host::http {

// Passes a callback's result to the waiting command. If the user interrupts the command or must log in at a
// proxy, the command ends, and the result is shown when it arrives.
template <class T>
class Awaited {
public:
    using Lines = std::vector<std::string>;

    Awaited(Console& console, std::string command, Lines (*word)(const T&),
            std::string (*wordFailure)(tuva::result_t) = WordFailure)
        : voice_(console.voice), command_(std::move(command)), word_(word), wordFailure_(wordFailure) {}

    void Await(Console& console) {
        const Deadline deadline = std::chrono::steady_clock::now() + kPatience;
        std::unique_lock lock(mutex_);
        while (!answered_.wait_for(lock, kLook, [&] { return result_.has_value(); })) {
            Require(std::chrono::steady_clock::now() < deadline, "there is no response");
            const bool isAtLogin = IsLoginAwaited(console.host);
            late_ = isAtLogin || console.host.IsInterrupted();
            if (late_)
                return console.Say(isAtLogin ? "The request is waiting for a proxy login."
                                             : "The request continues in the background.");
        }
        Require(Succeeded(*result_), wordFailure_(*result_));
        for (const std::string& line : lines_) console.Say(line);
    }

protected:
    tuva::result_t Set(tuva::result_t result, const T& value) {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            std::scoped_lock lock(mutex_);
            if (Succeeded(result)) lines_ = word_(value);
            result_ = result;
            answered_.notify_all();
            if (!late_) return;
            if (Failed(result)) voice_->Warn(command_ + ": " + wordFailure_(result));
            for (const std::string& line : lines_) voice_->Show(line);
        });
    }

private:
    static constexpr std::chrono::seconds kPatience{35};   // REST calls time out sooner
    static constexpr std::chrono::milliseconds kLook{50};  // interval between checks

    const std::shared_ptr<Voice> voice_;
    const std::string command_;
    Lines (*const word_)(const T&);
    std::string (*const wordFailure_)(tuva::result_t);
    std::mutex mutex_;  // guards the rest
    std::condition_variable answered_;
    std::optional<tuva::result_t> result_;
    Lines lines_;
    bool late_ = false;
};

}  // namespace host::http
