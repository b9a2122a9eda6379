// Objects of the older framework, and message delivery between them.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "ostrel/object.h"

namespace host {

class PlainObject;

// All objects except the root and the task manager, and their subscriptions.
class Objects {
public:
    using Levels = std::vector<ost::Object*>;  // an object and its parents, up to the root
    using Filter = std::function<bool(ost::Object& receiver)>;

    Objects();
    ~Objects();

    // Returns null if `make` does.
    PlainObject* Add(const Levels& above,
                     const std::function<std::unique_ptr<ost::ObjectBase>(ost::Object&)>& make);
    PlainObject* Find(const ost::Object* object);  // null unless `Add` created it

    ost::error_t Subscribe(ost::Object& source, ost::MessageClass messageClass, bool decides,
                           ost::Object& receiver);
    ost::error_t Unsubscribe(ost::Object& source, ost::MessageClass messageClass, ost::Object& receiver);
    ost::error_t Send(const Levels& levels, const ost::Message& message, const Filter& filter = {});

    // Removes the object's subscriptions and those to it, and waits for calls to it from other threads.
    void Forget(const ost::Object& object);

private:
    struct Subscription {
        std::uint64_t number;
        ost::Object* source;
        ost::MessageClass messageClass;
        bool decides;
        ost::Object* receiver;
        std::shared_ptr<ost::ObjectBase> implementation;  // keeps it alive if it closes during a call
    };
    class Call;

    std::vector<Subscription> Receivers(const ost::Object* source, ost::MessageClass messageClass);

    std::mutex mutex_;
    std::condition_variable callEnded_;
    std::uint64_t lastSubscription_ = 0;
    std::vector<Subscription> subscriptions_;
    std::vector<std::pair<const ost::Object*, std::thread::id>> calls_;  // receivers and calling threads
    std::deque<std::unique_ptr<PlainObject>> objects_;
};

// Message handling that all objects share.
template <class Interface>
class Node : public Interface {
public:
    Node(Objects& objects, const Objects::Levels& above) : objects_(objects), levels_(above) {
        levels_.insert(levels_.begin(), this);
    }
    virtual ~Node() = default;

    ost::error_t SendMessage(ost::MessageClass messageClass, ost::MessageId id, ost::Object* context,
                             ost::MessageData data) override {
        return objects_.Send(
            levels_,
            {.messageClass = messageClass, .id = id, .object = this, .context = context, .data = data});
    }
    ost::error_t Subscribe(ost::MessageClass messageClass, bool decides, ost::Object& receiver) override {
        return objects_.Subscribe(*this, messageClass, decides, receiver);
    }
    ost::error_t Unsubscribe(ost::MessageClass messageClass, ost::Object& receiver) override {
        return objects_.Unsubscribe(*this, messageClass, receiver);
    }

    const Objects::Levels& levels() const { return levels_; }

protected:
    Objects& objects_;

private:
    Objects::Levels levels_;
};

// Base of the root and the task manager, which exist as long as the framework.
template <class Interface>
class PermanentNode : public Node<Interface> {
public:
    using Node<Interface>::Node;

    ost::error_t GetProperty(ost::PropertyId, ost::Property&) override { return ost::ePropertyNotSet; }
    ost::error_t SetProperty(ost::PropertyId, const ost::Property&) override { return ost::eNoSuchProperty; }
    ost::error_t CompleteCreation() override { return ost::sOk; }
    ost::error_t Close() override { return ost::eNotSupported; }
    ost::ObjectBase* Implementation() override { return nullptr; }
};

// An object of a module or of the host. It outlives its implementation, so that late callers get an error.
class PlainObject final : public Node<ost::Object> {
public:
    PlainObject(Objects& objects, const Objects::Levels& above, std::uint32_t number)
        : Node(objects, above), number_(number) {}
    bool Implement(std::unique_ptr<ost::ObjectBase> implementation);

    ost::error_t GetProperty(ost::PropertyId id, ost::Property& value) override;
    ost::error_t SetProperty(ost::PropertyId id, const ost::Property& value) override;
    ost::error_t CompleteCreation() override;
    ost::error_t Close() override;
    ost::error_t SendMessage(ost::MessageClass messageClass, ost::MessageId id, ost::Object* context,
                             ost::MessageData data) override;
    ost::error_t Subscribe(ost::MessageClass messageClass, bool decides, ost::Object& receiver) override;
    ost::error_t Unsubscribe(ost::MessageClass messageClass, ost::Object& receiver) override;
    ost::ObjectBase* Implementation() override { return shared().get(); }

    bool IsLive() const { return live_; }
    std::shared_ptr<ost::ObjectBase> shared() const;

private:
    const std::uint32_t number_;
    std::atomic<bool> live_ = false, closing_ = false;
    mutable std::mutex mutex_;
    std::shared_ptr<ost::ObjectBase> implementation_;
};

}  // namespace host
