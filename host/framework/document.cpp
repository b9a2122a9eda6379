/*
 * Implements storage nodes over a tree that a Document holds in memory and writes out as a whole.
 * A StorageNode is a handle to one tree node: its storage calls lock the document's mutex, refuse
 * a removed node and record an undo step for each change. Save() and Commit() write the tree and,
 * on failure, run the calling thread's undo steps. They take saving_ before the mutex and release
 * the mutex during the write, so other threads can go on using the tree.
 */
#include "document.h"

#include <algorithm>

#include "host/framework/store.h"
#include "tuva/exception.h"

namespace host {

using namespace tuva;

namespace {

// Returns an independent copy, or an empty variant if the value can't be stored.
variant_t Owned(const variant_t& value) {
    // Null is a value that can be stored, so it must not look like the empty variant that means
    // failure.
    if (value.baseType() == VariantType::Null) return variant_t::Null();
    variant_t owned;
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        const T& held = *value.Get<T>();
        if constexpr (std::is_same_v<T, variant_t::Range> || std::is_same_v<T, variant_t::Bytes>) {
            owned = variant_t::Bytes(held.begin(), held.end());
        } else if constexpr (std::is_same_v<T, string8_t> || std::is_same_v<T, string16_t>) {
            owned = T(held.begin(), held.end());
        } else if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, DateTime>) {
            owned = held;
        }
    });
    return owned;
}

// Marks the whole subtree, because a handle to a deeper node checks only the flag of its own node.
void MarkRemoved(Node& node, bool removed) {
    node.removed = removed;
    for (const Tree& child : node.nodes) MarkRemoved(*child, removed);
}

std::vector<Tree>::iterator FindNode(Node& parent, std::string_view name) {
    return std::ranges::find(parent.nodes, name,
                             [](const Tree& node) { return std::string_view(node->name); });
}

// Keeps nodes that are in use or not empty, because many callers open a node once and keep it.
void UndoAppend(Node& parent, const std::weak_ptr<Node>& appended) {
    // A count of 1 means that only the tree holds the node. A handle or another undo step raises
    // it, and 0 means that the node is already gone.
    if (appended.use_count() != 1) return;
    const Tree node = appended.lock();
    if (node->values.empty() && node->nodes.empty()) std::erase(parent.nodes, node);
}

void UndoRemove(Node& parent, const Tree& removed) {
    // A node appended under the same name since the removal gives way to the old one. Unnamed
    // nodes can exist side by side, so none of them counts as a successor.
    const auto successor = removed->name.empty() ? parent.nodes.end() : FindNode(parent, removed->name);
    if (successor != parent.nodes.end()) {
        MarkRemoved(**successor, true);
        parent.nodes.erase(successor);
    }
    // If the parent is itself removed, the node goes back into it but stays unusable until the
    // parent is restored.
    MarkRemoved(*removed, parent.removed);
    // Siblings are ordered by place: among places 1, 2 and 4, a node with place 3 goes in before
    // 4.
    parent.nodes.insert(
        std::ranges::find_if(parent.nodes, [&](const Tree& node) { return node->place > removed->place; }),
        removed);
}

// `before` is empty if the value didn't exist.
void UndoSet(Node& node, std::string_view name, const variant_t& before) {
    const auto value = std::ranges::find(node.values, name, &Node::Value::name);
    if (value == node.values.end()) return;
    if (before.IsEmpty()) {
        node.values.erase(value);
    } else {
        value->value = before;
    }
}

class StorageNode final : public Implements<IPersistentStorage, IStorageList> {
public:
    StorageNode(std::shared_ptr<Document> document, Tree node)
        : document_(std::move(document)), node_(std::move(node)) {}

    Document& document() const { return *document_; }

    result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Locked([&] {
            const auto found = FindNode(*node_, name);
            return found == node_->nodes.end() ? ePathNotFound : HandOut(*found, node);
        });
    }
    result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) override {
        return Locked(
            [&] { return index < node_->nodes.size() ? HandOut(node_->nodes[index], node) : eOutOfRange; });
    }
    result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Locked([&] {
            // XML can have several siblings with the same name, and unnamed nodes are never
            // matched, so both cases add a node on every call. Otherwise a second call with the
            // same name returns the existing node.
            const bool another = name.empty() || document_->kind == Document::Kind::Xml;
            const auto found = another ? node_->nodes.end() : FindNode(*node_, name);
            if (found != node_->nodes.end()) return HandOut(*found, node);
            node_->Append(name);
            // The weak pointer keeps this undo step from counting as a use of the node, which
            // would stop UndoAppend() from erasing it.
            document_->Changed([parent = node_, appended = std::weak_ptr(node_->nodes.back())] {
                UndoAppend(*parent, appended);
            });
            return HandOut(node_->nodes.back(), node);
        });
    }
    result_t RemoveNode(std::string_view name) override {
        return Locked([&] {
            const auto found = FindNode(*node_, name);
            if (found == node_->nodes.end()) return ePathNotFound;
            // Recorded before the tree changes, so running out of memory here leaves it intact.
            // The step also keeps the removed subtree alive, so that it can return whole.
            document_->Changed([parent = node_, removed = *found] { UndoRemove(*parent, removed); });
            MarkRemoved(**found, true);
            node_->nodes.erase(found);
            return sOk;
        });
    }
    result_t GetNodesCount(std::uint32_t& count) override {
        return Locked([&] { return count = static_cast<std::uint32_t>(node_->nodes.size()), sOk; });
    }
    result_t GetNodeName(std::uint32_t index, string8_t& name) override {
        return Locked([&] {
            if (index >= node_->nodes.size()) return eOutOfRange;
            return name = node_->nodes[index]->name, sOk;
        });
    }
    result_t GetName(string8_t& name) override {
        return Locked([&] { return name = node_->name, sOk; });
    }

    result_t GetValue(std::string_view name, variant_t& value) override {
        return Locked([&] {
            const variant_t* const found = node_->Find(name);
            return found ? Convert(*found, IsText(), value) : eFileNotFound;
        });
    }
    result_t GetValue(std::uint32_t index, variant_t& value) override {
        return Locked([&] {
            if (index >= node_->values.size()) return eOutOfRange;
            return Convert(node_->values[index].value, IsText(), value);
        });
    }
    result_t SetValue(std::string_view name, const variant_t& value) override {
        return Locked([&] {
            variant_t owned = Owned(value);
            if (owned.IsEmpty()) return eInvalidType;
            auto* const found = const_cast<variant_t*>(node_->Find(name));
            // An equal value of the same type is no change. Without an undo step, an Exact
            // document has nothing to write for it.
            if (found && found->type() == owned.type() && *found == owned) return sOk;
            document_->Changed([node = node_, name = string8_t(name), before = found ? *found : variant_t()] {
                UndoSet(*node, name, before);
            });
            if (found) {
                *found = std::move(owned);
            } else {
                node_->Add(name, std::move(owned));
            }
            return sOk;
        });
    }
    result_t GetValuesCount(std::uint32_t& count) override {
        return Locked([&] { return count = static_cast<std::uint32_t>(node_->values.size()), sOk; });
    }
    result_t GetValueName(std::uint32_t index, string8_t& name) override {
        return Locked([&] {
            if (index >= node_->values.size()) return eOutOfRange;
            return name = node_->values[index].name, sOk;
        });
    }
    result_t Flush() override {
        // Only checks that the node still exists. Save() has to run after the mutex is released,
        // because it takes saving_ first, and the opposite order could deadlock with another
        // thread.
        const result_t result = Locked([] { return sOk; });
        return Succeeded(result) ? document_->Save() : result;
    }

    result_t MakeList() override {
        return Locked([&] {
            // Only the first call records a step. Undoing a repeated call would clear a mark that
            // was there before it.
            if (!std::exchange(node_->list, true)) document_->Changed([node = node_] { node->list = false; });
            return sOk;
        });
    }
    result_t IsList() override {
        return Locked([&] { return node_->list ? sOk : sFalse; });
    }

private:
    template <class Action>
    result_t Locked(Action action) {
        const std::scoped_lock lock(document_->mutex);
        // Checked under the lock, so no other thread can remove the node between the check and the
        // action.
        return node_->removed ? eNotFound : Guarded(nullptr, action);
    }
    result_t HandOut(const Tree& node, InterfacePtr<IStorage>& out) {
        out = Make<StorageNode>(document_, node);
        return sOk;
    }
    bool IsText() const { return document_->kind != Document::Kind::Exact; }

    const std::shared_ptr<Document> document_;
    const Tree node_;
};

}  // namespace

void Document::Changed(std::function<void()> undo) {
    // The caller holds the mutex. Other kinds record no steps, so a failed save leaves their trees
    // as they are. The thread's id lets TakeBack() pass over the changes of other threads.
    if (kind == Kind::Exact) unsaved_.push_back({std::this_thread::get_id(), std::move(undo)});
}

result_t Document::Save() {
    if (!write_) return eProhibited;
    const std::scoped_lock order(saving_);
    const result_t result = Guarded(nullptr, [&] { return WriteChanges(); });
    // Covers all unsaved steps of this thread, also those from earlier calls. The failure is
    // announced only if something was really undone.
    if (Failed(result) && TakeBack(0)) SayNotStored(result);
    return result;
}

result_t Document::Commit(const std::function<void()>& change) {
    const std::scoped_lock order(saving_);
    std::unique_lock lock(mutex);
    // Marks where the steps of this commit begin. With 3 steps pending and 2 added by change(), a
    // failure undoes those at 3 and 4 and leaves the first 3 for a later save.
    const std::size_t earlier = unsaved_.size();
    lock.unlock();
    const result_t result =
        Guarded(ModuleTracer(), [&] { return change(), write_ ? WriteChanges() : eProhibited; });
    if (Failed(result)) TakeBack(earlier);
    return result;
}

result_t Document::WriteChanges() {
    std::unique_lock lock(mutex);
    // Counts the steps that `content` includes. Other threads can add more during the write: if 4
    // were counted and 5 are there afterwards, the last one stays unsaved.
    const std::size_t count = unsaved_.size();
    // The other kinds never have steps to count, so they are written every time.
    if (kind == Kind::Exact && count == 0) return sOk;
    const string8_t content = form_(*root);
    lock.unlock();
    const result_t result = write_(content);
    lock.lock();
    if (Succeeded(result)) unsaved_.erase(unsaved_.begin(), unsaved_.begin() + count);
    return result;
}

bool Document::TakeBack(std::size_t first) {
    const std::scoped_lock lock(mutex);
    const std::size_t before = unsaved_.size();
    // Goes from newest to oldest, so that later changes are undone before the ones they build on.
    // Erasing at `i` then shifts only entries that were already visited.
    for (std::size_t i = unsaved_.size(); i-- > first;) {
        if (unsaved_[i].thread != std::this_thread::get_id()) continue;
        unsaved_[i].undo();
        unsaved_.erase(unsaved_.begin() + i);
    }
    return unsaved_.size() < before;
}

Document* DocumentOf(IStorage& storage) {
    // A storage of another implementation has no Document, so the result is null.
    const auto* const node = dynamic_cast<StorageNode*>(&storage);
    return node ? &node->document() : nullptr;
}

InterfacePtr<IPersistentStorage> OpenStorage(std::shared_ptr<Document> document) {
    // Read first, because the next statement moves `document` away.
    const Tree root = document->root;
    return Make<StorageNode>(std::move(document), root);
}

}  // namespace host
