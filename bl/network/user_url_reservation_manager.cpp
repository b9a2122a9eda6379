#include "bl/core/logic.h"
#include "bl/network/user_resources.h"
#include "tuva/windows/token.h"
#include "winapi/http_server.h"

namespace bl::network {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;

bool Done(tuva::ITracer* tracer, const char* function, winapi::ULONG error) {
    if (error) {
        TUVA_TRACE(tracer, 300) << function << " - error: " << error;
    }
    return error == 0;
}

class HttpApiSession {
public:
    explicit HttpApiSession(tuva::ITracer* tracer) : tracer_(tracer) {
        tuva::Check(
            Done(tracer, "HttpInitialize",
                 winapi::HttpInitialize(winapi::HTTPAPI_VERSION_1, winapi::HTTP_INITIALIZE_CONFIG, nullptr)));
    }
    ~HttpApiSession() {
        Done(tracer_, "HttpTerminate", winapi::HttpTerminate(winapi::HTTP_INITIALIZE_CONFIG, nullptr));
    }

private:
    tuva::ITracer* const tracer_;
};

class UrlReservation final : public tuva::Implements<IUrlReservation> {
public:
    UrlReservation(tuva::ITracer* tracer, std::u16string_view url, const string16_t& descriptor)
        : tracer_(tracer), session_(tracer), url_(url) {
        if (!Configure("HttpSetServiceConfiguration", winapi::HttpSetServiceConfiguration,
                       descriptor.c_str()))
            throw tuva::CheckResultFailedException(tuva::eUnspecifiedError);
    }

    // The last release may come from a thread that impersonates the user, who isn't allowed to do this.
    ~UrlReservation() override {
        std::ignore = tuva::Guarded(tracer_.get(), [&] {
            const tuva::windows::RevertToSelfScope asService;
            Configure("HttpDeleteServiceConfiguration", winapi::HttpDeleteServiceConfiguration, nullptr);
        });
    }

private:
    bool Configure(const char* name, decltype(winapi::HttpSetServiceConfiguration)& function,
                   const char16_t* descriptor) const {
        const winapi::HTTP_SERVICE_CONFIG_URLACL_SET set{url_.c_str(), descriptor};
        return Done(tracer_.get(), name,
                    function({}, winapi::HttpServiceConfigUrlAclInfo, &set, sizeof set, nullptr));
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const HttpApiSession session_;
    const string16_t url_;
};

string16_t CallerSid() {
    tuva::windows::AccessToken token;
    tuva::Check(OpenEffectiveToken(token));
    tuva::security::PrincipalId user;
    tuva::Check(token.GetUserSid(user));
    string16_t text;
    tuva::Check(tuva::security::ConvertPrincipalIdToString(user, text));
    return text;
}

class UserUrlReservationManager final
    : public Logic<UserUrlReservationManager, ManagedByHost, Serves<IUserUrlReservationManager>> {
public:
    static constexpr tuva::ClassId kClassId{0x991C0BFA};
    static constexpr char kName[] = "UserUrlReservationManager";
    using Logic::Logic;

    result_t ReserveUrl(std::u16string_view url, tuva::InterfacePtr<IUrlReservation>& reservation) override {
        const result_t result = Guarded([&] {
            const string16_t descriptor = u"D:(A;;GX;;;" + CallerSid() + u")";
            const tuva::windows::RevertToSelfScope asService;
            reservation = tuva::Make<UrlReservation>(tracer(), url, descriptor);
        });
        return Failed(result) ? tuva::eUnspecifiedError : tuva::sOk;
    }
};

}  // namespace

extern const LogicRegistryRecord kUserUrlReservationManager =
    LogicRegistryRecord::Of<UserUrlReservationManager>();

}  // namespace bl::network
