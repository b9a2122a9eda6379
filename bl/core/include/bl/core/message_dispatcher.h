// Messages of the older framework, delivered to plain functions.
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
        Listening,  // every handler is called, and answers are dropped
        Deciding,   // a failure or the answer 1 ends the round and is the answer to the sender
    };
    enum class Target { Object, TaskManager, Both };
    using Handler = std::function<ost::error_t(const ost::Message&)>;
    using Connection = std::shared_ptr<void>;  // its release ends the delivery
    using Owner = std::optional<std::weak_ptr<void>>;

    MessageDispatcher(ost::Root& root, ost::Object& taskManager);
    ~MessageDispatcher();

    // Handlers of a class run in the order of their registration. With an owner, a handler is called only
    // while the owner lives.
    [[nodiscard]] Connection Register(ost::Object& target, Mode mode, Target where,
                                      ost::MessageClass messageClass, const Handler& handler,
                                      const Owner& owner = {});
    // On the root object.
    [[nodiscard]] Connection RegisterHandler(Mode mode, Target where, ost::MessageClass messageClass,
                                             const Handler& handler, const Owner& owner = {}) {
        return Register(root_, mode, where, messageClass, handler, owner);
    }

    // Waits for deliveries that are under way; afterwards no handler is called. Not for handlers.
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
