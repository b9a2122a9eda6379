/*
 * Calls the Windows functions that describe the computer and compares their answers with the facts
 * of a simulated machine. Most tests set a fact or a file through the fixture's `Machine` and then
 * read it back through the public calls, with attention to sizes, terminating zeros and error
 * codes. One test injects errors instead and checks how native and COM calls convert them.
 */
#include "winapi/system.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/com.h"
#include "winapi/files.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/system.h"
#include "winapi/modules.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

// The pseudo handle of the current process has the same value, -1, as INVALID_HANDLE_VALUE.
const HANDLE kSelf = INVALID_HANDLE_VALUE;

// GoogleTest builds a new fixture for each test, so facts changed in one test don't reach the
// next.
struct SystemTest : testing::Test {
    Machine machine;
};

TEST_F(SystemTest, ReturnsTheNeededSizeOfTheComputerName) {
    machine.facts()->dnsDomain = u"corp.example";
    WCHAR name[64];
    // "TESTPC" fits without its zero, but the call needs room for 7 units. On failure the size
    // counts the zero, on success it doesn't, so the second call leaves 6.
    DWORD size = 6;
    EXPECT_FALSE(GetComputerNameW(name, &size));
    EXPECT_EQ(GetLastError(), ERROR_BUFFER_OVERFLOW);
    EXPECT_EQ(size, 7);
    EXPECT_TRUE(GetComputerNameW(name, &size));
    EXPECT_EQ(std::u16string_view(name, size), u"TESTPC");
    // The last call left 6 here, which is too small for the full DNS name.
    size = 64;
    EXPECT_TRUE(GetComputerNameExW(ComputerNamePhysicalDnsFullyQualified, name, &size));
    EXPECT_EQ(std::u16string_view(name, size), u"TESTPC.corp.example");
}

TEST_F(SystemTest, ReportsTheServiceAsA32BitProcess) {
    struct Case {
        WORD architecture, machine, own;
        BOOL wow64;
    };
    // `own` stays 0, the value for Intel, on each processor because the process is a 32-bit one.
    // WOW64 is reported only where the processor is a 64-bit one.
    for (const Case& c : {Case{PROCESSOR_ARCHITECTURE_AMD64, IMAGE_FILE_MACHINE_AMD64, 0, TRUE},
                          Case{PROCESSOR_ARCHITECTURE_ARM64, IMAGE_FILE_MACHINE_ARM64, 0, TRUE},
                          Case{PROCESSOR_ARCHITECTURE_INTEL, IMAGE_FILE_MACHINE_I386, 0, FALSE}}) {
        machine.facts()->processorArchitecture = c.architecture;
        SYSTEM_INFO native, own;
        GetNativeSystemInfo(&native);
        GetSystemInfo(&own);
        EXPECT_EQ(native.wProcessorArchitecture, c.architecture);
        EXPECT_EQ(own.wProcessorArchitecture, c.own);
        WORD process, system;
        BOOL wow64;
        EXPECT_TRUE(IsWow64Process2(kSelf, &process, &system));
        EXPECT_EQ(system, c.machine);
        EXPECT_TRUE(IsWow64Process(kSelf, &wow64));
        EXPECT_EQ(wow64, c.wow64);
    }
}

TEST_F(SystemTest, ReadsSetsAndExpandsEnvironmentVariables) {
    const auto expand = [](const char16_t* text) {
        WCHAR buffer[100];
        // The returned size counts the terminating zero, hence `size - 1` below. Asking without a
        // buffer must give the same size.
        const DWORD size = ExpandEnvironmentStringsW(text, buffer, 100);
        EXPECT_EQ(ExpandEnvironmentStringsW(text, nullptr, 0), size);
        return std::u16string(buffer, size - 1);
    };
    EXPECT_TRUE(SetEnvironmentVariableW(u"Product", u"vpn"));
    EXPECT_EQ(expand(u"%SYSTEMROOT%\\%product%"), u"C:\\Windows\\vpn");
    // A percent sign that closes an unknown name may open the next one. "% of " and "%Unknown" are
    // copied as they stand, then "%product%" becomes "vpn", and the last lone sign stays.
    EXPECT_EQ(expand(u"100% of %Unknown%product% %"), u"100% of %Unknownvpn %");
    WCHAR buffer[4];
    // "vpn" needs 4 units with its zero. A buffer of 3 returns the needed 4, while a buffer of 4
    // returns the length 3 without the zero.
    EXPECT_EQ(GetEnvironmentVariableW(u"PRODUCT", buffer, 3), 4);
    EXPECT_EQ(GetEnvironmentVariableW(u"PRODUCT", buffer, 4), 3);
    // A null value deletes the variable. The following 0 is then told apart from an empty value by
    // the last error.
    EXPECT_TRUE(SetEnvironmentVariableW(u"Product", nullptr));
    EXPECT_EQ(GetEnvironmentVariableW(u"PRODUCT", buffer, 4), 0);
    EXPECT_EQ(GetLastError(), ERROR_ENVVAR_NOT_FOUND);
}

TEST_F(SystemTest, ReturnsFirmwareTablesAndTheirSizes) {
    constexpr DWORD kSmbios = 0x52534D42, kAcpi = 0x41435049, kFirmware = 0x4649524D;
    // Without a buffer, the call returns the size the table needs.
    const UINT size = GetSystemFirmwareTable(kSmbios, 0, nullptr, 0);
    std::string table(size, '\0');
    EXPECT_EQ(GetSystemFirmwareTable(kSmbios, 0, table.data(), size), size);
    EXPECT_NE(table.find("Test Boards"), table.npos);

    EXPECT_EQ(EnumSystemFirmwareTables(kFirmware, nullptr, 0), 0);
    EXPECT_EQ(GetLastError(), ERROR_NOT_FOUND);
    DWORD id = 0;
    // The result counts bytes, so 4 means a single table ID.
    EXPECT_EQ(EnumSystemFirmwareTables(kAcpi, &id, sizeof(id)), 4);
    EXPECT_EQ(id, 0x50434146);
}

TEST_F(SystemTest, MapsTheFirstMegabyteOfPhysicalMemory) {
    constexpr char16_t kName[] = u"\\Device\\PhysicalMemory";
    // Both lengths are in bytes: the first leaves out the terminating zero, two bytes wide, and
    // the second includes it.
    const UNICODE_STRING name{sizeof(kName) - 2, sizeof(kName), kName};
    const OBJECT_ATTRIBUTES attributes{.Length = sizeof(attributes), .ObjectName = &name};
    HANDLE section;
    // The section has no name to be found under until the machine is given some physical memory.
    EXPECT_EQ(static_cast<DWORD>(NtOpenSection(&section, SECTION_MAP_READ, &attributes)), 0xC0000034);
    machine.facts()->physicalMemory = "first bytes";
    ASSERT_EQ(NtOpenSection(&section, SECTION_MAP_READ, &attributes), 0);
    const void* view = MapViewOfFile(section, FILE_MAP_READ, 0, 0, 0x100000);
    // The view must stay readable after the handle of its section is closed; only unmapping ends
    // it.
    EXPECT_TRUE(CloseHandle(section));
    EXPECT_EQ(std::string_view(static_cast<const char*>(view)), "first bytes");
    EXPECT_TRUE(UnmapViewOfFile(view));
}

TEST_F(SystemTest, ConvertsInjectedErrorsForNativeAndComCalls) {
    const UNICODE_STRING name{0, 0, u""};
    const OBJECT_ATTRIBUTES attributes{.ObjectName = &name};
    const std::pair<std::string_view, std::function<LONG()>> calls[] = {
        {"NtSetInformationFile", [] { return NtSetInformationFile({}, nullptr, nullptr, 0, 0); }},
        {"NtOpenSection", [&] { return NtOpenSection(nullptr, 0, &attributes); }},
        {"RtlGetVersion", [] { return RtlGetVersion(nullptr); }},
        {"NtPowerInformation", [] { return NtPowerInformation(0, nullptr, 0, nullptr, 0); }},
        {"NtQuerySystemInformation", [] { return NtQuerySystemInformation(0, nullptr, 0, nullptr); }},
        {"CoInitializeEx", [] { return CoInitializeEx(nullptr, 0); }},
        {"CoCreateGuid", [] { return CoCreateGuid(nullptr); }},
        {"CoCreateInstance", [] { return CoCreateInstance({}, nullptr, 0, {}, nullptr); }},
    };
    for (const auto& [function, call] : calls) {
        // The comma operator injects the error first and then returns the result of the call that
        // meets it. The calls pass null pointers, so they are meant to run only with an error
        // injected.
        const auto answer = [&](DWORD error) { return machine.Fail(function, {.error = error}), call(); };
        for (const DWORD error : {8u, 1450u}) {
            const LONG failure = answer(error);
            EXPECT_LT(failure, 0) << function;
            // COM calls put a Win32 error into the low half of 0x80070000, so 8 comes back as
            // 0x80070008 and the XOR leaves 8. Native calls return a status that must map back to
            // the same error.
            EXPECT_EQ(function.starts_with("Co") ? failure ^ 0x80070000 : RtlNtStatusToDosError(failure),
                      error)
                << function;
        }
        // A code that is already negative as a LONG must pass through unchanged.
        EXPECT_EQ(static_cast<DWORD>(answer(0x80004005)), 0x80004005) << function;
    }
}

TEST_F(SystemTest, TruncatesOnlyVersionTextsThatContainAZero) {
    machine.files().Write(
        u"C:\\a.exe", MakeImageFile({.version = "1.0",
                                     .values = {{"string.A", std::string("x\0y", 3)}, {"string.B", "b"}}}));
    std::vector<BYTE> block(GetFileVersionInfoSizeW(u"C:\\a.exe", nullptr));
    ASSERT_TRUE(GetFileVersionInfoW(u"C:\\a.exe", 0, static_cast<DWORD>(block.size()), block.data()));
    const auto text = [&](std::u16string name) -> std::u16string {
        name.insert(0, u"\\StringFileInfo\\040904b0\\");
        void* value;
        // `value` points into `block`, so the block must outlive it. The conversion to a string
        // stops at the first zero.
        return VerQueryValueW(block.data(), name.c_str(), &value, nullptr) ? static_cast<WCHAR*>(value)
                                                                           : u"none";
    };
    EXPECT_EQ(text(u"A"), u"x");
    EXPECT_EQ(text(u"B"), u"b");
    EXPECT_EQ(text(u"C"), u"none");
}

TEST_F(SystemTest, RejectsCodeIntegrityRecordsOfTheWrongSize) {
    machine.facts()->codeIntegrity = 0x1401;
    const auto query = reinterpret_cast<decltype(&NtQuerySystemInformation)>(
        GetProcAddress(GetModuleHandleW(u"ntdll"), "NtQuerySystemInformation"));
    // The caller states the size of the record in `Length`, and the size argument must agree: 8 is
    // accepted, 4 is refused.
    SYSTEM_CODEINTEGRITY_INFORMATION information{.Length = 8};
    EXPECT_EQ(query(SystemCodeIntegrityInformation, &information, 8, nullptr), 0);
    EXPECT_EQ(information.CodeIntegrityOptions, 0x1401);
    EXPECT_EQ(static_cast<DWORD>(query(SystemCodeIntegrityInformation, &information, 4, nullptr)),
              0xC0000004);
}

}  // namespace
}  // namespace winapi
