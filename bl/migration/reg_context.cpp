// Shows the settings of an older version as a tree of their registry's keys.
#include "bl/migration/upgrade_exception.h"
#include "old_profiles.h"
#include "tuva/text.h"

namespace bl::upgrade {
namespace {

using ost::RegistryKey;
using ost::ValueType;

constexpr char16_t kRootName[] = u"Product";

// Returns whether the names of all keys are valid in registry paths, where only '\' is a separator.
bool HasSoundNames(const RegistryKey& key) {
    return std::ranges::all_of(key.keys, [](const RegistryKey& child) {
        return !child.name.empty() && child.name.size() <= ost::kLongestKeyName &&
               child.name.find(u'\\') == child.name.npos && HasSoundNames(child);
    });
}

std::uint32_t VersionCodeOf(ValueRecord value) {
    if (value.type != ValueType::Narrow) value.type = ValueType::Wide;
    ost::String text;
    std::ignore = ValueToText(value, text);
    const std::size_t point = text.find_first_not_of(u"0123456789", text.find_first_not_of(u" \t"));
    const bool hasMinor = point != 0 && point != text.npos && text[point] == u'.';
    const std::uint64_t major = tuva::text::LeadingNumber<std::uint32_t>(text),
                        minor =
                            hasMinor ? tuva::text::LeadingNumber<std::uint32_t>(text.substr(point + 1)) : 0,
                        both = major * 1000 + minor;
    const std::uint64_t code = both < 21001 ? major : both <= 21009 ? major * 10 + minor : both;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(code, UINT32_MAX));
}

// Splits a path at its last '\' or '/'.
struct Place {
    explicit Place(std::u16string_view path) {
        const std::size_t last = path.find_last_of(u"\\/");
        if (last != path.npos) parent = path.substr(0, last);
        name = path.substr(last + 1);
    }
    std::u16string_view parent, name;
};

class TRegContext final : public TreeContext<RegistryKey, &RegistryKey::keys> {
public:
    explicit TRegContext(tuva::InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {}

    error_t Load(std::span<const std::uint8_t> blob) {
        if (const error_t error = OpenRegistry(blob, registry_); Failed(error)) return error;
        if (!HasSoundNames(registry_)) return ost::eInvalidArgument;

        const RegistryKey* settings = registry_.Find(u"Protection\\settings");
        if (!settings) settings = registry_.Find(u"Product\\settings");
        if (!settings) return ost::eKeyNotFound;
        if (const auto* const version = settings->FindValue(u"SettingsVersion"))
            versionCode_ = VersionCodeOf(ViewOf(*version));

        root_ = registry_.Find(kRootName);
        if (!root_) return ost::eKeyNotFound;
        root_->name = kRootName;
        TraceKeys(*root_, kRootName);
        return ost::sOk;
    }

    const char* GetTypeName() const override { return "TRegContext"; }
    error_t GetVersionCode(std::uint32_t& code) override { return code = versionCode_, ost::sOk; }

    // --- Values

    error_t GetValue(ValueRecord& value, std::u16string_view name) override {
        const auto* const stored = selected_ ? selected_->FindValue(name) : nullptr;
        if (!stored) return ost::eNothingFound;
        if (stored->type == ValueType::None) return ost::eUnexpected;
        value = ViewOf(lastValue_ = *stored);
        return ost::sOk;
    }

    error_t GetRootValue(ValueRecord& value, std::u16string_view name) override {
        const auto* const stored = registry_.FindValue(name);
        if (!stored) return ost::eKeyNotFound;
        if (stored->type == ValueType::None || stored->data.empty()) return ost::eUnspecifiedError;
        value = ViewOf(lastValue_ = *stored);
        return ost::sOk;
    }

    error_t SetValue(const ValueRecord& value, std::u16string_view name) override {
        if (!selected_) return ost::eNothingFound;
        if (!value.data) return ost::eInvalidArgument;
        switch (value.type) {
            case ValueType::UInt32:
            case ValueType::UInt64:
                if (value.size < SizeOf(value.type)) return ost::eInvalidSize;
                selected_->SetValue({name, value.type, value.data, SizeOf(value.type)});
                return ost::sOk;
            case ValueType::Bytes:
                selected_->SetValue({name, value.type, value.data, value.size});
                return ost::sOk;
            case ValueType::String:
                selected_->SetValue({name, *static_cast<const ost::String*>(value.data)});
                return ost::sOk;
            default:
                return ost::eNotImplemented;
        }
    }

    error_t DeleteValue(std::u16string_view name) override {
        if (!selected_) return ost::eNothingFound;
        return selected_->DeleteValue(name) ? ost::sOk : ost::eKeyNotFound;
    }

    // --- Keys

    error_t CreateKey(std::u16string_view relativePath) override {
        if (!selected_) return ost::eNothingFound;
        PathTokens names;
        if (const error_t error = SplitPath(relativePath, names); Failed(error)) return error;
        if (Descend(*selected_, names)) return ost::eAlreadyExists;
        RegistryKey* key = selected_;
        for (const std::u16string_view name : names) key = &key->Create(name);
        return ost::sOk;
    }

    error_t DeleteKey(std::u16string_view childName) override {
        if (!selected_) return ost::eNothingFound;
        return selected_->Delete(childName) ? ost::sOk : ost::eKeyNotFound;
    }

    error_t MoveKey(std::u16string_view from, std::u16string_view to) override {
        const Place source(from), destination(to);
        if (!IsOneName(destination.name)) return ost::eInvalidArgument;
        if (const error_t error = SelectNode(destination.parent); Failed(error)) return error;
        RegistryKey* const newParent = selected_;
        if (const error_t error = SelectNode(source.parent); Failed(error)) return error;
        RegistryKey* const key = Descend(*selected_, {&source.name, 1});
        if (!key) return ost::eNothingFound;
        // The registry ignores case, so one of two keys whose names differ only in case would be lost.
        if (const RegistryKey* const there = newParent->Find(destination.name))
            if (there != key || there->name == destination.name) return ost::eAlreadyExists;
        if (Holds(*key, *newParent)) return ost::eInvalidArgument;

        // Adding or removing a key moves its siblings, which may contain the other parent. So the deeper
        // parent is changed first.
        RegistryKey moved = std::move(*key);
        moved.name = destination.name;
        const ost::String left = currentPath_;
        auto& siblings = selected_->keys;
        const auto position = key - siblings.data();
        const bool goesDown = Holds(*selected_, *newParent);
        const auto add = [&] { newParent->keys.push_back(std::move(moved)); };
        if (goesDown) add();
        siblings.erase(siblings.begin() + position);
        if (!goesDown) add();
        std::ignore = SelectNode(left);
        return ost::sOk;
    }

    error_t ExportSelected(RegistryKey& target) override {
        if (!selected_) return ost::eNothingFound;
        target.values = selected_->values;
        target.keys = selected_->keys;
        return ost::sOk;
    }

    error_t CopyFrom(UpgradeContext& source) override {
        if (!selected_) return ost::eNothingFound;
        RegistryKey copy;
        if (const error_t error = source.ExportSelected(copy); Failed(error)) return error;
        selected_->values = std::move(copy.values);
        selected_->keys = std::move(copy.keys);
        TraceKeys(*selected_, currentPath_);
        return ost::sOk;
    }

    error_t ApplyFilter(const CopyRuleList& rules) override {
        if (rules.empty()) return ost::eInvalidArgument;
        if (!selected_) return ost::eNothingFound;
        if (!SameName(rules.front().path, selected_->name) || !rules.front().value.empty()) {
            TUVA_TRACE(tracer(), 300)
                << "First rule is not root (selected) node name, selected node: " << selected_->name
                << ", rules root node: " << rules.front().path;
            return ost::eInvalidArgument;
        }
        FilterKey(tracer(), *root_, *selected_, rules);
        TraceKeys(*selected_, currentPath_);
        return ost::sOk;
    }

    // --- Records

    error_t DeserializeObject(ost::SerializablePtr& out, ost::TypeId id) override {
        return selected_ ? Read(*selected_, id, out) : ost::eNothingFound;
    }

    error_t DeserializeChildren(Records& out, ost::TypeId id, bool) override {
        if (!selected_) return ost::eNothingFound;
        out.clear();
        for (const RegistryKey& child : selected_->keys) {
            ost::SerializablePtr record;
            if (const error_t error = Read(child, id, record); Failed(error)) return error;
            out.push_back(std::move(record));
        }
        return ost::sOk;
    }

    error_t SerializeObject(const ost::Serializable& record, ost::TypeId id,
                            std::u16string_view childName) override {
        if (!selected_) return ost::eNothingFound;
        if (!IsOneName(childName)) return ost::eInvalidArgument;
        if (!record.isBasedOn(id)) return ost::eInvalidType;
        RegistryKey child;
        child.name = childName;
        WriteHeld(record, child);
        selected_->Delete(child.name);
        ost::String path = currentPath_;
        const PathStep step(path, child.name);
        TraceKeys(selected_->keys.emplace_back(std::move(child)), path);
        return ost::sOk;
    }

    // --- Profiles

    error_t CollectProfileNames(std::set<ost::String>& names) override {
        VisitProfiles(*root_, [&](const RegistryKey& profile, const auto&) { names.insert(profile.name); });
        return ost::sOk;
    }

    error_t FindProfilesByType(std::u16string_view type, Names& paths) override {
        return ost_tuva::TuvaResultToOstrelError(tuva::Guarded(tracer(), [&] {
            std::ranges::move(FindProfiles(*root_, u"type", type), std::back_inserter(paths));
        }));
    }

    error_t RearrangeProfiles(UpgradeContext& pattern) override {
        if (!selected_) return ost::eNothingFound;
        const ost::String ownRoot = currentPath_, patternRoot = pattern.currentPath();
        // Profiles wait until their new parent exists.
        for (Names waiting = DistinctProfileNames(); !waiting.empty();) {
            Names next;
            for (ost::String& name : waiting) {
                const error_t error = MoveProfile(name, ownRoot, pattern, patternRoot);
                if (Failed(error)) return error;
                if (error == ost::sFalse) next.push_back(std::move(name));
            }
            if (next.size() == waiting.size()) {
                TUVA_TRACE(tracer(), 300) << "Failed to move some profiles";
                break;
            }
            waiting = std::move(next);
        }
        return ost::sOk;
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    static bool IsOneName(std::u16string_view name) {
        PathTokens names;
        return Succeeded(SplitPath(name, names)) && names.size() == 1 && names.front() == name;
    }

    static bool Holds(const RegistryKey& branch, const RegistryKey& key) {
        return &branch == &key ||
               std::ranges::any_of(branch.keys, [&](const RegistryKey& child) { return Holds(child, key); });
    }

    // With ost::kAnyType, the key contains the type of the record.
    static error_t Read(const RegistryKey& key, ost::TypeId id, ost::SerializablePtr& out) {
        ost::SerializablePtr record;
        error_t error = id == ost::kAnyType ? ReadHeld(record, key) : record.Create(id);
        if (Succeeded(error) && id != ost::kAnyType) error = ReadRecord(*record, key);
        if (Failed(error)) return error;
        if (!record) return ost::eInvalidType;
        out = std::move(record);
        return ost::sOk;
    }

    void TraceKeys(const RegistryKey& key, ost::String path) const { TraceBelow(key, path); }
    void TraceBelow(const RegistryKey& key, ost::String& path) const {
        for (const RegistryKey& child : key.keys) {
            const PathStep step(path, child.name);
            TUVA_TRACE(tracer(), 700) << "[" << path << "]";
            TraceBelow(child, path);
        }
    }

    // Returns each name once: a search finds only the first profile with a name, and may walk the whole tree.
    Names DistinctProfileNames() const {
        Names names;
        std::set<std::u16string_view, NameOrder> seen;
        VisitProfiles(*root_, [&](const RegistryKey& profile, const auto&) {
            if (seen.insert(profile.name).second) names.push_back(profile.name);
        });
        return names;
    }

    // Returns ost::sFalse while the new parent is missing.
    error_t MoveProfile(const ost::String& name, const ost::String& ownRoot, UpgradeContext& pattern,
                        const ost::String& patternRoot) {
        const std::u16string profile = u"profiles\\" + name;
        const error_t found = pattern.SelectNode(profile);
        if (found == ost::eNothingFound) {
            TUVA_TRACE(tracer(), 700) << "No need to move " << profile << ": not found in template";
            return ost::sOk;
        }
        if (Failed(found)) return found;
        const ost::String wanted = pattern.currentPath();
        if (const error_t error = SelectNode(profile); Failed(error)) return error;
        const ost::String from = currentPath_;
        if (!SameName(wanted.substr(0, patternRoot.size()), patternRoot)) {
            TUVA_TRACE(tracer(), 300) << "Cannot move " << from << ". Template path: " << wanted
                                      << ", err: " << Signed(ost::eInvalidArgument);
            return ost::eInvalidArgument;
        }
        const std::u16string to = ownRoot + wanted.substr(patternRoot.size());
        if (SameName(from, to)) {
            TUVA_TRACE(tracer(), 700) << "No need to move " << from << ". dst: " << wanted;
            return ost::sOk;
        }
        if (const std::u16string_view parent = Place(to).parent; Failed(SelectNode(parent))) {
            TUVA_TRACE(tracer(), 300)
                << "Cannot move " << from << " to " << to << ": doesn't exist " << parent;
            return ost::sFalse;
        }
        TUVA_TRACE(tracer(), 700) << "Moving " << from << " to " << to;
        return MoveKey(from, to);
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    RegistryKey registry_;
    ost::RegistryValue lastValue_;  // last value read; stays valid when the tree changes
    std::uint32_t versionCode_ = 0;
};

}  // namespace

ost::error_t CreateRegContext(tuva::IServiceLocator& locator, std::span<const std::uint8_t> bytes,
                              std::shared_ptr<UpgradeContext>& out) {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    auto context = std::make_shared<TRegContext>(tracer);
    if (const ost::error_t error = context->Load(bytes); Failed(error)) {
        TUVA_TRACE(tracer.get(), 300) << "LoadFromBlob failed, err: " << Signed(error);
        return error;
    }
    out = std::move(context);
    return ost::sOk;
}

}  // namespace bl::upgrade
