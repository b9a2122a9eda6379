// Tests updates from servers, and the services for patches.
#include "pieces.h"
#include "testing/loopback_server.h"
#include "tuva/base64.h"
#include "tuva/host/installer_services.h"
#include "update_test.h"
#include "winapi/installer_patches.h"
#include "winapi/machine/clock.h"

namespace host::updater {
namespace {

using namespace std::chrono_literals;
using testing::Each;
using testing::ElementsAre;
using testing::StartsWith;
using vesp::LoopbackServer;

constexpr char kIndexPath[] = "/index/u1313g.xml";

struct WebUpdateTest : UpdateTest {
    WebUpdateTest() {
        TurnScheduleOff();
        machine.files().Write(Base(u"a"), "old");
        Offer(u"DOV21", {.name = u"a"}, content);
        file = "/" + std::string(
                         tuva::text::Utf16ToUtf8(LocationOf(ReadIndex(Read(kIndex)).components[0].files[0])));
        MakeSigner(kPublisherCertificate);
        Serve(ReadIndex(Read(kIndex)));
        Mirror(secure), Mirror(plain);
    }

    void Serve(const UpdateIndex& index) {
        machine.files().Write(kIndex, WriteIndex(index));
        machine.files().Write(kIndex + u".sig", SignatureOf(Read(kIndex), kPublisherCertificate));
    }

    void Mirror(LoopbackServer& server, std::size_t prefix = 0) {
        server.On("*", [this, prefix](const LoopbackServer::Request& request) {
            const auto path =
                kPublishedFolder + tuva::text::Cast<tuva::string16_t>(request.path.substr(prefix));
            return LoopbackServer::Reply{.status = machine.files().Exists(path) ? 200 : 404,
                                         .body = Read(path)};
        });
    }
    static std::vector<std::string> PathsAskedOf(const LoopbackServer& server) {
        std::vector<std::string> paths;
        for (const auto& request : server.requests()) paths.push_back(request.path);
        return paths;
    }
    // Starts a run. The server stops responding in the middle of the file.
    void StartHeldRun() {
        secure.On(file, {.length = content.size(), .stream = [this](std::uint64_t offset) {
                             if (offset != 0) secure.Hold();
                             return content.substr(offset, offset == 0 ? 1000 : content.npos);
                         }});
        console().Run("task Updater start");
        secure.AwaitHeld();
    }
    void ExpectNothingChanged() {
        EXPECT_EQ(Read(Base(u"a")), "old");
        EXPECT_EQ(CountFiles(kDownloads), 0);
    }

    const std::string content = std::string(300'000, 'n');
    std::string file;
    LoopbackServer secure{"https://updates.norvane.example"}, plain{"http://updates.norvane-labs.example"};
};

TEST_F(WebUpdateTest, PrefersTlsAndDownloadsOnlyChangedFiles) {
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), content);
    EXPECT_EQ(Update(), tuva::sOk);
    const std::string signature = kIndexPath + std::string(".sig");
    EXPECT_THAT(PathsAskedOf(secure), ElementsAre(kIndexPath, signature, file, kIndexPath, signature));
    EXPECT_THAT(PathsAskedOf(plain), ElementsAre());
    for (int number = 0; auto request : secure.requests())
        EXPECT_THAT(request.headers["x-update-client"],
                    testing::MatchesRegex("application=2126; request=" + std::to_string(number++ / 3) +
                                          "; installation=[-0-9A-F]{36}; build=21.26.1.404"));
}

TEST_F(WebUpdateTest, TriesTheNextSourceWhenAnIndexIsInvalid) {
    secure.On(kIndexPath, {.body = Read(kIndex) + " "});
    secure.On(kIndexPath + std::string(".sig"),
              LoopbackServer::Redirect("http://updates.norvane-labs.example/index/u1313g.xml.sig"));
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), content);
    EXPECT_EQ(PathsAskedOf(plain).back(), file);
    for (const auto& request : plain.requests()) EXPECT_FALSE(request.headers.contains("x-update-client"));
}

TEST_F(WebUpdateTest, TriesTheNextSourceWhenAFileIsInvalid) {
    secure.On(file, {.body = "damaged"});
    UpdateIndex index = ReadIndex(Read(kIndex));
    index.components.insert(index.components.begin(),
                            {u"VESP", {{.name = u"lost", .size = 1, .sha256 = std::string(64, '0')}}});
    Serve(index);
    EXPECT_EQ(Update(), tuva::eNotFound);
    EXPECT_EQ(Task().state, ost::TaskState::Failed);
    EXPECT_EQ(Read(Base(u"a")), content);
}

TEST_F(WebUpdateTest, KeepsNewerFilesWhenTheIndexIsOlder) {
    const UpdateIndex old = ReadIndex(Read(kIndex));
    UpdateIndex index = old;
    UpdateFile& newer = index.components[0].files[0];
    Sha256 hash;
    hash.Add("newer");
    newer.size = 5, newer.sha256 = hash.Finish();
    machine.files().Write(Published(u"files\\" + std::u16string(newer.sha256.begin(), newer.sha256.end())),
                          "newer");
    index.date = u"2026-01-05 09:00:01";
    Serve(index);
    EXPECT_EQ(Update(), tuva::sOk);

    Run("upgrade");
    Restart();
    secure.On("*", {.status = 503});
    for (const auto* date : {u"2026-01-05 09:00:00", u"tomorrow", u""}) {
        index = old, index.date = date;
        Serve(index);
        EXPECT_EQ(Run("task Updater start"),
                  "The offered updates are older than the last ones, so nothing changes.\n");
        EXPECT_EQ(Task().state, ost::TaskState::Completed);
        EXPECT_EQ(Read(Base(u"a")), "newer");
    }
}

TEST_F(WebUpdateTest, PrefersTheTasksSourcesAndUsesTheirProtocol) {
    LoopbackServer unused("https://unused.example"), endless("https://endless.example"),
        plainMirror("http://mirror.example"), mirror("https://mirror.example");
    endless.On("*", {.length = 1ull << 40, .stream = [](auto) { return std::string(65536, ' '); }});
    for (auto* const server : {&mirror, &plainMirror}) Mirror(*server, std::string_view("/sub").size());
    ChangeTask([](ost::UpdaterTaskSettings& task) {
        task.sources.clear();
        for (const auto* address : {u"unused.example", u"endless.example", u"http://mirror.example/"}) {
            auto& source = task.sources.emplace_back();
            source.protocol =
                task.sources.size() < 3 ? ost::UpdateProtocol::Plain : ost::UpdateProtocol::Secured;
            source.address = address;
            source.folder = u"sub";
            source.inUse = task.sources.size() > 1;
        }
    });
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(PathsAskedOf(mirror).back(), "/sub" + file);
    EXPECT_THAT((std::array{PathsAskedOf(unused), PathsAskedOf(secure), PathsAskedOf(plainMirror)}),
                Each(ElementsAre()));
    EXPECT_THAT(PathsAskedOf(endless), ElementsAre(std::string("/sub") + kIndexPath));

    Run("flag dovhux.bl.httpsUpdatesDisabledByVX 1");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(PathsAskedOf(plainMirror).size(), 2);
}

TEST_F(WebUpdateTest, RejectsAnIndexWithoutThePublishersSignature) {
    const std::string index = Read(kIndex), signature = Read(kIndex + u".sig");
    std::string changed = index;
    changed[changed.find("DOV21")] ^= 1;
    MakeSigner(u"C:\\twin.pem");
    MakeSigner(u"C:\\other.pem", "Other");
    const std::pair<std::string, std::string> cases[] = {{changed, signature},
                                                         {index, SignatureOf(index, u"C:\\twin.pem")},
                                                         {index, SignatureOf(index, u"C:\\other.pem")},
                                                         {index, signature.substr(0, 100)},
                                                         {index, ""}};
    for (const auto& [text, der] : cases) {
        machine.files().Write(kIndex, text);
        machine.files().Write(kIndex + u".sig", der);
        EXPECT_EQ(Update(), tuva::eInvalidSignature);
    }
    machine.files().Write(kIndex + u".sig", signature);
    std::filesystem::remove(machine.files().NativePath(kPublisherCertificate));
    EXPECT_EQ(Update(), tuva::eInvalidSignature);
    EXPECT_THAT(PathsAskedOf(secure), Each(StartsWith(kIndexPath)));
    ExpectNothingChanged();
}

TEST_F(WebUpdateTest, FailsTheRunWhenNoSourceHasAValidFile) {
    const std::pair<LoopbackServer::Reply, tuva::result_t> cases[] = {
        {{.body = "m" + content.substr(1)}, tuva::eInvalidSignature},
        {{.body = content.substr(1)}, tuva::eInvalidSignature},
        {{.length = 1ull << 40, .stream = [&](auto) { return content; }}, tuva::eFileIsTooBig},
        {{.length = content.size(), .stream = [](auto offset) { return offset ? "" : "n"; }},
         tuva::Result(0xA001001E)},
        {{.status = 404}, tuva::eNotFound},
    };
    for (const auto& [reply, result] : cases) {
        for (LoopbackServer* const server : {&secure, &plain}) server->On(file, reply);
        EXPECT_EQ(Update(), result);
        EXPECT_EQ(Task().state, ost::TaskState::Failed);
        ExpectNothingChanged();
    }
}

TEST_F(WebUpdateTest, CancelsTheDownloadWhenTheTaskStops) {
    Listen();
    StartHeldRun();
    Run("task Updater stop");
    EXPECT_EQ(Task().state, ost::TaskState::Stopped);
    EXPECT_THAT(Heard(), ElementsAre("started", "failed", "bad check", "Updater 6/0"));
    ExpectNothingChanged();
}

TEST_F(WebUpdateTest, CancelsTheDownloadWhenTheProductStops) {
    StartHeldRun();
    console().Stop();
    EXPECT_EQ(Task().state, ost::TaskState::Stopped);
    ExpectNothingChanged();
}

TEST_F(WebUpdateTest, ContinuesTheDownloadWhenTheClockJumps) {
    StartHeldRun();
    machine.clock().Advance(3h);
    secure.Release();
    Settle();
    EXPECT_EQ(Read(Base(u"a")), content);
}

TEST_F(WebUpdateTest, StopsWaitingForASilentServer) {
    plain.On("*", {.status = 503});  // otherwise the file would come from this server
    StartHeldRun();
    for (int minute = 0; minute < 1000 && !host().Settle(5ms); ++minute) machine.clock().Advance(1min);
    EXPECT_EQ(Task().result, Code(ost_tuva::TuvaResultToOstrelError(tuva::eOperationTimeout)));
    ExpectNothingChanged();
}

using InstallerServicesTest = UpdateTest;

TEST_F(InstallerServicesTest, AcceptsOnlyImagesSignedByThePublisher) {
    const std::string image = winapi::MakePatchPackage({std::u16string(200'000, u'r')}),
                      ours = SignImage(image);
    const auto verify = [&](const std::string& bytes) {
        machine.files().Write(u"C:\\a.msp", bytes);
        installer::SignatureResult found;
        const auto result =
            Get<installer::IFileSignatureVerifier>()->VerifySignatureByFilename(u"C:\\a.msp", {}, found);
        return std::tuple(Code(result), found.flags, std::string(tuva::text::Utf16ToUtf8(found.certificate)));
    };
    const auto signedBy = [&](const std::u16string& signer) {
        const std::string der = SignatureOf(image, signer);
        return image + "signature=" +
               std::string(tuva::text::EncodeBase64(std::vector<std::uint8_t>(der.begin(), der.end())));
    };
    using Found = std::tuple<std::uint32_t, std::uint32_t, std::string>;
    EXPECT_EQ(verify(ours), Found(0, 0, "Norvane Lab"));
    EXPECT_EQ(verify("N" + ours.substr(1)), Found(1, 0x40, "Norvane Lab"));
    for (const std::string& bytes : {image, std::string(), ours + "more=1\n"})
        EXPECT_EQ(verify(bytes), Found(1, 0x100, ""));
    for (const auto* line : {"signature=AAAA", "signature=?"})
        EXPECT_EQ(verify(image + line), Found(1, 0x140, ""));
    machine.Fail("ReadFile", {.error = 5, .call = 3, .about = "a.msp"});
    EXPECT_EQ(verify(ours), Found(Code(tuva::eAccessDenied), 0, ""));

    MakeSigner(kPublisherCertificate);
    EXPECT_EQ(verify(signedBy(kPublisherCertificate)), Found(0, 0, "Norvane Test"));
    EXPECT_EQ(verify(ours), Found(1, 0x140, "Norvane Lab"));
}

TEST_F(InstallerServicesTest, PostponesPatchesWhileTheInstallerIsBusy) {
    Run("publish patch 1");
    auto busy = winapi::KeepInstallerBusy();
    EXPECT_EQ(Update(), tuva::sOk);
    busy.reset();

    tuva::InterfacePtr<installer::IHeldInstallerLock> lock, second;
    ASSERT_EQ(Get<installer::IInstallerLock>()->AcquireLock(lock), tuva::sOk);
    Restart();
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(machine.Calls("MsiApplyPatchW"), 0);
    EXPECT_EQ(lock->Unlock(), tuva::sOk);
    ASSERT_EQ(Get<installer::IInstallerLock>()->AcquireLock(second), tuva::sOk);
    lock.reset();
    EXPECT_EQ(Get<installer::IInstallerLock>()->AcquireLock(lock), tuva::eOperationTimeout);
    second.reset();
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_THAT(Run("updates"), HasSubstr("1 is installed"));
}

}  // namespace
}  // namespace host::updater
