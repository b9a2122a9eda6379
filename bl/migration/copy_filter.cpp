// Sorts the copy rules, and applies them to an old registry.
#include <map>

#include "old_profiles.h"
#include "tuva/exception.h"

namespace bl::upgrade {
namespace {

using tuva::ITracer;

constexpr std::size_t kNowhere = std::u16string_view::npos;

// The key or value that a rule applies to. The path ends with a separator, so it doesn't match keys whose
// names begin alike.
struct RuleKey {
    RuleKey(std::u16string_view keyPath, std::u16string_view valueName = {})
        : path(keyPath), value(valueName) {
        if (path.empty()) throw std::logic_error("key path is empty");
        std::ranges::replace(path, u'/', u'\\');
        if (path.back() != u'\\') path += u'\\';
    }

    // Sorts everything inside a key directly after the key.
    bool operator<(const RuleKey& other) const {
        const int order = ost::Compare(path, other.path, ost::kIgnoreCase);
        return order ? order < 0 : NameOrder()(value, other.value);
    }
    bool Covers(const RuleKey& other) const {
        if (!value.empty()) return SameName(path, other.path) && SameName(value, other.value);
        return SameName(path, std::u16string_view(other.path).substr(0, path.size()));
    }
    // Moves to the key of a value, or the parent of a key. Returns false at the top.
    bool GoUp() {
        if (!value.empty()) return value.clear(), true;
        path.pop_back();
        path.resize(path.rfind(u'\\') + 1);
        return !path.empty();
    }

    ost::String path, value;
};

using RuleMap = std::map<RuleKey, CopyAction>;

enum class Verdict { NoRule, HoldsBelow, DiffersBelow };
struct Decision {
    Verdict verdict = Verdict::NoRule;
    CopyAction action = CopyAction::Keep;
};

// Searches level by level: going back through the map would visit all rules of siblings.
Decision Decide(const RuleMap& map, const RuleKey& key) {
    RuleKey above = key;
    RuleMap::const_iterator closest;
    while ((closest = map.find(above)) == map.end())
        if (!above.GoUp()) return {};
    const CopyAction action = closest->second;
    for (auto inside = map.upper_bound(key); inside != map.end() && key.Covers(inside->first); ++inside)
        if (inside->second != action) return {Verdict::DiffersBelow, action};
    return {Verdict::HoldsBelow, action};
}

CopyRuleList ExpandWildcards(ITracer* tracer, const ost::RegistryKey& root, const CopyRuleList& rules) {
    CopyRuleList expanded;
    for (const CopyRule& rule : rules) {
        const std::u16string_view path = rule.path;
        tuva::Check(!path.empty());
        if (path.front() != u'[') {
            expanded.push_back(rule);
            continue;
        }
        const std::size_t equals = path.find(u'='), end = path.find(u']', equals);
        tuva::Check(end != kNowhere);
        const auto name = path.substr(1, equals - 1), text = path.substr(equals + 1, end - equals - 1);
        TUVA_TRACE(tracer, 700) << "Expand wildcard. Find all profiles with " << name << " = " << text;
        for (ost::String& profile : FindProfiles(root, name, text)) {
            TUVA_TRACE(tracer, 700) << "\tFound matching profile at " << profile;
            profile.append(1, u'\\').append(path.substr(end + 1));
            expanded.push_back({std::move(profile), rule.value, rule.action});
        }
    }
    return expanded;
}

// Generates the same rules for other versions, which store nested profiles directly below the top "profiles".
void GenerateForNested(ITracer* tracer, const RuleMap& given, const CopyRule& rule, RuleMap& generated) {
    constexpr std::u16string_view kProfiles = u"/profiles/";
    const auto generate = [&](RuleKey key, CopyAction action) {
        TUVA_TRACE(tracer, 700) << "Generated rule " << key.path << (key.value.empty() ? "" : ".")
                                << key.value << " -> " << (action == CopyAction::Keep ? "copy" : "skip");
        generated.insert_or_assign(std::move(key), action);
    };
    std::u16string path = rule.path;
    std::ranges::replace(path, u'\\', u'/');
    std::size_t hit = path.find(kProfiles);
    if (hit == kNowhere) return;
    const std::u16string top = path.substr(0, hit + kProfiles.size());
    while ((hit = path.find(kProfiles, hit + 1)) != kNowhere) {
        const std::size_t name = hit + kProfiles.size(), end = std::min(path.find(u'/', name), path.size());
        if (const Decision nested = Decide(given, RuleKey(path.substr(0, end)));
            nested.verdict != Verdict::NoRule)
            generate(RuleKey(top + path.substr(name, end - name)), nested.action);
        generate(RuleKey(top + path.substr(name), rule.value), rule.action);
    }
}

RuleMap BuildRuleMap(ITracer* tracer, const CopyRuleList& rules) {
    RuleMap given, all;
    for (const CopyRule& rule : rules) given.insert_or_assign(RuleKey(rule.path, rule.value), rule.action);
    for (const CopyRule& rule : rules) GenerateForNested(tracer, given, rule, all);
    all.merge(given);  // generated rules take precedence
    return all;
}

// Keeps the order of the remaining items. `stays` may change its item.
template <class Item, class Stays>
void KeepOnly(tuva::vector_t<Item>& items, Stays stays) {
    auto end = items.begin();
    for (Item& item : items)
        if (stays(item)) {
            if (&*end != &item) *end = std::move(item);
            ++end;
        }
    items.erase(end, items.end());
}

const char* Verb(CopyAction action) {
    return action == CopyAction::Keep ? "Keeping" : "Deleting";
}

void ApplyToKey(ITracer* tracer, ost::RegistryKey& key, const RuleMap& map, ost::String& path) {
    KeepOnly(key.values, [&](const ost::RegistryValue& value) {
        if (value.name.empty()) return true;
        auto [verdict, action] = Decide(map, RuleKey(path, value.name));
        if (verdict != Verdict::HoldsBelow) {
            TUVA_TRACE(tracer, 300) << "Internal logic error, path: " << path << ", value: " << value.name;
            action = CopyAction::Keep;
        }
        TUVA_TRACE(tracer, 700) << Verb(action) << " path " << path << " value " << value.name;
        return action == CopyAction::Keep;
    });
    KeepOnly(key.keys, [&](ost::RegistryKey& child) {
        const PathStep step(path, child.name);
        const auto [verdict, action] = Decide(map, RuleKey(path));
        if (verdict == Verdict::HoldsBelow) {
            TUVA_TRACE(tracer, 700) << Verb(action) << " whole branch " << path;
            return action == CopyAction::Keep;
        }
        if (verdict == Verdict::DiffersBelow) {
            ApplyToKey(tracer, child, map, path);
        } else {
            TUVA_TRACE(tracer, 300) << "No operation specified for " << path;
        }
        return true;
    });
}

}  // namespace

void FilterKey(ITracer* tracer, const ost::RegistryKey& root, ost::RegistryKey& key,
               const CopyRuleList& rules) {
    const RuleMap map = BuildRuleMap(tracer, ExpandWildcards(tracer, root, rules));
    ost::String path = key.name;
    ApplyToKey(tracer, key, map, path);
}

}  // namespace bl::upgrade
