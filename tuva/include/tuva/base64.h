// Converts bytes to Base64 text and back.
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
    bool paddingOptional = false;  // ignore "=", and accept text without it
    bool skipInvalid = false;      // ignore other invalid characters
};
// Throws if the text isn't valid Base64.
vector_t<std::uint8_t> DecodeBase64(std::string_view text, Base64Options options = {});

}  // namespace tuva::text
