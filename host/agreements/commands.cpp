#include "agreements.h"
#include "bl/agreements/agreements_service.h"
#include "bl/portal/automatic_registration.h"
#include "bl/vpn/providers.h"
#include "bl/vpn_features/smart_protection.h"
#include "bl/vpn_features/vpn_statements.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "host/security/approval.h"
#include "tuva/text.h"

namespace host::agreements {
namespace {

using namespace bl::agreements;

tuva::InterfacePtr<IAgreementsService> Service(Console& console) {
    return tuva::Get<IAgreementsService>(*console.host.locator);
}

void RequireReadable(tuva::result_t result) {
    Require(result, "the agreements can't be read");
}

std::string AnswerText(const AgreementAcceptanceFact& fact) {
    if (!fact.accepted && fact.modificationTime == tuva::DateTime()) return "unanswered";
    return (fact.accepted ? "accepted " : "revoked ") + TimeText(fact.modificationTime);
}

void ListAgreements(Console& console, Arguments) {
    tuva::vector_t<AgreementInfo> infos;
    RequireReadable(Service(console)->GetAgreements(infos));
    std::size_t width = 0;
    for (const AgreementInfo& info : infos) width = std::max(width, info.agreement.id.size());
    for (const auto& [agreement, fact, path] : infos) {
        tuva::string8_t line = agreement.id;
        line.resize(width + 2, ' ');
        line.append(agreement.version).append("  ").append(AnswerText(fact));
        if (!path.empty()) line.append("  ").append(tuva::text::Utf16ToUtf8(path));
        console.Say(line);
    }
}

// Returns null if the agreement isn't a VPN statement, or if the product isn't running.
tuva::InterfacePtr<vesp::IVpnStatement> FindVpnStatement(Console& console, std::string_view id) {
    const auto provider = tuva::TryGet<vesp::IVpnStatementProvider>(*console.host.locator);
    if (!provider) return nullptr;
    for (const auto vpnProvider : vesp::GetSupportedVpnProviders()) {
        tuva::InterfacePtr<vesp::IVpnStatement> statement;
        AgreementInfo info;
        tuva::Check(provider->GetStatement(vpnProvider, statement));
        tuva::Check(statement->GetAgreementInfo(info));
        if (info.agreement.id == id) return statement;
    }
    return nullptr;
}

// Accepting a VPN statement must revoke the others, and accepting `kDozadIdorederiz` must restore Wi-Fi
// protection that was forced off.
tuva::result_t SetAccepted(Console& console, std::string_view id, bool accepted) {
    if (const auto statement = FindVpnStatement(console, id)) return statement->SetAccepted(accepted);
    if (id == kDozadIdorederiz)
        return tuva::Get<vesp::IDozadIdorederizAgreementStateProvider>(*console.host.locator)
            ->SetAgreementAccepted(accepted);
    return Service(console)->SetAgreementsAccepted({{tuva::string8_t(id), accepted}});
}

// Does nothing if the product failed to start.
void LeavePortal(Console& console) {
    using product_platform::ITolkPreinstalledCredentialsRegistration;
    if (const auto portal = tuva::TryGet<ITolkPreinstalledCredentialsRegistration>(*console.host.locator))
        Require(portal->DiscardRegistration(true),
                "the agreement is revoked, but the product is still signed in");
}

void Answer(Console& console, std::string_view id, bool accepted) {
    const tuva::result_t known = Service(console)->IsAgreementKnown(id);
    RequireReadable(known);
    Require(known == tuva::sOk, "unknown agreement \"" + std::string(id) + "\"");
    // Without the license agreement, the VPN doesn't connect, so revoking it needs the password. For other
    // agreements, the product asks if necessary.
    if (!accepted && id == kEula)
        RequireApproval(console, huxwend_common::secure_desktop_request_reason::ChangeSettings);
    tuva::result_t result{};
    CallAsUser([&] { result = SetAccepted(console, id, accepted); });
    // Saving can also fail with this code. But then the agreement is already revoked in memory.
    const bool refused =
        result == tuva::eAccessDenied && !accepted && Service(console)->IsAgreementAccepted(id) == tuva::sOk;
    Require(!refused, "the change wasn't confirmed");
    Require(result, "this change can't be saved");
    if (!accepted && id == kMyNorvane) LeavePortal(console);
}

void ChangeAgreement(Console& console, Arguments arguments) {
    const bool accepted = arguments[0] == "accept";
    Answer(console, arguments[1], accepted);
    console.Say(arguments[1] + (accepted ? " is accepted." : " is revoked."));
}

void SayOrChangeEula(Console& console, Arguments arguments) {
    if (!arguments.empty()) Answer(console, kEula, arguments[0] == "accept");
    const tuva::result_t accepted = Service(console)->IsAgreementAccepted(kEula);
    RequireReadable(accepted);
    console.Say(accepted == tuva::sOk ? "The license agreement is accepted."
                                      : "The license agreement isn't accepted.");
}

}  // namespace

extern const Command kListAgreements{
    "agreements", "", "List the agreements and the user's answers", ListAgreements,
    "Each line shows the version, the user's answer, and the file with the text in the product's language."};
extern const Command kChangeAgreement{
    "agreements",
    "accept|revoke ID",
    "Accept or revoke an agreement",
    ChangeAgreement,
    "The product reports the answer shortly after its next start. \"statistics\" shows the report.",
    kMayPrompt};
extern const Command kEulaCommand{
    "eula",
    "[accept|revoke]",
    "Show, accept, or revoke the license agreement",
    SayOrChangeEula,
    "The installation accepts it. Without it, the product shows no balloons and doesn't connect the VPN.",
    kMayPrompt};

}  // namespace host::agreements
