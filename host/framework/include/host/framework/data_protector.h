// Encrypts secrets through Windows. Any user of the machine can decrypt them.
#pragma once

#include "tuva/host/data_protector.h"

namespace host {

class DataProtector final : public tuva::Implements<tuva::IDataProtector> {
public:
    tuva::result_t Protect(std::u16string_view text, tuva::SecureBytes& block) override;
    tuva::result_t Unprotect(Block block, tuva::sensitive_string16_t& text) override;
    tuva::result_t Equal(Block a, Block b, bool& equal) override;
};

}  // namespace host
