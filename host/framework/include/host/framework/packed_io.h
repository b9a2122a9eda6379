// Unpacks gzip data, and passes on other data.
#pragma once

#include "tuva/host/packed_io.h"

namespace host {

class PackedIOFactory final : public tuva::Implements<tuva::IPackedIOFactory> {
public:
    tuva::result_t OpenPackedFile(std::u16string_view path, tuva::InterfacePtr<tuva::IIO>& unpacked) override;
    tuva::result_t Unpack(tuva::IIO* packed, tuva::InterfacePtr<tuva::IIO>& unpacked) override;
};

// Returns the content as gzip data.
std::string Pack(std::string_view content);

}  // namespace host
