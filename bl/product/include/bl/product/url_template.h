// Fills placeholders in links and texts, such as "https://host/<Localization>/help".
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {
struct ITracer;
}

struct IParamResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2A626859};
    // Returns 0x8000004C if the name is unknown.
    virtual tuva::result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) = 0;
    virtual tuva::result_t ResolveUrlParameter(std::u16string_view name, tuva::string16_t& value) = 0;
};

// Replaces placeholders, "<Name>" or "&lt;Name&gt;", with their values. Removes those without a value, and
// the user's token unless the link begins with https://.
tuva::string16_t ResolveUrlTemplate(tuva::ITracer* tracer, IParamResolver& resolver,
                                    std::u16string_view urlTemplate, bool encode);
