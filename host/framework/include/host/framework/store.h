// The host's rules for stored data:
//
// - A failed read doesn't mean that the file is missing.
// - A write is complete or doesn't happen. A change that returns a failure hasn't happened.
// - Damaged files are kept under another name. The console reports them, and also stores that others removed.
// - Missing or damaged data never counts as consent, nor as "no password".
// - Store a change first. Then change memory, and notify others.
//
// All folders of the host store their data through these functions:
//
//   Require(Commit(*host.storage, [&] { ... }));  // nodes and values: all are written, or none
//   Require(LoadStore(path, read));               // a file with a checksum
//   Require(SaveStore(path, content));
//
// A component's IPersistentStorage works the same way: if a Flush fails, its thread's changes are undone, and
// the console reports it. Use LoadFile, IsMissing, and SaveFile for files that people read or edit, and
// AppendLine for files that grow line by line. The installation writes data before it records that it did.
// winapi::Notice prints a console line from any code, and PlainWords describes any exception in one line.
#pragma once

#include <functional>

#include "tuva/host/storage.h"

namespace host {

// Runs `change` on nodes and values of a persistent storage, and flushes it. If either fails, all these
// changes are undone. No other flush stores only a part of them.
//
//   Require(Commit(*host.storage, [&] { tuva::Check(node->SetValue("Count", count + 1)); }));
//   ++count;
tuva::result_t Commit(tuva::IStorage& storage, const std::function<void()>& change);

// Saves any content as a store in its own file.
tuva::result_t SaveStore(const tuva::string16_t& path, std::string_view content);
// Passes the saved content to `read`, unless the file is missing or damaged. `read` throws if it can't use
// any of the content, and returns false if it had to skip a part. On failure, the file may exist, so the
// caller must not treat it as empty.
tuva::result_t LoadStore(const tuva::string16_t& path,
                         const std::function<bool(std::string_view content)>& read);
// Succeeds if the file is missing.
tuva::result_t DeleteStore(const tuva::string16_t& path);
// Reports a lost change on the console, because some components only trace it.
void SayNotStored(tuva::result_t reason);
// Call this before you remove a store, or a folder with stores, without DeleteStore. Otherwise, it is
// reported missing.
bool ForgetStores(std::u16string_view path);

}  // namespace host
