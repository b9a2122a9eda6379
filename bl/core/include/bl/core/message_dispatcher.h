// Delivers messages of the older framework to functions.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "ostrel/message.h"
#include "ostrel/root.h"

namespace product_platform {

class MessageDispatcher {
public:
    enum class Mode {
        Listening,  // calls every handler, and ignores their results
        Deciding,   // stops at the first failure or 1, and returns it to the sender
    };
    enum class Target { Object, TaskManager, Both };
    using Handler = std::function<ost::error_t(const ost::Message&)>;
    using Connection = std::shared_ptr<void>;  // releasing it removes the handler
    using Owner = std::optional<std::weak_ptr<void>>;

    MessageDispatcher(ost::Root& root, ost::Object& taskManager);
    ~MessageDispatcher();

    // A target's handlers of a message class run in the order of their registration, deciding ones first.
    // Those with an owner run only while it exists.
    [[nodiscard]] Connection Register(ost::Object& target, Mode mode, Target where,
                                      ost::MessageClass messageClass, const Handler& handler,
                                      const Owner& owner = {});
    // Uses the root object as `target`.
    [[nodiscard]] Connection RegisterHandler(Mode mode, Target where, ost::MessageClass messageClass,
                                             const Handler& handler, const Owner& owner = {}) {
        return Register(root_, mode, where, messageClass, handler, owner);
    }

    // Waits for running deliveries; afterwards, no handler is called. Handlers must not call it, except those
    // for ost::kRelease.
    void Stop();

private:
    class Receiver;
    struct StopState;

    Receiver& GetReceiver(ost::Object& target, Mode mode);

    ost::Root& root_;
    ost::Object& taskManager_;
    const std::shared_ptr<StopState> stopState_;
    std::mutex mutex_;
    std::map<std::pair<ost::Object*, Mode>, std::shared_ptr<Receiver>> receivers_;
};

}  // namespace product_platform
