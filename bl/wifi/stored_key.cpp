#include "stored_key.h"

#include "tuva/exception.h"
#include "tuva/utf8.h"
#include "tuva/windows/handle.h"
#include "winapi/crypto.h"

namespace bl::wifi {
namespace {

using tuva::result_t;

constexpr std::u16string_view kLineEnds = u"\n\r\u2028\u2029";
constexpr std::size_t kShortestPassword = 8, kLongestPassword = 128;

// Returns the text from the first opening to the last closing tag of the first line that has both.
std::optional<std::u16string_view> FindKeyMaterial(std::u16string_view xml) {
    constexpr std::u16string_view kOpen = u"<keyMaterial>", kClose = u"</keyMaterial>";
    for (std::size_t open; (open = xml.find(kOpen)) != xml.npos;) {
        xml.remove_prefix(open + kOpen.size());
        const std::u16string_view line = xml.substr(0, xml.find_first_of(kLineEnds));
        if (const std::size_t close = line.rfind(kClose); close != line.npos) return line.substr(0, close);
        xml.remove_prefix(line.size());
    }
    return std::nullopt;
}

result_t TraceLastError(tuva::ITracer* tracer, std::source_location where = std::source_location::current()) {
    return TraceFailure(tracer, tuva::windows::ResultCodeFromLastError(),
                        "tuva::windows::GetLastResultCode()", where);
}

result_t PasswordToBlob(const tuva::sensitive_string16_t& text, tuva::SecureBytes& blob) {
    winapi::DWORD size = 0;
    const auto decode = [&](winapi::BYTE* bytes) {
        return winapi::CryptStringToBinaryW(text.c_str(), 0, winapi::CRYPT_STRING_HEX, bytes, &size, nullptr,
                                            nullptr);
    };
    if (!decode(nullptr)) return TraceLastError(tuva::ModuleTracer());
    blob.resize(size);
    if (!decode(blob.data())) return TraceLastError(tuva::ModuleTracer());
    return tuva::sOk;
}

result_t Decrypt(tuva::ITracer* tracer, const tuva::sensitive_string16_t& protectedString,
                 tuva::sensitive_string16_t& password) {
    tuva::SecureBytes blob;
    if (const result_t result = TUVA_TRY(tracer, PasswordToBlob(protectedString, blob)); Failed(result))
        return result;
    const winapi::DATA_BLOB in{static_cast<winapi::DWORD>(blob.size()), blob.data()};
    winapi::DATA_BLOB out{};
    if (!winapi::CryptUnprotectData(&in, nullptr, nullptr, nullptr, nullptr, 0, &out))
        return TraceLastError(tracer);

    const tuva::windows::LocalPtr<void> owner(out.pbData);
    std::span bytes(reinterpret_cast<char*>(out.pbData), out.cbData);
    const tuva::WipeAtEnd wipe(bytes);
    const auto units = tuva::text::DecodeUtf8Leniently({bytes.begin(), std::ranges::find(bytes, '\0')});
    password = tuva::sensitive_string16_t({units.data(), units.size()});
    return tuva::sOk;
}

}  // namespace

result_t GetPasswordFromXML(tuva::ITracer* tracer, std::u16string_view profileXml,
                            tuva::sensitive_string16_t& password) {
    const auto found = FindKeyMaterial(profileXml);
    if (!found) {
        TUVA_TRACE(tracer, 300) << "Password not found.";
        return tuva::eNotFound;
    }
    TUVA_TRACE(tracer, 700) << "Password found. ";
    tuva::sensitive_string16_t key(*found);
    if (profileXml.find(u"<protected>true</protected>") != profileXml.npos) {
        TUVA_TRACE(tracer, 700) << "Password encrypted.";
        return Decrypt(tracer, key, password);
    }
    password = std::move(key);
    return tuva::sOk;
}

bool IsStrongPassword(std::u16string_view password) {
    const auto hasOneOf = [&](char16_t first, char16_t last) {
        return std::ranges::any_of(password, [=](char16_t unit) { return unit >= first && unit <= last; });
    };
    return password.size() >= kShortestPassword && password.size() <= kLongestPassword &&
           password.find_first_of(kLineEnds) == password.npos && hasOneOf(u'0', u'9') &&
           hasOneOf(u'a', u'z') && hasOneOf(u'A', u'Z');
}

}  // namespace bl::wifi
