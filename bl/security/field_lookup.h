// Reads structures whose type is known only at run time.
#pragma once

#include "bl/security/security_controller.h"

namespace huxwend_common::secure_desktop {

// Returns the bool field with this name, which may be inside a LockableValue. Searches embedded structures
// level by level. Returns false if the field is missing or of another type. Throws if the host doesn't know
// the structure.
bool GetBoolField(tuva::IServiceLocator& locator, std::string_view name, SettingsReference structure);

// Throws 0x8000005D if the type differs.
const void* CheckType(SettingsReference structure, tuva::SerId expected);
template <tuva::Serializable T>
const T& As(SettingsReference structure) {
    return *static_cast<const T*>(CheckType(structure, T::kSerId));
}

}  // namespace huxwend_common::secure_desktop
