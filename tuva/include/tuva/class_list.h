// What a module says of its classes to the process that loads it.
#pragma once

#include "tuva/object.h"

namespace tuva::module {

struct IClassList : IObject {
    static constexpr InterfaceId kIid{0x3E6D09B4};
    // 0 when no class serves the interface, or several do: those are asked for by class id.
    virtual ClassId GetClassServing(InterfaceId iid) = 0;
    // True for a class whose one object the process keeps for all who ask. For the others it asks the module
    // each time.
    virtual bool IsShared(ClassId clsid) = 0;
};

// Every module has it.
inline constexpr ClassId kClassListClass{0x91A5F27C};

}  // namespace tuva::module
