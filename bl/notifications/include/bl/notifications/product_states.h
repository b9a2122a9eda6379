// Named conditions of the product, such as "BasesCorrupted", that users are told of.
#pragma once

#include "tuva/vector.h"

struct IProductStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x13BDB951};
    virtual tuva::result_t GetStates(tuva::vector_t<tuva::string8_t>& names) = 0;  // in the order raised
    virtual tuva::result_t IsStateSet(std::string_view name, bool& set) = 0;       // an unknown one isn't
};
