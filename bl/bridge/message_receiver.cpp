#include "message_receiver.h"

#include "ostrel/root.h"

namespace bl::bridge {

using namespace ost;
using namespace tuva::trace;
using ost::error_t;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::result_t;

namespace {

template <class Id>
WriteHex64 AsHex(Id id) {
    return {static_cast<std::uint32_t>(id)};
}

// `tracer` is a copy, because the handler may release the client, and with it the receiver.
error_t CallHandler(const tuva::InterfacePtr<tuva::ITracer> tracer, IOstrelMessageHandler& handler,
                    bool decides, const Message& message) {
    bool decided = false;
    const result_t result = tuva::Guarded(tracer.get(), [&] {
        Serializable* const record = message.record();
        Blob parameter;
        if (record) PutToBlob(*record, parameter);
        const result_t answer =
            handler.HandleMessage(message.messageClass, message.id, message.sendPoint, parameter, decided);
        if (record) {
            SerializablePtr changed;
            GetFromBlob(parameter, changed);
            if (changed) std::ignore = record->Assign(*changed, true);
        }
        return answer;
    });
    TUVA_TRACE(tracer.get(), 700) << "Result is " << result << ", is decided " << (decided ? "yes" : "no");
    if (Failed(result)) {
        TUVA_TRACE(tracer.get(), 300)
            << "Failed to " << (decides ? "decide" : "process message") << ", rc " << result;
    }
    if (!decides) return sOk;
    if (Failed(result)) return ost_tuva::TuvaResultToOstrelError(result);
    return decided ? sDecided : sOk;
}

}  // namespace

BaseOstrelMessageReceiverImpl::BaseOstrelMessageReceiverImpl(tuva::IServiceLocator& locator,
                                                             ObjectClass objectClass, FilteredClients clients)
    : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)), filteredClients_(clients) {
    taskManager_ = &ost::GetTaskManager(locator);
    if (clients != FilteredClients::None) filter_ = tuva::TryGet<IOstrelMessageFilter>(locator);

    Root* const root = GetRoot();
    tuva::Check(root != nullptr);
    tuva::Check(OstrelErrorToTuvaResult(root->CreateObject(objectClass, client_)));
    for (const auto& [id, value] : {std::pair<PropertyId, Property>{PropertyId::Owner, this},
                                    {PropertyId::MessageProcedure, &OnMessage}})
        tuva::Check(OstrelErrorToTuvaResult(client_->SetProperty(id, value)));
}

BaseOstrelMessageReceiverImpl::~BaseOstrelMessageReceiverImpl() {
    TUVA_TRACE(tracer(), 800) << "~BaseOstrelMessageReceiverImpl";
}

void BaseOstrelMessageReceiverImpl::AttachClientObject() {
    tuva::Check(OstrelErrorToTuvaResult(client_->CompleteCreation()));
    // The receiver itself needs the release message. It subscribes as a decider, because the client's handler
    // may be one.
    std::ignore = taskManager_->Subscribe(MessageClass::Core, true, *client_);
}

// --- Messages -----------------------------------------------------------------------------------------

error_t BaseOstrelMessageReceiverImpl::OnMessage(Object& receiver, const Message& message) {
    void* owner = nullptr;
    if (Failed(GetProperty(receiver, PropertyId::Owner, owner)) || !owner) return eNoOwner;
    return static_cast<BaseOstrelMessageReceiverImpl*>(owner)->ProcessMessage(message);
}

error_t BaseOstrelMessageReceiverImpl::ProcessMessage(const Message& message) {
    const Serializable* const record = message.record();
    TUVA_TRACE(tracer(), 700) << "Passing message class: " << AsHex(message.messageClass)
                              << ", id: " << AsHex(message.id)
                              << ", sendPoint: " << WriteHex64{static_cast<std::uint64_t>(message.sendPoint)}
                              << ", parameter: " << AsHex(record ? record->GetTypeId() : TypeId{0});
    if (filter_ && filter_->FilterMessage(message.messageClass, message.id, filteredClients_) != tuva::sOk) {
        TUVA_TRACE(tracer(), 700) << "Message skipped";
        return sOk;
    }
    Handler handler{};
    Handlers removed;  // released after unlocking
    {
        std::scoped_lock lock(mutex_);
        const auto found = handlers_.find(message.messageClass);
        if (found != handlers_.end()) handler = found->second;
        if (message.messageClass == MessageClass::Core && message.id == kRelease) {
            TUVA_TRACE(tracer(), 700) << "Cleanup handlers on bl release";
            removed = RemoveAllHandlers();
        }
    }
    if (handler.handler) return CallHandler(tracer_, *handler.handler, handler.decides, message);
    TUVA_TRACE(tracer(), 500) << "No handler found";
    return sOk;
}

// --- Handlers -----------------------------------------------------------------------------------------

bool BaseOstrelMessageReceiverImpl::IsKnown(const Object* object) const {
    Root* const root = GetRoot();
    return object && (object == taskManager_ || object == root || (root && root->IsValid(object)));
}

bool BaseOstrelMessageReceiverImpl::HearsAnyway(MessageClass messageClass, const Object& source) const {
    return messageClass == MessageClass::Core && &source == taskManager_;
}

error_t BaseOstrelMessageReceiverImpl::Subscribe(const TmMessageSubscription& subscription, Object& source) {
    if (HearsAnyway(subscription.messageClass, source)) return sOk;
    return source.Subscribe(subscription.messageClass, !subscription.processOnly, *client_);
}

error_t BaseOstrelMessageReceiverImpl::Unsubscribe(MessageClass messageClass, Object& source) {
    return HearsAnyway(messageClass, source) ? sOk : source.Unsubscribe(messageClass, *client_);
}

result_t BaseOstrelMessageReceiverImpl::RegisterHandlers(std::span<const TmMessageSubscription> subscriptions,
                                                         IOstrelMessageHandler* handler, Object* source) {
    // Both pointers may come from another process.
    if (!handler || !IsKnown(source)) return tuva::eInvalidArgument;
    std::scoped_lock lock(mutex_);
    for (const TmMessageSubscription& each : subscriptions) {
        if (!handlers_.contains(each.messageClass)) continue;
        TUVA_TRACE(tracer(), 300) << "Handler already registered for class " << AsHex(each.messageClass);
        return tuva::eAlreadyExists;
    }
    Handlers added;
    for (const TmMessageSubscription& each : subscriptions) {
        const result_t result = OstrelErrorToTuvaResult(Subscribe(each, *source));
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Failed to register message handler for class "
                                      << AsHex(each.messageClass) << ", rc " << result;
            for (const auto& [messageClass, record] : added) std::ignore = Unsubscribe(messageClass, *source);
            return result;
        }
        added[each.messageClass] = {source, tuva::InterfacePtr(handler), !each.processOnly};
    }
    for (const auto& [messageClass, record] : added) {
        TUVA_TRACE(tracer(), 700) << "Added " << (source == taskManager_ ? "tm " : "")
                                  << "message handler for class " << AsHex(messageClass);
    }
    handlers_.merge(added);
    return tuva::sOk;
}

result_t BaseOstrelMessageReceiverImpl::UnregisterHandlers(
    std::span<const TmMessageSubscription> subscriptions, IOstrelMessageHandler* handler) {
    Handlers removed;  // released after unlocking
    std::scoped_lock lock(mutex_);
    for (const TmMessageSubscription& each : subscriptions) {
        const auto found = handlers_.find(each.messageClass);
        const bool known = found != handlers_.end();
        TUVA_TRACE(tracer(), 700) << "Removing "
                                  << (known && found->second.source == taskManager_ ? "tm " : "")
                                  << "handler for class: " << AsHex(each.messageClass);
        if (known && found->second.handler.get() == handler) continue;
        TUVA_TRACE(tracer(), 500) << (known ? "Handler callback for class " : "Handler for class ")
                                  << AsHex(each.messageClass) << (known ? " not match" : " not registered");
        return tuva::eNotFound;
    }
    result_t result = tuva::sOk;
    for (const TmMessageSubscription& each : subscriptions) {
        auto node = handlers_.extract(each.messageClass);
        if (!node) continue;  // listed twice
        const error_t error = Unsubscribe(each.messageClass, *node.mapped().source);
        if (Failed(error)) result = OstrelErrorToTuvaResult(error);
        removed.insert(std::move(node));
    }
    return result;
}

BaseOstrelMessageReceiverImpl::Handlers BaseOstrelMessageReceiverImpl::RemoveAllHandlers() {
    TUVA_TRACE(tracer(), 700) << "Remove all message handlers";
    for (const auto& [messageClass, handler] : handlers_) {
        TUVA_TRACE(tracer(), 700) << "Removing handler " << AsHex(messageClass)
                                  << ", is on tm: " << (handler.source == taskManager_ ? "yes" : "no");
        std::ignore = Unsubscribe(messageClass, *handler.source);
    }
    std::ignore = taskManager_->Unsubscribe(MessageClass::Core, *client_);
    return std::exchange(handlers_, {});
}

result_t BaseOstrelMessageReceiverImpl::GetObjectProperty(Object* object, std::uint32_t& value) const {
    if (!IsKnown(object)) return tuva::eInvalidArgument;
    value = 0;
    std::ignore = GetProperty(*object, PropertyId::Number, value);
    return tuva::sOk;
}

}  // namespace bl::bridge
