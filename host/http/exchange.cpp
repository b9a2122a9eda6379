#include "exchange.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "tuva/datetime.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "winapi/machine/certificates.h"

namespace host::http {
namespace {

using tuva::result_t;

constexpr std::size_t kMostHeaderBytes = 300 * 1024;
constexpr long kProxyLoginStatus = 407;

bool IsRedirection(long status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

std::string_view Trimmed(std::string_view text) {
    constexpr char kBlanks[] = " \t\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

tuva::string8_t HeaderOf(const HttpResponse& response, std::string_view name) {
    for (const auto& header : response.headers)
        if (tuva::text::EqualsIgnoreCase(header.name, name)) return header.value;
    return {};
}

CertificateChain ChainOf(X509_STORE_CTX* verification) {
    CertificateChain chain;
    STACK_OF(X509)* const sent = X509_STORE_CTX_get0_untrusted(verification);
    for (int i = 0; i < sk_X509_num(sent); ++i) {
        X509* const certificate = sk_X509_value(sent, i);
        const int size = i2d_X509(certificate, nullptr);
        tuva::Check(size > 0);
        std::uint8_t* at = chain.emplace_back(size).data();
        i2d_X509(certificate, &at);
    }
    return chain;
}

// curl checks the server's name afterwards.
bool LeadsToRootOfMachine(X509_STORE_CTX* verification) {
    const std::shared_ptr<STACK_OF(X509)> roots(sk_X509_new_null(),
                                                [](auto* list) { sk_X509_pop_free(list, X509_free); });
    for (const auto& root : winapi::RootCertificates()) {
        const std::uint8_t* at = root.data();
        sk_X509_push(roots.get(), d2i_X509(nullptr, &at, root.size()));
    }
    X509_STORE_CTX_set0_trusted_stack(verification, roots.get());
    X509_STORE_CTX_set_time(verification, 0, tuva::DateTime::Now().ToEpochSeconds());
    return X509_verify_cert(verification) == 1;
}

class Connection {
public:
    Connection(const Step& step, const Way& way, const Waiter& waiter, Counters& counters)
        : step_(step), way_(way), waiter_(waiter), counters_(counters) {
        tuva::Check(easy_ != nullptr);
    }
    ~Connection() { curl_multi_remove_handle(waiter_.multi(), easy_.get()); }

    Answer Run() {
        SetWay();
        SetTls();
        SetRequest();
        const CURLcode code = Perform();
        tuva::Check(failure_);
        if (Info(CURLINFO_HTTP_CONNECTCODE) == kProxyLoginStatus) answer_.proxyDemandsLogin = true;
        // curl also reports success if the response ends within its headers.
        const bool whole = code == CURLE_OK && answer_.response.status != 0;
        if (!whole && !IsDetour()) throw tuva::ResultCodeException(ResultOf(code));
        return std::move(answer_);
    }

private:
    using List = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

    template <class Value>
    void Set(CURLoption option, Value value) {
        tuva::Check(curl_easy_setopt(easy_.get(), option, value) == CURLE_OK);
    }
    void SetSecret(CURLoption option, const tuva::sensitive_string16_t& secret) {
        tuva::string8_t text = tuva::text::Utf16ToUtf8(secret.view());
        const tuva::WipeAtEnd wipe(text);
        Set(option, text.c_str());
    }
    long Info(CURLINFO what) const {
        long value = 0;
        curl_easy_getinfo(easy_.get(), what, &value);
        return value;
    }
    static void Append(List& list, const std::string& line) {
        curl_slist* const first = curl_slist_append(list.get(), line.c_str());
        tuva::Check(first != nullptr);
        if (!list) list.reset(first);
    }

    // Exceptions can't pass through curl: keeps the first one in `failure_`, and returns `failed`.
    template <class Result, class Action>
    static Result Callback(void* context, Result failed, Action action) {
        auto& self = *static_cast<Connection*>(context);
        const result_t result = tuva::Guarded(nullptr, [&] { failed = action(self); });
        if (Succeeded(self.failure_)) self.failure_ = result;
        return failed;
    }

    // Also keeps curl from using this computer's proxy settings.
    void SetWay() {
        const std::string loopback = "127.0.0.1:" + std::to_string(way_.loopbackPort);
        Set(CURLOPT_URL, step_.url.text.c_str());
        Set(CURLOPT_NOSIGNAL, 1L);
        Set(CURLOPT_FORBID_REUSE, 1L);
        Set(CURLOPT_CONNECTTIMEOUT_MS,
            long{std::numeric_limits<int>::max()});  // disables a timeout that uses the real clock
        Set(CURLOPT_NOPROXY, "");
        Set(CURLOPT_PROXY, way_.isProxy ? ("http://" + loopback).c_str() : "");
        Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        if (!way_.isProxy) {
            Append(connectTo_, "::" + loopback);
            Set(CURLOPT_CONNECT_TO, connectTo_.get());
        } else if (!way_.user.empty()) {
            SetSecret(CURLOPT_PROXYUSERNAME, way_.user);
            SetSecret(CURLOPT_PROXYPASSWORD, way_.password);
        }
        Set(CURLOPT_PREREQDATA, this);
        Set(
            CURLOPT_PREREQFUNCTION, +[](void* self, char*, char*, int, int) -> int {
                static_cast<Connection*>(self)->connectDeadline_ = Waiter::kNever;
                return CURL_PREREQFUNC_OK;
            });
    }

    void SetTls() {
        Set(CURLOPT_CAINFO, nullptr);
        Set(CURLOPT_CAPATH, nullptr);
        Set(CURLOPT_SSL_SESSIONID_CACHE, 0L);  // a resumed session would skip the certificate check
        Set(CURLOPT_SSL_VERIFYHOST, step_.verifier ? 0L : 2L);
        Set(CURLOPT_SSL_CTX_DATA, this);
        Set(
            CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* context, void* self) {
                SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX*>(context), OnCertificates, self);
                return CURLE_OK;
            });
    }

    void SetRequest() {
        Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
        for (const std::string& line : step_.headers) Append(headers_, line);
        Append(headers_, "Expect:");  // disables a wait that uses the real clock
        if (step_.method == HttpMethod::Head) Set(CURLOPT_NOBODY, 1L);
        if (step_.method == HttpMethod::Post) SetBody();
        Set(CURLOPT_HTTPHEADER, headers_.get());
        for (const CURLoption data : {CURLOPT_HEADERDATA, CURLOPT_WRITEDATA, CURLOPT_XFERINFODATA})
            Set(data, this);
        Set(
            CURLOPT_HEADERFUNCTION, +[](char* line, std::size_t, std::size_t size, void* context) {
                return Callback(context, std::size_t{0},
                                [&](Connection& self) { return self.OnHeader({line, size}) ? size : 0; });
            });
        Set(
            CURLOPT_WRITEFUNCTION, +[](char* bytes, std::size_t, std::size_t size, void* context) {
                return Callback(context, std::size_t{0},
                                [&](Connection& self) { return self.Write({bytes, size}), size; });
            });
        Set(CURLOPT_NOPROGRESS, 0L);
        Set(
            CURLOPT_XFERINFOFUNCTION, +[](void* self, curl_off_t downloadTotal, curl_off_t downloaded,
                                          curl_off_t uploadTotal, curl_off_t uploaded) {
                Counters& counters = static_cast<Connection*>(self)->counters_;
                counters.uploadTotal = uploadTotal, counters.uploaded = uploaded;
                counters.downloadTotal = downloadTotal, counters.downloaded = downloaded;
                return 0;
            });
    }

    void SetBody() {
        if (step_.body) {
            tuva::Check(step_.body->GetSize(unsent_));
            tuva::Check(step_.body->Seek(tuva::SeekOrigin::Begin, 0, nullptr));
        }
        const auto isType = [](const std::string& line) {
            return tuva::text::ToLowerAscii(line).starts_with("content-type:");
        };
        if (std::ranges::none_of(step_.headers, isType))
            Append(headers_, "Content-Type: application/octet-stream");
        Set(CURLOPT_POST, 1L);
        Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(unsent_));
        Set(CURLOPT_READDATA, this);
        Set(
            CURLOPT_READFUNCTION, +[](char* buffer, std::size_t, std::size_t size, void* context) {
                return Callback(context, std::size_t{CURL_READFUNC_ABORT},
                                [&](Connection& self) { return self.Read(buffer, size); });
            });
    }

    CURLcode Perform() {
        tuva::Check(curl_multi_add_handle(waiter_.multi(), easy_.get()) == CURLM_OK);
        for (waiter_.Check(step_.deadline);; waiter_.Wait(std::min(step_.deadline, connectDeadline_))) {
            int count = 0;
            tuva::Check(curl_multi_perform(waiter_.multi(), &count) == CURLM_OK);
            if (const CURLMsg* const end = curl_multi_info_read(waiter_.multi(), &count))
                return end->data.result;
        }
    }

    static int OnCertificates(X509_STORE_CTX* verification, void* context) {
        return Callback(context, 0, [&](Connection& self) {
            if (!self.IsTrusted(verification)) throw tuva::ResultCodeException(eInvalidPeerCertificate);
            ERR_clear_error();  // errors left by the check would end the handshake
            return 1;
        });
    }

    bool IsTrusted(X509_STORE_CTX* verification) const {
        if (!step_.verifier) return LeadsToRootOfMachine(verification);
        bool trusted = false;
        const result_t result = tuva::Guarded(tuva::ModuleTracer(), [&] {
            const auto url = tuva::text::Cast<tuva::string16_t>(step_.url.shown);
            return step_.verifier->VerifyServerCertificate(nullptr, url, ChainOf(verification), trusted);
        });
        return Succeeded(result) && trusted;
    }

    // Returns false to skip the body of a redirect or login demand, which might be endless.
    bool OnHeader(std::string_view line) {
        if ((headerBytes_ += line.size()) > kMostHeaderBytes)
            throw tuva::ResultCodeException(eUnexpectedNetworkError);
        HttpResponse& response = answer_.response;
        if (!Trimmed(line).empty()) {
            if (const std::size_t colon = line.find(':'); colon != line.npos && !line.starts_with("HTTP/"))
                response.headers.push_back({tuva::string8_t(Trimmed(line.substr(0, colon))),
                                            tuva::string8_t(Trimmed(line.substr(colon + 1)))});
            return true;
        }
        const long status = Info(CURLINFO_RESPONSE_CODE);
        if (status < 200) return response.headers.clear(), true;  // the final response follows
        response.status = status;
        response.contentType = HeaderOf(response, "Content-Type");
        if (IsRedirection(status)) answer_.redirection = HeaderOf(response, "Location");
        // In a tunnel, this is the server's status, and the server must not get the proxy login.
        answer_.proxyDemandsLogin = status == kProxyLoginStatus && way_.isProxy && !step_.url.secure;
        return !IsDetour();
    }

    bool IsDetour() const { return answer_.proxyDemandsLogin || !answer_.redirection.empty(); }

    void Write(std::string_view bytes) const {
        for (std::uint32_t written = 0; step_.target && !bytes.empty(); bytes.remove_prefix(written)) {
            tuva::Check(step_.target->Write(bytes.data(), bytes.size(), written));
            if (written == 0) throw tuva::ResultCodeException(tuva::eOutOfSpace);
        }
    }

    std::size_t Read(char* buffer, std::size_t size) {
        if (unsent_ == 0) return 0;
        std::uint32_t read = 0;
        tuva::Check(step_.body->Read(buffer, std::min<std::uint64_t>(size, unsent_), read));
        if (read == 0)
            throw tuva::ResultCodeException(tuva::eInvalidSize);  // the server would wait for the rest
        unsent_ -= read;
        return read;
    }

    result_t ResultOf(CURLcode code) const {
        if (const long tunnel = Info(CURLINFO_HTTP_CONNECTCODE); tunnel >= 300)
            return tunnel == 403 ? eProxyConnectForbidden : eProxyConnectOther;
        switch (code) {
            case CURLE_URL_MALFORMAT:
                return eInvalidUrl;
            case CURLE_COULDNT_CONNECT:
                return eCouldntConnect;
            case CURLE_SSL_CONNECT_ERROR:
                return eSslConnectError;
            case CURLE_PEER_FAILED_VERIFICATION:
                return eInvalidPeerCertificate;
            case CURLE_OUT_OF_MEMORY:
                return tuva::eOutOfMemory;
            default:
                return eUnexpectedNetworkError;
        }
    }

    const Step& step_;
    const Way& way_;
    const Waiter& waiter_;
    Counters& counters_;

    Waiter::Uptime connectDeadline_ = Waiter::DeadlineIn(step_.connectTimeoutMs);
    std::uint64_t unsent_ = 0;
    std::size_t headerBytes_ = 0;
    Answer answer_;
    result_t failure_ = tuva::sOk;

    List connectTo_{nullptr, curl_slist_free_all}, headers_{nullptr, curl_slist_free_all};
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy_{curl_easy_init(), curl_easy_cleanup};
};

}  // namespace

Answer Exchange(const Step& step, const Way& way, const Waiter& waiter, Counters& counters) {
    return Connection(step, way, waiter, counters).Run();
}

}  // namespace host::http
