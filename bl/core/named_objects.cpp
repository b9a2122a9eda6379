#include "bl/core/named_objects.h"

#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/library.h"
#include "tuva/windows/principals.h"
#include "tuva/windows/scrambled_name.h"

namespace product_platform {

tuva::string16_t GetObjectNamePrefix(NameScope scope, std::uint32_t sessionId) {
    switch (scope) {
        case NameScope::Local:
            return u"Local\\";
        case NameScope::Global:
            return u"Global\\";
        case NameScope::GlobalPerSession:
            return u"Global\\" + tuva::ToString16(sessionId) + u"-";
    }
    return {};
}

tuva::string16_t BuildObjectName(std::u16string_view name, std::u16string_view salt) {
    const tuva::string16_t readable = u"QMX.Mutex." + tuva::string16_t(name);
    return GetObjectNamePrefix(NameScope::Global) + tuva::ScrambleName(readable, salt);
}

tuva::string16_t BuildObjectName(std::u16string_view name) {
    return BuildObjectName(name, kObjectSalt);
}

tuva::result_t CreateOrOpenEvent(const winapi::SECURITY_ATTRIBUTES* attributes, bool manualReset,
                                 std::u16string_view name, std::u16string_view salt,
                                 tuva::windows::Event& event) {
    if (name.empty()) return tuva::eInvalidArgument;
    return event.CreateOrOpen(BuildObjectName(name, salt), !manualReset, attributes);
}

tuva::result_t CreateNamedEvent(tuva::windows::Event& event, std::u16string_view name) {
    tuva::security::SecurityAttributes everyone = tuva::security::SecurityAttributesForWellKnownSid(
        winapi::WinWorldSid, winapi::EVENT_ALL_ACCESS, false);
    everyone.AddLowIntegrityLabel();
    // If the attributes can't be created, fewer programs can use the event.
    return CreateOrOpenEvent(everyone.get(), false, name, kObjectSalt, event);
}

bool IsInstallRebootPending() {
    constexpr std::u16string_view kName = u"\\BaseNamedObjects\\NorvaneInstallRebootEvent";
    constexpr winapi::WORD kSize = kName.size() * sizeof(char16_t);
    const winapi::UNICODE_STRING name{kSize, kSize, kName.data()};
    const winapi::OBJECT_ATTRIBUTES attributes{.Length = sizeof(attributes), .ObjectName = &name};
    winapi::HMODULE ntdll{};
    decltype(winapi::NtOpenEvent)* openEvent = nullptr;
    tuva::Check(tuva::windows::GetModuleHandle(u"ntdll.dll", ntdll));
    tuva::Check(tuva::windows::GetModuleSymbol(ntdll, "NtOpenEvent", openEvent));
    tuva::windows::Handle event;
    return openEvent(event.Put(), winapi::READ_CONTROL, &attributes) == 0;
}

}  // namespace product_platform
