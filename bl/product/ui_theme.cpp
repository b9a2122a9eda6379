/*
 * Finds out which UI theme a user has chosen by reading the product's ThemeSettings key in that
 * user's part of the registry. The token leads to a session, the session to an account name, the
 * name to a SID, and the SID to the key under HKEY_USERS. GetCurrentUiThemeMode takes the token
 * from its caller and falls back to Light on a failure, while ReadUserTheme uses the token of the
 * current thread and passes failures on.
 */
#include "bl/product/ui_theme.h"

#include <memory>

#include "bl/core/product_info.h"
#include "tuva/exception.h"
#include "tuva/windows/registry.h"
#include "winapi/sessions.h"

namespace product_platform {
namespace {

using namespace tuva;

result_t GetSessionUser(ITracer* tracer, const windows::AccessToken& user, string16_t& name) {
    if (!user) return TraceFailure(tracer, eInvalidState, "securityContext.IsValid()");
    std::uint32_t session = 0;
    if (const result_t result = TUVA_TRY(tracer, user.GetSession(session)); Failed(result)) return result;
    TUVA_TRACE(tracer, 700) << "Session id is " << session;

    winapi::WCHAR* buffer = nullptr;
    winapi::DWORD bytes = 0;
    if (!winapi::WTSQuerySessionInformationW(winapi::WTS_CURRENT_SERVER_HANDLE, session,
                                             winapi::WTSSessionInfo, &buffer, &bytes)) {
        const result_t result = windows::ResultCodeFromLastError();
        TUVA_TRACE(tracer, 700) << "WTSQuerySessionInformation returned error 0x" << trace::hex
                                << Code(result);
        return result;
    }
    // Windows allocates the buffer, so it has to go back through WTSFreeMemory on each way out,
    // including an exception while the name is built.
    const std::unique_ptr<winapi::WCHAR, decltype(&winapi::WTSFreeMemory)> owner(buffer,
                                                                                 &winapi::WTSFreeMemory);
    // For WTSSessionInfo the buffer holds a WTSINFOW, although the function types it as text. The
    // reference is valid only while owner lives, so the name is copied out.
    const auto& info = *reinterpret_cast<const winapi::WTSINFOW*>(buffer);
    TUVA_TRACE(tracer, 700) << "Current user: " << info.UserName << "; Current domain: " << info.Domain
                            << "; WinStationName: " << info.WinStationName;
    name = string16_t(info.Domain) + u"\\" + info.UserName;
    return sOk;
}

result_t OpenThemeSettings(ITracer* tracer, const windows::AccessToken& user, windows::RegKey& key) {
    string16_t name, sid;
    if (const result_t result = GetSessionUser(tracer, user, name); Failed(result)) return result;
    security::PrincipalId principal;
    winapi::SID_NAME_USE kind;
    if (const result_t result = TUVA_TRY(tracer, security::GetPrincipalIdByName(name, principal, kind));
        Failed(result))
        return result;
    if (const result_t result = TUVA_TRY(tracer, security::ConvertPrincipalIdToString(principal, sid));
        Failed(result))
        return result;

    // The SID selects the user's hive explicitly, so the result doesn't depend on the account this
    // process runs under.
    const string16_t path =
        sid + u"\\" + product_info::GetProductInfo().productRegistryKey + u"\\ThemeSettings";
    TUVA_TRACE(tracer, 700) << "Trying to get current theme settings for HKU from " << path;
    const result_t result = key.OpenForRead(winapi::HKEY_USERS, path);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 700) << "Failed to open registry path. Error code: " << result;
    }
    return result;
}

result_t ReadCurrentThemeFromRegistry(ITracer* tracer, const windows::AccessToken& user, string16_t& theme) {
    windows::RegKey key;
    if (const result_t result = OpenThemeSettings(tracer, user, key); Failed(result)) return result;
    TUVA_TRACE(tracer, 700) << "Trying to get CurrentTheme value";
    return key.QueryString(u"CurrentTheme", theme);
}

}  // namespace

UiThemeMode GetCurrentUiThemeMode(const InterfacePtr<ITracer>& outer, const windows::AccessToken& user) {
    const auto tracer = MakePrefixedTracer(outer, "ThemeManager");
    string16_t theme;
    const auto read = [&] { return ReadCurrentThemeFromRegistry(tracer.get(), user, theme); };
    if (Failed(Guarded(tracer.get(), read))) {
        TUVA_TRACE(tracer.get(), 700) << "Failed to get current ui theme from registry";
        TUVA_TRACE(tracer.get(), 700) << "Return Light theme by default.";
        return UiThemeMode::Light;
    }
    // The comparison is exact: Dark gives the dark mode, while dark, an empty text or any other
    // value gives Light.
    const UiThemeMode mode = theme == u"Dark" ? UiThemeMode::Dark : UiThemeMode::Light;
    TUVA_TRACE(tracer.get(), 700) << "Current UI theme from registry is " << static_cast<std::uint32_t>(mode);
    return mode;
}

UserTheme ReadUserTheme(ITracer* tracer) {
    windows::AccessToken user;
    // The thread must carry a token of its own, that is, impersonate the user in question.
    Check(windows::OpenCurrentThreadToken(user));
    windows::RegKey key;
    Check(OpenThemeSettings(tracer, user, key));
    UserTheme texts;
    Check(key.QueryString(u"CurrentTheme", texts.currentTheme));
    // Unlike CurrentTheme, this value may be absent, and texts.theme is then returned without
    // being an error. Other failures still go to Check.
    const result_t chosen = key.QueryString(u"Theme", texts.theme);
    if (chosen != eFileNotFound && chosen != eNotFound) Check(chosen);
    return texts;
}

}  // namespace product_platform
