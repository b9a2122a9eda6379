// Information about anti-virus bases. This host doesn't provide IAVBasesInfoProvider2.
#pragma once

#include "tuva/datetime.h"
#include "tuva/events.h"

namespace tuva {

enum class BasesSet : std::uint32_t { Full = 0, Reduced = 1 };

struct BasesInfo {
    DateTime date;  // release date
    BasesSet set = BasesSet::Full;
};

struct IAVBasesInfoProvider2 : IObject {
    static constexpr InterfaceId kIid{0x32450566};
    virtual result_t GetBasesInfo(BasesInfo& info) = 0;
};

struct IBasesTypeEvents : IObject {
    static constexpr InterfaceId kIid{0x79BD5D10};
    static constexpr InterfaceId kSubscriptionIid{0x23CDB7F3};
    virtual result_t OnBasesTypeChanged(std::uint32_t type, std::uint32_t kind) = 0;
};

}  // namespace tuva

namespace antimalware {

struct AVBasesInfo {
    enum class State : std::uint32_t { NotLoaded = 0, Loaded = 4 };

    std::uint32_t reserved1 = 0, reserved2 = 0, reserved3 = 0, reserved4 = 0;
    State state = State::NotLoaded;
    tuva::result_t result = tuva::sOk;  // of loading
    std::uint32_t reserved5 = 0;
};

// In this host, the bases are the files from the updater. They are loaded except while it replaces files.
struct IAVBasesInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB44E3135};
    virtual tuva::result_t GetBasesInfo(AVBasesInfo& info) = 0;
};

}  // namespace antimalware
