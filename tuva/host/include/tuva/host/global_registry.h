// Objects of a module that stay registered while the module is loaded.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IGlobalObject : IObject {
    static constexpr InterfaceId kIid{0xA96F285B};
};
struct IGlobalRegistry : IObject {
    static constexpr InterfaceId kIid{0x3E301F74};
    virtual result_t Register(IGlobalObject* object) = 0;
    virtual result_t Unregister(IGlobalObject* object) = 0;
};

}  // namespace tuva
