/*
 * Lists the places that updates can come from, and reads files from them in pieces. Fetch is the
 * common way in: it wraps the caller's function with the checks for a stop and for the size limit,
 * then reads a folder directly or hands a URL to Download. Download starts an asynchronous
 * request, whose callbacks arrive at a Receiver, and blocks until the request is over. Failures
 * reach the caller as exceptions.
 */
#include "source.h"

#include "bl/updater/sources_provider.h"
#include "bl/updater/updater_events.h"
#include "tuva/host/http.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/silence_guard.h"

namespace host::updater {
namespace {

using namespace network_services;
using tuva::Check;
using tuva::result_t;
using tuva::string16_t;

constexpr char16_t kIdentityHeader[] = u"X-Update-Client";
constexpr std::uint32_t kConnectTimeoutMs = 30'000;

string16_t UrlWithin(string16_t url, std::u16string_view location) {
    while (url.ends_with(u'/')) url.pop_back();
    while (location.starts_with(u'/')) location.remove_prefix(1);
    return location.empty() ? url : url.append(u"/").append(location);
}

// Ignores the scheme in the address, because the module turns TLS on and off only through `protocol`.
Source WebSource(const ost::UpdateSourceRecord& record) {
    std::u16string_view server = record.address;
    for (const std::u16string_view scheme : {u"http://", u"https://"})
        if (tuva::text::StartsWithIgnoreCase(server, scheme)) server.remove_prefix(scheme.size());
    const string16_t scheme = record.protocol == ost::UpdateProtocol::Secured ? u"https://" : u"http://";
    return {UrlWithin(scheme + string16_t(server), record.folder)};
}

// Passes on the body of one request, and stores its result.
class Receiver final : public tuva::Implements<tuva::IIO, IHttpRequestCallback> {
public:
    // Keeps only a reference, so the function must exist until the request has ended.
    explicit Receiver(const TakePiece& take) : take_(take) {}

    bool AwaitEnd() { return guard_.AwaitEnd(); }
    result_t result() const { return result_; }

    result_t OnCompleted(std::u16string_view, const HttpResponse& response) override {
        // A missing file gets its own code, so that callers can tell it from a failing server.
        // Other statuses, even successful ones such as 206, count as errors.
        return End(response.status == 200   ? tuva::sOk
                   : response.status == 404 ? tuva::eNotFound
                                            : tuva::eNetworkError);
    }
    result_t OnFailed(std::u16string_view, result_t error) override { return End(error); }

    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        guard_.Hear();
        written = size;
        // The function throws after a stop or when the limit is exceeded, but the HTTP client
        // expects a result code.
        return tuva::Guarded(nullptr, [&] { take_({static_cast<const char*>(buffer), size}); });
    }
    result_t Flush() override { return tuva::sOk; }
    result_t Read(void*, std::uint32_t, std::uint32_t&) override { return tuva::eNotSupported; }
    result_t Seek(tuva::SeekOrigin, std::int64_t, std::uint64_t*) override { return tuva::eNotSupported; }
    result_t Tell(std::uint64_t&) override { return tuva::eNotSupported; }
    result_t GetSize(std::uint64_t&) override { return tuva::eNotSupported; }
    result_t SetSize(std::uint64_t) override { return tuva::eNotSupported; }

private:
    result_t End(result_t result) {
        // Must be stored before the guard is told of the end, because that lets Download go on to
        // read it.
        result_ = result;
        return guard_.End();
    }

    const TakePiece& take_;
    tuva::windows::SilenceGuard guard_;
    // Remains if neither callback is ever called.
    result_t result_ = tuva::eUnexpected;
};

}  // namespace

string16_t Source::ShownName() const {
    const std::size_t scheme = address.find(u"://"), login = address.rfind(u'@');
    if (isFolder || scheme == address.npos || login == address.npos) return address;
    return address.substr(0, scheme + 3) + address.substr(login + 1);
}

std::vector<Source> ListSources(const ost::UpdaterTaskSettings& task, tuva::IServiceLocator& locator) {
    using enum ost::UpdateProtocol;
    std::vector<Source> sources;
    for (const ost::UpdateSourceRecord& record : task.sources) {
        // Records with an unknown protocol are passed over, like the disabled ones.
        if (!record.inUse) continue;
        if (record.protocol == Folder) sources.push_back({PathWithin(record.address, record.folder), true});
        if (record.protocol == Plain || record.protocol == Secured) sources.push_back(WebSource(record));
    }
    tuva::vector_t<string16_t> https, http;
    Check(tuva::Get<::updater::ISourcesProvider>(locator)->GetSources(https, http));
    // HTTPS origins come before HTTP ones, and both after the task's own sources.
    for (const auto* const origins : {&https, &http})
        for (const string16_t& origin : *origins) sources.push_back({origin});
    return sources;
}

string16_t PathWithin(std::u16string_view folder, std::u16string_view location) {
    string16_t path = tuva::filesystem::JoinPath(folder, location);
    tuva::filesystem::NormalizePath(path);
    return path;
}

void CheckStop(const std::stop_token& stop) {
    if (stop.stop_requested()) throw tuva::ResultCodeException(tuva::eOperationCancelled);
}

void Fetcher::Fetch(const Source& source, std::u16string_view location, std::uint64_t limit,
                    const TakePiece& take) const {
    const TakePiece limited = [&](std::string_view piece) {
        CheckStop(stop_);
        // Compares before subtracting, since the unsigned limit would wrap around. With a limit of
        // 10 and two pieces of 6 bytes, the first passes and leaves 4, and the second throws
        // before it is handed on.
        if (piece.size() > limit) throw tuva::ResultCodeException(tuva::eFileIsTooBig);
        limit -= piece.size();
        take(piece);
    };
    CheckStop(stop_);
    if (!source.isFolder) return Download(UrlWithin(source.address, location), limited);
    tuva::InterfacePtr<tuva::IIO> file;
    Check(OpenToRead(PathWithin(source.address, location), file));
    ReadInPieces(*file, limited);
}

void Fetcher::Download(const string16_t& url, const TakePiece& take) const {
    tuva::InterfacePtr<IHttpClient> client;
    Check(tuva::Get<IHttpClientFactory>(locator_)->CreateClient(kDefaultHttpClient, client));
    // Serves both as the stream for the body and as the callback for the end of the request.
    const auto receiver = tuva::Make<Receiver>(take);
    tuva::InterfacePtr<IHttpRequestController> request;
    RequestParams params{.connectTimeoutMs = kConnectTimeoutMs};
    // Without TLS, anyone on the network could recognize the machine.
    if (tuva::text::StartsWithIgnoreCase(url, u"https://"))
        params.headers.push_back({kIdentityHeader, identity_});
    Check(client->Start(url, params, nullptr, nullptr, receiver.get(), receiver.get(), request));

    // Needs the started request. If the stop came earlier, the callback runs right here. It is
    // destroyed before `request`, to which it refers.
    const std::stop_callback cancel(stop_, [&] { std::ignore = request->Cancel(); });
    const bool inTime = receiver->AwaitEnd();
    if (!inTime) std::ignore = request->Cancel();
    // Even a cancelled request may still be calling the receiver, which uses the caller's
    // function. Returning earlier would leave it with a dangling reference.
    std::ignore = request->Wait();
    const result_t result = receiver->result();
    // Both TLS errors become one code of the updater.
    if (result == eSslConnectError || result == eInvalidPeerCertificate) Check(::updater::eTlsFailure);
    // The request may have succeeded just as the wait ran out, and then its success counts.
    // Otherwise the timeout replaces the code that the cancellation left behind.
    Check(inTime || Succeeded(result) ? result : tuva::eOperationTimeout);
}

}  // namespace host::updater
