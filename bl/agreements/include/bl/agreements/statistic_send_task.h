// Sends the history of the user's answers to agreements.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace licensing::agreements {

struct TaskResult {
    tuva::result_t result = tuva::sOk;
    tuva::string16_t message;
};
struct ITaskCompletion : tuva::IObject {
    virtual tuva::result_t OnCompleted(const TaskResult& result) = 0;
};

// Start runs the task once, after a short delay. Another Start during the delay replaces the first.
struct IStatisticSendTask : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA47BF9AF};
    // Ignores `parameters`; `completion` may be null. Returns 0x8000006A after Stop.
    virtual tuva::result_t Start(tuva::IObject* parameters, ITaskCompletion* completion) = 0;
    virtual tuva::result_t Stop() = 0;
};

}  // namespace licensing::agreements
