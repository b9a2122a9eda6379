#include "bl/core/named_tracer.h"

namespace vesp {
namespace {

class NamedTracerLocator final : public tuva::Implements<tuva::IServiceLocator> {
public:
    NamedTracerLocator(tuva::IServiceLocator& parent, std::string_view name) : named_(parent, name) {}

    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        constexpr tuva::InterfaceId kLocator{0x84B5BC07};
        return Implements::QueryInterface(iid == kLocator ? IObject::kIid : iid, out);
    }

    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) override {
        if (!out) return tuva::eInvalidArgument;
        if (iid != tuva::ITracer::kIid || serviceKey != 0)
            return named_.locator->GetInterface(iid, serviceKey, out);
        *out = tuva::InterfacePtr(named_.tracer).Detach();
        return tuva::sOk;
    }

private:
    const tuva::ObjectEnvironment named_;
};

}  // namespace

tuva::InterfacePtr<tuva::IServiceLocator> CreateNamedTracerLocator(tuva::IServiceLocator& parent,
                                                                   std::string_view name) {
    return tuva::Make<NamedTracerLocator>(parent, name);
}

}  // namespace vesp
