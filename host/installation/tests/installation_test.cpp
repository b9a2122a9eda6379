// Tests the installation with the running product.
#include "host/process/installation.h"

#include <cstdlib>

#include "bl/product/machine_id.h"
#include "bl/vpn/updatable_base.h"
#include "bl/vpn_features/product_info_provider.h"
#include "host/framework/store.h"
#include "host/framework/system_services.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/handle.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using namespace testing;
using tuva::sOk;

const std::u16string kFile = PathIn(kDataRoot, u"Bases\\vesp.xms");

struct InstallationTest : ProductTest {
    std::string Quoted(std::u16string_view path) {
        return "'" + machine.files().NativePath(path).string() + "'";
    }

    // Converts the text with an external program, which shares no code with the product.
    std::string Filtered(std::string_view text, const std::string& command) {
        machine.files().Write(u"C:\\in", text);
        EXPECT_EQ(std::system((command + " <" + Quoted(u"C:\\in") + " >" + Quoted(u"C:\\out")).c_str()), 0);
        return machine.files().Read(u"C:\\out");
    }
    std::string FileWith(const std::string& name) {
        return Filtered("<vesp><vpn_services><item><host>" + name +
                            "</host><ips>192.0.2.7</ips></item></vpn_services></vesp>",
                        "gzip");
    }
    std::string IdWith(std::string_view more) {
        tuva::string16_t machineId;
        tuva::Check(Get<product_platform::IMachineId>()->GetMachineId(machineId));
        std::string id =
            Filtered(tuva::text::Utf16ToUtf8(machineId).append(more),
                     "openssl dgst -md5 -r -hmac " + machine.accounts().DomainSid() + " /dev/stdin")
                .substr(0, 32);
        for (char& digit : id) digit = static_cast<char>(std::toupper(digit));
        for (const int at : {20, 16, 12, 8}) id.insert(at, "-");
        return id;
    }
    std::ptrdiff_t Cleanings() {
        return std::ranges::count_if(machine.processes().Launches(), [](const winapi::Program& program) {
            return program.path == PathIn(kProductFolder, u"x64\\netcfg.exe") &&
                   program.commandLine == u"deinstall-duplicated vxtap";
        });
    }
};

TEST_F(InstallationTest, ReadsHostsFromTheDataFileAndCleansAdaptersOncePerBoot) {
    Start();
    const std::string start = "Installation ID: " + IdWith("") +
                              "\nDiscovery: https://discovery.norvane.example\n"
                              "Known problems: https://norvane.example/known-problems\n";
    EXPECT_THAT(Run("vpn"), EndsWith(start + "Host discovery.norvane.example: 192.0.2.11 192.0.2.12\n"
                                             "Host vpn.norvane.example: 192.0.2.21\n"));
    EXPECT_EQ(Cleanings(), 1);

    const std::string file = FileWith("mine.example");
    machine.files().Write(kFile, file);
    Restart();
    EXPECT_THAT(Run("vpn"), EndsWith(start + "Host mine.example: 192.0.2.7\n"));
    EXPECT_EQ(Cleanings(), 1);

    machine.files().Write(kFile, file.substr(0, file.size() / 2));
    Run("clock +1m");
    Run("reboot");
    Stop();
    machine.Reboot();
    machine.accounts().LogOn(u"User", 1);
    Start();
    EXPECT_THAT(Run("vpn"),
                EndsWith(start + "Host discovery.norvane.example: 192.0.2.10\n"
                                 "Host vpn.norvane.example: 192.0.2.10\n"
                                 "Host status.zeph.norvane.example: 192.0.2.31 192.0.2.32 192.0.2.33\n"));
    EXPECT_EQ(Cleanings(), 2);
}

TEST_F(InstallationTest, ReportsProductInformationAndOtherApplications) {
    Start();
    EXPECT_EQ(Run("apps"), "No other applications are running.\n");
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(Run("apps add \"C:\\Program Files\\Other\\x.exe\""),
                    StartsWith("The program is running as process"));
    Run("apps add C:\\Windows\\System32\\y.exe");
    EXPECT_EQ(Run("apps"), "C:\\Program Files\\Other\\x.exe\nC:\\Windows\\System32\\y.exe (system)\n");
    EXPECT_THAT(Run("apps add x.exe"), HasSubstr("expected a full path"));

    tuva::string16_t version, expanded, id;
    EXPECT_EQ(Get<vesp::IVespProductInfoProvider>()->GetProductVersion(version), sOk);
    EXPECT_EQ(Get<vesp::IVespEnvironment>()->ExpandEnvironmentVars(u"v%ProductVersion%", expanded), sOk);
    EXPECT_EQ(version, u"21.26.1.404");
    EXPECT_EQ(expanded, u"v" + version);
    vesp::VpnServiceInfo customer;
    EXPECT_EQ(Get<vesp::IVpnServiceInfoProvider>()->GetVpnServiceInfo(customer), sOk);
    EXPECT_THAT(customer, FieldsAre("en", "US"));

    host().environment->Set(u"UseAdditionalParametersForInstallationId", u"1");
    host().systemInfo->SetAdditionalSystemId(u"more");
    EXPECT_EQ(Get<vesp::IVespProductInfoProvider>()->GetInstallationId(id), sOk);
    EXPECT_EQ(std::string(tuva::text::Utf16ToUtf8(id)), IdWith("more"));
}

TEST_F(InstallationTest, ProtectsTheDataFolderFromUsers) {
    Start();
    Run("password set anna secret");
    Run("proxy corp.example:8080");
    const auto asUser = [&](std::u16string_view path, winapi::DWORD access, winapi::DWORD disposition) {
        bool opened = false;
        machine.accounts().RunAs(u"User", [&] {
            opened = bool(tuva::windows::Handle(
                winapi::CreateFileW(std::u16string(path).c_str(), access, 7, nullptr, disposition, 0, {})));
        });
        return opened;
    };
    for (const char16_t* planted : {u"x", u"Bases\\x", u"Data\\upgrade.dat", u"Data\\Updater\\replaced.dat",
                                    u"Data\\Storage\\x", u"Data\\ipm\\x"})
        EXPECT_FALSE(asUser(PathIn(kDataRoot, planted), winapi::GENERIC_READ, winapi::OPEN_ALWAYS));

    const std::filesystem::path root = machine.files().NativePath(u"C:\\");
    int files = 0;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(machine.files().NativePath(kDataRoot))) {
        std::u16string path = u"C:\\" + entry.path().lexically_relative(root).u16string();
        std::ranges::replace(path, u'/', u'\\');
        if (!entry.is_regular_file()) continue;
        const bool isForUsers =
            !path.starts_with(kDataFolder) || path.starts_with(PathIn(kDataFolder, u"ipm"));
        EXPECT_EQ(asUser(path, winapi::GENERIC_READ, winapi::OPEN_EXISTING), isForUsers) << entry.path();
        EXPECT_FALSE(asUser(path, winapi::GENERIC_WRITE, winapi::OPEN_EXISTING)) << entry.path();
        EXPECT_FALSE(asUser(path, winapi::DELETE, winapi::OPEN_EXISTING)) << entry.path();
        ++files;
    }
    EXPECT_GT(files, 5);
}

TEST_F(InstallationTest, IgnoresDataThatAUserCreatedBeforeTheFirstStart) {
    const std::u16string updater = PathIn(kDataFolder, u"Updater"),
                         planted = PathIn(kProductFolder, u"x.dll");
    machine.accounts().RunAs(
        u"User", [&] { EXPECT_EQ(tuva::filesystem::CreateDirectories(PathIn(updater, u"Replaced")), sOk); });
    machine.files().Write(PathIn(updater, u"Replaced\\x"), "");
    const tuva::string16_t list(PathIn(updater, u"replaced.dat"));
    EXPECT_EQ(SaveStore(list, "pending\tBases\t" + std::string(tuva::text::Utf16ToUtf8(planted)) + "\tx\n"),
              sOk);
    EXPECT_TRUE(ForgetStores(list));  // users can't register stores in the registry
    Start();
    EXPECT_FALSE(machine.files().Exists(planted));

    // Existing settings are kept even if a user owns the folder.
    Run("locale de");
    machine.files().SetSecurity(kCompanyDataRoot, {.owner = "S-1-5-21-1-1-1-1001"});
    Restart();
    EXPECT_THAT(Run("locale"), HasSubstr("language is de"));
}

TEST_F(InstallationTest, IgnoresARegistrationThatAUserCreatedBeforeTheFirstStart) {
    machine.files().MakeFolder(kCompanyDataRoot);  // by another product of the vendor
    const std::u16string folder = PathIn(kCompanyDataRoot, u"Tolk");
    machine.accounts().RunAs(u"User", [&] { EXPECT_EQ(tuva::filesystem::CreateDirectories(folder), sOk); });
    const tuva::string16_t file(PathIn(folder, u"tolk_agent.bin"));
    EXPECT_EQ(SaveStore(file, R"({"login":"eve","userId":"6F1D2C3B-8A47-4E59-9B60-71C2D3E4F5A6",)"
                              R"("ownerId":"eve","anonymous":false})"),
              sOk);
    EXPECT_TRUE(ForgetStores(file));
    Start();
    EXPECT_THAT(Run("portal"), HasSubstr("not signed in"));
}

TEST_F(InstallationTest, UpdatesHostsOnlyWithTheLicenseAgreement) {
    Start();
    tuva::InterfacePtr<vesp::IVpnServicesData> data;
    ASSERT_EQ(Get<vesp::IUpdatableBase>()->GetVpnServicesData(data), sOk);
    const auto firstHost = [&] {
        tuva::vector_t<tuva::VpnServiceHost> hosts;
        EXPECT_EQ(data->GetVpnServices(hosts), sOk);
        return hosts.at(0).host;
    };
    const auto publish = [&](const std::string& file) {
        machine.files().Write(u"C:\\vesp.xms", file);
        Run("publish VESP \"" + machine.files().NativePath(u"C:\\vesp.xms").string() + "\"");
    };
    publish(FileWith("new.example"));
    Run("task Updater start");
    EXPECT_EQ(firstHost(), "new.example");

    publish("cut");
    Run("task Updater start");
    EXPECT_EQ(machine.files().Read(kFile), "cut");
    EXPECT_EQ(firstHost(), "new.example");

    publish(FileWith("newer.example"));
    Run("eula revoke");
    EXPECT_EQ(Run("task Updater start"), "task: the license agreement isn't accepted\n");
    Run("eula accept");
    Run("task Updater off");
    EXPECT_EQ(Run("task Updater start"), "task: the task is turned off\n");
    EXPECT_EQ(firstHost(), "new.example");
}

}  // namespace
}  // namespace host
