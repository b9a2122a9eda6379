// Fixture for sending reports, with fakes of the product's tool, the vendor's servers, and the caller.
#pragma once

#include <condition_variable>
#include <thread>

#include "bl/http/http_client.h"
#include "bl/product/machine_id.h"
#include "host/framework/documents.h"
#include "report_folders.h"
#include "reporting_fixture.h"
#include "tuva/host/url_environment.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"

namespace bl::error_reports {

extern const product_platform::LogicRegistryRecord kSystemInfoSaver;

// Responds on its own threads, like the host.
class Servers final
    : public tuva::Implements<network_services::IHttpClientFactory, network_services::IHttpClient,
                              network_services::IHttpClientCertificateVerification,
                              network_services::IHttpClientOptions> {
public:
    using IIO = tuva::IIO;

    // Returns the URL and the content of each upload.
    std::vector<std::pair<std::string, std::string>> Uploads() const {
        // Returns a copy made under the lock, because requests may still be adding uploads on
        // their own threads.
        std::scoped_lock lock(mutex_);
        return uploads_;
    }
    // From now on, holds back these responses until their requests are canceled.
    enum class Held { Nobody, Uploads, All };
    // Affects requests that reach `Answer` afterwards. One that is already held waits for its own
    // cancellation, so `Hold(Held::Nobody)` doesn't release it.
    void Hold(Held held) { held_ = held; }
    // Blocks until at least one request is being held. Without a fitting `Hold` before the
    // request, it would wait forever.
    void AwaitHeld() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return waiting_ > 0; });
    }

    // Sends ordinary reports and those about system crashes to different servers, so a test can
    // tell from an upload's URL which kind it was. `Answer` reads this on a request's thread, so
    // replace it between sends.
    std::string config =
        R"(<c><Product name="VESP"><Report type="product"><s url="https://dumps/" chance="1"/>
        </Report><Report type="bsod"><s url="https://bsod/" chance="1"/></Report></Product></c>)";
    // A bad status is still a completed exchange: the caller gets `OnCompleted`, and the upload is
    // recorded even with status 500. A failing `uploadFailure` instead ends in `OnFailed` and
    // records nothing.
    std::uint16_t configStatus = 200, uploadStatus = 200;
    result_t uploadFailure = tuva::sOk;

    result_t CreateClient(tuva::ClassId clsid, tuva::InterfacePtr<IHttpClient>& client) override {
        EXPECT_EQ(clsid, network_services::kErrorReportHttpClient);
        // Factory and client are the same object, so requests from different clients share one
        // configuration, one hold and one list of uploads.
        return client = tuva::InterfacePtr<IHttpClient>(this), tuva::sOk;
    }
    result_t SetVerifier(network_services::IServerCertificateVerifier*) override { return tuva::sOk; }
    result_t SetMode(std::uint32_t) override { return tuva::sOk; }
    // Only `Start` is supported, so code that turned to this call would fail rather than get a
    // made-up response.
    result_t Download(std::u16string_view, const network_services::RequestParams&,
                      const network_services::HttpMethod*, IIO*, IIO*,
                      network_services::HttpResponse&) override {
        return tuva::eNotImplemented;
    }
    result_t Start(std::u16string_view url, const network_services::RequestParams&,
                   const network_services::HttpMethod*, IIO* body, IIO* target,
                   network_services::IHttpRequestCallback* callback,
                   tuva::InterfacePtr<network_services::IHttpRequestController>& controller) override {
        // This local reference lasts until `Start` returns. The new thread therefore can't drop
        // the last reference to the exchange before its `thread` member has been assigned.
        const auto exchange = tuva::Make<Exchange>(*this);
        controller = exchange;
        // The thread outlives this call, so it copies the URL and takes references to the streams,
        // the callback and the exchange. It has only a bare pointer to the servers, which must
        // outlive it.
        exchange->thread = std::thread([=, this, url = string16_t(url), body = tuva::InterfacePtr(body),
                                        target = tuva::InterfacePtr(target),
                                        callback = tuva::InterfacePtr(callback)]() mutable {
            network_services::HttpResponse response;
            const result_t result = Answer(*exchange, url, body.get(), target.get(), response);
            // Lets go of the streams before reporting, so this thread no longer holds them when
            // the callback goes on to use or delete what lies behind them.
            body.reset(), target.reset();
            std::ignore =
                Succeeded(result) ? callback->OnCompleted(url, response) : callback->OnFailed(url, result);
        });
        return tuva::sOk;
    }

private:
    struct Exchange final
        : tuva::Implements<network_services::IHttpRequestController, network_services::IHttpRequestProgress,
                           network_services::IHttpRedirectInfo> {
        explicit Exchange(Servers& servers) : servers(servers) {}
        // The last reference may be dropped by the exchange's own thread when its captures are
        // destroyed. A thread can't join itself, so it is detached in that case; any other thread
        // waits for it to end.
        ~Exchange() override {
            thread.get_id() == std::this_thread::get_id() ? thread.detach() : void(Wait());
        }
        result_t Wait() override {
            if (thread.joinable()) thread.join();
            return tuva::sOk;
        }
        // The flag changes under the mutex that `Answer` waits with, so the wake-up can't slip in
        // between its check and its sleep. Everyone is notified because `AwaitHeld` and the other
        // exchanges share the condition variable.
        result_t Cancel() override {
            std::scoped_lock lock(servers.mutex_);
            cancelled = true;
            servers.changed_.notify_all();
            return tuva::sOk;
        }
        // Reports an upload that is half done, 100 of 200 bytes, whatever the real state.
        result_t GetProgress(std::uint64_t& total, std::uint64_t& sent, std::uint64_t& downloadTotal,
                             std::uint64_t& downloaded) override {
            return total = 200, sent = 100, downloadTotal = downloaded = 0, tuva::sOk;
        }
        result_t GetEffectiveUrl(tuva::string8_t&) override { return tuva::sOk; }

        Servers& servers;
        std::thread thread;
        bool cancelled = false;
    };

    result_t Answer(Exchange& exchange, const string16_t& url, IIO* body, IIO* target,
                    network_services::HttpResponse& response) {
        std::unique_lock lock(mutex_);
        // A request with a target stream downloads the configuration; one without is an upload.
        // `Held::Uploads` thus lets the configuration through and stops the send at its first
        // upload.
        if (held_ == Held::All || (held_ == Held::Uploads && !target)) {
            ++waiting_;
            changed_.notify_all();
            // Waits for this exchange's own flag, so canceling one request leaves the others held.
            changed_.wait(lock, [&] { return exchange.cancelled; });
            --waiting_;
        }
        // Also catches a request that was canceled before it got here without being held.
        if (exchange.cancelled) return tuva::eOperationCancelled;
        if (target) {
            EXPECT_EQ(url, u"https://config");
            response.status = configStatus;
            return WriteAll(*target, config);
        }
        if (Failed(uploadFailure)) return uploadFailure;
        response.status = uploadStatus;
        tuva::string8_t bytes;
        tuva::Check(ReadAll(*body, bytes));
        uploads_.emplace_back(tuva::text::Utf16ToUtf8(url), bytes);
        return tuva::sOk;
    }

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    // Atomic because `Hold` writes it without taking the mutex, which guards the other private
    // members.
    std::atomic<Held> held_ = Held::Nobody;
    int waiting_ = 0;
    std::vector<std::pair<std::string, std::string>> uploads_;
};

// Records stages as "stage 3", and progress as "55%".
struct Caller final : tuva::Implements<ISendReportsCallback> {
    result_t OnSendStageChanged(SendStage stage) override {
        return Note("stage " + std::to_string(static_cast<int>(stage)));
    }
    result_t OnSendProgress(std::uint32_t percent) override { return Note(std::to_string(percent) + "%"); }
    result_t OnSendResult(SendResult result) override {
        // Runs before the result is recorded and without the lock, so `Await` can't return until
        // the hook is done, and the hook may use this object.
        if (onResult) onResult();
        std::scoped_lock lock(mutex);
        results.push_back(result);
        changed.notify_all();
        return tuva::sOk;
    }

    result_t Note(const std::string& line) {
        std::unique_lock lock(mutex);
        heard.push_back(line);
        // The hook runs unlocked, with its line already recorded. It may cancel the send, which
        // can lead to further calls into this object.
        lock.unlock();
        if (onNote) onNote(line);
        return tuva::sOk;
    }
    // Waits without a time limit and returns the first result. A test that must rule out a second
    // one looks at `results`.
    SendResult Await() {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return !results.empty(); });
        return results.front();
    }

    std::function<void()> onResult;
    std::function<void(const std::string& line)> onNote;
    std::mutex mutex;
    std::condition_variable changed;
    Lines heard;
    std::vector<SendResult> results;
};

struct SendingTest : ReportingTest {
    using Handle = tuva::InterfacePtr<IOperationHandle>;

    // The base constructor has already initialized the reporting by now, so the services put here
    // join a product that is set up.
    SendingTest() {
        struct Product final : tuva::Implements<IMachineId, IUrlEnvironment> {
            // The braces don't appear in upload names, which contain just "AB-CD".
            result_t GetMachineId(string16_t& id) override { return id = u"{AB-CD}", tuva::sOk; }
            result_t ExpandUrl(std::u16string_view name, string16_t& url) override {
                EXPECT_EQ(name, u"%DumpServerConfigUrl%");
                return url = u"https://config", tuva::sOk;
            }
        };
        const auto product = tuva::Make<Product>();
        Put<IMachineId>(product);
        Put<IUrlEnvironment>(product);
        Put<network_services::IHttpClientFactory>(servers);
        Put<tuva::IJsonStorageFactory2>(tuva::Make<host::JsonStorageFactory>());
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        Register(kSystemInfoSaver);
        // The same folder as `TraceRoot`, so one listing of C:\Logs shows dumps and traces alike.
        Set(u"DumpRoot", u"C:\\Logs");
        Set(u"ProductFolder", u"C:\\Product");
        machine.processes().AddProgram(u"C:\\Product\\syx.exe", [this](const winapi::Program& program) {
            // Looked up at each run, so a test can replace the tool after construction. By default
            // it writes a text file to the path that follows the first ten characters of its
            // argument 1, and exits with 0.
            if (tool) return tool(program);
            Disk().Write(program.arguments.at(1).substr(10) + u".txt", "A machine.");
            return winapi::DWORD{0};
        });
        Disk().MakeFolder(u"C:\\Users\\User\\Desktop");
        const auto temporary = TemporaryFiles();
        // Starting from an empty folder makes the destructor's check meaningful: whatever it finds
        // was left by the test.
        EXPECT_THAT(temporary, ElementsAre());
    }
    ~SendingTest() override { EXPECT_THAT(TemporaryFiles(), ElementsAre()); }

    static Paths TemporaryFiles() {
        string16_t folder;
        tuva::Check(GetTemporaryFolder(folder));
        return FindFiles(folder, {u"*"});
    }

    // Creates the file and describes it with its true size. The modification time keeps its
    // default; tests that depend on age set it themselves.
    static ReportFileInfo File(std::uint32_t type, string16_t path, std::string_view content) {
        Disk().Write(path, content);
        return {.type = type, .path = std::move(path), .size = content.size(), .packedSize = content.size()};
    }
    // Writes the file anew on each call, which is how tests bring back files that a successful
    // send has deleted.
    static ReportFileInfo InLogs(std::uint32_t type, std::string_view end, std::string_view content = "x") {
        return File(type, ReportingTest::InLogs(Named(end)), content);
    }

    // Sends a request as the user, and returns its result.
    template <class Operation, class... More>
    SendResult Send(Operation operation, const ErrorReportRequest& request, const More&... more) {
        // Must live until `Await` returns, because releasing the handle of a running send cancels
        // it.
        Handle handle;
        Begin(handle, operation, request, more...);
        return caller->Await();
    }
    template <class Operation, class... More>
    void Begin(Handle& handle, Operation operation, const ErrorReportRequest& request, const More&... more) {
        // A new caller for each send keeps an earlier result from satisfying `Await`. It gets a
        // copy of `onNote`, so set the hook before beginning.
        caller = tuva::Make<Caller>();
        caller->onNote = onNote;
        const auto reports = Get<typename ClassOf<Operation>::type>();
        // Only the call that begins the operation runs as the user. Extra arguments, such as the
        // path for `PackReport`, go between the request and the handle.
        machine.accounts().RunAs(u"User", [&] {
            tuva::Check(std::invoke(operation, *reports, caller.get(), request, more..., handle));
        });
    }
    template <class Operation>
    struct ClassOf;
    // Finds the interface from the method pointer: `&IErrorReports::SendReport` gives
    // `IErrorReports`, which `Begin` then asks the product for.
    template <class Class, class... Parameters>
    struct ClassOf<result_t (Class::*)(Parameters...)> {
        using type = Class;
    };

    static Entries Unzip(const std::string& bytes) {
        // Lies outside C:\Logs, so unpacking doesn't disturb the listings of that folder. Each
        // call overwrites the previous archive.
        Disk().Write(u"C:\\unzip.zip", bytes);
        return Unpack(u"C:\\unzip.zip");
    }

    const tuva::InterfacePtr<Servers> servers = tuva::Make<Servers>();
    tuva::InterfacePtr<Caller> caller;
    std::function<void(const std::string& line)> onNote;
    std::function<winapi::DWORD(const winapi::Program&)> tool;
};

}  // namespace bl::error_reports
