#include "host/framework/meta_info.h"

namespace host {

using namespace tuva;

result_t MetaInfoProvider::GetMetaInfo(SerId id, const SerObjDescriptor** descriptor) {
    if (!descriptor) return eInvalidArgument;
    *descriptor = nullptr;
    const auto own = std::ranges::find(descriptors_, id, &SerObjDescriptor::id);
    if (own != descriptors_.end()) return *descriptor = *own, sOk;
    return Guarded(nullptr, [&] {
        for (const auto& provider : providers_.All())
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

}  // namespace host
