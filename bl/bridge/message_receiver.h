// Delivers the older framework's messages to a client's handlers.
#pragma once

#include <map>
#include <mutex>

#include "ostrel/services.h"
#include "ostrel/tm_facade.h"
#include "tuva/service_locator.h"

namespace bl::bridge {

class BaseOstrelMessageReceiverImpl {
public:
    BaseOstrelMessageReceiverImpl(tuva::IServiceLocator& locator, ost::ObjectClass objectClass,
                                  ost::FilteredClients clients);
    ~BaseOstrelMessageReceiverImpl();

    // Starts receiving messages. Set the properties of `client()` first.
    void AttachClientObject();

    // Each message class has one handler. Registers all subscriptions or none.
    tuva::result_t RegisterHandlers(std::span<const ost::TmMessageSubscription> subscriptions,
                                    ost::IOstrelMessageHandler* handler, ost::Object* source);
    tuva::result_t UnregisterHandlers(std::span<const ost::TmMessageSubscription> subscriptions,
                                      ost::IOstrelMessageHandler* handler);
    tuva::result_t GetObjectProperty(ost::Object* object, std::uint32_t& value) const;

    tuva::IServiceLocator& locator() const { return *locator_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }
    ost::ITaskManager& taskManager() const { return *taskManager_; }
    ost::Object& client() const { return *client_; }

private:
    struct Handler {
        ost::Object* source;
        tuva::InterfacePtr<ost::IOstrelMessageHandler> handler;
        bool decides;
    };
    using Handlers = std::map<ost::MessageClass, Handler>;

    static ost::error_t OnMessage(ost::Object& receiver, const ost::Message& message);
    ost::error_t ProcessMessage(const ost::Message& message);
    Handlers RemoveAllHandlers();
    bool HearsAnyway(ost::MessageClass messageClass, const ost::Object& source) const;
    ost::error_t Subscribe(const ost::TmMessageSubscription& subscription, ost::Object& source);
    ost::error_t Unsubscribe(ost::MessageClass messageClass, ost::Object& source);
    bool IsKnown(const ost::Object* object) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    ost::ITaskManager* taskManager_ = nullptr;
    const ost::FilteredClients filteredClients_;
    tuva::InterfacePtr<ost::IOstrelMessageFilter> filter_;

    std::mutex mutex_;
    Handlers handlers_;
    ost::ObjectPtr client_;  // destroyed first, because that waits for messages in progress
};

template <class Interface>
class MessageReceiver : public tuva::Implements<Interface> {
public:
    tuva::result_t RegisterMessageHandler(bool processOnly, ost::MessageClass messageClass,
                                          ost::IOstrelMessageHandler* handler) override {
        return Register({processOnly, messageClass}, handler, &receiver_.client());
    }
    tuva::result_t RegisterTmMessageHandler(bool processOnly, ost::MessageClass messageClass,
                                            ost::IOstrelMessageHandler* handler) override {
        return Register({processOnly, messageClass}, handler, &receiver_.taskManager());
    }
    tuva::result_t RegisterMessageHandlerFor(bool processOnly, ost::MessageClass messageClass,
                                             ost::Object* source, std::uint32_t,
                                             ost::IOstrelMessageHandler* handler) override {
        return Register({processOnly, messageClass}, handler, source);
    }
    tuva::result_t UnregisterMessageHandler(ost::MessageClass messageClass,
                                            ost::IOstrelMessageHandler* handler) override {
        const ost::TmMessageSubscription subscription{false, messageClass};
        return tuva::Guarded(receiver_.tracer(),
                             [&] { return receiver_.UnregisterHandlers({&subscription, 1}, handler); });
    }
    tuva::result_t GetObjectProperty(ost::Object* object, std::uint32_t, std::uint32_t& value) override {
        return receiver_.GetObjectProperty(object, value);
    }

protected:
    template <class... Arguments>
    explicit MessageReceiver(Arguments&&... arguments) : receiver_(std::forward<Arguments>(arguments)...) {}

    BaseOstrelMessageReceiverImpl receiver_;

private:
    tuva::result_t Register(ost::TmMessageSubscription subscription, ost::IOstrelMessageHandler* handler,
                            ost::Object* source) {
        return tuva::Guarded(receiver_.tracer(),
                             [&] { return receiver_.RegisterHandlers({&subscription, 1}, handler, source); });
    }
};

}  // namespace bl::bridge
