// Reads the user's theme.
#pragma once

#include "tuva/object.h"
#include "tuva/windows/token.h"

namespace product_platform {

enum class UiThemeMode : std::uint32_t { Light = 0, Dark = 1 };

// Returns Light if the user has no theme or it can't be read.
UiThemeMode GetCurrentUiThemeMode(const tuva::InterfacePtr<tuva::ITracer>& tracer,
                                  const tuva::windows::AccessToken& user);

struct IUiThemeProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6A9DA52F};
    // Returns the theme of the user who is logged on to the impersonated user's session.
    virtual tuva::result_t GetThemeMode(UiThemeMode& mode) = 0;
};

struct UserTheme {
    tuva::string16_t currentTheme;
    tuva::string16_t theme;  // the user's choice; empty if none
};
// Reads the theme of the user who is logged on to the impersonated user's session. Throws on failure.
UserTheme ReadUserTheme(tuva::ITracer* tracer);

}  // namespace product_platform
