#include "download.h"

namespace host::ipm {
namespace {

using namespace network_services;
using tuva::result_t;

constexpr std::uint64_t kLargestAnswer = 16 << 20;
constexpr std::uint32_t kConnectTimeoutMs = 30'000, kTimeoutMs = 300'000;

class Download final : public tuva::Implements<IHttpRequestCallback, tuva::IIO> {
public:
    explicit Download(DownloadDone done) : done_(std::move(done)) {}

    result_t OnCompleted(std::u16string_view, const HttpResponse& response) override {
        return End(response.status < 300 ? tuva::sOk : tuva::eInvalidResult);
    }
    result_t OnFailed(std::u16string_view, result_t error) override { return End(error); }

    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        return body_.size() + size > kLargestAnswer ? tuva::eFileIsTooBig : io_->Write(buffer, size, written);
    }
    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        return io_->Read(buffer, size, read);
    }
    result_t Seek(tuva::SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
        return io_->Seek(origin, offset, position);
    }
    result_t Tell(std::uint64_t& position) override { return io_->Tell(position); }
    result_t GetSize(std::uint64_t& size) override { return io_->GetSize(size); }
    result_t SetSize(std::uint64_t size) override { return io_->SetSize(size); }
    result_t Flush() override { return io_->Flush(); }

private:
    result_t End(result_t result) {
        return std::exchange(done_, nullptr)(result, std::move(body_)), tuva::sOk;
    }

    DownloadDone done_;
    tuva::string8_t body_;
    const tuva::InterfacePtr<tuva::IIO> io_ = tuva::CreateIOFromBuffer(body_);
};

}  // namespace

tuva::InterfacePtr<IHttpRequestController> StartDownload(tuva::IServiceLocator& locator,
                                                         std::u16string_view url, DownloadDone done) {
    if (!url.starts_with(u"https://")) throw tuva::ResultCodeException(eUnsupportedProtocol);
    tuva::InterfacePtr<IHttpClient> client;
    tuva::Check(tuva::Get<IHttpClientFactory>(locator)->CreateClient(kDefaultHttpClient, client));
    const RequestParams params{
        .connectTimeoutMs = kConnectTimeoutMs, .timeoutMs = kTimeoutMs, .maxRedirects = 0};
    const auto download = tuva::Make<Download>(std::move(done));
    tuva::InterfacePtr<IHttpRequestController> request;
    tuva::Check(client->Start(url, params, nullptr, nullptr, download.get(), download.get(), request));
    return request;
}

}  // namespace host::ipm
