// Reads the state of the password protection from the profile.
#include "bl/core/package.h"
#include "bl/security/authentication.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/services.h"

namespace bl::security {
namespace {

using namespace huxwend_common::authentication;
using tuva::result_t;

class PasswordProtectionManagerImpl final : public tuva::Implements<IPasswordProtectionManager> {
public:
    static constexpr tuva::ClassId kClassId{0x566CBD6C};

    explicit PasswordProtectionManagerImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::Get<tuva::ITracer>(locator)),
          provider_(tuva::Get<ost::IOstrelTaskManagerProvider>(locator)) {}

    result_t IsPasswordProtectionEnabled() override {
        PasswordProtectionMode mode{};
        const result_t result = TUVA_TRY(tracer_.get(), GetPasswordProtectionMode(mode));
        if (Failed(result)) return result;
        return mode == PasswordProtectionMode::Off ? tuva::sFalse : tuva::sOk;
    }

    result_t GetPasswordProtectionMode(PasswordProtectionMode& mode) override {
        constexpr const char* kPrefix =
            "[huxwend_common::authentication::PasswordProtectionManagerImpl::GetPasswordProtectionMode] ";
        const auto read = [&] {
            const ost::PasswordProtectionSettings stored = ReadSettings();
            const bool on =
                !stored.passwordHash.empty() && !stored.passwordSalt.empty() && !stored.login.empty();
            TUVA_TRACE(tracer_.get(), 800)
                << kPrefix << "Password protection is " << (on ? "enabled" : "disabled");
            mode = on ? PasswordProtectionMode::ProductPassword : PasswordProtectionMode::Off;
        };
        return tuva::Guarded(tracer_.get(), read, kPrefix);
    }

    result_t GetLogin(tuva::string16_t& login) override {
        constexpr const char* kPrefix =
            "[huxwend_common::authentication::PasswordProtectionManagerImpl::GetLogin] ";
        TUVA_TRACE(tracer_.get(), 800) << kPrefix << "call";
        const auto read = [&] { login = std::u16string_view(ReadSettings().login); };
        return tuva::Guarded(tracer_.get(), read, kPrefix);
    }

private:
    ost::PasswordProtectionSettings ReadSettings() const {
        ost::ITaskManager* taskManager = nullptr;
        tuva::Check(provider_->GetTaskManager(taskManager));
        if (!taskManager) throw tuva::CheckFailedException() << "GetTaskManager returned null pointer";
        ost::cBLSettings settings;
        const result_t result =
            ost_tuva::OstrelErrorToTuvaResult(taskManager->GetProfileInfo("Product", settings));
        if (Failed(result))
            throw tuva::CheckResultFailedException(result) << "can't receive product settings";
        return std::move(settings.passwordProtection);
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<ost::IOstrelTaskManagerProvider> provider_;
};

}  // namespace

using product_platform::ServiceObject;
extern const ServiceObject kPasswordProtectionManager = ServiceObject::Of<PasswordProtectionManagerImpl>();

}  // namespace bl::security
