// All logics of a container that exist, whoever holds them, and what each of them has looked up.
//
// A logic keeps what it has looked up until after its destructor, so logics that use each other in a ring
// would stay for ever. Once they are retired, a ring goes as soon as nobody else holds anything that leads
// to it.
#pragma once

#include <condition_variable>
#include <list>

#include "bl/core/logic_base.h"

namespace product_platform {

class LivingLogics {
public:
    std::size_t Count();
    // The very end: no event and no task reaches these logics any more. Whoever holds one can still use it.
    void Retire();

private:
    friend LogicBase;
    struct Node;

    struct Dependency {
        detail::CachedInterface* slot;
        tuva::InterfacePtr<tuva::IObject> object;
        Node* logic;  // null for an object of the host
    };
    struct Node {
        LogicBase* logic;
        std::vector<Dependency> dependencies = {};
        std::uint32_t users = 0;  // of its references, those that are dependencies
        bool reached = false;
    };

    void Add(LogicBase& logic);
    void MarkConstructed(LogicBase& logic);
    void Remove(LogicBase& logic);
    // The first of several threads wins; the answer is what the slot holds afterwards.
    void* Keep(LogicBase& user, detail::CachedInterface& slot, tuva::InterfacePtr<tuva::IObject> object);

    // A watched logic's count falls only in here, under the lock. Answers what is left.
    std::uint64_t Release(LogicBase& logic, std::uint64_t reference);
    void AwaitSources(LogicBase& logic);
    void FreeRings();

    // Under the lock:
    std::list<Node>::iterator Find(const ILogic* logic);
    Node* FindFirstToGo();
    static void Reach(Node& node);

    std::mutex mutex_;
    std::condition_variable released_;
    std::list<Node> nodes_;  // the youngest first, by the end of its construction
    bool freeing_ = false;
};

}  // namespace product_platform
