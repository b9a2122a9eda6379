// Reading a structure whose type is known only at run time.
#pragma once

#include "bl/security/security_controller.h"

namespace huxwend_common::secure_desktop {

// The bool of this name, also inside a LockableValue. The structure's own fields come before those of the
// structures embedded in it, level by level. False when there is none, or it is of another type. Throws when
// the host doesn't know the type.
bool GetBoolField(tuva::IServiceLocator& locator, std::string_view name, SettingsReference structure);

// Throws 0x8000005D for another type.
const void* CheckType(SettingsReference structure, tuva::SerId expected);
template <tuva::Serializable T>
const T& As(SettingsReference structure) {
    return *static_cast<const T*>(CheckType(structure, T::kSerId));
}

}  // namespace huxwend_common::secure_desktop
