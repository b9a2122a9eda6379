// Types of record members that registries treat specially.
#pragma once

#include "ostrel/record.h"
#include "ostrel/string.h"
#include "tuva/vector.h"

namespace ost {

// Named settings, such as those of one user.
struct NamedRecord : Record<NamedRecord, 0x400> {
    String name;
    SerializablePtr settings;
    OST_RECORD(NamedRecord, name, settings)
};

// External data can contain a record of another type, so use As<NamedRecord>().
struct NamedRecordPtr : SerializablePtr {
    using SerializablePtr::SerializablePtr;
};
// Stored under their names instead of numbers.
using NamedRecords = tuva::vector_t<NamedRecordPtr>;

// Marks members that are never read from a registry, so that upgrades don't overwrite their values.
template <class T>
struct Unread : T {
    using T::T;
    using T::operator=;
};
template <class T>
    requires std::is_scalar_v<T>
struct Unread<T> {
    Unread(T initial = {}) : value(initial) {}
    operator T() const { return value; }

    T value;
};

}  // namespace ost
