// Describes a module's classes to the process that loads it.
#pragma once

#include "tuva/object.h"

namespace tuva::module {

struct IClassList : IObject {
    static constexpr InterfaceId kIid{0x3E6D09B4};
    // Returns 0 if no class provides the interface, or several do. Request those by class ID.
    virtual ClassId GetClassServing(InterfaceId iid) = 0;
    // Returns true if the process must keep one object for all callers, and false if it must ask the module
    // each time.
    virtual bool IsShared(ClassId clsid) = 0;
};

// Class of the module's IClassList.
inline constexpr ClassId kClassListClass{0x91A5F27C};

}  // namespace tuva::module
