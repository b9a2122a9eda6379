// Remembers the date of the newest index that this machine has accepted. Older indexes are signed too, but
// would restore old files. All functions throw on failure.
#pragma once

#include "host/updater/update_index.h"

namespace host::updater {

class NewestIndex {
public:
    NewestIndex();

    const tuva::string16_t& date() const { return date_; }
    bool Accept(const UpdateIndex& index);  // false if the index is older

private:
    tuva::string16_t date_;
};

}  // namespace host::updater
