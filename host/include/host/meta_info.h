// Descriptors of serializable structures by their ids.
#pragma once

#include <mutex>

#include "tuva/serialization.h"

namespace host {

class MetaInfoProvider final : public tuva::Implements<tuva::IMetaInfoProvider, tuva::IMetaInfoProviderEx,
                                                       tuva::IMetaInfoProviderRegistry> {
public:
    // Own descriptors are asked first, then the registered providers in their order.
    explicit MetaInfoProvider(std::vector<const tuva::SerObjDescriptor*> descriptors = {})
        : descriptors_(std::move(descriptors)) {}

    tuva::result_t GetMetaInfo(tuva::SerId id, const tuva::SerObjDescriptor** descriptor) override;
    tuva::result_t GetTypeName(tuva::SerId id, tuva::string8_t& name) override;

    tuva::result_t Register(tuva::IMetaInfoProviderEx* provider) override;
    tuva::result_t Unregister(tuva::IMetaInfoProviderEx* provider) override;

private:
    using Provider = tuva::InterfacePtr<tuva::IMetaInfoProviderEx>;

    const std::vector<const tuva::SerObjDescriptor*> descriptors_;
    std::mutex mutex_;
    std::vector<Provider> providers_;
};

}  // namespace host
