// The hashes of the files that the updater has put in place or examined, so that a run need not read them all.
#pragma once

#include <map>
#include <span>
#include <string>

#include "tuva/string.h"

namespace host::updater {

// One for each run. A file is forgotten before it is replaced, so the list may lack a file, but is never wrong
// by the updater's doing.
class KnownFiles {
public:
    KnownFiles();  // throws when the list is there and can't be read

    bool Has(const tuva::string16_t& path, std::string_view sha256) const;
    void Forget(std::span<const tuva::string16_t> paths);  // on the disk too, or it throws
    void Note(const tuva::string16_t& path, const std::string& sha256);
    // What was noted. If that fails, the next run reads those files again.
    void Flush();

private:
    using Hashes = std::map<tuva::string16_t, std::string>;  // by path, in lower case

    tuva::result_t Save();

    Hashes hashes_;
    Hashes stored_;
};

}  // namespace host::updater
