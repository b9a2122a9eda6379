// Checks signatures of files for the host. Trusts only the publisher's certificate in the product's folder.
//
// Downloaded programs reach the product in three ways, and none runs without this check:
//
// Updates: host/updater/ accepts only files listed in an index signed by the publisher, and replaces all
// files of a component or none. The module provides the identity for requests, and handles the updater's
// events. Tests offer files with "publish" or publisher.h.
//
// Files of the user interface: bl/updatable_ui/ follows offers in the vendor's settings. They can replace any
// file of the product. For most files, a matching checksum is enough, but programs, libraries, and files that
// decide what the product trusts also need this signature. Replacing files requires the product's lock
// (host/updatable_ui/product_modules_locks.h). Tests use testing/ui_update.h.
//
// The setup of a new version: it runs as the system or, if it is interactive, as the user, after the steps in
// bl/product_update/update_machine.cpp. A FileVerifier locks its file from the check to the start, in a
// folder where users can't write (tuva/windows/protected_folder.h). "setup make" signs a setup, and values in
// its file determine its behavior (host/setup/setup_program.h).
#pragma once

#include <string>

#include "tuva/io.h"
#include "tuva/string.h"

namespace host::updater {

inline constexpr char16_t kPublisherCertificate[] = u"C:\\Program Files\\Product\\publisher.pem";

// Begins the last line of a signed image file. A CMS signature of all bytes before the line follows, in DER
// and Base64.
inline constexpr std::string_view kSignatureLine = "signature=";

struct Signature {
    bool present = false;
    bool fitsBytes = false;
    bool byPublisher = false;  // false without the publisher's certificate
    tuva::string16_t signer;   // common name in the signer's certificate

    bool IsGood() const { return fitsBytes && byPublisher; }
};

// Both throw if they need the publisher's certificate, and it exists but can't be read.
Signature CheckDetachedSignature(std::string_view content, std::string_view der);
Signature CheckImageSignature(tuva::IIO& file);  // reads the file in pieces; throws if that fails

}  // namespace host::updater
