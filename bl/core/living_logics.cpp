#include "bl/core/living_logics.h"

#include <algorithm>

#include "reference_word.h"

namespace product_platform {

std::size_t LivingLogics::Count() {
    std::scoped_lock lock(mutex_);
    return nodes_.size();
}

std::list<LivingLogics::Node>::iterator LivingLogics::Find(const ILogic* logic) {
    return std::ranges::find(nodes_, logic, &Node::logic);
}

void LivingLogics::Add(LogicBase& logic) {
    std::scoped_lock lock(mutex_);
    nodes_.push_front({&logic});
}

void LivingLogics::MarkConstructed(LogicBase& logic) {
    std::scoped_lock lock(mutex_);
    nodes_.splice(nodes_.begin(), nodes_, Find(&logic));
}

void LivingLogics::Remove(LogicBase& logic) {
    std::list<Node> removed;  // releases the dependencies outside the lock
    std::scoped_lock lock(mutex_);
    removed.splice(removed.end(), nodes_, Find(&logic));
    for (const Dependency& dependency : removed.front().dependencies)
        if (dependency.logic) --dependency.logic->users;
}

void* LivingLogics::Keep(LogicBase& user, detail::CachedInterface& slot,
                         tuva::InterfacePtr<tuva::IObject> object) {
    void* const address = object.get();
    tuva::InterfacePtr<ILogic> logic;
    if (object) std::ignore = object->QueryInterface(ILogic::kIid, logic.PutVoid());
    std::scoped_lock lock(mutex_);
    if (void* known; slot.Load(known)) return known;
    const auto used = Find(logic.get());
    Node* const node = used == nodes_.end() ? nullptr : &*used;
    if (object) Find(&user)->dependencies.push_back({&slot, std::move(object), node});
    if (node) ++node->users;
    slot.Store(address);
    return address;
}

void LivingLogics::Retire() {
    std::vector<tuva::InterfacePtr<LogicBase>> held;
    {
        std::scoped_lock lock(mutex_);
        for (const Node& node : nodes_) {
            if (!node.logic->TryAddRef()) continue;
            held.push_back(tuva::InterfacePtr<LogicBase>::Adopt(node.logic));
            node.logic->references_ |= kWatched;
        }
    }
    for (const auto& logic : held) std::ignore = logic->Guarded([&] { logic->DisconnectAll(); });
}

std::uint64_t LivingLogics::Release(LogicBase& logic, std::uint64_t reference) {
    std::scoped_lock lock(mutex_);
    released_.notify_all();
    return logic.references_ -= reference;
}

void LivingLogics::AwaitSources(LogicBase& logic) {
    std::unique_lock lock(mutex_);
    logic.references_ |= kWatched;
    released_.wait(lock, [&] { return InternalCount(logic.references_) == 0; });
}

// Takes one logic after the other from its users, which destroys it. If another thread is already doing this,
// it also handles later releases.
void LivingLogics::FreeRings() {
    std::unique_lock lock(mutex_);
    if (std::exchange(freeing_, true)) return;
    while (Node* const first = FindFirstToGo()) {
        std::vector<tuva::InterfacePtr<tuva::IObject>> references;
        for (Node& user : nodes_) {
            std::erase_if(user.dependencies, [&](Dependency& dependency) {
                if (dependency.logic != first) return false;
                dependency.slot->Reset();
                references.push_back(std::move(dependency.object));
                return true;
            });
        }
        first->users = 0;
        lock.unlock();
        references.clear();
        lock.lock();
    }
    freeing_ = false;
}

// During the search, references to watched logics can't be released, and only their holders can add others.
LivingLogics::Node* LivingLogics::FindFirstToGo() {
    for (Node& node : nodes_) node.reached = false;
    for (Node& node : nodes_) {
        // A logic without users is held from outside, or is being destroyed.
        if (node.users == 0 || node.logic->references_ != kWatched + node.users * kExternal) Reach(node);
    }
    // The last logic that isn't reached from an earlier one is the newest of a cycle that no other uses.
    Node* first = nullptr;
    for (Node& node : nodes_) {
        if (node.reached) continue;
        Reach(node);
        first = &node;
    }
    return first;
}

void LivingLogics::Reach(Node& node) {
    if (std::exchange(node.reached, true)) return;
    for (const Dependency& dependency : node.dependencies)
        if (dependency.logic) Reach(*dependency.logic);
}

}  // namespace product_platform
