// Provides the VPN providers' statements: ordinary agreements, but accepting one revokes the others.
#include <algorithm>

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/logic.h"
#include "bl/vpn/providers.h"
#include "bl/vpn_features/vpn_statements.h"
#include "tuva/expect.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using agreements::AgreementInfo;
using agreements::IAgreementsService;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::result_t;
using vpn_client_facade::VpnProvider;

using Agreements = tuva::vector_t<AgreementInfo>;
using Statement = tuva::InterfacePtr<IVpnStatement>;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnStatementProviderEvents>>;

struct StatementRow {
    VpnProvider provider;
    std::string_view agreementId;
};
// Searched in both directions: by provider to find a statement, and by agreement ID to recognize
// an event. The first row is also the fallback, so its position matters.
constexpr StatementRow kStatements[] = {
    {VpnProvider::Pango, agreements::kPangoVpnStatement},  // also for unknown providers
    {VpnProvider::RuvuVpn, agreements::kRuvuVpnStatement},
    {VpnProvider::SdWanRu, agreements::kSdWanRuVpnStatement},
    {VpnProvider::SdWanGlobal, agreements::kSdWanGlobalVpnStatement},
};

// Never fails: a provider without a row gets the ID of the first one. Different providers can
// therefore share a statement, and code that must tell statements apart has to compare IDs.
std::string_view StatementIdOf(VpnProvider provider) {
    const auto row = std::ranges::find(kStatements, provider, &StatementRow::provider);
    return (row != std::end(kStatements) ? row : kStatements)->agreementId;
}

// Throws if the statement doesn't exist. Fills `all` if it is empty; pass it again for the next statement,
// because reading the agreements searches the disk for their texts.
AgreementInfo ReadStatement(IAgreementsService& service, VpnProvider provider, Agreements& all) {
    if (all.empty()) tuva::Check(service.GetAgreements(all));
    const auto found = std::ranges::find_if(
        all, [id = StatementIdOf(provider)](const AgreementInfo& info) { return info.agreement.id == id; });
    // Reached when the service doesn't list the agreement. The exception becomes a result in the
    // `Guarded` call around each use.
    tuva::Check(found != all.end());
    return *found;
}

// A snapshot of one statement. `SetAccepted` changes the service but not `info_`, so `IsAccepted`
// goes on reporting the state at creation, and the new state needs a new object from the provider.
class VpnStatement final : public tuva::Implements<IVpnStatement> {
public:
    VpnStatement(tuva::InterfacePtr<tuva::IServiceLocator> locator, AgreementInfo info, VpnProvider provider)
        : locator_(std::move(locator)), info_(std::move(info)), provider_(provider) {}

    result_t GetProvider(VpnProvider& provider) override {
        provider = provider_;
        return tuva::sOk;
    }
    // Both answers are success codes, so a caller must compare with `sOk`. `Succeeded` would be
    // true for a statement that isn't accepted as well.
    result_t IsAccepted() override { return info_.m_acceptanceFact.accepted ? tuva::sOk : tuva::sFalse; }
    result_t GetAgreementInfo(AgreementInfo& info) override {
        return tuva::Guarded(tracer(), [&] { info = info_; });
    }

    // Revokes the others before it accepts this one, and stops if that fails, so this statement
    // isn't accepted after a reported failure. If Pango's is accepted and RuvuVpn's gets accepted,
    // Pango's is revoked first. Withdrawing an acceptance leaves the other statements alone.
    result_t SetAccepted(bool accepted) override {
        tuva::InterfacePtr<IAgreementsService> service;
        result_t result = TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*locator_, service),
                                       "tuva::GetInterface(GetServiceLocator(), agreementService.Ref())");
        if (Succeeded(result) && accepted)
            result = TraceFailure(tracer(), RevokeOtherStatementsAcceptance(*service),
                                  "RevokeStatementsAcceptance(agreementService)");
        if (Failed(result)) return result;
        return TraceFailure(tracer(), service->SetAgreementAccepted(StatementIdOf(provider_), accepted),
                            "rc");
    }

private:
    static tuva::ITracer* tracer() { return tuva::ModuleTracer(); }

    // Keeps this statement: revoking it would leave none accepted until it is accepted again.
    result_t RevokeOtherStatementsAcceptance(IAgreementsService& agreementsService) const {
        // Filled by the first provider that needs it and reused for the others, so the loop reads
        // the agreements once.
        Agreements all;
        for (const VpnProvider vpnProvider : GetSupportedVpnProviders()) {
            // Compares IDs, not providers. An unlisted provider shares Pango's statement, and
            // comparing providers would revoke the very statement that is about to be accepted.
            if (StatementIdOf(vpnProvider) == StatementIdOf(provider_)) continue;
            const result_t result =
                TraceFailure(tracer(), RevokeStatementAcceptance(agreementsService, vpnProvider, all),
                             "RevokeStatementAcceptance(agreementsService, vpnProvider)");
            // Ends at the first failure. Statements revoked before it stay revoked.
            if (Failed(result)) return result;
        }
        return tuva::sOk;
    }

    static result_t RevokeStatementAcceptance(IAgreementsService& service, VpnProvider provider,
                                              Agreements& all) {
        return tuva::Guarded(tracer(), [&] {
            // Writes only if the statement is accepted, so the service isn't asked to revoke what
            // isn't accepted. A failure to read is returned and ends the caller's loop, while a
            // failure to revoke is traced and the loop goes on.
            if (ReadStatement(service, provider, all).m_acceptanceFact.accepted)
                std::ignore =
                    TUVA_TRY(tracer(), service.SetAgreementAccepted(StatementIdOf(provider), false));
        });
    }

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const AgreementInfo info_;
    const VpnProvider provider_;
};

class VpnStatementProvider final
    : public Logic<VpnStatementProvider, WithPipeline, Uses<IAgreementsService>,
                   Publishes<IVpnStatementProvider, Subscribers>, Follows<IAcceptanceFactChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x5E978ECE};
    static constexpr char kName[] = "VpnStatementProvider";

    using Logic::Logic;

    // The caller must pass an empty pointer, and a filled one is refused before anything is read.
    result_t GetStatement(VpnProvider vpnProvider, Statement& statement) override {
        if (!IsEmpty(statement)) return tuva::eInvalidArgument;
        return TUVA_TRY(tracer(), GetStatementImpl(vpnProvider, statement));
    }

    // Returns the first accepted statement in the order of the supported providers. If none is
    // accepted, the result is `sFalse`, a success code, and the pointer stays empty. A statement
    // that can't be read ends the search with its error.
    result_t GetAcceptedStatement(Statement& statement) override {
        if (!IsEmpty(statement)) return tuva::eInvalidArgument;
        Agreements all;
        for (const VpnProvider provider : GetSupportedVpnProviders()) {
            // A separate pointer, so that the caller's one is set only for an accepted statement.
            Statement candidate;
            if (const result_t result = GetStatementImpl(provider, candidate, all); Failed(result))
                return TraceFailure(tracer(), result, "GetStatementImpl(provider, statement_.Ref())");
            if (candidate->IsAccepted() != tuva::sOk) continue;
            statement = std::move(candidate);
            return tuva::sOk;
        }
        return tuva::sFalse;
    }

    // Arrives for agreements of other kinds too, which are ignored with success. For a statement,
    // the row found by ID gives the provider, and a new object is read for the subscribers.
    result_t OnAcceptanceFactChanged(const agreements::AgreementAcceptanceFact& fact) override {
        if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
        const auto row =
            std::ranges::find(kStatements, std::string_view(fact.agreementId), &StatementRow::agreementId);
        if (row == std::end(kStatements)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << fact.agreementId << " acceptance state changed to " << fact.accepted;

        Statement statement;
        if (const result_t result = GetStatementImpl(row->provider, statement); Failed(result))
            return TraceFailure(tracer(), result, "GetStatementImpl(vpnProvider, statement.Ref())");
        // Tells the subscribers from the pipeline, not from within the service's event. The copied
        // pointer keeps the statement alive until the task has run.
        return PushSequentialTask([this, statement] {
            Subscribers::Fire(&IVpnStatementProviderEvents::OnStatementChanged, statement.get());
        });
    }

private:
    bool IsEmpty(const Statement& statement) {
        return tuva::Expect(tracer(), !statement, "statement && !*statement");
    }

    // For a single statement: starts with an empty list, so the agreements are read anew.
    result_t GetStatementImpl(VpnProvider provider, Statement& statement) {
        Agreements all;
        return GetStatementImpl(provider, statement, all);
    }
    result_t GetStatementImpl(VpnProvider provider, Statement& statement, Agreements& all) {
        return Guarded([&] {
            // The statement gets the locator because `SetAccepted` looks up the service itself, at
            // the time of the call.
            statement = tuva::Make<VpnStatement>(
                context().locator, ReadStatement(Get<IAgreementsService>(), provider, all), provider);
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnStatementProvider = LogicRegistryRecord::Of<VpnStatementProvider>();

}  // namespace bl::vpn_features
