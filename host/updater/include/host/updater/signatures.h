// The host's one check of signatures. It trusts one certificate: the publisher's, in the product's folder.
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
