/*
 * Lists the component's two logics, and the record types for its stored state and the vendor's
 * offers, in the package that makes them known to the program.
 */
#include "bl/core/package.h"

#include "bl/updatable_ui/ui_update_state.h"
#include "bl/updatable_ui/updatable_ui_settings.h"

namespace bl::updatable_ui {

using namespace product_platform;

extern const LogicRegistryRecord kProductModulesUpdateLocker, kUpdatableUiManager;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductModulesUpdateLocker, &kUpdatableUiManager};
extern const Package kPackage{.logics = kLogics,
                              .records = tuva::kRecords<UiUpdateState, ::ipm::UpdatableUiSettings>};

}  // namespace bl::updatable_ui
