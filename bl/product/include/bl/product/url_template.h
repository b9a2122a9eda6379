// Links and texts with named placeholders: "https://host/<Localization>/help".
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {
struct ITracer;
}

struct IParamResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2A626859};
    // 0x8000004C for a name that nobody knows.
    virtual tuva::result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) = 0;
    virtual tuva::result_t ResolveUrlParameter(std::u16string_view name, tuva::string16_t& value) = 0;
};

// Replaces every placeholder, "<Name>" or "&lt;Name&gt;", by its value. One without a value disappears, and
// so does the user's token unless the link begins with https://.
tuva::string16_t ResolveUrlTemplate(tuva::ITracer* tracer, IParamResolver& resolver,
                                    std::u16string_view urlTemplate, bool encode);
