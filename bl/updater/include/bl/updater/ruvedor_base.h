// The content of "%Data%\ruvedor.xms", which is delivered with the bases. The module only passes it on. The
// fields are named after the file's elements:
//
//   <ruvedor>
//     <entries><entry><first>a</first><second>b</second><third>c</third><fourth>d</fourth></entry></entries>
//     <flags><entry><name>e</name><flag>1</flag></entry></flags>
//   </ruvedor>
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

struct RuvedorEntry {
    tuva::string8_t first, second, third, fourth;
    TUVA_RECORD(RuvedorEntry, 0xA3E77041, first, second, third, fourth)
};
struct RuvedorFlag {
    tuva::string8_t name;
    std::uint8_t flag = 0;
    TUVA_RECORD(RuvedorFlag, 0xA3E77042, name, flag)
};
struct RuvedorData {
    tuva::vector_t<RuvedorEntry> entries;
    tuva::vector_t<RuvedorFlag> flags;
    TUVA_RECORD(RuvedorData, 0xA3E77040, entries, flags)
};

struct IRuvedorBase : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xABE770CC};
    // The first call reads the file. If that fails, the lists stay empty until the service restarts.
    virtual tuva::result_t GetData(RuvedorData& data) = 0;
};

// No events: the data doesn't change until the service restarts.
struct IRuvedorBaseEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB20DE9A9};
};
using IRuvedorBaseEventsSubscription = tuva::ISubscriptionTo<IRuvedorBaseEvents>;
static_assert(IRuvedorBaseEventsSubscription::kIid == tuva::InterfaceId{0xCE3E2EA3});

}  // namespace product_platform
