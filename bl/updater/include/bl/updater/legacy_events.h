// Events in the older framework's format: a header, and a structure with the event's data.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

struct LegacyEvent {
    tuva::string16_t taskName;
    tuva::string16_t taskType;
    std::uint32_t taskId = 0;
};

// The sender keeps ownership of the structure.
struct LegacyEventData {
    const void* instance = nullptr;
    tuva::SerId id{};
    tuva::IAllocator* allocator = nullptr;

    template <tuva::Serializable T>
    static LegacyEventData Of(const T& structure) {
        return {&structure, T::kSerId};
    }
    template <tuva::Serializable T>
    const T* As() const {
        return id == T::kSerId ? static_cast<const T*>(instance) : nullptr;
    }
};

// The data with its descriptor. All null if there is no instance or the type is unknown.
struct LegacyEventView {
    tuva::anydescrptr_t structure;
    tuva::InterfacePtr<tuva::IAllocator> allocator;
};

struct ILegacyEventSinkStub : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2EF12F6E};
    // Notifies the subscribers to all events, then those to this type. An exception from a subscriber ends
    // the delivery and reaches the sender.
    virtual tuva::result_t SendEvent(const LegacyEvent& event, const LegacyEventData& data) = 0;
};

struct ILegacyEventSinkStubEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9F265698};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x1640A2D6};
    virtual tuva::result_t OnEvent(const LegacyEvent& event, const LegacyEventData& data) = 0;
};
using ILegacyEventSinkStubEventsSubscription = tuva::ISubscriptionTo<ILegacyEventSinkStubEvents>;

struct ILegacyTypedEventSink : tuva::IObject {
    virtual tuva::result_t OnEvent(const LegacyEvent& event, const LegacyEventView& view) = 0;
};
struct ILegacyEventSinkStubTypedSubscription : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE5083B5D};
    virtual tuva::result_t Subscribe(tuva::SerId type, ILegacyTypedEventSink* sink) = 0;
    // Ends the sink's subscriptions to all types. Returns 0x8000004C if there are none.
    virtual tuva::result_t Unsubscribe(ILegacyTypedEventSink* sink) = 0;
};

}  // namespace product_platform
