// Opens windows of the product.
#pragma once

#include "tuva/object.h"

namespace vesp {

// The user interface has more windows than these.
enum class UiWindow : std::uint32_t { MainWindow = 1, SettingsWindow = 2 };

// Implemented by the service, which forwards requests and returns immediately, and by each session's user
// interface.
struct IUiWindowNavigator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x85B75086};
    virtual tuva::result_t NavigateTo(UiWindow window) = 0;
};

}  // namespace vesp
