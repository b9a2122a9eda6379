#include "document.h"

#include <algorithm>

#include "tuva/exception.h"

namespace host {

using namespace tuva;

namespace {

// A copy that does not depend on its giver; empty for what can't be stored.
variant_t Owned(const variant_t& value) {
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

void MarkRemoved(Node& node) {
    node.removed = true;
    for (const Tree& child : node.nodes) MarkRemoved(*child);
}

class StorageNode final : public Implements<IPersistentStorage, IStorageList> {
public:
    StorageNode(std::shared_ptr<Document> document, Tree node)
        : document_(std::move(document)), node_(std::move(node)) {}

    result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Locked([&] {
            const auto found = FindNode(name);
            return found == node_->nodes.end() ? ePathNotFound : HandOut(*found, node);
        });
    }
    result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) override {
        return Locked(
            [&] { return index < node_->nodes.size() ? HandOut(node_->nodes[index], node) : eOutOfRange; });
    }
    result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Change([&] {
            const bool another = name.empty() || document_->kind == Document::Kind::Xml;
            const auto found = another ? node_->nodes.end() : FindNode(name);
            if (found != node_->nodes.end()) return HandOut(*found, node);
            node_->Append(name);
            return HandOut(node_->nodes.back(), node);
        });
    }
    result_t RemoveNode(std::string_view name) override {
        return Change([&] {
            const auto found = FindNode(name);
            if (found == node_->nodes.end()) return ePathNotFound;
            MarkRemoved(**found);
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
        return Change([&] {
            variant_t owned = Owned(value);
            if (owned.IsEmpty()) return eInvalidType;
            if (variant_t* const found = const_cast<variant_t*>(node_->Find(name))) {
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
        const result_t result = Locked([] { return sOk; });
        return Succeeded(result) ? document_->Save() : result;
    }

    result_t MakeList() override {
        return Change([&] { return node_->list = true, sOk; });
    }
    result_t IsList() override {
        return Locked([&] { return node_->list ? sOk : sFalse; });
    }

private:
    template <class Action>
    result_t Locked(Action action) {
        const std::scoped_lock lock(document_->mutex);
        return node_->removed ? eNotFound : Guarded(nullptr, action);
    }
    template <class Action>
    result_t Change(Action action) {
        return Locked([&] {
            const result_t result = action();
            if (Succeeded(result)) document_->changed = true;
            return result;
        });
    }

    std::vector<Tree>::iterator FindNode(std::string_view name) {
        return std::ranges::find(node_->nodes, name,
                                 [](const Tree& node) { return std::string_view(node->name); });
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

result_t Document::Save() {
    if (!write_) return eProhibited;
    return Guarded(nullptr, [&] {
        const std::scoped_lock order(saving_);
        string8_t content;
        {
            const std::scoped_lock lock(mutex);
            content = form_(*root);
            changed = false;
        }
        const result_t result = write_(content);
        if (Failed(result)) {
            const std::scoped_lock lock(mutex);
            changed = true;
        }
        return result;
    });
}

result_t Document::SaveChanges() {
    {
        const std::scoped_lock lock(mutex);
        if (!changed) return sOk;
    }
    return Save();
}

InterfacePtr<IPersistentStorage> OpenStorage(std::shared_ptr<Document> document) {
    const Tree root = document->root;
    return Make<StorageNode>(std::move(document), root);
}

}  // namespace host
