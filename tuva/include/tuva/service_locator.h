// Finds services by interface ID.
#pragma once

#include "tuva/exception.h"
#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

struct IServiceLocator : IObject {
    // Service key 0 means the default instance. On failure, `out` is null.
    virtual result_t GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) = 0;
};

struct IObjectFactory : IObject {
    static constexpr InterfaceId kIid{0x80077A33};
    virtual result_t CreateInstance(IServiceLocator* locator, InterfaceId iid, void** out) = 0;
};

template <class I>
result_t GetInterfaceNoThrow(IServiceLocator& locator, InterfacePtr<I>& out, std::uint32_t serviceKey = 0) {
    return locator.GetInterface(I::kIid, serviceKey, out.PutVoid());
}

// Returns null if the service is missing or can't be created.
template <class I>
InterfacePtr<I> TryGet(IServiceLocator& locator, std::uint32_t serviceKey = 0) {
    InterfacePtr<I> service;
    return Succeeded(GetInterfaceNoThrow(locator, service, serviceKey)) ? service : nullptr;
}

// Throws GetInterfaceException if the service is missing or can't be created.
template <class I>
InterfacePtr<I> Get(IServiceLocator& locator, std::uint32_t serviceKey = 0,
                    std::source_location where = std::source_location::current()) {
    InterfacePtr<I> service;
    const result_t result = GetInterfaceNoThrow(locator, service, serviceKey);
    if (Failed(result)) throw GetInterfaceException(I::kIid, serviceKey, result, where);
    return service;
}

// Returns the locator's tracer, with the component's name before every message.
inline InterfacePtr<ITracer> MakeComponentTracer(IServiceLocator& locator, std::string_view name) {
    return MakePrefixedTracer(Get<ITracer>(locator), name);
}

// Services that most objects need. If `name` is set, messages begin with it.
struct ObjectEnvironment {
    explicit ObjectEnvironment(IServiceLocator& source, std::string_view name = {})
        : allocator(Get<IAllocator>(source)), tracer(MakeComponentTracer(source, name)), locator(&source) {}

    abi_v1_allocator allocator;
    InterfacePtr<ITracer> tracer;
    InterfacePtr<IServiceLocator> locator;
};

}  // namespace tuva
