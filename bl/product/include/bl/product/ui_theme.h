// How the user likes the product to look.
#pragma once

#include "tuva/object.h"
#include "tuva/windows/token.h"

namespace product_platform {

enum class UiThemeMode : std::uint32_t { Light = 0, Dark = 1 };

// Light, too, for a user who never chose or can't be asked.
UiThemeMode GetCurrentUiThemeMode(const tuva::InterfacePtr<tuva::ITracer>& tracer,
                                  const tuva::windows::AccessToken& user);

struct IUiThemeProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6A9DA52F};
    // Of the user for whom the thread acts.
    virtual tuva::result_t GetThemeMode(UiThemeMode& mode) = 0;
};

struct UserTheme {
    tuva::string16_t currentTheme;  // what he gets by default
    tuva::string16_t theme;         // what he chose; empty when nothing
};
// Of the user whom the thread acts for. Throws when it can't be read.
UserTheme ReadUserTheme(tuva::ITracer* tracer);

}  // namespace product_platform
