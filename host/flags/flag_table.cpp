/*
 * Keeps flag names and their text values as one map in memory and as one node in the host's
 * storage. A change copies the current map, stores the copy and only then puts it in place of the
 * old one, so a reader that holds a map never sees it change. The interface methods answer from
 * the map that flags() returns, and a Snapshot keeps one such map for good.
 */
#include "host/flags/flag_table.h"

#include "host/framework/store.h"
#include "host/process/host.h"

namespace host {
namespace {

using tuva::result_t;

constexpr char kNode[] = "FeatureFlags";

std::optional<std::string_view> Find(const FlagTable::Flags& flags, std::string_view name) {
    const auto found = flags.find(name);
    if (found == flags.end()) return std::nullopt;
    return found->second;
}

result_t AnswerIsEnabled(const FlagTable::Flags& flags, std::string_view name) {
    // A missing flag counts as empty text, which IsOn() rejects, so missing flags, "0" and "1280"
    // all give sFalse.
    return FlagTable::IsOn(Find(flags, name).value_or("")) ? tuva::sOk : tuva::sFalse;
}

class Snapshot final : public tuva::Implements<tuva::IFeatureFlagsSnapshot> {
public:
    explicit Snapshot(std::shared_ptr<const FlagTable::Flags> flags) : flags_(std::move(flags)) {}

    result_t IsEnabled(std::string_view name) override { return AnswerIsEnabled(*flags_, name); }
    std::optional<std::string_view> GetValue(std::string_view name) override { return Find(*flags_, name); }

private:
    // Shares ownership of the map, so the views that GetValue() returns stay valid while this
    // snapshot lives, whatever Set() does later.
    const std::shared_ptr<const FlagTable::Flags> flags_;
};

}  // namespace

FlagTable::Flags FlagTable::Read(tuva::IStorage& area) {
    Flags flags;
    tuva::InterfacePtr<tuva::IStorage> node;
    if (Failed(area.GetNode(kNode, node))) return flags;
    tuva::string8_t name, text;
    auto value = tuva::variant_t::Ref(text);
    for (std::uint32_t i = 0; Succeeded(node->GetValueName(i, name)); ++i)
        if (Succeeded(node->GetValue(i, value))) flags.emplace(name, text);
    return flags;
}

FlagTable::FlagTable(Host& host)
    : storage_(host.storage),
      events_(host.Get<Events<tuva::IHostFeatureFlagsEvents>>()),
      flags_(std::make_shared<Flags>(Read(*storage_))) {}

void FlagTable::Set(std::string_view name, std::string_view value) {
    // Change() has released the mutex by now, so a subscriber can read the flags from its handler
    // without a deadlock.
    if (Change(name, value)) events_.Fire(&tuva::IHostFeatureFlagsEvents::FeatureFlagsUpdated);
}

bool FlagTable::Change(std::string_view name, std::string_view value) {
    std::scoped_lock lock(mutex_);
    // A missing flag is unequal to any text, so setting a new flag to "" is still a change.
    if (Find(*flags_, name) == value) return false;
    const auto changed = std::make_shared<Flags>(*flags_);
    (*changed)[std::string(name)] = value;
    // Throws before flags_ is replaced, so a failed store leaves the old map in use.
    tuva::Check(Store(*changed));
    flags_ = changed;
    return true;
}

result_t FlagTable::Store(const Flags& flags) {
    return Commit(*storage_, [&] {
        // The first change finds no node to remove, so this result doesn't matter.
        std::ignore = storage_->RemoveNode(kNode);
        tuva::InterfacePtr<tuva::IStorage> node;
        tuva::Check(storage_->AppendNode(kNode, node));
        for (const auto& [name, value] : flags) tuva::Check(node->SetValue(name, std::string_view(value)));
    });
}

std::shared_ptr<const FlagTable::Flags> FlagTable::flags() const {
    std::scoped_lock lock(mutex_);
    return flags_;
}

result_t FlagTable::IsEnabled(std::string_view name) {
    return AnswerIsEnabled(*flags(), name);
}

result_t FlagTable::GetSwitch(std::string_view name, bool& value, bool& present) {
    // Keeps the map alive while `found` points into it, even if Set() replaces it meanwhile.
    const auto now = flags();
    const auto found = now->find(name);
    present = found != now->end();
    value = present && IsOn(found->second);
    return tuva::sOk;
}

result_t FlagTable::GetStringSwitch(std::string_view name, std::optional<tuva::string8_t>& value) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] { value = Find(*flags(), name); });
}

result_t FlagTable::GetSnapshot(tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot>& snapshot) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] { snapshot = tuva::Make<Snapshot>(flags()); });
}

}  // namespace host
