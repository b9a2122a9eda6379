// Fixture for the setup runner, with fake services of the host and a scripted setup program.
#pragma once

#include <deque>

#include "bl/product/url_template.h"
#include "bl/product_update/setup_process_wrapper.h"
#include "setup_messages.h"
#include "testing/logic_test.h"
#include "tuva/host/file_factory.h"
#include "tuva/host/http.h"
#include "tuva/host/module_info.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/protected_folder.h"
#include "winapi/files.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/pipes.h"

namespace bl::product_update {

extern const product_platform::Package kPackage;

using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

inline constexpr char16_t kFolder[] = u"C:\\Windows\\Temp\\Setup";
inline constexpr char16_t kProgram[] =
    u"C:\\Windows\\Temp\\Setup\\qmx_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe";

struct FileServices final : tuva::Implements<tuva::IFileFactory, tuva::IFileTrustChecker> {
    result_t OpenFile(std::u16string_view path, std::uint32_t access, std::uint32_t sharing,
                      std::uint32_t disposition, std::uint32_t attributes,
                      InterfacePtr<tuva::IIO>& file) override {
        const winapi::DWORD rights = access == kWrite ? winapi::GENERIC_WRITE : winapi::GENERIC_READ;
        tuva::windows::Handle handle(winapi::CreateFileW(string16_t(path).c_str(), rights, sharing, nullptr,
                                                         disposition, attributes, {}));
        if (!handle) return tuva::windows::ResultCodeFromLastError();
        return file = tuva::Make<tuva::filesystem::File>(std::move(handle)), sOk;
    }
    // A program counts as signed if it ends with "signed".
    result_t CheckTrust(tuva::IIO* file, std::uint32_t, tuva::vector_t<string16_t>&,
                        tuva::FileTrustInfo& trust) override {
        tuva::string8_t bytes;
        std::ignore = tuva::ReadAll(*file, bytes);
        return trust.flags = bytes.starts_with("MZ") && bytes.ends_with("signed") ? 0x40000C : 0x400004, sOk;
    }
};

// Answers each request on its own thread, or holds it until it is canceled.
struct Web final : tuva::Implements<network_services::IHttpClientFactory, network_services::IHttpClient,
                                    network_services::IHttpClientCertificateVerification,
                                    network_services::IHttpClientOptions> {
    using Callback = InterfacePtr<network_services::IHttpRequestCallback>;
    struct Request final : tuva::Implements<network_services::IHttpRequestController> {
        result_t Wait() override {
            std::unique_lock lock(mutex);
            changed.wait(lock, [&] { return ended; });
            return sOk;
        }
        result_t Cancel() override {
            const std::scoped_lock lock(mutex);
            cancelled = true;
            changed.notify_all();
            return sOk;
        }
        std::mutex mutex;
        std::condition_variable changed;
        bool cancelled = false, ended = false;
    };

    result_t CreateClient(tuva::ClassId, InterfacePtr<network_services::IHttpClient>& client) override {
        return client = InterfacePtr<network_services::IHttpClient>(this), sOk;
    }
    result_t SetVerifier(network_services::IServerCertificateVerifier*) override { return sOk; }
    result_t SetMode(std::uint32_t) override { return sOk; }
    result_t Download(std::u16string_view, const network_services::RequestParams&,
                      const network_services::HttpMethod*, tuva::IIO*, tuva::IIO*,
                      network_services::HttpResponse&) override {
        return tuva::eNotImplemented;
    }
    result_t Start(std::u16string_view, const network_services::RequestParams& params,
                   const network_services::HttpMethod*, tuva::IIO*, tuva::IIO* target,
                   network_services::IHttpRequestCallback* callback,
                   InterfacePtr<network_services::IHttpRequestController>& controller) override {
        const auto request = tuva::Make<Request>();
        controller = request;
        const std::scoped_lock lock(mutex);
        headers.clear();
        for (const auto& header : params.headers) headers += header.name + u": " + header.value + u"\n";
        ++requests;
        changed.notify_all();
        threads.emplace_back([this, request, callback = Callback(callback),
                              target = InterfacePtr<tuva::IIO>(target)]() mutable {
            Answer(*request, *callback, target.get());
            callback.reset(), target.reset();
            const std::scoped_lock ending(request->mutex);
            request->ended = true;
            request->changed.notify_all();
        });
        return sOk;
    }
    void Answer(Request& request, network_services::IHttpRequestCallback& callback, tuva::IIO* target) {
        std::unique_lock lock(request.mutex);
        request.changed.wait(lock, [&] { return !hold || request.cancelled; });
        lock.unlock();
        std::uint32_t written;
        if (hold) {
            std::ignore = callback.OnFailed(u"", tuva::eOperationCancelled);
        } else {
            if (target) std::ignore = target->Write(body.data(), body.size(), written);
            std::ignore = callback.OnCompleted(u"", response);
        }
    }
    void AwaitRequest() {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return requests > 0; });
    }

    // Set these before a request.
    bool hold = false;
    std::string body;
    network_services::HttpResponse response{.status = 200};

    std::mutex mutex;
    std::condition_variable changed;
    int requests = 0;
    string16_t headers;  // of the last request
    std::vector<std::jthread> threads;
};

struct Parameters final : tuva::Implements<IParamResolver> {
    result_t ResolveParameter(std::u16string_view, string16_t&) override { return tuva::eNotFound; }
    result_t ResolveUrlParameter(std::u16string_view, string16_t&) override { return tuva::eNotFound; }
};

// The setup's end of the pipe.
class Client {
public:
    // Waits while the pipe is busy.
    explicit Client(const winapi::Program& program) : process(program.id) {
        const std::u16string& name = program.environment.at(u"VX_SETUP_CH");
        do {
            pipe_ = tuva::windows::Handle(winapi::CreateFileW(name.c_str(),
                                                              winapi::GENERIC_READ | winapi::GENERIC_WRITE, 0,
                                                              nullptr, winapi::OPEN_EXISTING, 0, {}));
        } while (!pipe_ && winapi::GetLastError() == winapi::ERROR_PIPE_BUSY);
    }

    void SendRaw(std::string_view bytes) {
        winapi::DWORD written;
        winapi::WriteFile(pipe_.get(), bytes.data(), bytes.size(), &written, nullptr);
    }
    void Send(std::uint32_t id, std::string_view fields = {}) {
        const auto length = static_cast<std::uint32_t>(4 + fields.size());
        std::string message(8, '\0');
        std::memcpy(message.data(), &length, 4), std::memcpy(message.data() + 4, &id, 4);
        SendRaw(message.append(fields));
    }
    // Returns a message without its length, or an empty string at the end.
    std::string Receive() {
        std::uint32_t length = 0;
        if (!Read(&length, sizeof(length))) return {};
        std::string payload(length, '\0');
        return Read(payload.data(), length) ? payload : std::string();
    }
    // Skips other messages, and returns the fields of this one.
    std::string Await(std::uint32_t id) {
        for (std::string payload; !(payload = Receive()).empty();)
            if (std::memcmp(payload.data(), &id, 4) == 0) return payload.substr(4);
        return {};
    }

    const std::uint32_t process;

private:
    bool Read(void* buffer, std::uint32_t size) {
        auto* at = static_cast<char*>(buffer);
        for (winapi::DWORD read = 0; size > 0; at += read, size -= read)
            if (!winapi::ReadFile(pipe_.get(), at, size, &read, nullptr)) return false;
        return true;
    }
    tuva::windows::Handle pipe_;
};

struct SetupTest : vesp::LogicTest {
    SetupTest() {
        locator->Add<tuva::IFileFactory>(files, tuva::IFileFactory::kKey);
        Put<tuva::IFileTrustChecker>(files);
        Put<network_services::IHttpClientFactory>(web);
        Put<IParamResolver>(tuva::Make<Parameters>());
        environment->Set(u"Temp", u"C:\\Windows\\Temp");
        environment->Set(u"TraceRoot", u"C:\\Logs");
        environment->Set(u"Localization", u"de");
        environment->Set(u"ProductType", u"vesp");
        Register(kPackage);
        web->body = kSetup;
        tuva::filesystem::HoldProtectedFolderOf(kProgram);  // as after an earlier download
    }
    ~SetupTest() override { web->threads.clear(); }

    // Sets what the setup does with its end of the pipe.
    void Play(std::function<void(Client&)> part) {
        machine.processes().AddProgram(kProgram + std::size(kFolder), [part](const winapi::Program& program) {
            Client client(program);
            part(client);
            return 0;
        });
    }
    InterfacePtr<ISetupProcessWrapper> MakeWrapper(ISetupEventsSink* sink = nullptr) {
        auto wrapper = tuva::Get<ISetupProcessWrapper>(*locator);
        wrapper->Init(sink);
        return wrapper;
    }
    std::size_t CountStarts() { return machine.processes().Launches().size(); }

    static inline const std::string kSetup = winapi::MakeImageFile({}) + "signed";
    const InterfacePtr<FileServices> files = tuva::Make<FileServices>();
    const InterfacePtr<Web> web = tuva::Make<Web>();
    std::uint32_t status = 77, errorCode = 77;
};

}  // namespace bl::product_update
