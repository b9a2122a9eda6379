#include "bl/updater/updater_identity.h"

#include <boost/lexical_cast.hpp>

#include "bl/core/custom_build_info.h"
#include "bl/core/logic.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;
using ::updater::IUpdaterIdentity;
using ::updater::UpdaterClientIdentity;

class UpdaterIdentity final : public Logic<UpdaterIdentity, ManagedByHost, Requires<ICustomBuildInfoProvider>,
                                           Publishes<IUpdaterIdentity>> {
public:
    static constexpr tuva::ClassId kClassId{0x5006D783};
    static constexpr char kName[] = "UpdaterIdentity";

    explicit UpdaterIdentity(Context context) : Logic(std::move(context)) { Get<ICustomBuildInfoProvider>(); }

    result_t GetClientIdentity(tuva::any_struct_t& out) override {
        try {
            tuva::any_struct_t made(
                tuva::GetSerObjDescriptor(*context().locator, UpdaterClientIdentity::kSerId));
            Describe(tuva::Cast<UpdaterClientIdentity>(made));
            out = std::move(made);
            return tuva::sOk;
        } catch (const tuva::Exception&) {
            std::ignore = tuva::handle_current_exception(tracer());
            return tuva::eUnspecifiedError;
        } catch (...) {
            return tuva::handle_current_exception(tracer());
        }
    }

private:
    void Describe(UpdaterClientIdentity& identity) {
        identity.requestNumber = requests_++;
        identity.applicationId = GetApplicationId();

        const string16_t installation = GetRequired(u"%PCID%");
        identity.installationId = tuva::ParseGuidHexText(installation);
        TUVA_TRACE(tracer(), 700) << "Installation id = " << installation;

        const string16_t version = GetRequired(u"%ProductVersion%");
        const auto parts = tuva::text::Split(version, u".");
        tuva::Check(parts.size() == identity.buildNumber.size());
        std::ranges::transform(parts, identity.buildNumber.begin(), [](std::u16string_view part) {
            return boost::lexical_cast<std::uint32_t>(tuva::text::Utf16ToUtf8(part));
        });
        TUVA_TRACE(tracer(), 700) << "Build number = " << version;
    }

    std::uint32_t GetApplicationId() {
        std::uint32_t id = 0;
        if (const result_t result = Get<ICustomBuildInfoProvider>().GetApplicationId(id); Failed(result)) {
            TUVA_TRACE(tracer(), 300)
                << "m_customBuildInfoProvider->GetApplicationId(id) failed: result = " << result
                << "; Failed to get application id";
            return 0;
        }
        TUVA_TRACE(tracer(), 700) << "Application id = " << id;
        return id;
    }

    string16_t GetRequired(std::u16string_view name) const {
        string16_t value = tuva::GetEnvironmentString(context().environment.get(), name);
        tuva::Check(!value.empty());
        return value;
    }

    std::atomic<std::uint8_t> requests_ = 0;
};

}  // namespace

extern const LogicRegistryRecord kUpdaterIdentity = LogicRegistryRecord::Of<UpdaterIdentity>();

}  // namespace bl::updater
