/*
 * Stands between a client program and its task facade, so that a client that doesn't answer a
 * message holds up the product for five seconds at most. ClientTasks replaces each handler that
 * the client registers with a ClientHandler. For messages other than questions, this one starts a
 * Delivery on a thread of its own and waits for the answer, the alarm or the client's departure.
 * They all share one Client, whose mutex and condition variable must outlive the slowest thread,
 * so it is held by shared_ptr.
 */
#include "client_tasks.h"

#include <condition_variable>
#include <future>
#include <list>
#include <map>

#include "host/framework/call.h"
#include "ostrel/tm_facade_proxy.h"

namespace host {
namespace {

using namespace ost;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kTimeToAnswer = 5000;  // ms

// Threads of client processes, which may outlive the service.
class ClientThreads {
public:
    void Start(std::function<void()> call) {
        std::scoped_lock lock(mutex_);
        // The future of std::async waits for its thread when it is destroyed. Only finished ones
        // may be erased here, or a hanging client would block Start, and with it the messages to
        // all other clients.
        std::erase_if(threads_, [](const auto& thread) {
            return thread.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        });
        threads_.push_back(std::async(std::launch::async, std::move(call)));
    }

private:
    std::mutex mutex_;
    std::list<std::future<void>> threads_;
};

class ClientHandler;

struct Client {
    std::mutex mutex;                  // guards this struct, and the states of its deliveries
    std::condition_variable answered;  // also notified at the timeout, and when the client leaves
    bool hasLeft = false;
    // Wrappers, by the client's handlers. Only the product keeps them alive, so that handlers that hold their
    // facade can be destroyed.
    std::map<IOstrelMessageHandler*, ClientHandler*> handlers;
};

class Delivery {
public:
    // The delivery works on its own parameter and decision, because the caller's variables may be
    // gone when a late handler finally writes to them.
    Delivery(std::shared_ptr<Client> client, InterfacePtr<IOstrelMessageHandler> handler,
             MessageClass messageClass, MessageId id, std::int64_t sendPoint, const Blob& parameter)
        : client_(std::move(client)),
          handler_(std::move(handler)),
          messageClass_(messageClass),
          id_(id),
          sendPoint_(sendPoint),
          parameter_(parameter) {}

    void Run() {
        result_ = tuva::Guarded(nullptr, [&] {  // no tracer: the service may have ended
            return handler_->HandleMessage(messageClass_, id_, sendPoint_, parameter_, decided_);
        });
        // Released before the answer is announced, because a Delivery can live on after its answer
        // and would otherwise keep the client's handler alive.
        handler_.reset();
        Set(answered_);
    }
    void GiveUp() { Set(late_); }

    bool IsAnswered() {
        std::scoped_lock lock(client_->mutex);
        return answered_;
    }
    // Returns false at the timeout, or if the client has left. A client that leaves inside its handler waits
    // for this function to return.
    bool Await() {
        std::unique_lock lock(client_->mutex);
        client_->answered.wait(lock, [&] { return answered_ || late_ || client_->hasLeft; });
        // If the answer and the timeout coincide, the answer counts.
        return answered_;
    }
    // Only to be called after Await has returned true. Run no longer touches these members then,
    // so no lock is needed.
    result_t Take(Blob& parameter, bool& decided) {
        parameter = std::move(parameter_);
        decided = decided_;
        return result_;
    }

private:
    void Set(bool& flag) {
        std::scoped_lock lock(client_->mutex);
        flag = true;
        // All deliveries of a client wait on the same condition variable, so each must wake up and
        // look at its own flags.
        client_->answered.notify_all();
    }

    const std::shared_ptr<Client> client_;
    InterfacePtr<IOstrelMessageHandler> handler_;
    const MessageClass messageClass_;
    const MessageId id_;
    const std::int64_t sendPoint_;
    Blob parameter_;
    bool decided_ = false;
    result_t result_{};
    bool answered_ = false, late_ = false;  // guarded by the client's mutex
};

// If a handler doesn't answer in time, its answer is ignored. Until it answers, it receives only questions.
class ClientHandler final : public tuva::Implements<IOstrelMessageHandler> {
public:
    ClientHandler(Host& host, IOstrelMessageHandler* handler, std::shared_ptr<Client> client)
        : timer_(host.timer),
          threads_(host.world.Get<ClientThreads>()),
          handler_(handler),
          client_(std::move(client)) {}
    ~ClientHandler() override {
        std::scoped_lock lock(client_->mutex);
        const auto own = client_->handlers.find(handler_.get());
        // Limited may already have stored a newer wrapper for the same handler, and that entry
        // must stay. The handler itself is released after this body, when the mutex is free again.
        if (own != client_->handlers.end() && own->second == this) client_->handlers.erase(own);
    }

    result_t HandleMessage(MessageClass messageClass, MessageId id, std::int64_t sendPoint, Blob& parameter,
                           bool& decided) override {
        if (messageClass == MessageClass::Questions)  // users may take their time
            return handler_->HandleMessage(messageClass, id, sendPoint, parameter, decided);
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            // Skipped messages report success and leave the parameter and the decision as they
            // are. Ten messages to a hanging client thus cost one wait of 5 seconds instead of 50.
            if (Hangs()) return tuva::sOk;
            const auto delivery =
                std::make_shared<Delivery>(client_, handler_, messageClass, id, sendPoint, parameter);
            // The alarm shares ownership of the delivery, so it does no harm if it goes off after
            // this function has returned. That can happen, because the result of Cancel is
            // ignored.
            const auto alarm = tuva::Make<Call>([delivery] { delivery->GiveUp(); });
            // Set before the thread starts: if there is no alarm, the message isn't sent at all,
            // rather than awaited without a limit.
            tuva::Check(timer_->Set(alarm.get(), kTimeToAnswer));
            threads_.Start([delivery] { delivery->Run(); });
            const bool answered = delivery->Await();
            std::ignore = timer_->Cancel(alarm.get());
            if (answered) return delivery->Take(parameter, decided);
            TUVA_TRACE(tuva::ModuleTracer(), 300) << "host\tA client doesn't answer a message";
            // Also reached when the client has left. The late delivery is remembered, so that
            // Hangs can tell when its handler has answered at last.
            std::scoped_lock lock(mutex_);
            late_ = delivery;
            return tuva::sOk;
        });
    }

private:
    bool Hangs() {
        std::scoped_lock lock(mutex_);
        // Takes the client's mutex while holding mutex_. Nothing here locks them in the opposite
        // order, and new code must not either, or two threads could block each other.
        if (late_ && late_->IsAnswered()) late_.reset();
        return late_ != nullptr;
    }

    const InterfacePtr<Timer> timer_;
    ClientThreads& threads_;
    const InterfacePtr<IOstrelMessageHandler> handler_;
    const std::shared_ptr<Client> client_;
    std::mutex mutex_;
    std::shared_ptr<Delivery> late_;
};

class ClientTasks final : public tuva::Implements<TmFacadeProxy> {
public:
    ClientTasks(Host& host, InterfacePtr<IOstrelTmFacade> facade) : host_(host) {
        inner_ = std::move(facade);
    }
    ~ClientTasks() override {
        // Ends every wait for this client's answers at once. The base class destroys inner_ only
        // after this body, so the facade isn't released while deliveries still wait for the alarm.
        std::scoped_lock lock(client_->mutex);
        client_->hasLeft = true;
        client_->answered.notify_all();
    }

    result_t RegisterMessageHandler(bool processOnly, MessageClass messageClass,
                                    IOstrelMessageHandler* handler) override {
        return inner_->RegisterMessageHandler(processOnly, messageClass, Limited(handler).get());
    }
    result_t RegisterTmMessageHandler(bool processOnly, MessageClass messageClass,
                                      IOstrelMessageHandler* handler) override {
        return inner_->RegisterTmMessageHandler(processOnly, messageClass, Limited(handler).get());
    }
    result_t RegisterMessageHandlerFor(bool processOnly, MessageClass messageClass, Object* source,
                                       std::uint32_t reserved, IOstrelMessageHandler* handler) override {
        return inner_->RegisterMessageHandlerFor(processOnly, messageClass, source, reserved,
                                                 Limited(handler).get());
    }
    result_t RegisterTmMessageHandlers(Subscriptions subscriptions, IOstrelMessageHandler* handler) override {
        return inner_->RegisterTmMessageHandlers(subscriptions, Limited(handler).get());
    }
    result_t UnregisterMessageHandler(MessageClass messageClass, IOstrelMessageHandler* handler) override {
        // A handler that was never registered gets a new wrapper here, which the product can't
        // know and which is gone at the end of the statement.
        return inner_->UnregisterMessageHandler(messageClass, Limited(handler).get());
    }
    result_t UnregisterTmMessageHandlers(Subscriptions subscriptions,
                                         IOstrelMessageHandler* handler) override {
        return inner_->UnregisterTmMessageHandlers(subscriptions, Limited(handler).get());
    }

private:
    // Returns the handler's existing wrapper, if any, because the product compares addresses.
    InterfacePtr<ClientHandler> Limited(IOstrelMessageHandler* handler) {
        if (!handler) return {};
        std::scoped_lock lock(client_->mutex);
        // Creates an empty entry for a new handler, which is filled below. The pointer of an
        // existing entry is valid while the mutex is held, because a wrapper's destructor needs
        // the same mutex to remove it.
        ClientHandler*& known = client_->handlers[handler];
        // If this is the only reference, the wrapper is already being destroyed.
        if (known && known->AddRef() > 1) return InterfacePtr<ClientHandler>::Adopt(known);
        auto limited = tuva::Make<ClientHandler>(host_, handler, client_);
        known = limited.get();
        return limited;
    }

    Host& host_;
    const std::shared_ptr<Client> client_ = std::make_shared<Client>();
};

}  // namespace

InterfacePtr<IOstrelTmFacade> MakeClientTasks(Host& host, InterfacePtr<IOstrelTmFacade> facade) {
    return tuva::Make<ClientTasks>(host, std::move(facade));
}

}  // namespace host
