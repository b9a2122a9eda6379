// Members of records that a registry treats in a way of their own.
#pragma once

#include "ostrel/record.h"
#include "ostrel/string.h"
#include "tuva/vector.h"

namespace ost {

// Settings under a name, such as those of one user.
struct NamedRecord : Record<NamedRecord, 0x400> {
    String name;
    SerializablePtr settings;
    OST_RECORD(NamedRecord, name, settings)
};

// What comes from outside may hold a record of another type: ask As<NamedRecord>().
struct NamedRecordPtr : SerializablePtr {
    using SerializablePtr::SerializablePtr;
};
// Stored under their names instead of numbers.
using NamedRecords = tuva::vector_t<NamedRecordPtr>;

// Marks a member that is never read from a registry, so it keeps its value when old settings are copied.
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
