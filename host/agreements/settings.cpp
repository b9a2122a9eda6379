// The product's agreements, and the features that require them.
#include "agreements.h"
#include "bl/agreements/agreement_ids.h"

namespace host::agreements {
namespace {

using namespace bl::agreements;
using namespace licensing::agreements;

AgreementDescription Explicit(std::string_view id) {
    return {tuva::string8_t(id), kCurrentVersion, "explicit"};
}

AgreementDescription Older(std::string_view id, std::string_view version) {
    return {tuva::string8_t(id), tuva::string8_t(version), "auxiliary"};
}

FeatureRequirementRule Needs(std::uint32_t feature, std::initializer_list<std::string_view> all) {
    AgreementAlternative alternative;
    for (const std::string_view id : all) alternative.agreementIds.emplace_back(id);
    return {feature, {alternative}};
}

}  // namespace

AgreementsManagerSettings DefaultSettings() {
    return {
        .agreements =
            {
                Explicit(kEula),
                Explicit(kZeph),
                Explicit(kMarketing),
                Explicit(kMyNorvane),
                Explicit(kMyNorvaneFeatures),
                Explicit(kMyNorvaneLite),
                Explicit(kPrivacyPolicy),
                Explicit(kDpdp),
                Explicit(kPangoVpnStatement),
                Explicit(kRuvuVpnStatement),
                Explicit(kSdWanRuVpnStatement),
                Explicit(kSdWanGlobalVpnStatement),
                Explicit(kDozadIdorederiz),
            },
        .featureRules =
            {
                Needs(0x440393A6, {kEula}),              // requests to the VPN service
                Needs(0xA40F6B9E, {kZeph, kMarketing}),  // usage statistics, with the next two IDs
                Needs(0xE609045D, {kZeph, kMarketing}), Needs(0x4449545B, {kZeph, kMarketing}),
                Needs(0x7AA59017, {kZeph, kMarketing}),  // messages: "ApplicationButton"
                Needs(0x46792E81, {kZeph, kMarketing}),  // messages: "ContentRead"
                Needs(0xFD49709E, {kZeph, kMarketing}),  // messages: "LicenseNotification"
                Needs(0x9C360B4E, {kZeph, kMarketing}),  // "Ipm", the stream for all three

                // Other statistics streams. Streams that aren't listed are never sent, except for the answers
                // to agreements.
                Needs(0xC7C5DBD5, {kZeph}),  // "ErrorWatch"
                Needs(0xCFB923FE, {kZeph}),  // "ErrorWatch_TfuHangReason"
                Needs(0x43BD1E8B, {kZeph}),  // crashes
                Needs(0x701E6B9A, {kZeph}),  // new versions
                Needs(0xD387767F, {kZeph}),  // patches
                Needs(0x664C7D47, {kZeph}),  // password events
                Needs(0x43DEF103, {kZeph}),  // secure browser: starts
                Needs(0xD02EEC5E, {kZeph}),  // secure browser: edited URLs
            },
        .auxiliaryAgreements =
            {
                Older(kEula, "2021.1"),
                Older(kMyNorvane, kMyNorvaneCarriedOverVersion),
            },
        .statisticsSendLimit = 1,
    };
}

}  // namespace host::agreements
