#include "host/flags/flag_table.h"

#include "host/process/host.h"

namespace host {
namespace {

using tuva::result_t;

constexpr char kNode[] = "FeatureFlags";

FlagTable::Flags Load(tuva::IStorage& storage) {
    FlagTable::Flags flags;
    tuva::InterfacePtr<tuva::IStorage> node;
    if (Failed(storage.GetNode(kNode, node))) return flags;
    tuva::string8_t name, text;
    auto value = tuva::variant_t::Ref(text);
    for (std::uint32_t i = 0; Succeeded(node->GetValueName(i, name)); ++i)
        if (Succeeded(node->GetValue(i, value))) flags.emplace(name, text);
    return flags;
}

}  // namespace

FlagTable::FlagTable(Host& host) : storage_(host.storage), flags_(std::make_shared<Flags>(Load(*storage_))) {}

void FlagTable::Set(std::string_view name, std::string_view value) {
    std::scoped_lock lock(mutex_);
    const auto changed = std::make_shared<Flags>(*flags_);
    (*changed)[std::string(name)] = value;
    const result_t stored = Store(*changed);
    // Else the storage's next flush would write the change after all.
    if (Failed(stored)) std::ignore = Store(*flags_);
    tuva::Check(stored);
    flags_ = changed;
}

result_t FlagTable::Store(const Flags& flags) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::ignore = storage_->RemoveNode(kNode);
        tuva::InterfacePtr<tuva::IStorage> node;
        tuva::Check(storage_->AppendNode(kNode, node));
        for (const auto& [name, value] : flags) tuva::Check(node->SetValue(name, std::string_view(value)));
        return storage_->Flush();
    });
}

std::shared_ptr<const FlagTable::Flags> FlagTable::flags() const {
    std::scoped_lock lock(mutex_);
    return flags_;
}

result_t FlagTable::GetSwitch(std::string_view name, bool& value, bool& present) {
    const auto now = flags();
    const auto found = now->find(name);
    present = found != now->end();
    value = present && IsOn(found->second);
    return tuva::sOk;
}

}  // namespace host
