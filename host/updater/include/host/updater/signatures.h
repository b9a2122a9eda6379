// The host's one check of signatures. It trusts one certificate: the publisher's, in the product's folder.
//
// What the product fetches comes by three ways, and nothing of it runs without this check:
//
// The host's updater (host/updater/) takes nothing but what an index lists that the publisher has signed,
// and replaces the files of a component all or none. The module says who asks, and acts on the updater's
// events. A test offers files with "publish" or publisher.h.
//
// Files of the user interface: bl/updatable_ui/ follows offers among the maker's settings, and
// testing/ui_update.h makes one for a test. It may replace any file of the product by its checksum, but needs
// this signature for programs, libraries, and the files that decide what the product trusts. Whoever replaces
// files of the product holds its lock meanwhile (host/updatable_ui/product_modules_locks.h).
//
// The setup of a new version is a program that the product downloads and runs as the system. The way there
// is one table (bl/product_update/update_machine.cpp), and the program starts only through a FileVerifier,
// which holds the file from its check to its start, in a folder where nobody else writes
// (tuva/windows/protected_folder.h). "setup make" signs one, and values in its file say how it behaves
// (host/setup/setup_program.h).
#pragma once

#include <string>

#include "tuva/io.h"
#include "tuva/string.h"

namespace host::updater {

inline constexpr char16_t kPublisherCertificate[] = u"C:\\Program Files\\Product\\publisher.pem";

// The last line of a signed image file: this, then a CMS signature over all bytes before the line, as DER in
// base64.
inline constexpr std::string_view kSignatureLine = "signature=";

struct Signature {
    bool present = false;
    bool fitsBytes = false;
    bool byPublisher = false;  // never without the publisher's certificate
    tuva::string16_t signer;   // the common name in its certificate

    bool IsGood() const { return fitsBytes && byPublisher; }
};

// Both throw when the file, or a publisher's certificate that is there, can't be read.
Signature CheckDetachedSignature(std::string_view content, std::string_view der);
Signature CheckImageSignature(tuva::IIO& file);  // reads it in pieces

}  // namespace host::updater
