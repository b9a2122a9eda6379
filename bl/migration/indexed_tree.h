// An editable tree of records. In stored trees, edits can move nodes that an index points to. Here, nodes
// keep their addresses even after they are removed, and an edit costs no more than the branch that it adds or
// removes.
#pragma once

#include <list>
#include <map>
#include <ranges>
#include <type_traits>

namespace bl::upgrade {

enum class Children { Visit, Skip };

// Visits all nodes below `parent`, each before its children. `visit` returns Children or void. If it removes
// its node, it must return Children::Skip.
template <class Node, class Visitor>
void Walk(Node& parent, Visitor&& visit) {
    for (auto next = parent.children.begin(); next != parent.children.end();) {
        auto& node = *next++;
        if constexpr (std::is_void_v<decltype(visit(node))>) {
            visit(node);
        } else if (visit(node) == Children::Skip) {
            continue;
        }
        Walk(node, visit);
    }
}

// `Item` has an `id`, a `parentId`, and `children`. IDs may repeat.
template <class Item>
class IndexedTree {
public:
    using Id = decltype(Item::id);

    class Node : public Item {
    public:
        explicit Node(Item&& item) : Item(std::move(item)) {}

        std::list<Node> children;  // replace those of Item, which are empty meanwhile
        Node* parent = nullptr;    // null for the root
        int depth = 0;
        bool removed = false;

    private:
        friend IndexedTree;
        typename std::list<Node>::iterator place_;
        typename std::multimap<Id, Node*>::iterator entry_;
    };

    explicit IndexedTree(Item root) : root_(std::move(root)) { Unpack(root_); }
    IndexedTree(const IndexedTree&) = delete;
    IndexedTree& operator=(const IndexedTree&) = delete;

    // Returns the tree as a record. Don't use this object afterwards.
    Item Take() { return Pack(root_); }

    Node& root() { return root_; }

    // If several nodes have the ID, returns the one that has had it longest.
    Node* Find(Id id) const {
        const auto entry = index_.lower_bound(id);
        return entry != index_.end() && entry->first == id ? entry->second : nullptr;
    }
    auto FindAll(Id id) const {
        const auto [first, last] = index_.equal_range(id);
        return std::ranges::subrange(first, last) | std::views::values;
    }

    // Adds the item and its branch as the last child.
    Node& Add(Node& parent, Item item) {
        Node& node = parent.children.emplace_back(std::move(item));
        node.parent = &parent;
        node.depth = parent.depth + 1;
        node.place_ = std::prev(parent.children.end());
        Unpack(node);
        return node;
    }

    // Removes the node and its branch. Ignores the root and removed nodes.
    void Remove(Node& node) {
        if (!node.parent || node.removed) return;
        removed_.splice(removed_.end(), node.parent->children, node.place_);
        const auto unindex = [this](Node& each) {
            each.removed = true;
            index_.erase(each.entry_);
        };
        unindex(node);
        Walk(node, unindex);
    }

    // Also updates `parentId` of the children.
    void SetId(Node& node, Id id) {
        const auto entry = index_.emplace(id, &node);
        index_.erase(std::exchange(node.entry_, entry));
        node.id = id;
        for (Node& child : node.children) child.parentId = id;
    }

protected:
    std::multimap<Id, Node*> index_;

private:
    void Unpack(Node& node) {
        node.entry_ = index_.emplace(node.id, &node);
        for (Item& child : std::exchange(node.Item::children, {})) Add(node, std::move(child));
    }

    static Item Pack(Node& node) {
        node.Item::children.reserve(node.children.size());
        for (Node& child : node.children) node.Item::children.push_back(Pack(child));
        return std::move(static_cast<Item&>(node));
    }

    Node root_;
    std::list<Node> removed_;
};

// Finds nodes of an IndexedTree by something other than their ID. Skips removed nodes.
template <class Key, class Node>
class NodeIndex {
public:
    void Add(Key key, Node& node) { nodes_.emplace(std::move(key), &node); }

    // If several nodes have the key, returns the one that was added first.
    Node* Find(const Key& key) {
        auto entry = nodes_.lower_bound(key);
        for (; entry != nodes_.end() && entry->first == key; entry = nodes_.erase(entry))
            if (!entry->second->removed) return entry->second;
        return nullptr;
    }
    // Like Find, but also removes the found entry.
    Node* Take(const Key& key) {
        Node* const node = Find(key);
        if (node) nodes_.erase(nodes_.lower_bound(key));
        return node;
    }

private:
    std::multimap<Key, Node*> nodes_;
};

}  // namespace bl::upgrade
