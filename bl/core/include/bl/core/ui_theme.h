// How the user likes the product to look.
#pragma once

#include "tuva/object.h"
#include "tuva/token.h"

namespace product_platform {

enum class UiThemeMode : std::uint32_t { Light = 0, Dark = 1 };

// Light, too, for a user who never chose or can't be asked.
UiThemeMode GetCurrentUiThemeMode(const tuva::InterfacePtr<tuva::ITracer>& tracer,
                                  const tuva::windows::AccessToken& user);

}  // namespace product_platform
