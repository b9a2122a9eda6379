#include <future>

#include "bl/product_update/task.h"
#include "host/framework/data_protector.h"
#include "setup_test.h"
#include "tuva/host/driver_installer.h"
#include "tuva/host/proxy.h"
#include "tuva/host/self_defence.h"
#include "winapi/sync.h"

namespace bl::product_update {
namespace {

using testing::ElementsAre;

std::string Numbers(std::initializer_list<std::uint32_t> numbers) {
    return std::string(reinterpret_cast<const char*>(numbers.begin()), 4 * numbers.size());
}
std::string Wide(std::u16string_view text) {
    return Numbers({static_cast<std::uint32_t>(text.size())})
        .append(reinterpret_cast<const char*>(text.data()), 2 * text.size());
}

struct Detector final : tuva::Implements<network_services::IProxyDetector> {
    explicit Detector(tuva::IDataProtector& protector) {
        server.proxyAuth.encryptedUserName = tuva::Protect(protector, u"anna");
        server.proxyAuth.encryptedPassword = tuva::Protect(protector, u"secret");
    }
    result_t GetProxies(std::u16string_view target, network_services::ProxyType, std::uint32_t,
                        tuva::vector_t<network_services::ProxyServer>& servers) override {
        targets.emplace_back(target);
        if (targets.size() % 2 == 0) servers = {server};
        return sOk;
    }
    result_t StoreSucceedProxyAuth(const network_services::ProxyTarget&,
                                   const network_services::ProxyServer&) override {
        return sOk;
    }
    network_services::ProxyServer server;
    std::vector<string16_t> targets;
};

// Records events, and runs `then` at the next one.
struct Sink final : ISetupEventsSink {
    void OnSetupDownloaded() override { Hear("setup"); }
    result_t OnDownloadEvent(std::uint32_t status, std::uint32_t, const SetupInfo& info) override {
        last = info;
        return Hear("download " + std::to_string(static_cast<std::int32_t>(status))), sOk;
    }
    void OnInstallationStartFailed(result_t result) override {
        Hear("failed " + std::string(tuva::GetResultCodeText(result)));
    }
    void OnInstallationStarted(std::uint32_t process) override { Hear(process ? "started" : "nothing"); }
    void OnInstallationLogs(const tuva::vector_t<string16_t>& paths) override {
        Hear("logs " + std::to_string(paths.size()));
    }
    void OnInteractiveSetupStarted(std::uint32_t) override { Hear("window"); }

    void Hear(const std::string& what) {
        heard.push_back(what);
        if (then) std::exchange(then, nullptr)();
    }
    std::vector<std::string> heard;
    SetupInfo last;
    std::function<void()> then;
};

struct ConversationTest : SetupTest {
    result_t Fetch(ISetupProcessWrapper& wrapper, bool present = false) {
        return wrapper.DownloadVerInfo(u"https://a.example/setup", present, status, errorCode, true);
    }
};

TEST_F(ConversationTest, SendsTheProxyLoginAtMostThreeTimes) {
    const auto protector = tuva::Make<host::DataProtector>();
    const auto detector = tuva::Make<Detector>(*protector);
    Put<tuva::IDataProtector>(protector);
    Put<network_services::IProxyDetector>(detector);
    int requests = 0, logins = 0;
    Play([&](Client& setup) {
        for (std::string message; !(message = setup.Receive()).empty();) {
            if (message[0] == 6) logins += message.substr(4) == Wide(u"anna") + Wide(u"secret");
            if (message[0] != 1) continue;
            ++requests;
            setup.Send(3), setup.Send(99, "?");
            setup.Send(8, Wide(u"a") + Wide(u"b") + Numbers({requests == 1 ? 0u : 7u}));
            setup.Send(4, Numbers({6, 407}));
        }
    });
    const auto wrapper = MakeWrapper();
    EXPECT_EQ(Fetch(*wrapper), sOk);
    EXPECT_EQ(status, kDownloadFailed);
    EXPECT_EQ(errorCode, 407u);
    EXPECT_EQ(requests, 4);
    EXPECT_EQ(logins, 3);
    EXPECT_EQ(detector->targets[0], u"https://a.example/setup");
    SetupInfo info;
    wrapper->GetSetupInfo(info);
    EXPECT_EQ(info.distrPath, kProgram);
    EXPECT_EQ(info.distrSize, kSetup.size());
    EXPECT_EQ(info.primaryItems.size(), 1u);
    EXPECT_EQ(info.secondaryItems.size(), 3u);
    wrapper->Stop();
    Settle();
    EXPECT_THAT(Traces(), testing::Not(testing::HasSubstr("secret")));
}

TEST_F(ConversationTest, ConvertsSetupAnswersToDownloadStatuses) {
    const struct {
        std::string bytes;
        std::uint32_t status;
    } cases[] = {
        {Numbers({12, 4, 0, 5}), kDownloaded},
        {Numbers({12, 4, 5, 5}), kBadSignature},
        {Numbers({12, 4, 4, 5}), kDistributiveNotFound},
        {Numbers({12, 4, 2, 5}), kNoDownloadStatus},
        {Numbers({12, 4}), kNoDownloadStatus},                // truncated
        {Numbers({0xFFFFFFFF, 4, 0, 5}), kNoDownloadStatus},  // too long
        {Numbers({0}), kNoDownloadStatus},                    // without an ID
        {Numbers({12, 8, 0x80000000, 0}), kNoDownloadStatus},
    };
    for (const auto& [bytes, expected] : cases) {
        Play([bytes](Client& setup) {
            setup.Await(ItemRequestMsg::kId);
            setup.SendRaw(bytes);
        });
        const auto wrapper = MakeWrapper();
        std::ignore = Fetch(*wrapper);
        EXPECT_EQ(status, expected);
    }
}

TEST_F(ConversationTest, ReportsTheSizeOfNewAndReusedSetups) {
    Play([](Client& setup) {
        setup.Await(ItemRequestMsg::kId);
        setup.Send(4, Numbers({0, 0}));
    });
    for (const bool present : {false, true}) {
        const auto wrapper = MakeWrapper();
        EXPECT_EQ(Fetch(*wrapper, present), sOk);
        SetupInfo info;
        wrapper->GetSetupInfo(info);
        EXPECT_EQ(info.distrSize, kSetup.size());
    }
}

TEST_F(ConversationTest, StartsOnlySignedSetups) {
    Play([](Client& setup) {
        setup.Await(ItemRequestMsg::kId);
        setup.Send(4, Numbers({0, 0}));
    });
    const auto wrapper = MakeWrapper();
    machine.files().Write(kProgram, "something else");
    EXPECT_EQ(Fetch(*wrapper, true), sOk);  // treats the invalid setup as a partial download
    EXPECT_EQ(status, kBadSignature);
    EXPECT_EQ(Fetch(*wrapper, true), sOk);
    EXPECT_EQ(status, kDownloaded);
    EXPECT_EQ(CountStarts(), 1u);

    Play([](Client&) {});
    std::uint32_t process = 7;
    machine.files().Write(kProgram, winapi::MakeImageFile({}));
    EXPECT_EQ(wrapper->StartInstallation(u"", process, false), tuva::eInvalidSignature);
    EXPECT_EQ(process, 0u);
    EXPECT_EQ(CountStarts(), 1u);

    // The setup can't change between the check and the start.
    machine.files().Write(kProgram, kSetup);
    winapi::HANDLE writer{};
    machine.Before("CreateProcessW", [&] {
        writer =
            winapi::CreateFileW(kProgram, winapi::GENERIC_WRITE, 7, nullptr, winapi::OPEN_EXISTING, 0, {});
    });
    std::ignore = wrapper->StartInstallation(u"", process, false);
    EXPECT_EQ(writer, winapi::INVALID_HANDLE_VALUE);
    EXPECT_EQ(CountStarts(), 2u);
}

TEST_F(ConversationTest, RemovesForeignFilesBeforeStartingTheSetup) {
    constexpr char16_t kPlanted[] = u"C:\\Windows\\Temp\\Setup\\version.dll";
    Play([&](Client& setup) {
        EXPECT_FALSE(machine.files().Exists(kPlanted));
        setup.Await(ItemRequestMsg::kId);
        setup.Send(4, Numbers({0, 0}));
    });
    for (const bool present : {false, true}) {
        std::filesystem::remove_all(machine.files().NativePath(kFolder));
        machine.files().Write(kPlanted, "MZ");
        machine.files().Write(kProgram, kSetup);
        EXPECT_EQ(Fetch(*MakeWrapper(), present), sOk);
        EXPECT_EQ(status, kDownloaded);
    }
    EXPECT_EQ(web->requests, 2);
    EXPECT_EQ(CountStarts(), 2u);
}

TEST_F(ConversationTest, FailsWhenTheSetupDiesOrAnotherProcessConnects) {
    machine.files().Write(kProgram, kSetup);
    machine.processes().AddProgram(kProgram, [](const winapi::Program&) { return 1; });
    EXPECT_TRUE(Failed(Fetch(*MakeWrapper(), true)));

    // The first client is refused, and then the setup can connect.
    std::atomic<bool> refused = false;
    machine.processes().AddProgram(kProgram, [&](const winapi::Program& program) {
        while (!refused) std::this_thread::yield();
        Client setup(program);
        setup.Await(ItemRequestMsg::kId);
        setup.Send(4, Numbers({0, 0}));
        return 0;
    });
    const auto wrapper = MakeWrapper();
    std::thread stranger([&, before = CountStarts()] {
        while (CountStarts() == before) std::this_thread::yield();
        Client(machine.processes().Launches().back()).Receive();
    });
    EXPECT_EQ(Fetch(*wrapper, true), tuva::eProhibited);
    stranger.join();
    refused = true;
    EXPECT_EQ(Fetch(*wrapper, true), sOk);
    EXPECT_EQ(status, kDownloaded);
}

struct Defence final : tuva::Implements<tuva::ISelfDefenceControl> {
    result_t RegisterInvisibleProcess(std::uint32_t) override { return sOk; }
    result_t RegisterProtectedProcess(std::uint32_t id) override { return process = id, tuva::eAccessDenied; }
    result_t IsActive() override { return sOk; }
    result_t IsFileProtected(std::u16string_view) override { return sOk; }
    result_t FollowSettings(const bool&, bool&) override { return sOk; }
    std::uint32_t process = 0;
};

TEST_F(ConversationTest, TerminatesASetupThatCannotBeProtected) {
    const auto defence = tuva::Make<Defence>();
    Put<tuva::ISelfDefenceControl>(defence);
    machine.files().Write(kProgram, kSetup);
    bool ran = false;
    Play([&](Client&) { ran = true; });
    EXPECT_EQ(Fetch(*MakeWrapper(), true), tuva::eAccessDenied);
    EXPECT_FALSE(machine.processes().Find(defence->process));
    EXPECT_FALSE(ran);
}

struct Drivers final : tuva::Implements<tuva::IDriverInstaller> {
    result_t InstallDrivers() override { return ++installations, sOk; }
    result_t NotifySetupEnded() override { return sOk; }
    std::atomic<int> installations = 0;
};

std::u16string TakeText(std::string& fields) {
    std::uint32_t size;
    std::memcpy(&size, fields.data(), 4);
    std::u16string text(size, u'\0');
    std::memcpy(text.data(), fields.data() + 4, 2 * size);
    fields.erase(0, 4 + 2 * size);
    return text;
}

TEST_F(ConversationTest, InstallsDriversWhenTheSetupRequestsThem) {
    const auto drivers = tuva::Make<Drivers>();
    Put<tuva::IDriverInstaller>(drivers);
    machine.files().Write(kProgram, kSetup);
    Play([&](Client& setup) {
        std::string names = setup.Await(InstallationEventsMsg::kId);
        const auto open = [](const std::u16string& name) {
            return tuva::windows::Handle(
                winapi::OpenEventW(winapi::EVENT_ALL_ACCESS, winapi::FALSE, name.c_str()));
        };
        const auto request = open(TakeText(names)), started = open(TakeText(names));
        setup.Send(12, std::string(1, '\0'));
        winapi::SetEvent(request.get());
        winapi::WaitForSingleObject(started.get(), winapi::INFINITE);
        setup.Send(14, Wide(u"a.log") + Wide(u""));
        setup.Send(13, std::string(1, '\1'));
    });
    Sink sink;
    std::uint32_t process = 0;
    EXPECT_EQ(MakeWrapper(&sink)->StartInstallation(u"-s", process, false), sOk);
    EXPECT_NE(process, 0u);
    EXPECT_EQ(drivers->installations, 1);
    EXPECT_THAT(sink.heard, ElementsAre("logs 1"));
}

TEST_F(ConversationTest, EndsEveryWaitWhenStoppedOrCanceled) {
    enum Wait { Download, Connection, Reading, DriversToo };
    const std::vector<std::string> handles = machine.OpenHandles();
    for (const Wait wait : {Download, Connection, Reading, DriversToo}) {
        for (const bool forGood : {true, false}) {
            SCOPED_TRACE(wait);
            std::atomic<bool> waits = false;
            web->hold = wait == Download;
            web->requests = 0;
            if (wait == Download) {
                machine.files().Write(kProgram, "");
            } else {
                machine.files().Write(kProgram, kSetup);
            }
            const tuva::windows::Handle over(winapi::CreateEventW(nullptr, true, false, nullptr));
            machine.processes().AddProgram(kProgram, [&, event = over.get()](const winapi::Program& program) {
                if (wait == Connection)
                    return waits = true, winapi::WaitForSingleObject(event, winapi::INFINITE);
                Client setup(program);
                setup.Await(wait == DriversToo ? InstallationEventsMsg::kId : ItemRequestMsg::kId);
                if (wait == DriversToo)
                    for (int i = 0; i < 2; ++i) setup.Send(12, std::string(1, '\0'));
                waits = true;
                setup.Receive();
                return 0u;
            });
            const auto wrapper = MakeWrapper();
            std::thread other([&] {
                if (wait == Download) web->AwaitRequest();
                while (wait != Download && !waits) std::this_thread::yield();
                forGood ? wrapper->Stop() : wrapper->CancelDownloading();
            });
            std::uint32_t process = 0;
            if (wait == DriversToo) {
                EXPECT_TRUE(Failed(wrapper->StartInstallation(u"", process, false)));
            } else {
                std::ignore = Fetch(*wrapper, wait != Download);
                EXPECT_EQ(status, kNoDownloadStatus);
            }
            other.join();
            EXPECT_TRUE(Failed(wrapper->StartInstallation(u"", process, false)));
            winapi::SetEvent(over.get());
        }
    }
    while (machine.OpenHandles() != handles) std::this_thread::yield();  // the programs end by themselves
}

// --- ProductUpdateTask

struct TaskTest : ConversationTest {
    std::shared_ptr<ProductUpdateTask> MakeTask() {
        auto task = std::make_shared<ProductUpdateTask>(sink, *locator, tracer);
        task->EnsureSetupProcessWrapper();
        return task;
    }
    std::vector<std::string> Heard() {
        Settle();
        return std::exchange(sink->heard, {});
    }
    const std::shared_ptr<Sink> sink = std::make_shared<Sink>();
};

TEST_F(TaskTest, ReportsOneResultPerDownload) {
    Play([](Client& setup) {
        while (!setup.Await(ItemRequestMsg::kId).empty()) setup.Send(4, Numbers({0, 0}));
    });
    auto task = MakeTask();
    for (const bool present : {false, true})
        std::ignore = task->PostDownloadVerInfoOrDistr(u"https://a.example/setup", present, false);
    EXPECT_THAT(Heard(), ElementsAre("setup", "download 0", "download 0"));
    task->CancelDownloading();
    std::ignore = task->PostDownloadVerInfoOrDistr(u"https://a.example/setup", false, false);
    EXPECT_THAT(Heard(), ElementsAre());

    task->EnsureSetupProcessWrapper();
    std::ignore = task->PostDownloadVerInfoOrDistr(u"", false, false);
    EXPECT_THAT(Heard(), ElementsAre("download -1"));
    sink->then = [] { throw std::bad_alloc(); };
    std::ignore = task->PostDownloadVerInfoOrDistr(u"https://a.example/setup", false, false);
    EXPECT_THAT(Heard(), ElementsAre("setup", "download -1"));
}

TEST_F(TaskTest, ReportsAStartOnlyWhenASetupProcessWasCreated) {
    auto task = MakeTask();
    const auto install = [&] {
        std::ignore = task->PostStartInstallation(false, u"7", false, true, u"");
        return Heard();
    };
    EXPECT_THAT(install(), ElementsAre("failed File not found"));
    machine.files().Write(kProgram, winapi::MakeImageFile({}));
    EXPECT_THAT(install(), ElementsAre("failed Invalid signature"));
    machine.files().Write(kProgram, kSetup);
    Play([](Client&) {});  // ends without an answer, so its result in the registry counts
    EXPECT_THAT(install(), ElementsAre("started"));
    EXPECT_EQ(machine.processes().Launches().back().commandLine,
              u"\"" + std::u16string(kProgram) +
                  u"\" -s -force -tfu_without_reboot /rSoftware\\NorvaneLab\\QMX21.26\\ProductUpdate "
                  u"/rSoftware\\NorvaneLab\\ProductUpdate_vesp /p\"INSTALLED_BY_TFU_CAMPAIGN_ID=7\"  ");
    task->Stop();
    EXPECT_THAT(install(), ElementsAre("failed Operation cancelled"));
}

TEST_F(TaskTest, AllowsDestructionInItsOwnCallback) {
    auto task = MakeTask();
    std::promise<void> posted;
    sink->then = [&] {
        posted.get_future().wait();
        task.reset();
    };
    std::ignore = task->PostStartInstallation(false, u"", false, false, u"");
    posted.set_value();
    EXPECT_EQ(Heard().size(), 1u);
    EXPECT_EQ(sink.use_count(), 1);
}

}  // namespace
}  // namespace bl::product_update
