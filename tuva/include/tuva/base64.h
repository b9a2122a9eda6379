// Bytes as text of letters, digits, "+" and "/".
#pragma once

#include <span>

#include "tuva/exception.h"
#include "tuva/vector.h"

namespace tuva::text {

class bad_base64_character_exception : public exception {
public:
    explicit bad_base64_character_exception(Location where = Location::current())
        : exception("Invalid base64 character encountered", where) {}
};

string8_t EncodeBase64(std::span<const std::uint8_t> bytes);

struct Base64Options {
    bool paddingOptional = false;  // "=" is skipped, wherever it stands
    bool skipInvalid = false;      // so is every other character that doesn't belong there
};
// Throws for text that is no base64.
vector_t<std::uint8_t> DecodeBase64(std::string_view text, Base64Options options = {});

}  // namespace tuva::text
