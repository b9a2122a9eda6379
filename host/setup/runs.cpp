/*
 * Builds signed setup files, and drives the product through downloading and installing one. A
 * fetch runs as a task on a pool with a single thread, while the console waits for it for a
 * limited time. If the result comes in time, the command reports it; if not, the task itself shows
 * a later failure through the console's voice. The two threads agree on this through a mutex and
 * two fields of the run. Before the host goes away, the run has to be stopped and waited for.
 */
#include "runs.h"

#include <fstream>

#include "bl/product_update/setup_process_wrapper.h"
#include "bl/product_update/startup_resources.h"
#include "host/console/console.h"
#include "host/framework/call.h"
#include "host/process/of_product.h"
#include "host/updater/publisher.h"
#include "setup_program.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"

namespace host::setup {
namespace {

using namespace bl::product_update;
using tuva::string16_t;

constexpr std::chrono::seconds kPatience{10};  // then the console takes commands again

std::string Narrow(std::u16string_view text) {
    return std::string(tuva::text::Utf16ToUtf8(text));
}

// Called only when the download has not succeeded, so success has no case. The default also covers
// a status that was never set.
std::string WordStatus(std::uint32_t status) {
    switch (status) {
        case kDownloadFailed:
            return "status 1: the download failed";
        case kDistributiveNotFound:
            return "status 2: there is no such file";
        case kBadSignature:
            return "status 3: the publisher has not signed it";
        default:
            return "no status: it was stopped, or the setup gave no answer";
    }
}

// Where a setup is told to leave its result.
constexpr char16_t kResultKey[] = u"Software\\NorvaneLab\\ProductUpdate_vesp";

// One setup, from its download to its end. The console hears of it as it goes.
class Run final : public ISetupEventsSink {
public:
    Run(Host& host, std::shared_ptr<Voice> voice)
        : voice_(std::move(voice)),
          wrapper_(OfProduct<ISetupProcessWrapper>(host)),
          resources_(OfProduct<IStartupResourcesExtractor>(host)) {
        // Registers this object for events once its members are ready, since an event may use
        // `voice_`.
        wrapper_->Init(this);
    }

    void Work(const string16_t& url, bool install) noexcept;
    // Called from another thread than the one in `Work`, to break off what the wrapper is doing
    // there.
    void Stop() { wrapper_->Stop(); }
    // What went wrong, or empty. Nothing when it goes on: then the console hears of it later.
    std::optional<std::string> Answer();

    // Most events are ignored, because `Fetch` and `Install` learn the outcome from the wrapper's
    // return values. The log paths are the exception.
    void OnSetupDownloaded() override {}
    tuva::result_t OnDownloadEvent(std::uint32_t, std::uint32_t, const SetupInfo&) override {
        return tuva::sOk;
    }
    void OnInstallationStartFailed(tuva::result_t) override {}
    void OnInstallationStarted(std::uint32_t) override {}
    void OnInstallationLogs(const tuva::vector_t<string16_t>& paths) override {
        for (const string16_t& path : paths) voice_->Show("Log: " + Narrow(path));
    }
    void OnInteractiveSetupStarted(std::uint32_t) override {}

private:
    void Fetch(const string16_t& url);
    void Install();

    const std::shared_ptr<Voice> voice_;
    const tuva::InterfacePtr<ISetupProcessWrapper> wrapper_;
    const tuva::InterfacePtr<IStartupResourcesExtractor> resources_;

    // Guards the two fields below, which the pool's thread and the console both use.
    std::mutex mutex_;
    // True once the console has asked and got no answer. `Work` must then show a failure itself.
    bool late_ = false;
    // Unset while the run goes on, an empty text after success, and otherwise the words of the
    // failure.
    std::optional<std::string> answer_;
};

void Run::Fetch(const string16_t& url) {
    std::uint32_t status = kNoDownloadStatus, errorCode = 0;
    // Fetches the version information first. The rest follows only if that ended in `kDownloaded`,
    // and then overwrites both `result` and `status`.
    tuva::result_t result = wrapper_->DownloadVerInfo(url, false, status, errorCode, false);
    if (status == kDownloaded) result = wrapper_->DownloadRemainingDistributive(status, errorCode, false);
    // A failed call is reported before the status is looked at. A call that succeeds can still
    // carry a bad status, which the next line puts into words.
    Require(result, "the setup was not fetched");
    Require(status == kDownloaded, WordStatus(status));

    SetupInfo info;
    wrapper_->GetSetupInfo(info);
    string16_t version, product;
    Require(resources_->GetStartupVersion(info.distrPath, version), "the setup has no version");
    Require(resources_->GetStartupString(info.distrPath, product), "the setup names no product");
    voice_->Show("Status 0: version " + Narrow(version) + " of " + Narrow(product) + ", " +
                 std::to_string(info.distrSize) + " bytes");
}

void Run::Install() {
    const std::u16string key = std::u16string(u"HKLM\\") + kResultKey;
    winapi::Registry& registry = winapi::Machine::Current().registry();
    // Deleting removes the result of an earlier setup, which could pass for this one's. The key
    // must then be created again, because the setup only opens it and skips a key that doesn't
    // exist.
    registry.Delete(key);
    registry.Create(key);
    std::uint32_t processId = 0;
    // The setup takes the text right after "/r" as a path below HKLM, so the key goes there
    // without a space and without "HKLM\". A process id other than 0 tells a setup that broke off
    // from one that never started.
    Require(wrapper_->StartInstallation(string16_t(u"-s -force /r") + kResultKey, processId, false),
            processId ? "the setup was started, and broke off" : "the setup did not start");
    const auto category = registry.GetNumber(key, u"ErrorCategory");
    Require(category.has_value(), "the setup left no result");
    Require(*category == 0, "the setup reports error category " + std::to_string(*category));
    voice_->Show("The setup has ended well. It replaces nothing on this machine.");
}

// Runs on the pool's thread, where nobody could catch an exception, so a failure is turned into
// words and kept.
void Run::Work(const string16_t& url, bool install) noexcept {
    std::string failure;
    try {
        Fetch(url);
        if (install) Install();
    } catch (const std::exception& error) {
        failure = PlainWords(error);
    }
    // One lock covers both the look at `late_` and the storing of the answer, so a failure is
    // neither lost nor told twice. If the console gives up after 10 s and the download fails at 12
    // s, the failure is shown here.
    const std::scoped_lock lock(mutex_);
    if (late_ && !failure.empty()) voice_->Show("setup: " + failure);
    answer_ = std::move(failure);
}

std::optional<std::string> Run::Answer() {
    const std::scoped_lock lock(mutex_);
    // Asking has a side effect: without an answer, it hands the reporting of a later failure over
    // to `Work`.
    late_ = !answer_;
    return answer_;
}

// The host's: one setup at a time.
class Runs {
public:
    explicit Runs(Host& host) { tuva::Check(host.pools->CreateThreadPool({.maximumThreads = 1}, pool_)); }

    std::shared_ptr<Run> Start(Console& console, const string16_t& url, bool install) {
        // An earlier run blocks a new one until it has an answer. The empty text of a success
        // counts as one, since the test is whether the optional holds a value.
        Require(!run_ || run_->Answer(), "a setup is under way");
        run_.reset();
        run_ = std::make_shared<Run>(console.host, console.voice);
        // The task holds its own reference, so the run stays alive while it works, whatever
        // happens to `run_`.
        const auto work = [run = run_, url, install] { run->Work(url, install); };
        tuva::Check(pool_->AddTask(tuva::Make<Call>(work).get()));
        return run_;
    }

    void End() {
        // Stopping comes first, or the wait below would last as long as the download. The run is
        // released only after its task has ended.
        if (run_) run_->Stop();
        tuva::Check(pool_->WaitForAllTasks());
        run_.reset();
    }

private:
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::shared_ptr<Run> run_;
};

constexpr std::string_view kKnownValues[] = {"name", kStatus, kProxy, kDrivers, kWizard, kResult, kDies};

}  // namespace

void MakeSetup(Console& console, Arguments arguments) {
    winapi::ImageFile image{.version = arguments[2], .values = {{kProductName, "Vesp"}}};
    for (const std::string& word : arguments.subspan(3)) {
        const std::size_t border = word.find('=');
        const std::string name = word.substr(0, border);
        Require(border != word.npos && std::ranges::count(kKnownValues, name),
                "\"" + word + "\" says nothing to a setup");
        // A setting may be empty, as in "status="; the setup program then takes its default, as if
        // the setting were absent.
        image.values[name == "name" ? kProductName : name] = word.substr(border + 1);
    }
    const std::string bytes = updater::SignImage(winapi::MakeImageFile(image));
    std::ofstream file(arguments[1], std::ios::binary | std::ios::trunc);
    file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // Has to precede the check, which would otherwise miss an error in writing the last buffered
    // bytes.
    file.close();
    Require(file.good(), arguments[1] + " can't be written");
    console.Say("The setup is in " + arguments[1] + ".");
}

void FetchSetup(Console& console, Arguments arguments) {
    string16_t url;
    Require(tuva::text::Utf8ToUtf16(arguments[1], url), "the URL is no text");
    // A further argument after the URL, whatever it says, asks for the installation as well.
    const auto run = console.host.Get<Runs>().Start(console, url, arguments.size() > 2);
    console.host.Settle(kPatience);
    const auto failure = run->Answer();
    // No answer within the waiting time isn't a failure. The run continues, and "setup" can't
    // start another until it ends.
    if (!failure) return console.Say("The setup goes on.");
    // An empty text means success, which the run has already announced itself.
    Require(failure->empty(), *failure);
}

void EndRuns(Host& host) {
    host.Get<Runs>().End();
}

}  // namespace host::setup
