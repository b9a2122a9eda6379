// Plays the vendor: signs updates, and offers them in a folder of the machine.
//
// The first signature creates a key and a certificate, and installs the certificate in the product's folder.
// All functions throw on failure.
#pragma once

#include <iosfwd>

#include "host/updater/update_index.h"

namespace host {
class Host;
}

namespace host::updater {

inline constexpr char16_t kPublishedFolder[] = u"C:\\Publisher\\Updates";

// Adds the file to the component, and removes any other file with this name and folder. Sets size and hash.
void Publish(std::u16string_view component, UpdateFile file, std::istream& content);
// Makes the task "Updater" read `kPublishedFolder` first.
void UsePublishedFolder(Host& host);

// Returns the image file with the publisher's signature as its last line.
std::string SignImage(std::string image);

}  // namespace host::updater
