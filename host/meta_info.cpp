#include "host/meta_info.h"

#include <algorithm>

#include "tuva/exception.h"

namespace host {

using namespace tuva;

result_t MetaInfoProvider::GetMetaInfo(SerId id, const SerObjDescriptor** descriptor) {
    if (!descriptor) return eInvalidArgument;
    *descriptor = nullptr;
    const auto own = std::ranges::find(descriptors_, id, &SerObjDescriptor::id);
    if (own != descriptors_.end()) return *descriptor = *own, sOk;
    return Guarded(nullptr, [&] {
        std::vector<Provider> providers;
        {
            const std::scoped_lock lock(mutex_);
            providers = providers_;
        }
        for (const Provider& provider : providers)
            if (Succeeded(provider->GetMetaInfo(id, descriptor)) && *descriptor) return sOk;
        *descriptor = nullptr;
        return eNotFound;
    });
}

result_t MetaInfoProvider::GetTypeName(SerId id, string8_t& name) {
    const SerObjDescriptor* descriptor = nullptr;
    const result_t result = GetMetaInfo(id, &descriptor);
    return Succeeded(result) ? Guarded(nullptr, [&] { name = descriptor->name; }) : result;
}

result_t MetaInfoProvider::Register(IMetaInfoProviderEx* provider) {
    if (!provider) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        const std::scoped_lock lock(mutex_);
        providers_.emplace_back(provider);
    });
}

result_t MetaInfoProvider::Unregister(IMetaInfoProviderEx* provider) {
    Provider last;  // released outside the lock
    const std::scoped_lock lock(mutex_);
    const auto found = std::ranges::find(providers_, provider, &Provider::get);
    if (found == providers_.end()) return eNotFound;
    last = std::move(*found);
    providers_.erase(found);
    return sOk;
}

}  // namespace host
