#include "tuva/windows/scrambled_name.h"

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "winapi/modules.h"
#include "winapi/system.h"

namespace tuva {
namespace {

constexpr std::size_t kLongest = 259;

template <class Text>
std::uint8_t Fold(std::uint8_t seed, const Text& text) {
    for (const auto unit : text) seed ^= static_cast<std::uint8_t>(tuva::text::ToUpperAscii(unit));
    return seed;
}

std::u16string ProgramName() {
    char16_t path[kLongest + 1];
    const std::u16string_view whole(path, winapi::GetModuleFileNameW({}, path, std::size(path)));
    const std::u16string_view name = whole.substr(whole.find_last_of(u"\\/") + 1);
    return std::u16string(name.substr(0, name.rfind(u'.')));
}

std::uint8_t MakeSeed(std::u16string_view salt) {
    constexpr std::uint8_t kSeedWithoutComputerName = 0x5A;
    char computer[kLongest + 1];
    winapi::DWORD length = sizeof(computer);
    if (!winapi::GetComputerNameA(computer, &length)) return kSeedWithoutComputerName;
    const std::uint8_t seed = Fold(0, std::string_view(computer, length));
    return salt.empty() ? Fold(seed, ProgramName().substr(0, kLongest - length)) : Fold(seed, salt);
}

}  // namespace

string16_t ScrambleName(std::u16string_view name, std::u16string_view salt) {
    const std::uint8_t seed = MakeSeed(salt);
    string16_t scrambled;
    for (const char unit : text::Utf16ToUtf8(name))
        scrambled += ToString16(static_cast<std::uint8_t>(unit) ^ seed, {.base = 16});
    scrambled.resize(std::min(scrambled.size(), kLongest));
    return scrambled;
}

}  // namespace tuva
