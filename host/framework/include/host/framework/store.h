// How the host keeps data. A read that fails is not "no file"; a write is whole or not at all; a change that
// answered a failure has not happened; damage is noticed, kept beside, and said on the console, and so is a
// store that somebody else has removed.
//
// What is missing or damaged never counts as consent, nor as "no password". Store first, then change what is
// in memory and tell others. No other code keeps data for a folder of the host:
//
//   Require(Commit(*host.storage, [&] { ... }));  // nodes and values: all are on the disk, or none
//   Require(LoadStore(path, read));               // a file of its own, with a checksum
//   Require(SaveStore(path, content));
//
// A component's IPersistentStorage does the same: a Flush that fails takes back what its thread has changed,
// and the console says so. Files that people read or edit go through LoadFile, IsMissing and SaveFile, those
// that grow by lines through AppendLine. The installation writes a thing before it notes it. winapi::Notice
// says a line on the console from anywhere, and PlainWords makes one of any exception.
#pragma once

#include <functional>

#include "tuva/host/storage.h"

namespace host {

// Changes nodes and values of a persistent storage, and flushes it: all of that happens, or nothing when
// `change` throws or the disk refuses. Nobody else's flush stores a part of it.
//
//   Require(Commit(*host.storage, [&] { tuva::Check(node->SetValue("Count", count + 1)); }));
//   ++count;
tuva::result_t Commit(tuva::IStorage& storage, const std::function<void()>& change);

// A store in a file of its own, in any form.
tuva::result_t SaveStore(const tuva::string16_t& path, std::string_view content);
// `read` gets what was saved, unless there is no such file or it is damaged. It throws when it understands
// nothing of it, and answers false when it had to leave out a part. A failure means that the file is there
// and can't be read now: the caller must not go on as if it were empty.
tuva::result_t LoadStore(const tuva::string16_t& path,
                         const std::function<bool(std::string_view content)>& read);
// One that isn't there is no failure.
tuva::result_t DeleteStore(const tuva::string16_t& path);
// Says on the console that a change is lost: some components only trace that.
void SayNotStored(tuva::result_t reason);
// Nobody will miss this store, or those of this folder. For who removes them in another way.
bool ForgetStores(std::u16string_view path);

}  // namespace host
