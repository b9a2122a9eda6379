// The maker's side of updates: a key, and a signed source of updates in a folder of the machine.
//
// Key and certificate are made at the first use, and the product's folder gets the certificate. All of these
// throw.
#pragma once

#include <iosfwd>

#include "host/updater/update_index.h"

namespace host {
class Host;
}

namespace host::updater {

inline constexpr char16_t kPublishedFolder[] = u"C:\\Publisher\\Updates";

// Adds the file to the component, in place of any of that name and folder. Size and hash are the content's.
void Publish(std::u16string_view component, UpdateFile file, std::istream& content);
// From now on the task "Updater" asks that folder first.
void UsePublishedFolder(Host& host);

// An image file, with the publisher's signature as its last line.
std::string SignImage(std::string image);

}  // namespace host::updater
