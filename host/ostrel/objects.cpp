/*
 * Delivers a message to the subscribers of an object and then to those of its parents, and manages
 * the life of the objects involved. Send copies the matching subscriptions under the mutex but
 * calls the receivers without it, so a receiver may itself send, subscribe or close. Each delivery
 * is registered as a Call with its thread, which lets Forget wait until other threads have left a
 * closing object. A closed object stays in the list without its implementation, so that old
 * pointers to it remain valid.
 */
#include "objects.h"

#include <algorithm>

namespace host {

using namespace ost;
using ost::error_t;

// A call to a receiver. Converts to false if the subscription has already ended.
class Objects::Call {
public:
    Call(Objects& objects, const Subscription& subscription)
        : objects_(objects), entry_(subscription.receiver, std::this_thread::get_id()) {
        std::scoped_lock lock(objects_.mutex_);
        const auto& all = objects_.subscriptions_;
        // The subscription is a copy and may have ended since. Its number isn't reused, so one
        // that was removed and made again doesn't match. The check and the entry in calls_ share
        // one lock: either Forget sees this call, or this call sees that the subscription is gone.
        entered_ = std::any_of(all.begin(), all.end(),
                               [&](const auto& other) { return other.number == subscription.number; });
        if (entered_) objects_.calls_.push_back(entry_);
    }
    ~Call() {
        if (!entered_) return;
        std::scoped_lock lock(objects_.mutex_);
        // One thread can be inside the same receiver several times when messages nest. The entries
        // are then equal, and each Call removes just one.
        objects_.calls_.erase(std::find(objects_.calls_.begin(), objects_.calls_.end(), entry_));
        objects_.callEnded_.notify_all();
    }
    explicit operator bool() const { return entered_; }

private:
    Objects& objects_;
    const std::pair<const Object*, std::thread::id> entry_;
    bool entered_;
};

Objects::Objects() = default;
Objects::~Objects() = default;

PlainObject* Objects::Add(const Levels& above,
                          const std::function<std::unique_ptr<ObjectBase>(Object&)>& make) {
    std::unique_lock lock(mutex_);
    // Numbers start at 1 and stay unique, because objects aren't removed from the list, even if
    // `make` returns null.
    PlainObject& object = *objects_.emplace_back(
        std::make_unique<PlainObject>(*this, above, static_cast<std::uint32_t>(objects_.size() + 1)));
    // `make` runs without the lock, because an implementation may add further objects while it is
    // constructed. Until Implement is called, Find already knows the object, but it can't be
    // subscribed as a receiver.
    lock.unlock();
    return object.Implement(make(object)) ? &object : nullptr;
}

PlainObject* Objects::Find(const Object* object) {
    std::scoped_lock lock(mutex_);
    const auto found = std::find_if(objects_.begin(), objects_.end(),
                                    [&](const auto& candidate) { return candidate.get() == object; });
    return found == objects_.end() ? nullptr : found->get();
}

error_t Objects::Subscribe(Object& source, MessageClass messageClass, bool decides, Object& receiver) {
    // Find locks mutex_ itself, so it must come before the lock below. It doesn't know the root or
    // the task manager, so these can't be receivers.
    PlainObject* const target = Find(&receiver);
    const std::shared_ptr<ObjectBase> implementation = target ? target->shared() : nullptr;
    if (!implementation) return eInvalidObject;
    std::scoped_lock lock(mutex_);
    for (const Subscription& other : subscriptions_)
        if (other.source == &source && other.messageClass == messageClass && other.receiver == &receiver)
            return eAlreadyExists;
    subscriptions_.push_back(
        {++lastSubscription_, &source, messageClass, decides, &receiver, implementation});
    return sOk;
}

error_t Objects::Unsubscribe(Object& source, MessageClass messageClass, Object& receiver) {
    std::scoped_lock lock(mutex_);
    const std::size_t count = std::erase_if(subscriptions_, [&](const Subscription& other) {
        return other.source == &source && other.messageClass == messageClass && other.receiver == &receiver;
    });
    return count ? sOk : eNotFound;
}

std::vector<Objects::Subscription> Objects::Receivers(const Object* source, MessageClass messageClass) {
    std::vector<Subscription> receivers;
    {
        std::scoped_lock lock(mutex_);
        std::copy_if(subscriptions_.begin(), subscriptions_.end(), std::back_inserter(receivers),
                     [&](const Subscription& subscription) {
                         return subscription.source == source && subscription.messageClass == messageClass;
                     });
    }
    // Deciding receivers come first, and each group keeps the order of subscription: A, B
    // (decides), C, D (decides) becomes B, D, A, C.
    std::stable_partition(receivers.begin(), receivers.end(),
                          [](const Subscription& subscription) { return subscription.decides; });
    return receivers;
}

error_t Objects::Send(const Levels& levels, const Message& message, const Filter& filter) {
    for (const Object* const level : levels) {
        for (const Subscription& subscription : Receivers(level, message.messageClass)) {
            if (filter && !filter(*subscription.receiver)) continue;
            const Call call(*this, subscription);
            if (!call) continue;
            const error_t answer = subscription.implementation->OnMessage(message);
            // Only a deciding receiver can end the delivery, which also skips the remaining
            // levels. Answers of the others are dropped, even failures.
            if (subscription.decides && (Failed(answer) || answer == sDecided)) return answer;
        }
    }
    return sOk;
}

void Objects::Forget(const Object& object) {
    std::unique_lock lock(mutex_);
    // Must precede the wait: without a subscription no new Call can enter, so the number of calls
    // to wait for can only fall.
    std::erase_if(subscriptions_, [&](const Subscription& subscription) {
        return subscription.source == &object || subscription.receiver == &object;
    });
    // Calls of the current thread don't count, otherwise an object that closes itself in OnMessage
    // would wait for its own return.
    callEnded_.wait(lock, [&] {
        return std::none_of(calls_.begin(), calls_.end(), [&](const auto& call) {
            return call.first == &object && call.second != std::this_thread::get_id();
        });
    });
}

bool PlainObject::Implement(std::unique_ptr<ObjectBase> implementation) {
    std::scoped_lock lock(mutex_);
    implementation_ = std::move(implementation);
    return implementation_ != nullptr;
}

std::shared_ptr<ObjectBase> PlainObject::shared() const {
    std::scoped_lock lock(mutex_);
    return implementation_;
}

error_t PlainObject::GetProperty(PropertyId id, Property& value) {
    if (id == PropertyId::Number) {
        value = number_;
        return sOk;
    }
    const auto implementation = shared();
    return implementation ? implementation->GetProperty(id, value) : eInvalidObject;
}

error_t PlainObject::SetProperty(PropertyId id, const Property& value) {
    const auto implementation = shared();
    return implementation ? implementation->SetProperty(id, value) : eInvalidObject;
}

error_t PlainObject::CompleteCreation() {
    const auto implementation = shared();
    // The object is live before ObjectInitDone runs, so the implementation can already send and
    // accept subscriptions there. A second call fails, and so does one after Close.
    if (!implementation || live_.exchange(true)) return eInvalidObject;
    return implementation->ObjectInitDone();
}

error_t PlainObject::Close() {
    // This reference lasts until Close returns, so the implementation isn't destroyed while Forget
    // erases subscriptions under the mutex.
    const auto implementation = shared();
    if (!implementation || closing_.exchange(true)) return eInvalidObject;
    // The object is still live here and can send its last messages. Afterwards it stops being a
    // source, gives up its implementation and finally leaves the subscriptions.
    const error_t answer = implementation->ObjectPreClose();
    live_ = false;
    {
        std::scoped_lock lock(mutex_);
        implementation_.reset();
    }
    objects_.Forget(*this);
    return answer;
}

error_t PlainObject::SendMessage(MessageClass messageClass, MessageId id, Object* context, MessageData data) {
    return live_ ? Node::SendMessage(messageClass, id, context, data) : eInvalidObject;
}

error_t PlainObject::Subscribe(MessageClass messageClass, bool decides, Object& receiver) {
    return live_ ? Node::Subscribe(messageClass, decides, receiver) : eInvalidObject;
}

error_t PlainObject::Unsubscribe(MessageClass messageClass, Object& receiver) {
    return live_ ? Node::Unsubscribe(messageClass, receiver) : eInvalidObject;
}

}  // namespace host
