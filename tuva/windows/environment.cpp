#include "tuva/windows/environment.h"

#include "tuva/host/environment.h"
#include "tuva/service_locator.h"
#include "tuva/text.h"
#include "winapi/system.h"

namespace tuva {

string16_t GetEnvironmentStringImpl(IEnvironment* environment, std::u16string_view text,
                                    std::u16string_view otherwise) {
    string16_t value;
    if (environment && Succeeded(environment->ExpandEnvironmentVars(text, value)) && !value.empty() &&
        value.front() != u'%')
        return value;
    return string16_t(otherwise);
}

string16_t GetEnvironmentString(IEnvironment* environment, std::u16string_view name,
                                std::u16string_view otherwise) {
    if (name.starts_with(u'%')) return GetEnvironmentStringImpl(environment, name, otherwise);
    const string16_t reference = u'%' + string16_t(name) + u'%';
    return GetEnvironmentStringImpl(environment, reference, otherwise);
}

string8_t GetEnvironmentString(IEnvironment* environment, std::string_view name, std::string_view otherwise) {
    return text::Cast<string8_t>(
        GetEnvironmentString(environment, text::Cast<string16_t>(name), text::Cast<string16_t>(otherwise)));
}

std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::u16string_view name,
                                  std::uint32_t otherwise) {
    const string16_t value = GetEnvironmentString(environment, name);
    return value.empty() ? otherwise : text::LeadingNumber<std::uint32_t>(value);
}

std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::string_view name, std::uint32_t otherwise) {
    return GetEnvironmentValue(environment, text::Cast<string16_t>(name), otherwise);
}

DateTime GetInstallTime(IEnvironment* environment) {
    const string8_t seconds = GetEnvironmentString(environment, "%InstallDate%");
    if (seconds.empty()) return DateTime::Invalid();
    std::size_t digits = 0;
    const DateTime time = DateTime::FromEpochSeconds(std::stoll(seconds.c_str(), &digits));
    if (digits != seconds.size()) throw std::invalid_argument("InstallDate is no number of seconds");
    return time;
}

string16_t GetEnvironmentStringFromLocator(IServiceLocator* locator, std::u16string_view text) {
    Check(locator != nullptr);
    string16_t expanded;
    Check(Get<IEnvironment>(*locator)->ExpandEnvironmentVars(text, expanded));
    return expanded;
}

result_t ExpandEnvironmentStrings(std::u16string_view text, string16_t& expanded) {
    const string16_t source(text);
    const winapi::DWORD size = winapi::ExpandEnvironmentStringsW(source.c_str(), nullptr, 0);
    if (size == 0) return windows::ResultCodeFromLastError();
    string16_t buffer(size, u'\0');
    const winapi::DWORD written = winapi::ExpandEnvironmentStringsW(source.c_str(), buffer.data(), size);
    if (written == 0) return windows::ResultCodeFromLastError();
    if (written > size) return eUnexpected;
    buffer.resize(written - 1);
    expanded = std::move(buffer);
    return expanded == source ? sFalse : sOk;
}

result_t ExpandEnvironmentReferences(string16_t& text) {
    string16_t result = text;
    bool all = true;
    for (std::size_t at = 0; (at = result.find(u'%', at)) != result.npos;) {
        const std::size_t end = result.find(u'%', at + 1);
        if (end == result.npos) {
            all = false;
            break;
        }
        const std::size_t length = end + 1 - at;
        string16_t value;
        const result_t expanded = ExpandEnvironmentStrings(result.substr(at, length), value);
        if (Failed(expanded)) return expanded;
        if (expanded == sFalse) {
            all = false;
            at += length;
        } else {
            result.replace(at, length, value);
            at += value.size();
        }
    }
    text = std::move(result);
    return all ? sOk : sFalse;
}

}  // namespace tuva
