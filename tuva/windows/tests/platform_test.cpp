// Tests of what the product reads from Windows and from its installation.
#include "testing/machine_fixture.h"
#include "tuva/host/environment.h"
#include "tuva/host/locale.h"
#include "tuva/host/localization.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/os_info.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/system.h"
#include "tuva/windows/version_info.h"
#include "winapi/base.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace tuva {
namespace {

using windows::RegKey;

using PlatformTest = MachineFixture;

// Stands in for the host. It looks up the whole text as a key, percent signs included, and returns
// unknown text unchanged, as Windows does with unknown variables.
class FakeEnvironment final : public Implements<IEnvironment> {
public:
    result_t ExpandEnvironmentVars(std::u16string_view text, string16_t& expanded) override {
        const auto value = values.find(string16_t(text));
        expanded = value == values.end() ? string16_t(text) : value->second;
        // The text is filled in even when a failure is set, so a caller that ignored the result
        // would be caught using it.
        return result;
    }
    std::map<string16_t, string16_t> values;
    result_t result = sOk;
};

TEST(EnvironmentTest, ReadsValuesOfTheHost) {
    const auto host = Make<FakeEnvironment>();
    host->values = {{u"%Data%", u"C:\\Data"}, {u"%Number%", u"12abc"}, {u"%Empty%", u""}};
    // The keys carry percent signs, so the helper has to add them to a bare name and must not
    // double them when they are there.
    EXPECT_EQ(GetEnvironmentString(host.get(), u"Data"), u"C:\\Data");
    EXPECT_EQ(GetEnvironmentString(host.get(), u"%Data%", u"x"), u"C:\\Data");
    // The fake returns %Unknown% unchanged, and the helper takes that as missing and uses the
    // default.
    EXPECT_EQ(GetEnvironmentString(host.get(), "Unknown", "x"), "x");
    EXPECT_EQ(GetEnvironmentString(nullptr, u"Data", u"x"), u"x");
    // Digits are read up to the first other character, so 12abc gives 12. Text without leading
    // digits gives 0, not the default; an empty value does give the default.
    EXPECT_EQ(GetEnvironmentValue(host.get(), u"Number", 7), 12);
    EXPECT_EQ(GetEnvironmentValue(host.get(), "Data", 7), 0);
    EXPECT_EQ(GetEnvironmentValue(host.get(), u"Empty", 7), 7);
    host->result = eAccessDenied;
    EXPECT_EQ(GetEnvironmentString(host.get(), u"Data", u"x"), u"x");

    const auto locator = Make<testing::Locator>();
    // This variant has no default to fall back on, so each obstacle has its own exception: no
    // locator, no environment in the locator, and an environment that fails.
    EXPECT_THROW(GetEnvironmentStringFromLocator(nullptr, u"%Data%"), CheckFailedException);
    EXPECT_THROW(GetEnvironmentStringFromLocator(locator.get(), u"%Data%"), GetInterfaceException);
    // The locator refers to the same host object, so later changes of host->result take effect
    // through it.
    locator->Add(InterfacePtr<IEnvironment>(host));
    EXPECT_THROW(GetEnvironmentStringFromLocator(locator.get(), u"%Data%"), CheckResultFailedException);
    host->result = sOk;
    EXPECT_EQ(GetEnvironmentStringFromLocator(locator.get(), u"%Data%"), u"C:\\Data");
}

TEST_F(PlatformTest, ExpandsReferencesToTheProcessEnvironment) {
    struct Case {
        const char16_t *text, *expanded;
        result_t result;
    };
    // The result sFalse marks text in which a percent sign is left over, be it from an unknown
    // variable or a single sign as in 50%. Known references in the same text are still replaced.
    for (const Case& c :
         {Case{u"%windir%\\%ProgramData%", u"C:\\Windows\\C:\\ProgramData", sOk},
          Case{u"plain", u"plain", sOk}, Case{u"%Unknown%\\%windir%", u"%Unknown%\\C:\\Windows", sFalse},
          Case{u"50%", u"50%", sFalse}}) {
        string16_t text = c.text;
        EXPECT_EQ(ExpandEnvironmentReferences(text), c.result);
        EXPECT_EQ(text, c.expanded);
    }
    string16_t text = u"%windir%%windir%";
    // The failure comes at the third call, after earlier ones have gone through; the caller must
    // get the old text back, not a half-expanded one.
    machine.Fail("ExpandEnvironmentStringsW", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY, .call = 3});
    EXPECT_EQ(ExpandEnvironmentReferences(text), eOutOfMemory);
    EXPECT_EQ(text, u"%windir%%windir%");
}

TEST_F(PlatformTest, ReadsRegistryValuesOfDifferentTypes) {
    constexpr char16_t kPath[] = u"HKLM\\SOFTWARE\\Test";
    const string16_t longText(100, u'x');
    machine.registry().SetText(kPath, u"text", longText);
    machine.registry().SetText(kPath, u"digits", u"42");
    machine.registry().SetText(kPath, u"", u"the default");
    machine.registry().SetNumber(kPath, u"number", 7);
    // The length of 8 is given because the bytes contain zeros, at which a plain literal would
    // end. They are the four UTF-16 characters %OS% without a terminator.
    machine.registry().Set(kPath, u"expand", {winapi::REG_EXPAND_SZ, std::string("%\0O\0S\0%\0", 8)});
    machine.registry().Set(kPath, u"quad", {winapi::REG_QWORD, std::string(8, '\1')});
    // The type promises eight bytes, but four are stored, so type and size can be told apart in
    // the results below.
    machine.registry().Set(kPath, u"short quad", {winapi::REG_QWORD, std::string(4, '\1')});
    // Has no bytes at all, not even a terminator.
    machine.registry().Set(kPath, u"empty", {winapi::REG_SZ, ""});

    RegKey key;
    // The spelling differs from kPath in case on purpose or not, but registry names ignore case,
    // so the same key opens.
    ASSERT_EQ(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE, u"Software\\Test"), sOk);
    // The first pair holds the results of the RegKey methods, which convert between types. The
    // second pair holds the codes of the free functions, which insist on the matching type.
    struct Case {
        const char16_t* name;
        result_t asText, asNumber;
        winapi::LSTATUS exactText, exactNumber;
    };
    constexpr winapi::LSTATUS kMismatch = 1629;
    // An exact number has room for four bytes. Longer values such as the text or the eight-byte
    // quad give 234 whatever their type, while the four-byte short quad fits and fails by its type
    // with kMismatch. The converting QueryDword accepts that short quad, but not the full one.
    for (const Case& c : {Case{u"text", sOk, sOk, 0, 234}, Case{u"digits", sOk, sOk, 0, 234},
                          Case{u"number", eInvalidType, sOk, kMismatch, 0},
                          Case{u"expand", sOk, eInvalidType, kMismatch, 234},
                          Case{u"quad", eInvalidType, eInvalidType, kMismatch, 234},
                          Case{u"short quad", eInvalidType, sOk, kMismatch, kMismatch},
                          Case{u"empty", eInvalidSize, eInvalidSize, 0, kMismatch},
                          Case{u"none", eFileNotFound, eFileNotFound, 2, 2}}) {
        // Names the row in a failure message. Copying character by character is enough because the
        // names are plain ASCII.
        SCOPED_TRACE(std::string(c.name, c.name + std::char_traits<char16_t>::length(c.name)));
        string16_t text;
        std::uint32_t number = 0;
        EXPECT_EQ(key.QueryString(c.name, text), c.asText);
        EXPECT_EQ(key.QueryDword(c.name, number), c.asNumber);
        EXPECT_EQ(windows::QueryRegistryValue(key.get(), c.name, text), c.exactText);
        EXPECT_EQ(windows::QueryRegistryDword(key.get(), c.name, number), c.exactNumber);
    }
    string16_t text;
    std::uint32_t number = 0;
    EXPECT_EQ(key.QueryString(u"", text), sOk);
    EXPECT_EQ(text, u"the default");
    EXPECT_EQ(key.QueryDword(u"digits", number), sOk);
    EXPECT_EQ(number, 42);
    // Comparing all 100 characters shows that a longer value arrives neither cut off nor with a
    // terminator attached.
    EXPECT_EQ(windows::QueryRegistryValue(key.get(), u"text", text), 0);
    EXPECT_EQ(text, longText);
    EXPECT_EQ(key.Open(winapi::HKEY_LOCAL_MACHINE, u"Missing", winapi::KEY_READ), eFileNotFound);
    // The key was open before, so a failed Open must also let go of the old handle.
    EXPECT_EQ(key.get(), winapi::HKEY{});
}

TEST_F(PlatformTest, OpensRegistryKeysOfTheImpersonatedUser) {
    // The keys of a user lie under HKU by security identifier, and the classes in a sibling hive
    // with the suffix _Classes. HKCU stands for the account of the process itself.
    const string16_t hive = u"HKU\\" + text::Cast<string16_t>(machine.accounts().Find(u"User")->sid);
    machine.registry().SetText(hive + u"\\Software", u"who", u"user");
    machine.registry().SetText(hive + u"_Classes\\.txt", u"who", u"user's classes");
    machine.registry().SetText(u"HKCU\\Software", u"who", u"service");
    // Check turns a failed open or query into an exception, so a missing key cannot pass as an
    // empty text.
    const auto read = [](winapi::HKEY root, std::u16string_view path, bool ofUser) {
        RegKey key;
        string16_t who;
        Check(key.OpenForRead(root, path, 0, ofUser));
        Check(key.QueryString(u"who", who));
        return who;
    };
    machine.accounts().RunAs(u"User", [&] {
        // Impersonation alone does not redirect HKEY_CURRENT_USER; the last argument has to ask
        // for the user.
        EXPECT_EQ(read(winapi::HKEY_CURRENT_USER, u"Software", false), u"service");
        EXPECT_EQ(read(winapi::HKEY_CURRENT_USER, u"Software", true), u"user");
        EXPECT_EQ(read(winapi::HKEY_CLASSES_ROOT, u".txt", true), u"user's classes");
    });
    // Without impersonation the flag leads back to the account of the process. No classes were
    // written for that account, hence the exception for .txt.
    EXPECT_EQ(read(winapi::HKEY_CURRENT_USER, u"Software", true), u"service");
    EXPECT_THROW(read(winapi::HKEY_CLASSES_ROOT, u".txt", true), CheckResultFailedException);
}

TEST_F(PlatformTest, ReadsTextFromVersionResources) {
    using enum VersionInfoField;
    machine.files().Write(
        u"C:\\de.exe",
        winapi::MakeImageFile(
            {.version = "1.2.3.4", .language = 0x0407, .values = {{"string.FileDescription", "Spiel"}}}));
    string16_t text = u"before";
    // The field is checked before the file is used: the file exists, yet the result blames the
    // argument.
    EXPECT_EQ(GetFileVersionInfoString(u"C:\\de.exe", VersionInfoField{6}, true, text), eInvalidArgument);
    EXPECT_EQ(GetFileVersionInfoString(u"C:\\none.exe", FileDescription, true, text), eFileNotFound);
    // The text exists in language 0x0407 alone. With false it is not found, while the same call
    // with true succeeds at the end of the test.
    EXPECT_TRUE(Failed(GetFileVersionInfoString(u"C:\\de.exe", FileDescription, false, text)));
    EXPECT_TRUE(Failed(GetFileVersionInfoString(u"C:\\de.exe", CompanyName, true, text)));
    // None of the four failures above may have changed the output.
    EXPECT_EQ(text, u"before");
    EXPECT_EQ(GetFileVersionInfoString(u"C:\\de.exe", FileDescription, true, text), sOk);
    EXPECT_EQ(text, u"Spiel");
}

TEST_F(PlatformTest, ReadsVersionsOfFiles) {
    machine.files().Write(u"C:\\fixed.dll", winapi::MakeImageFile({.version = "1.2.3.4"}));
    machine.files().Write(
        u"C:\\named.dll",
        winapi::MakeImageFile({.version = "1.2.3.4", .values = {{"string.ProductVersion", "5.6-beta"}}}));
    string8_t text;
    Version version;
    EXPECT_EQ(GetProductVersion(u"C:\\fixed.dll", text), sOk);
    EXPECT_EQ(text, "1.2.3.4");
    // The number differs from the ProductVersion text of this file, which shows that
    // GetFileVersion does not read that text.
    EXPECT_EQ(GetFileVersion(u"C:\\named.dll", version), sOk);
    EXPECT_EQ(version, (Version{1, 2, 3, 4}));
    EXPECT_EQ(GetFileVersion(u"C:\\none.dll", version), eFileNotFound);

    // Until SetSelf names a file with a version, the result is a row of zeros and no exception.
    EXPECT_EQ(ModuleVersionText(), "0.0.0.0");
    machine.modules().SetSelf(u"C:\\named.dll");
    EXPECT_EQ(GetModuleProductVersion(&machine, text), sOk);
    // Cuts the suffix, so 5.6-beta becomes 5.6.
    TruncateAtDash(text);
    EXPECT_EQ(text, "5.6");
}

TEST(VersionTest, FillsInMissingNumbers) {
    EXPECT_EQ(ParseVersion("21.3.10.391"), (Version{21, 3, 10, 391}));
    // A missing number becomes 0, except the fourth, which becomes the highest value. Reading
    // stops at the first part that is no number, so the 3 in 1.x.3 is lost.
    EXPECT_EQ(ParseVersion("1.2"), (Version{1, 2, 0, 0xFFFFFFFF}));
    EXPECT_EQ(ParseVersion("1.x.3"), (Version{1, 0, 0, 0xFFFFFFFF}));
    EXPECT_EQ(ParseVersion(""), (Version{0, 0, 0, 0xFFFFFFFF}));
}

TEST(VersionTest, KeepsNumbersThatTheTextLacks) {
    // In contrast to ParseVersion, missing parts keep their old values and the count tells how
    // many were read. Spaces before a number and a suffix after the fourth are accepted, an empty
    // part ends the reading, and 4294967296, one more than 32 bits can hold, is capped at
    // 0xFFFFFFFF.
    const struct {
        std::u16string_view text;
        int count;
        Version version;
    } cases[] = {
        {u"10.0.19045.2-beta", 4, {10, 0, 19045, 2}},
        {u" 1. 2.3", 3, {1, 2, 3, 7}},
        {u"1..2", 1, {1, 7, 7, 7}},
        {u"4294967296", 1, {0xFFFFFFFF, 7, 7, 7}},
    };
    for (const auto& [text, count, expected] : cases) {
        // The sevens make visible which parts were left alone.
        Version version{7, 7, 7, 7};
        EXPECT_EQ(ParseFourPartVersion(text, version), count);
        EXPECT_EQ(version, expected);
    }
    // The earlier part decides, however large the later ones are.
    EXPECT_LT((Version{1, 9, 9, 9}), (Version{2, 0, 0, 0}));
}

TEST_F(PlatformTest, ComparesBuildsOnWindows10) {
    // The fixture reports build 19045, so the two calls test both sides of the limit.
    EXPECT_TRUE(system::IsWindowsBuildAtLeast(19045));
    EXPECT_FALSE(system::IsWindowsBuildAtLeast(19046));
}

TEST_F(PlatformTest, DoesNotCompareBuildsBeforeWindows10) {
    // Build 9600 is above 9000, but 6.3 gives the code 0x0603, below 0x0A00, so the build is not
    // compared.
    machine.facts().SetVersion(6, 3, 9600);
    EXPECT_FALSE(system::IsWindowsBuildAtLeast(9000));
}

// The numbers up to suites describe the simulated system; the two texts are the names expected for
// it.
struct NamedWindows {
    std::uint32_t major, minor, build;
    std::uint8_t type;
    std::uint16_t suites;
    const char16_t *version, *edition;
};

TEST(OsInfoTest, NamesVersionsAndEditionsOfWindows) {
    // Neighbouring builds pin the limits between server names: 17623 starts 2019, 20292 starts
    // 2022 and 25951 starts 2025. On 10.0 the edition comes from EditionID in the registry, even
    // for servers, while the older systems below do not use it. A version that has no name, such
    // as 7.5, is shown by its numbers.
    for (const NamedWindows& c : {
             NamedWindows{10, 0, 19045, 1, 0x100, u"10", u"Professional"},
             NamedWindows{10, 0, 22000, 1, 0x100, u"11", u"Professional"},
             NamedWindows{10, 0, 17622, 3, 0, u"2016", u"Professional"},
             NamedWindows{10, 0, 17623, 3, 0, u"2019", u"Professional"},
             NamedWindows{10, 0, 20291, 3, 0, u"2019", u"Professional"},
             NamedWindows{10, 0, 20292, 3, 0, u"2022", u"Professional"},
             NamedWindows{10, 0, 25950, 3, 0, u"2022", u"Professional"},
             NamedWindows{10, 0, 25951, 2, 0, u"2025", u"Professional"},
             NamedWindows{6, 3, 9600, 2, 0, u"2012 R2", u"Server Standard EditionDomain Controller"},
             NamedWindows{6, 1, 7601, 3, 0x21, u"2011", u"Small Business Server"},
             NamedWindows{6, 1, 7601, 1, 0, u"7", u"Enterprise"},
             NamedWindows{6, 4, 9800, 1, 0x200, u"6.4", u"Home"},
             NamedWindows{5, 2, 3790, 3, 0x8000, u"", u"Home Server"},
             NamedWindows{5, 2, 3790, 3, 0x400, u"2003 R2", u"Server  Web Edition"},
             NamedWindows{5, 1, 2600, 1, 0, u"XP", u"Starter Edition"},
             NamedWindows{5, 0, 2195, 3, 2, u"2000", u"Advanced Server"},
             NamedWindows{4, 0, 1381, 3, 2, u"NT 4.0", u"ServerEnterprise Edition"},
             NamedWindows{7, 5, 1, 1, 0, u"7.5", u""},
         }) {
        // The version is held in a static PerProcess object, so a row needs its own machine, or it
        // would see the answer of the row before.
        winapi::Machine machine;
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion", u"EditionID",
                                   u"Professional");
        machine.facts().SetVersion(c.major, c.minor, c.build);
        machine.facts()->version.wProductType = c.type;
        machine.facts()->version.wSuiteMask = c.suites;
        machine.facts()->edition = 4;
        // Both metrics are set in each row, but count just for some versions: 5.1 becomes a
        // Starter Edition and 5.2 becomes 2003 R2, while the 10.0 rows ignore them.
        machine.facts()->metrics = {{winapi::SM_STARTER, 1}, {winapi::SM_SERVERR2, 1}};
        sys_info::OsProductName name;
        EXPECT_EQ(sys_info::GetOSProductNameEx(name), sOk);
        EXPECT_EQ(name.version, c.version);
        EXPECT_EQ(name.edition, c.edition);
        EXPECT_EQ(name.platform, u"x64");
    }
}

TEST(OsInfoTest, ReturnsProductNamesOfWindows) {
    const struct {
        std::uint32_t major, minor, build;
        std::uint8_t type;
        const char16_t* name;
        // The defaults let a row name just the facts that matter to it.
        std::uint16_t suites = 0;
        int secondRelease = 0;
        winapi::WORD processor = winapi::PROCESSOR_ARCHITECTURE_AMD64;
    } cases[] = {
        {10, 0, 21999, 1, u"Windows 10"},
        {10, 0, 22000, 1, u"Windows 11"},
        {10, 0, 17623, 2, u"Windows Server 2019"},
        {10, 1, 22000, 1, u"Unknown"},
        {6, 3, 9600, 1, u"Windows 8.1"},
        {6, 1, 7601, 3, u"Windows Server 2008 R2", 0x21},
        {5, 2, 3790, 1, u"Windows XP Professional x64 Edition"},
        {5, 2, 3790, 1, u"Unknown", 0, 0, winapi::PROCESSOR_ARCHITECTURE_INTEL},
        {5, 2, 3790, 3, u"Windows Server 2003 R2", 0x8000, 1},
        {5, 2, 3790, 3, u"Windows Home Server", 0x8000},
        {5, 2, 3790, 3, u"Windows Server 2003"},
        {4, 10, 1, 3, u"Windows NT 4.0"},
    };
    // The rules differ from those of GetOSProductNameEx: here the second release wins over the
    // Home Server suite 0x8000, and suites 0x21 do not change the name of 6.1. Client 5.2 has a
    // name on x64 processors alone, since the same version on x86 is Unknown. For 4.10 the minor
    // number is ignored, whereas 10.1 is Unknown.
    for (const auto& c : cases) {
        winapi::Machine machine;
        machine.facts().SetVersion(c.major, c.minor, c.build);
        machine.facts()->version.wProductType = c.type;
        machine.facts()->version.wSuiteMask = c.suites;
        machine.facts()->metrics = {{winapi::SM_SERVERR2, c.secondRelease}};
        machine.facts()->processorArchitecture = c.processor;
        string16_t name;
        EXPECT_EQ(sys_info::GetWindowsProductName(name), sOk);
        EXPECT_EQ(name, c.name);
    }
}

TEST(OsInfoTest, DetectsServersInstalledAsClients) {
    const struct {
        std::uint8_t type;
        const char16_t* installation;
        std::uint32_t number;
        bool asClient, server;
    } cases[] = {{1, u"Client", 1, false, false}, {1, u"Server", 2, false, false},
                 {3, u"Client", 1, true, false},  {3, u"Server Core", 3, false, true},
                 {2, u"", 4, false, true},        {3, u"Nano", 0, false, true}};
    // The product type comes first: type 1 is no server even when the registry says Server. For
    // types 2 and 3 the registry text can only take the server status away, by saying Client;
    // empty or unfamiliar texts leave it.
    for (const auto& [type, installation, number, asClient, server] : cases) {
        winapi::Machine machine;
        machine.facts()->version.wProductType = type;
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion",
                                   u"InstallationType", installation);
        EXPECT_EQ(sys_info::GetInstallationType(), sys_info::InstallationType{number});
        EXPECT_EQ(sys_info::IsServerInstalledAsClient(), asClient);
        EXPECT_EQ(sys_info::IsServerSystem(), server);
    }
}

TEST_F(PlatformTest, NamesMultiSessionWindowsAsAClient) {
    constexpr char16_t kKey[] = u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";
    // The product type says server, but this EditionID has to win, so the version is 10 and not
    // the name of a server release.
    machine.registry().SetText(kKey, u"EditionID", u"ServerRdsh");
    machine.registry().SetText(kKey, u"ProductName", u"Windows 10 Enterprise multi-session");
    machine.facts()->version.wProductType = 3;
    machine.facts()->version.wServicePackMajor = 1;
    machine.facts()->version.wServicePackMinor = 1;
    machine.facts()->processorArchitecture = winapi::PROCESSOR_ARCHITECTURE_ARM64;
    sys_info::OsProductName name;
    EXPECT_EQ(sys_info::GetOSProductNameEx(name), sOk);
    EXPECT_EQ(name.version, u"10");
    // The edition is what remains of ProductName after Windows 10, not the raw EditionID.
    EXPECT_EQ(name.edition, u"Enterprise multi-session");
    EXPECT_EQ(name.platform, u"arm64");
    EXPECT_EQ(name.servicePack, u"Service Pack 1.1");
}

TEST_F(PlatformTest, CachesOsInfoAfterTheFirstSuccess) {
    machine.registry().SetNumber(u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion", u"UBR", 5247);
    // The first query fails and must not be stored, otherwise the second call would return the
    // same error.
    machine.Fail("IsWow64Process2", {.error = winapi::ERROR_ACCESS_DENIED});
    sys_info::OsInfo info;
    EXPECT_EQ(sys_info::GetOsInfo(info), eAccessDenied);
    EXPECT_EQ(sys_info::GetOsInfo(info), sOk);
    EXPECT_EQ(info.build, 19045);
    EXPECT_EQ(info.updateBuildRevision, 5247);
    EXPECT_EQ(info.architecture, sys_info::kX64);
    EXPECT_EQ(info.isServer, 0);
    EXPECT_EQ(info.productType, 48);
    // The processor changes after the success, but the stored answer still says x64.
    machine.facts()->processorArchitecture = winapi::PROCESSOR_ARCHITECTURE_INTEL;
    EXPECT_EQ(sys_info::GetOsInfo(info), sOk);
    EXPECT_EQ(info.architecture, sys_info::kX64);
}

TEST_F(PlatformTest, FindsTheArchitectureOnOlderSystems) {
    // Takes away one source after the other. Without IsWow64Process2 the native system information
    // still gives x64.
    machine.modules().RemoveExport(u"kernel32.dll", "IsWow64Process2");
    std::uint32_t architecture = 0;
    EXPECT_EQ(sys_info::GetNativeArchitecture(architecture), sOk);
    EXPECT_EQ(architecture, sys_info::kX64);
    machine.modules().RemoveExport(u"kernel32.dll", "GetNativeSystemInfo");
    EXPECT_EQ(sys_info::GetNativeArchitecture(architecture), sOk);
    // With both exports gone, what is left describes the processor as a 32-bit process sees it,
    // hence x86.
    EXPECT_EQ(architecture, sys_info::kX86);
}

// Knows two locales: de, and one answer for anything else, which stands for fr-CH-acme in the
// test.
class FakeConverter final : public Implements<ICultureConverter> {
public:
    result_t FromHuxFormat(std::string_view locale, Culture& culture) override {
        // Leaves the culture as the caller passed it. GetLanguageIsoName turns it into de only if
        // its language is 8.
        if (locale == "de") return sOk;
        culture = {.language = 1, .region = "CH", .rebranding = "acme"};
        return sOk;
    }
    result_t GetLanguageIsoName(std::uint32_t language, string8_t& name) override {
        name = language == 8 ? "de" : "fr";
        return sOk;
    }
};

TEST(LocaleTest, ReturnsTheLocaleOfTheProduct) {
    const auto locator = Make<tuva::testing::Locator>();
    // The braces matter: with parentheses the statement would declare a pointer named locator
    // instead of building a provider.
    EXPECT_THROW(LocaleProvider{*locator}, CheckFailedException);
    const auto host = Make<FakeEnvironment>();
    locator->Add<IEnvironment>(host);
    locator->Add<ICultureConverter>(Make<FakeConverter>());
    // The provider asks the host at each GetLocale call, so the values changed below take effect
    // without a new provider.
    const LocaleProvider provider(*locator);

    LocalePair locale;
    // The fake returns the unknown reference unchanged, which counts as not found; a variable that
    // is set but empty is a different error.
    EXPECT_EQ(provider.GetLocale(locale), eNotFound);
    host->values[u"%Localization%"] = u"";
    EXPECT_EQ(provider.GetLocale(locale), eUnexpected);
    host->values[u"%Localization%"] = u"de";
    EXPECT_EQ(provider.GetLocale(locale), sOk);
    EXPECT_EQ(locale, (LocalePair{"de", ""}));
    host->values[u"%Localization%"] = u"fr-CH-acme";
    EXPECT_EQ(provider.GetLocale(locale), sOk);
    EXPECT_EQ(LocalePairToText(locale, true), u"fr-CH-acme");
    // The flag decides whether the rebranding part is added; language and region stay in both
    // forms.
    EXPECT_EQ(LocalePairToText(locale, false), u"fr-CH");
    // A provider built without a locator reports its state by a result code, while one built with
    // an empty locator throws.
    EXPECT_EQ(LocaleProvider().GetLocale(locale), eNotInitialized);
}

}  // namespace
}  // namespace tuva
