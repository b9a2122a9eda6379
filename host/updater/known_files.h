// Remembers the hashes of installed and checked files, so that not every run reads them.
#pragma once

#include <map>
#include <string>

#include "tuva/string.h"

namespace host::updater {

// Create one for each run. Forget a file and flush before replacing it. Otherwise, a crash could leave a
// wrong entry.
class KnownFiles {
public:
    KnownFiles();  // throws if the list exists but can't be read

    bool Has(const tuva::string16_t& path, std::string_view sha256) const;
    void Note(const tuva::string16_t& path, const std::string& sha256);
    void Forget(const tuva::string16_t& path);
    tuva::result_t Flush();

private:
    std::map<tuva::string16_t, std::string> hashes_, stored_;  // by lowercase path
};

}  // namespace host::updater
