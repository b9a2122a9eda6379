// Objects of the older framework: the host's interface, and the base of the implementations in modules.
#pragma once

#include <compare>
#include <map>
#include <memory>
#include <string>

#include "ostrel/error.h"
#include "ostrel/message.h"

namespace ost {

enum class PropertyId : std::uint32_t {
    // Client objects
    ProcessId = 0x20401FFF,   // uint32_t
    SessionId = 0x2050100E,   // uint64_t, all ones if there is none
    ClientType = 0x205011FF,  // uint64_t
    Number = 0x21400080,      // uint32_t, assigned by the host
    // Receivers
    Owner = 0x20C01001,             // void*
    MessageProcedure = 0x21F01000,  // ost::MessageProcedure
    // Product logic
    ProductConfiguration = 0x23201000,  // void*, set by the host
    ProductReserved = 0x23201001,       // void*
    // Task manager
    UiArguments = 0x2090100C,  // std::u16string: arguments for a UI client
};

using MessageProcedure = error_t (*)(Object& receiver, const Message& message);
using Property =
    std::variant<std::monostate, std::uint32_t, std::uint64_t, bool, std::u16string, void*, MessageProcedure>;

class ObjectBase;

// After Close(), functions return 0x800000C2, but the property Number can still be read. Before
// CompleteCreation(), only SendMessage, Subscribe, and Unsubscribe return this code.
class Object {
public:
    // Receivers return 0x80000180 if the property isn't set.
    virtual error_t GetProperty(PropertyId id, Property& value) = 0;
    virtual error_t SetProperty(PropertyId id, const Property& value) = 0;
    // Calls ObjectInitDone() and returns its failure.
    virtual error_t CompleteCreation() = 0;
    // Calls ObjectPreClose(), waits for running deliveries on other threads, and releases the implementation.
    virtual error_t Close() = 0;

    // Sends to the subscribers of this object, then of its parent, up to the root. At each level, deciding
    // subscribers come first. If one returns a failure or sDecided, the delivery ends with that result.
    virtual error_t SendMessage(MessageClass messageClass, MessageId id, Object* context = nullptr,
                                MessageData data = {}) = 0;
    virtual error_t Subscribe(MessageClass messageClass, bool decides, Object& receiver) = 0;
    virtual error_t Unsubscribe(MessageClass messageClass, Object& receiver) = 0;

    virtual ObjectBase* Implementation() = 0;  // null for the root, the task manager, and closed objects

protected:
    ~Object() = default;
};

struct ObjectCloser {
    void operator()(Object* object) const { static_cast<void>(object->Close()); }
};
using ObjectPtr = std::unique_ptr<Object, ObjectCloser>;

template <class T>
error_t GetProperty(Object& object, PropertyId id, T& value) {
    Property property;
    if (const error_t error = object.GetProperty(id, property); Failed(error)) return error;
    T* const found = std::get_if<T>(&property);
    if (!found) return eInvalidType;
    value = std::move(*found);
    return sOk;
}

// Base of all implementations in modules.
class ObjectBase {
public:
    explicit ObjectBase(Object& object) : object_(object) {}
    ObjectBase(const ObjectBase&) = delete;
    ObjectBase& operator=(const ObjectBase&) = delete;
    virtual ~ObjectBase() = default;

    virtual error_t ObjectInitDone() { return sOk; }
    virtual error_t ObjectPreClose() { return sOk; }
    virtual error_t OnMessage(const Message&) { return sOk; }
    virtual error_t GetProperty(PropertyId, Property&) { return eNotImplemented; }
    virtual error_t SetProperty(PropertyId, const Property&) { return eNotImplemented; }

    Object& object() const { return object_; }

private:
    Object& object_;
};

// Identifies a class by its interface and by the plug-in that implements it.
struct ObjectClass {
    std::uint32_t interfaceId;
    std::uint32_t pluginId;

    auto operator<=>(const ObjectClass&) const = default;
};
inline constexpr ObjectClass kProductLogicClass{43, 34};
inline constexpr ObjectClass kNetDetectBridgeClass{58019, 58041};
inline constexpr ObjectClass kUiReceiverClass{9, 19};
inline constexpr ObjectClass kReceiverClass{9, 2};
inline constexpr ObjectClass kPlainReceiverClass{9, 0};

// Returns null if the class doesn't implement the interface.
using ObjectCreator = std::unique_ptr<ObjectBase> (*)(Object& object, std::uint32_t interfaceId);

struct ClassRegistration {
    ObjectClass objectClass;
    ObjectCreator creator;
};

template <class T, std::uint32_t interfaceId>
std::unique_ptr<ObjectBase> CreateImplementation(Object& object, std::uint32_t requested) {
    return requested == interfaceId ? std::make_unique<T>(object) : nullptr;
}

// Stores the properties set by its owner, and passes messages to its MessageProcedure.
class ReceiverObject final : public ObjectBase {
public:
    using ObjectBase::ObjectBase;

    error_t OnMessage(const Message& message) override;  // returns 0 without a procedure
    error_t GetProperty(PropertyId id, Property& value) override;
    error_t SetProperty(PropertyId id, const Property& value) override;

private:
    std::map<PropertyId, Property> properties_;
};

}  // namespace ost
