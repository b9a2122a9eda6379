// Tracks all existing logics of a container, and the interfaces that each has looked up.
//
// A logic keeps what it has looked up until after its destructor, so logics that use each other in a cycle
// would never be destroyed. After Retire, a cycle is destroyed as soon as no reference from outside remains.
#pragma once

#include <condition_variable>
#include <list>

#include "bl/core/logic_base.h"

namespace product_platform {

class LivingLogics {
public:
    std::size_t Count();
    // Ends the subscriptions and waiting tasks of the logics. Logics that are still held remain usable.
    void Retire();

private:
    friend LogicBase;
    struct Node;

    struct Dependency {
        detail::CachedInterface* slot;
        tuva::InterfacePtr<tuva::IObject> object;
        Node* logic;  // null if `object` isn't a logic
    };
    struct Node {
        LogicBase* logic;
        std::vector<Dependency> dependencies = {};
        std::uint32_t users = 0;  // references held by other logics' dependencies
        bool reached = false;
    };

    void Add(LogicBase& logic);
    void MarkConstructed(LogicBase& logic);
    void Remove(LogicBase& logic);
    // Stores the object, unless another thread was faster. Returns what the slot holds then.
    void* Keep(LogicBase& user, detail::CachedInterface& slot, tuva::InterfacePtr<tuva::IObject> object);

    // Releases a reference to a watched logic under the lock, and returns the remaining ones.
    std::uint64_t Release(LogicBase& logic, std::uint64_t reference);
    void AwaitSources(LogicBase& logic);
    void FreeRings();

    // Callers hold `mutex_`:
    std::list<Node>::iterator Find(const ILogic* logic);
    Node* FindFirstToGo();
    static void Reach(Node& node);

    std::mutex mutex_;
    std::condition_variable released_;
    std::list<Node> nodes_;  // newest first, by the end of construction
    bool freeing_ = false;
};

}  // namespace product_platform
