// Brings a window of the product to the user.
#pragma once

#include "tuva/object.h"

namespace vesp {

// The user interface knows more windows than have names here.
enum class UiWindow : std::uint32_t { MainWindow = 1, SettingsWindow = 2 };

// The service answers at once and passes the request on; the user interface of each session serves it too.
struct IUiWindowNavigator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x85B75086};
    virtual tuva::result_t NavigateTo(UiWindow window) = 0;
};

}  // namespace vesp
