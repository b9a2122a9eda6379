// Tests setups of new versions, from the download to the result.
#include <filesystem>
#include <fstream>

#include "bl/agreements/agreements_service.h"
#include "bl/product_update/task.h"
#include "host/framework/store.h"
#include "host/migration/self_defence.h"
#include "host/network/proxies.h"
#include "module_info.h"
#include "setup_program.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/sync.h"

namespace host::setup {
namespace {

using namespace bl::product_update;
using testing::ElementsAre;
using vesp::LoopbackServer;

const std::u16string kFolder = u"C:\\Windows\\Temp\\Setup\\";
const std::u16string kResultKey = u"HKLM\\Software\\NorvaneLab\\ProductUpdate_vesp";

// Records the outcome of each step of a task.
struct Sink final : ISetupEventsSink {
    void OnSetupDownloaded() override { Hear("setup"); }
    tuva::result_t OnDownloadEvent(std::uint32_t status, std::uint32_t, const SetupInfo&) override {
        return Hear("download " + std::to_string(status)), tuva::sOk;
    }
    void OnInstallationStartFailed(tuva::result_t result) override {
        Hear(std::string(tuva::GetResultCodeText(result)));
    }
    void OnInstallationStarted(std::uint32_t) override { Hear("installation"); }
    void OnInstallationLogs(const tuva::vector_t<tuva::string16_t>&) override { Hear("logs"); }
    void OnInteractiveSetupStarted(std::uint32_t process) override { Hear("window"), window = process; }

    void Hear(const std::string& what) { heard.push_back(what); }
    std::vector<std::string> heard;
    std::uint32_t window = 0;
};

struct SetupTest : ProductTest {
    SetupTest() { Start(); }
    ~SetupTest() override { task.reset(); }
    void TearDown() override {
        task.reset();
        ProductTest::TearDown();
    }

    // Returns the content of the file that "setup make" creates.
    std::string Make(const std::string& settings = {}) {
        const std::string path = testing::TempDir() + "setup-" + std::to_string(getpid());
        EXPECT_EQ(Run("setup make " + path + " 21.27.0.1 " + settings), "The setup is in " + path + ".\n");
        std::ifstream file(path, std::ios::binary);
        std::string bytes{std::istreambuf_iterator<char>(file), {}};
        std::filesystem::remove(path);
        return bytes;
    }
    void Offer(const std::string& setup) { site.On("/setup", {.body = setup}); }

    // Like the product, uses a new setup process for each download.
    std::vector<std::string> Download(std::u16string_view url = u"https://get.norvane.example/setup") {
        task->CancelDownloading();
        task->EnsureSetupProcessWrapper();
        EXPECT_EQ(task->PostDownloadVerInfoOrDistr(url, false, false), tuva::sOk);
        return Heard();
    }
    std::vector<std::string> Heard() {
        Settle();
        return std::exchange(sink->heard, {});
    }
    std::optional<winapi::DWORD> Reported(std::u16string_view name) {
        return machine.registry().GetNumber(kResultKey, name);
    }
    std::size_t CountStarts() {
        return std::ranges::count_if(machine.processes().Launches(), [](const winapi::Program& program) {
            return program.path.ends_with(kSetupProgram);
        });
    }

    const std::vector<std::string> kFetched{"setup", "download 0"}, kRefused{"download 3"};
    LoopbackServer site{"https://get.norvane.example"};
    const std::shared_ptr<Sink> sink = std::make_shared<Sink>();
    std::shared_ptr<ProductUpdateTask> task =
        std::make_shared<ProductUpdateTask>(sink, *host().locator, host().tracer);
};

TEST_F(SetupTest, DownloadsANewVersionOnceAndInstallsItsDrivers) {
    Offer(Make("drivers=yes result=10"));
    EXPECT_EQ(Download(), kFetched);
    EXPECT_EQ(Download(), kFetched);
    EXPECT_EQ(site.requests().size(), 1u);
    std::ignore = task->PostStartInstallation(true, u"{7}", false, false, u"-more");
    EXPECT_THAT(Heard(), ElementsAre("logs", "installation"));
    EXPECT_EQ(Reported(u"ErrorCategory"), 10u);
    EXPECT_EQ(Reported(u"WasSilent"), 1u);
    EXPECT_EQ(host().Get<migration::SelfDefence>().protectedProcesses().size(), 3u);

    // A setup that is replaced by an unsigned file isn't started.
    const std::size_t starts = CountStarts();
    task->CancelDownloading();
    task->EnsureSetupProcessWrapper();
    machine.files().Write(kFolder + kSetupProgram, "somebody else's");
    std::ignore = task->PostStartInstallation(false, u"", false, false, u"");
    EXPECT_THAT(Heard(), ElementsAre("Invalid signature"));
    EXPECT_EQ(CountStarts(), starts);
}

TEST_F(SetupTest, RunsOnlySetupsSignedByThePublisher) {
    EXPECT_THAT(Download(), ElementsAre("download 2"));  // the URL doesn't exist
    std::string changed = Make();
    changed[20] ^= 1;
    Offer(changed);
    EXPECT_EQ(Download(), kRefused);

    const std::string foreign = Make();
    for (const char16_t* const file :
         {u"C:\\Publisher\\key.dat", u"C:\\Program Files\\Product\\publisher.pem"})
        tuva::Check(DeleteStore(file));
    const std::string good = Make();  // signed by a new publisher with the same name
    Offer(foreign);
    EXPECT_EQ(Download(), kRefused);
    EXPECT_FALSE(machine.files().Exists(kFolder + kSetupProgram));
    EXPECT_EQ(CountStarts(), 0u);

    // Without `GetModuleInfoByPath`, the product uses the host's second check, with the same result.
    host().Get<ModuleInfo>().SetInitialized(false);
    EXPECT_EQ(Download(), kRefused);
    Offer(good);
    EXPECT_EQ(Download(), kFetched);
}

TEST_F(SetupTest, ResumesAnInterruptedDownload) {
    const std::string setup = Make("name=" + std::string(200'000, 'x'));
    site.On("/setup", [&](const LoopbackServer::Request& request) -> LoopbackServer::Reply {
        if (!request.headers.contains("range"))
            return {.length = setup.size(), .stream = [&](std::uint64_t offset) {
                        return offset == 0 ? setup.substr(0, 100'000) : std::string();
                    }};
        return {.body = setup};  // the server sends only the requested range
    });
    EXPECT_THAT(Download(), ElementsAre("download 1"));
    EXPECT_EQ(Download(), kFetched);
    EXPECT_EQ(site.requests().back().headers["range"], "bytes=100000-");
}

TEST_F(SetupTest, PassesTheProxyLoginToTheSetup) {
    LoopbackServer proxy("http://gate.example:8080");
    proxy.On("*", {.body = Make("proxy=ann:secret")});
    world.Get<Proxies>().DemandLogin({u"gate.example", 8080}, u"ann", u"secret");
    Run("proxy gate.example:8080");
    Run("proxy login ann secret");
    EXPECT_EQ(Run("answer ann secret save"), "The proxy accepts the login of ann.\n");
    EXPECT_EQ(Download(u"http://get.norvane.example/setup"), kFetched);
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("secret")));
}

TEST_F(SetupTest, ShowsTheNewVersionInTheUsersSession) {
    ASSERT_EQ(Get<bl::agreements::IAgreementsService>()->SetAgreementAccepted("Eula", true), tuva::sOk);
    Offer(Make("wizard=install"));
    Download();
    std::ignore = task->PostStartInteractive(false, u"-more");
    EXPECT_THAT(Heard(), ElementsAre("window"));
    const winapi::Program started = machine.processes().Launches().back();
    EXPECT_EQ(started.session, 1u);
    EXPECT_EQ(started.commandLine, u"\"" + kFolder + kSetupProgram +
                                       u"\"  -more /u -newverwelcome -noinst /len-US "
                                       u"/rSoftware\\NorvaneLab\\ProductUpdate_vesp");
    const tuva::windows::Handle window(winapi::OpenProcess(winapi::SYNCHRONIZE, winapi::FALSE, sink->window));
    if (window) winapi::WaitForSingleObject(window.get(), winapi::INFINITE);
    EXPECT_EQ(Reported(u"ErrorCode"), 0xE001003D);  // the user has chosen to install
    const std::string eula = "<Agreement id=\"Eula\"[^>]* isaccepted=\"true\"[^>]* path=\"[^\"]+eula.txt\"";
    EXPECT_THAT(machine.files().Read(kFolder + u"upgrade.cfg"), testing::ContainsRegex(eula));
}

}  // namespace
}  // namespace host::setup
