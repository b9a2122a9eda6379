#include "host/framework/values_free_storage.h"

#include "tuva/exception.h"
#include "tuva/host/storage_tree.h"

namespace host {

using namespace tuva;

namespace {

class Adapter final : public Implements<IStorage> {
public:
    explicit Adapter(InterfacePtr<IStorage> inner) : inner_(std::move(inner)) {}

    result_t GetValue(std::string_view name, variant_t& value) override {
        if (name.empty()) return inner_->GetValue(name, value);
        InterfacePtr<IStorage> child;
        const result_t found = inner_->GetNode(name, child);
        if (found == ePathNotFound) return eFileNotFound;
        return Failed(found) ? found : child->GetValue("", value);
    }
    result_t SetValue(std::string_view name, const variant_t& value) override {
        if (name.empty()) return inner_->SetValue(name, value);
        InterfacePtr<IStorage> child;
        const result_t opened = storage::GetOrAppendNode(*inner_, name, child);
        return Failed(opened) ? opened : child->SetValue("", value);
    }

    result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Wrap(inner_->GetNode(name, node), node);
    }
    result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) override {
        return Wrap(inner_->GetNode(index, node), node);
    }
    result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Wrap(inner_->AppendNode(name, node), node);
    }

    result_t RemoveNode(std::string_view name) override { return inner_->RemoveNode(name); }
    result_t GetNodesCount(std::uint32_t& count) override { return inner_->GetNodesCount(count); }
    result_t GetNodeName(std::uint32_t index, string8_t& name) override {
        return inner_->GetNodeName(index, name);
    }
    result_t GetName(string8_t& name) override { return inner_->GetName(name); }
    result_t GetValue(std::uint32_t index, variant_t& value) override {
        return inner_->GetValue(index, value);
    }
    result_t GetValuesCount(std::uint32_t& count) override { return inner_->GetValuesCount(count); }
    result_t GetValueName(std::uint32_t index, string8_t& name) override {
        return inner_->GetValueName(index, name);
    }
    result_t Flush() override { return inner_->Flush(); }

private:
    static result_t Wrap(result_t opened, InterfacePtr<IStorage>& node) {
        return Failed(opened) ? opened : Guarded(nullptr, [&] { node = Make<Adapter>(node); });
    }

    const InterfacePtr<IStorage> inner_;
};

}  // namespace

result_t ValuesFreeStorageAdapterFactory::CreateValuesFreeStorageAdapter(IStorage* storage,
                                                                         InterfacePtr<IStorage>& adapter) {
    if (!storage) return eInvalidArgument;
    return Guarded(nullptr, [&] { adapter = Make<Adapter>(InterfacePtr(storage)); });
}

}  // namespace host
