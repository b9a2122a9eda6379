/*
 * Derives the installation ID from properties of the machine and answers queries for the version,
 * hotfix, locale and environment variables. The ID starts as the machine ID, may be extended by a
 * second system ID, is converted to narrow text and then turned into a signature string. Nothing
 * is cached: each call computes or looks up its answer again. A free function at the end reads one
 * more value from the environment, with a fallback given by the caller.
 */
#include "bl/vpn_features/product_info_provider.h"

#include "bl/core/logic.h"
#include "bl/core/product_hotfix.h"
#include "bl/crypto/signature.h"
#include "bl/machine/disk_serial.h"
#include "bl/product/locale_parts.h"
#include "bl/product/machine_id.h"
#include "tuva/host/environment.h"
#include "tuva/host/system_info.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

// Returns an empty string on failure.
string8_t SystemDiskSerial() {
    string16_t volume;
    string8_t serial;
    // Both results are ignored because the serial is used in a trace and nowhere else: a failure
    // leaves the text empty and must not disturb the caller.
    std::ignore = GetSystemVolumeName(volume);
    std::ignore = GetDiskSerialNumber(volume, serial);
    return serial;
}

class ProductInfoProvider final
    : public Logic<ProductInfoProvider, Requires<IProductHotfix>,
                   Publishes<IVespEnvironment, IVespProductInfoProvider, IVpnServiceInfoProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x189E26A7};
    static constexpr char kName[] = "ProductInfoProvider";
    using Logic::Logic;

    // The VPN service identifies the installation by this ID: its calculation must never change.
    result_t GetInstallationId(string16_t& id) override {
        return Guarded([&] {
            string8_t machine;
            // A failed conversion throws before `id` is assigned, so the caller never gets an ID
            // made from partial text.
            tuva::Check(tuva::text::WideToMultibyte(DescribeMachine(), machine));
            id = tuva::text::Cast<string16_t>(signature_helper::GetSignatureString(machine));
            // The disk serial is traced next to the ID but isn't part of its calculation.
            TUVA_TRACE(tracer(), 700) << "DSN: " << SystemDiskSerial();
        });
    }

    // Delegates, so both methods give the same ID. Check() turns a failure into an exception,
    // which Guarded() turns back into a result.
    result_t CopyInstallationId(string16_t& id) override {
        return Guarded([&] { tuva::Check(GetInstallationId(id)); });
    }

    result_t GetProductVersion(string16_t& version) override {
        version = tuva::GetEnvironmentString(environment(), u"ProductVersion");
        return tuva::sOk;
    }

    result_t GetProductHotfix(string16_t& hotfix) override {
        return Guarded([&] { return Get<IProductHotfix>().GetFullHotfixName(hotfix); });
    }

    result_t GetVpnServiceInfo(VpnServiceInfo& info) override {
        return Guarded([&] {
            const LocaleParts locale(context().locator.get());
            info = {locale.language, locale.region};
            TUVA_TRACE(tracer(), 700) << "GetVpnServiceInfo: customerLanguage='" << info.customerLanguage
                                      << "' customerCountry='" << info.customerCountry << "'";
        });
    }

    result_t ExpandEnvironmentVars(std::u16string_view text, string16_t& expanded) override {
        return Guarded([&] { return environment()->ExpandEnvironmentVars(text, expanded); });
    }

private:
    tuva::IEnvironment* environment() const { return context().environment.get(); }

    // Builds the text that the installation ID is calculated from, so its content and order
    // matter. The machine ID is required and a failure throws. The additional ID is optional and
    // follows without a separator: "A" and "B" give "AB", and "A" remains if the second query
    // fails.
    string16_t DescribeMachine() const {
        tuva::IServiceLocator& locator = *context().locator;
        string16_t text;
        tuva::Check(tuva::Get<IMachineId>(locator)->GetMachineId(text));
        // A value of 0 limits the text to the machine ID, and the second query isn't made.
        if (tuva::GetEnvironmentValue(environment(), u"UseAdditionalParametersForInstallationId") == 0)
            return text;
        string16_t more;
        if (Succeeded(tuva::Get<tuva::ISystemInfoProvider>(locator)->GetAdditionalSystemId(more)))
            text += more;
        return text;
    }
};

}  // namespace

extern const LogicRegistryRecord kProductInfoProvider = LogicRegistryRecord::Of<ProductInfoProvider>();

}  // namespace bl::vpn_features

namespace vesp {

tuva::string8_t GetZivaId(tuva::IEnvironment* environment, std::string_view otherwise) {
    return tuva::GetEnvironmentString(environment, "%ZivaId%", otherwise);
}

}  // namespace vesp
