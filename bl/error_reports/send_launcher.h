// Runs a sender on its own thread, and lets the caller cancel it.
#pragma once

#include "bl/error_reports/error_reports.h"
#include "reports_sender.h"
#include "tuva/windows/sync.h"

namespace bl::error_reports {

// Releasing this object ends the send. The thread owns the sender and the caller's callback, so the callback
// can hold this object, and even release it during a call.
class ErrorReportingSendLauncher final : public tuva::Implements<error_reporting::IOperationHandle> {
public:
    explicit ErrorReportingSendLauncher(std::shared_ptr<ErrorReportsSender> sender) : sender_(sender) {
        tuva::Check(thread_.Start([sender = std::move(sender)] { sender->Run(); }));
    }
    ~ErrorReportingSendLauncher() override { std::ignore = Cancel(); }

    tuva::result_t Cancel() override {
        if (const auto running = sender_.lock()) running->Cancel();
        // Callbacks run on the sender's thread, so they can't wait for it.
        return thread_.id() == winapi::GetCurrentThreadId() ? tuva::sOk : thread_.handle().Wait();
    }

    bool HasEnded() const { return thread_.handle().Wait(0) != tuva::sFalse; }

private:
    const std::weak_ptr<ErrorReportsSender> sender_;
    tuva::windows::Thread thread_;
};

}  // namespace bl::error_reports
