// The user ID and one-time secret that a downloader has left for the product.
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/portal/automatic_registration.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tuva::result_t;

class TolkPreinstalledCredentialsProvider final
    : public Logic<TolkPreinstalledCredentialsProvider, Publishes<ITolkPreinstalledUserCredentials>> {
public:
    static constexpr tuva::ClassId kClassId{0x7577C58D};
    static constexpr char kName[] = "TolkPreinstalledCredentialsProvider";
    using Logic::Logic;

    result_t GetPreinstalledUserId(tuva::string8_t& userId) override {
        return Guarded([&] { userId = userId_; });
    }

    result_t GetOneTimeRegistrationSharedSecret(tuva::sensitive_string8_t& secret) override {
        return Guarded([&] {
            tuva::string8_t stored = secret_;
            // Declared after `stored` and therefore destroyed before it, while the string still
            // exists. The plain copy is needed only until the sensitive string has been built from
            // it.
            const tuva::WipeAtEnd wipe(stored);
            secret = tuva::sensitive_string8_t(stored);
        });
    }

    // Clears the user ID first and the secret only if that worked, so a failure at the first step
    // leaves both values as they were. The setters' success codes are all reported as 0.
    result_t Clear() override {
        return Guarded([&] {
            result_t result = TraceFailure(tracer(), userId_.Set({}), "m_preinstalledUserId.Set(userId)");
            if (Succeeded(result))
                result =
                    TraceFailure(tracer(), secret_.Set({}), "m_oneTimeRegistrationSharedSecret.Set(secret)");
            return Failed(result) ? result : tuva::sOk;
        });
    }

private:
    PersistentParam<tuva::string8_t> userId_{*this, {"", "UserId"}};
    // `InTraces::Hidden` is the difference from the user ID: the value of this parameter must not
    // get into the traces, so keep the argument if the declaration changes.
    PersistentParam<tuva::string8_t, InTraces::Hidden> secret_{*this,
                                                               {"", "OneTimeRegistrationSharedSecret"}};
};

}  // namespace

extern const LogicRegistryRecord kTolkPreinstalledCredentialsProvider =
    LogicRegistryRecord::Of<TolkPreinstalledCredentialsProvider>();

}  // namespace bl::portal
