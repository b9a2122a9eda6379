#include "session_marker.h"

#include <algorithm>

#include "bl/core/product_info.h"
#include "bl/system/install_marker.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/library.h"
#include "winapi/processes.h"
#include "winapi/security.h"
#include "winapi/sync.h"

namespace bl::system {
namespace {

using namespace winapi;
using tuva::string16_t;
using tuva::windows::Handle;

string16_t MarkerName() {
    string16_t marker = product_info::GetProductInfo().GetProductType() + u"21.26";
    tuva::text::ToLowerInPlace(marker);
    return product_platform::GetInstallMarkerKeyName(tuva::text::Cast<tuva::string8_t>(marker));
}

DWORD AllowPermanentObjects(const Handle& token, bool allow) {
    TOKEN_PRIVILEGES wanted{.PrivilegeCount = 1};
    wanted.Privileges[0].Attributes = allow ? SE_PRIVILEGE_ENABLED : 0;
    if (!LookupPrivilegeValueW(nullptr, u"SeCreatePermanentPrivilege", &wanted.Privileges[0].Luid))
        return GetLastError();
    const bool adjusted =
        AdjustTokenPrivileges(token.get(), FALSE, &wanted, sizeof(wanted), nullptr, nullptr);
    const DWORD error = GetLastError();
    return !adjusted || error == ERROR_NOT_ALL_ASSIGNED ? error : 0;
}

// Everyone can see the event, but can't delete it.
DWORD CreatePermanentEvent(decltype(NtCreateEvent)& create, const string16_t& name) {
    constexpr WORD kUsualCapacity = 400;
    const auto length = static_cast<WORD>(name.size() * sizeof(char16_t));
    const UNICODE_STRING counted{length, std::max(length, kUsualCapacity), name.c_str()};

    BYTE everyone[SECURITY_MAX_SID_SIZE];
    DWORD size = sizeof(everyone);
    alignas(ACL) BYTE list[sizeof(ACL) + 2 * (8 + sizeof(everyone))];
    auto* const acl = reinterpret_cast<ACL*>(list);
    SECURITY_DESCRIPTOR descriptor{};
    const bool described = CreateWellKnownSid(WinWorldSid, nullptr, everyone, &size) &&
                           InitializeAcl(acl, sizeof(list), ACL_REVISION) &&
                           AddAccessAllowedAce(acl, ACL_REVISION, READ_CONTROL, everyone) &&
                           AddAccessDeniedAce(acl, ACL_REVISION, DELETE, everyone) &&
                           InitializeSecurityDescriptor(&descriptor, SECURITY_DESCRIPTOR_REVISION) &&
                           SetSecurityDescriptorDacl(&descriptor, TRUE, acl, FALSE);
    if (!described) return GetLastError();

    const OBJECT_ATTRIBUTES attributes{.Length = sizeof(attributes),
                                       .ObjectName = &counted,
                                       .Attributes = OBJ_PERMANENT,
                                       .SecurityDescriptor = &descriptor};
    Handle event;
    const NTSTATUS status = create(event.Put(), EVENT_ALL_ACCESS, &attributes, NotificationEvent, TRUE);
    return status >= 0 ? 0 : static_cast<DWORD>(status);
}

DWORD CreateMarker(const string16_t& name) {
    Handle token;
    if (!OpenProcessToken(GetCurrentProcess(), TOKEN_ADJUST_PRIVILEGES, token.Put())) return GetLastError();
    tuva::windows::Module ntdll;
    decltype(NtCreateEvent)* create = nullptr;
    if (Failed(LoadModule(u"ntdll.dll", ntdll)) ||
        Failed(tuva::windows::GetModuleSymbol(ntdll.get(), "NtCreateEvent", create)))
        return GetLastError();
    if (const DWORD error = AllowPermanentObjects(token, true)) return error;
    const DWORD error = CreatePermanentEvent(*create, u"\\BaseNamedObjects\\" + name);
    AllowPermanentObjects(token, false);
    return error;
}

}  // namespace

ServiceSessionMarker MarkServiceSession() {
    const string16_t name = MarkerName();
    if (Handle(OpenEventW(READ_CONTROL, FALSE, (u"Global\\" + name).c_str()))) return {.existed = true};
    return {.error = CreateMarker(name)};
}

}  // namespace bl::system
