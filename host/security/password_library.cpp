/*
 * Generates random passwords from the character classes that the caller selects with a bit mask.
 * Generate joins the selected classes into one alphabet, draws each character from it with Random,
 * and repeats the whole draw until no selected class is missing. The random bytes come from
 * OpenSSL; if it fails, Random throws, and Guarded turns this into a result code.
 */
#include "password_library.h"

#include <openssl/rand.h>

#include "tuva/exception.h"

namespace host::security {
namespace {

// The index of a class is its bit in `classes`, so the order must stay: 1 selects lower case, 2
// upper case, 4 digits and 8 signs. Together they must not exceed 256 characters, because Random
// draws single bytes.
constexpr std::u16string_view kCharacters[] = {
    u"abcdefghijklmnopqrstuvwxyz",
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZ",
    u"0123456789",
    u"!#$%&()*+,-./:;<=>?@[]^_{|}~",
};

// Returns a random number below `limit`. All numbers are equally likely.
std::size_t Random(std::size_t limit) {
    std::uint8_t byte;
    // Example for a limit of 90: 256 / 90 * 90 is 180, so bytes from 180 up are drawn again, and
    // each remainder then has exactly two bytes that lead to it. The limit must be from 1 to 256.
    do {
        if (RAND_bytes(&byte, 1) != 1) throw tuva::ResultCodeException(tuva::eUnspecifiedError);
    } while (byte >= 256 / limit * limit);
    return byte % limit;
}

}  // namespace

tuva::result_t PasswordLibrary::Generate(std::uint32_t length, std::uint32_t classes,
                                         tuva::sensitive_string16_t& password) {
    std::vector<std::u16string_view> wanted;
    std::u16string all;
    for (std::size_t i = 0; i < std::size(kCharacters); ++i) {
        // The shift binds tighter than the &, so this tests bit i. Higher bits of the mask have no
        // effect.
        if (!(classes & 1u << i)) continue;
        wanted.push_back(kCharacters[i]);
        all += kCharacters[i];
    }
    // A password of 2 characters can't contain 3 classes, so the loop below would never end. An
    // empty alphabet would make Random divide by zero.
    if (wanted.empty() || length < wanted.size()) return tuva::eInvalidArgument;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        tuva::SecureVector<char16_t> text(length);
        const auto isMissing = [&](std::u16string_view one) {
            return std::u16string_view(text.data(), length).find_first_of(one) == one.npos;
        };
        // Inserting one character of each class would make some passwords more likely than others.
        do {
            for (char16_t& character : text) character = all[Random(all.size())];
        } while (std::ranges::any_of(wanted, isMissing));
        password = tuva::sensitive_string16_t(std::u16string_view(text.data(), length));
    });
}

}  // namespace host::security
