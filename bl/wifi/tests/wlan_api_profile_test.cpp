/*
 * Reads Wi-Fi profiles through the simulated wlanapi.dll and checks which profile is found and
 * what is left behind. Every test goes through Read, which also verifies that the call closed its
 * handles and unloaded the library, whether it succeeded or not. Tests cause failures by damaging
 * the profile text, by making system calls fail, or by replacing the library's exports with
 * wrappers.
 */
#include "bl/wifi/wlan_api_profile.h"

#include "tuva/text.h"
#include "winapi/machine/modules.h"
#include "winapi/wlan.h"
#include "wlan_fixture.h"

namespace bl::wifi {
namespace {

using namespace winapi;

constexpr char16_t kLibrary[] = u"wlanapi.dll";

struct WlanApiProfileTest : WlanFixture {
    result_t Read(const WlanConnectionInfo& connection) {
        // Counted before the call, so a leak shows up on the failure paths too.
        const std::size_t handles = machine.OpenHandles().size();
        tuva::SecureBytes block;
        const result_t result = tuva::Get<IWlanApiProfile>(*locator)->GetProfileXml(connection, block);
        // The profile comes back in protected form and has to be unprotected before its text can
        // be compared.
        xml = tuva::text::Utf16ToUtf8(
            tuva::Unprotect(*tuva::Get<tuva::IDataProtector>(*locator), block).view());
        EXPECT_EQ(machine.OpenHandles().size(), handles);
        EXPECT_EQ(GetModuleHandleW(kLibrary), HMODULE{});
        return result;
    }

    // Away is joined first, so the search can meet another connected network before it gets to
    // Home.
    const WlanConnectionInfo away = Join("Away", "secret"), home = Join("Home", "secret");
    tuva::string8_t xml;
};

TEST_F(WlanApiProfileTest, FindsTheProfileOfTheConnectedNetwork) {
    EXPECT_EQ(Read(home), sOk);
    EXPECT_THAT(xml.c_str(),
                AllOf(HasSubstr("<name>Home</name>"), HasSubstr("<keyMaterial>"), Not(HasSubstr("secret"))));
    EXPECT_EQ(Read(Connection("home")), tuva::eNotFound);

    // The profile still exists, but a network whose adapter isn't connected doesn't count.
    adapters().Change(away.adapterId, [](WlanAdapter& adapter) { adapter.connected = false; });
    EXPECT_EQ(Read(away), tuva::eNotFound);
    EXPECT_EQ(Read(home), sOk);
    // The profile holds the name in its escaped form, which differs from the raw name that the
    // connection reports.
    EXPECT_EQ(Read(Join("<a&b>", "secret")), tuva::eNotFound);
    EXPECT_THAT(Traces(), HasSubstr("ssidFromStatus: <a&b>, ssidFromXml: &lt;a&amp;b&gt;\n"));
}

TEST_F(WlanApiProfileTest, RequiresTheNameInsideTheSsidElement) {
    // In order: no profile text, no SSID element, an element without an end, an empty one, a name
    // after the element, and a name that runs past its end.
    for (const auto* damaged : {u"", u"<name>Home</name>", u"<SSID><name>Home</name>", u"<SSID></SSID>",
                                u"<SSID></SSID><name>Home</name>", u"<SSID><name>Home</SSID></name>"}) {
        SetProfile(home, damaged);
        EXPECT_EQ(Read(home), tuva::eNotFound);
    }
    EXPECT_THAT(Traces(), AllOf(HasSubstr("WlanGetProfile failed: 1168"), HasSubstr("<SSID> not found"),
                                HasSubstr("WLANProfile: unexpected <SSID>...</SSID> content")));
}

TEST_F(WlanApiProfileTest, ReturnsFailuresAndClosesAllHandles) {
    for (const char* call : {"GetSystemDirectoryW", "LoadLibraryW", "WlanOpenHandle", "WlanEnumInterfaces"}) {
        // Each failure is used up by one Read, because the later reads in this test get past these
        // calls. 5 is the system's access denied error.
        machine.Fail(call, {.error = 5});
        EXPECT_EQ(Read(home), tuva::eAccessDenied) << call;
    }
    // Forwards to the real query and then changes only the reported size. The plus sign turns the
    // lambda into a plain function pointer, as an export needs.
    const auto shortAnswer =
        +[](HANDLE client, const GUID* id, WLAN_INTF_OPCODE code, void*, DWORD* size, void** data, void*) {
            const DWORD error = WlanQueryInterface(client, id, code, nullptr, size, data, nullptr);
            return *size = 600, error;
        };
    machine.modules().ReplaceExport(kLibrary, {"WlanQueryInterface", shortAnswer});
    EXPECT_EQ(Read(home), tuva::eNotFound);
    EXPECT_THAT(Traces(), HasSubstr("unexpected attributes struct size 600"));

    // Asks for client version 1, so the reader gets a version that it must refuse.
    const auto oldSystem = +[](DWORD, void*, DWORD* version, HANDLE* client) {
        return WlanOpenHandle(1, nullptr, version, client);
    };
    machine.modules().ReplaceExport(kLibrary, {"WlanOpenHandle", oldSystem});
    EXPECT_EQ(Read(home), tuva::eInvalidVersion);

    // The other two replacements are still active, but symbols are resolved before any of them is
    // called, so this failure comes first.
    machine.modules().RemoveExport(kLibrary, "WlanGetProfile");
    EXPECT_EQ(Read(home), tuva::eSymbolNotFound);
    EXPECT_THAT(Traces(), HasSubstr("symbols.module.GetSymbol(\"WlanGetProfile\", symbols.wlanGetProfile)"));
}

TEST_F(WlanApiProfileTest, WipesEveryProfileBeforeItIsFreed) {
    // Static, because lambdas that become function pointers can't capture anything.
    static std::u16string_view handedOut;
    static int wiped;
    wiped = 0;
    const auto get = +[](HANDLE client, const GUID* id, const WCHAR* name, void*, WCHAR** text, DWORD* flags,
                         DWORD* access) {
        const DWORD error = WlanGetProfile(client, id, name, nullptr, text, flags, access);
        // The view takes its length now, while the text is still intact. After a wipe, the
        // terminator would be found at once.
        return handedOut = *text, error;
    };
    const auto free = +[](void* memory) {
        // Looks at the memory just before it is released, and counts it only if every character is
        // zero. The exchange forgets the view, so a profile is counted once.
        if (memory == handedOut.data())
            wiped += std::exchange(handedOut, {}).find_first_not_of(u'\0') == std::u16string_view::npos;
        WlanFreeMemory(memory);
    };
    machine.modules().ReplaceExport(kLibrary, {"WlanGetProfile", get});
    machine.modules().ReplaceExport(kLibrary, {"WlanFreeMemory", free});
    EXPECT_EQ(Read(home), sOk);
    // The profile of Away is read and wiped as well, although only Home matches.
    EXPECT_EQ(wiped, 2);
}

}  // namespace
}  // namespace bl::wifi
