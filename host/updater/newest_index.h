// When the newest index that this machine has accepted was published. An older one is signed as well, and
// would bring back the files of then. Everything throws for a failure.
#pragma once

#include "host/updater/update_index.h"

namespace host::updater {

class NewestIndex {
public:
    NewestIndex();

    const tuva::string16_t& date() const { return date_; }
    bool Accept(const UpdateIndex& index);  // false for an older one

private:
    tuva::string16_t date_;
};

}  // namespace host::updater
