// The hashes of the files that the updater has put in place or examined, so that a run need not read them
// all.
#pragma once

#include <map>
#include <string>

#include "tuva/string.h"

namespace host::updater {

// One for each run. A file is forgotten, and that flushed, before it is replaced: so the list may lack a
// file, but is never wrong by the updater's doing.
class KnownFiles {
public:
    KnownFiles();  // throws when the list is there and can't be read

    bool Has(const tuva::string16_t& path, std::string_view sha256) const;
    void Note(const tuva::string16_t& path, const std::string& sha256);
    void Forget(const tuva::string16_t& path);
    tuva::result_t Flush();

private:
    std::map<tuva::string16_t, std::string> hashes_, stored_;  // by path, in lower case
};

}  // namespace host::updater
