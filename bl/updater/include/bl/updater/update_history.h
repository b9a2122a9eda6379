// Tells whether the product was updated since it was installed or migrated.
#pragma once

#include "tuva/object.h"

namespace product_platform {

enum class UpdateHistoryState : std::uint32_t { NeverUpdated = 0, InstalledSinceUpdate = 1, Updated = 2 };

struct IUpdateHistory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD4E463AC};
    virtual tuva::result_t GetState(UpdateHistoryState& state) = 0;
};

struct IUpdateHistoryFlag : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x16999A5A};
    virtual tuva::result_t WasUpdatedSinceInstall(bool& updated) = 0;
};

struct IUpdateHistoryChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x131B00E6};
    virtual tuva::result_t OnUpdateHistoryChanged(UpdateHistoryState old, UpdateHistoryState now) = 0;
};

}  // namespace product_platform
