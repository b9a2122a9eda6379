// Common code of both kinds of settings trees: paths and selections.
#pragma once

#include <algorithm>

#include "bl/migration/upgrade_context.h"

namespace bl::upgrade {

using PathTokens = std::vector<std::u16string_view>;  // views into the path
ost::error_t SplitPath(std::u16string_view path, PathTokens& names);

inline bool SameName(std::u16string_view a, std::u16string_view b) {
    return a.size() == b.size() && ost::Compare(a, b, ost::kIgnoreCase) == 0;
}
struct NameOrder {
    bool operator()(std::u16string_view a, std::u16string_view b) const {
        return ost::Compare(a, b, ost::kIgnoreCase) < 0;
    }
};

// Appends a name to the path of a walk while this object lives.
class PathStep {
public:
    PathStep(ost::String& path, std::u16string_view name) : path_(path), size_(path.size()) {
        path.append(1, u'\\').append(name);
    }
    PathStep(const PathStep&) = delete;
    ~PathStep() { path_.resize(size_); }

private:
    ost::String& path_;
    const std::size_t size_;
};

// A node has a `name`, and its children in the member `kChildren`. Adding or removing children moves their
// siblings in memory, so after doing that above the selected node, select it again.
template <class Node, auto kChildren>
class TreeContext : public UpgradeContext {
public:
    error_t SelectNode(std::u16string_view path) final {
        base_ = selected_ = nullptr;
        basePath_.clear();
        currentPath_.clear();
        PathTokens names;
        if (const error_t error = SplitPath(path, names); Failed(error)) return error;
        Trail trail;
        if (!root_ || names.empty() || !Search(*root_, names, trail)) return ost::eNothingFound;

        basePath_ = trail.back()->name;
        for (auto node = trail.rbegin() + 1; node != trail.rend(); ++node)
            basePath_.append(1, u'\\').append((*node)->name);
        currentPath_ = basePath_;
        base_ = selected_ = trail.front();
        return ost::sOk;
    }

    error_t SelectRelative(std::u16string_view path) final {
        if (!base_) return ost::eNothingFound;
        selected_ = nullptr;
        currentPath_.clear();
        PathTokens names;
        if (const error_t error = SplitPath(path, names); Failed(error)) return error;
        selected_ = Descend(*base_, names);
        if (!selected_) return ost::eNothingFound;

        currentPath_ = basePath_;
        for (const std::u16string_view name : names) currentPath_.append(1, u'\\').append(name);
        return ost::sOk;
    }

    error_t ListChildren(Names& names) final {
        if (!selected_) return ost::eInvalidObject;
        names.clear();
        for (const Node& child : selected_->*kChildren) names.push_back(child.name);
        return ost::sOk;
    }

protected:
    // Follows exact names. Returns null if one is missing.
    static Node* Descend(Node& from, std::span<const std::u16string_view> names) {
        if (names.empty()) return &from;
        for (Node& child : from.*kChildren)
            if (child.name == names.front()) return Descend(child, names.subspan(1));
        return nullptr;
    }

    Node* root_ = nullptr;  // null until the tree is loaded
    Node* selected_ = nullptr;

private:
    using Trail = std::vector<Node*>;  // from the found node up to the root

    static bool BeginsChain(Node& node, std::span<const std::u16string_view> names, Trail& trail) {
        const auto goesOn = [&](Node& child) { return BeginsChain(child, names.subspan(1), trail); };
        if (!SameName(node.name, names.front())) return false;
        if (names.size() > 1 && std::ranges::none_of(node.*kChildren, goesOn)) return false;
        trail.push_back(&node);
        return true;
    }

    static bool Search(Node& node, const PathTokens& names, Trail& trail) {
        if (BeginsChain(node, names, trail)) return true;
        if (std::ranges::none_of(node.*kChildren, [&](Node& child) { return Search(child, names, trail); }))
            return false;
        trail.push_back(&node);
        return true;
    }

    Node* base_ = nullptr;
};

}  // namespace bl::upgrade
