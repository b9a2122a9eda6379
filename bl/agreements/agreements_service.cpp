// Gives the product access to the agreements manager. Adds staged answers from the registry, texts, the
// revocation of other versions, and the user's confirmation.
#include "bl/agreements/agreements_service.h"

#include <algorithm>

#include "bl/agreements/agreement_finder.h"
#include "bl/core/package.h"
#include "bl/core/product_info.h"
#include "bl/security/secure_desktop.h"
#include "staged_facts.h"
#include "text_search.h"
#include "tuva/event_list.h"
#include "tuva/host/environment.h"
#include "tuva/letter_case.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/token.h"

namespace bl::agreements {
namespace {

using namespace licensing::agreements;
using namespace tuva;

bool IsExplicit(const AgreementDescription& agreement) {
    return text::EqualsIgnoreCase(agreement.type, "explicit");
}

// Returns a failure for answers that may be lost at the stop.
result_t RequireStored(result_t answer) {
    // Puts back the bit that the manager cleared when it entered an answer but couldn't save it. A
    // code that is already a failure stays one.
    return answer == sOk ? sOk : Result(Code(answer) | IAgreementsManager::kFailureBit);
}

// Each registered answer goes to the manager, directly or through
// RegisterFactRevokingOtherVersions, and subscribers hear of it only after the manager has taken
// it. Helpers throw through Check, and Guarded in the public calls turns that into a result code.
class AgreementsService final : public Implements<IAgreementsService, IAgreementsPath,
                                                  EventSource<IAgreementFactRegisteredEventSubscription>> {
public:
    static constexpr ClassId kClassId{IAgreementsPath::kServiceKey};

    explicit AgreementsService(IServiceLocator& locator)
        : locator_(&locator), tracer_(Get<ITracer>(locator)) {}

    // --- Staged answers

    result_t ScheduleRegisterAgreement(const AgreementAcceptanceFact& fact) override {
        TUVA_TRACE(tracer(), 700) << "Schedule register agreement " << fact.agreementId << " with accepted "
                                  << (fact.accepted ? "yes" : "no");
        return Guarded(tracer(), [&] { return StagedFacts(*locator_, tracer()).Write(fact); });
    }

    result_t RegisterScheduledAgreements() override {
        return Guarded(tracer(), [&] {
            // Must succeed first, as it fills `explicit_`, which the loop reads.
            const result_t result = TUVA_TRY(tracer(), CheckAndInitializedAgreementManager());
            if (Failed(result)) return result;
            std::scoped_lock lock(stagingLock_);
            StagedFacts staged(*locator_, tracer());
            // Asks only for IDs that the settings know as explicit; a staged answer for another ID
            // is passed over. The result is sOk even if some answers fail, and clearing the staged
            // ones is a separate call.
            for (const AgreementDescription& agreement : *explicit_)
                if (const auto fact = staged.Read(agreement.id)) RegisterStaged(*fact);
            return sOk;
        });
    }

    result_t ClearScheduledAgreements() override {
        TUVA_TRACE(tracer(), 700) << "Clear agreements storage";
        return Guarded(tracer(), [&] { return StagedFacts(*locator_, tracer()).Clear(); });
    }

    // --- Answers

    result_t SetAgreementAccepted(std::string_view id, bool accepted) override {
        return SetAgreementVersionAccepted(id, {}, accepted);
    }

    result_t SetAgreementVersionAccepted(std::string_view id, std::string_view version,
                                         bool accepted) override {
        return RequireStored(Answer(id, version, accepted));
    }

    result_t SetAgreementsAccepted(const vector_t<AgreementAcceptance>& answers) override {
        return Guarded(tracer(), [&] {
            using namespace huxwend_common;
            // Asks at most once for the whole list and before the first answer is entered, so a
            // refusal changes nothing.
            if (std::ranges::any_of(answers, [&](const auto& answer) { return NeedsConfirmation(answer); }) &&
                !ConfirmSettingsOperation(*locator_, secure_desktop_request_reason::ChangeSettings,
                                          secure_desktop_request_mode::Default)) {
                TUVA_TRACE(tracer(), 500) << "User did not allow change agreements";
                return eAccessDenied;
            }
            // Ends the impersonation of the caller until the scope closes, so the answers are
            // registered under the process's own account. It comes after the confirmation, which
            // still runs as the caller.
            const windows::RevertToSelfScope asService;
            result_t first = sOk;
            for (const auto& [id, accepted] : answers) {
                const result_t result = Answer(id, {}, accepted);
                // A failure throws and ends the loop, but the answers entered before it stay. A
                // success other than sOk lets the loop go on and is remembered: results sOk,
                // unsaved, sOk still make RequireStored report a failure.
                Check(result);
                if (first == sOk) first = result;
            }
            return RequireStored(first);
        });
    }

    // --- Queries

    result_t GetAgreements(vector_t<AgreementInfo>& infos) override {
        infos.clear();
        return Guarded(tracer(), [&] {
            vector_t<AgreementDescription> agreements;
            if (const result_t result = TUVA_TRY(tracer(), Manager().GetAgreements(agreements));
                Failed(result))
                return result;
            for (const AgreementDescription& agreement : agreements) {
                AgreementInfo info{agreement};
                // An agreement whose text can't be found is still listed, with an empty path.
                if (IsExplicit(agreement) && Failed(GetAgreementPath(agreement, info.path)))
                    info.path.clear();
                const result_t result =
                    TUVA_TRY(tracer(), Manager().GetAcceptanceFact(agreement.id, info.m_acceptanceFact));
                if (Failed(result)) return result;
                infos.push_back(std::move(info));
            }
            return sOk;
        });
    }

    result_t IsAgreementAccepted(std::string_view id) override {
        AgreementAcceptanceFact fact;
        return GetAcceptedFact(id, fact);
    }

    result_t GetAcceptedFact(std::string_view id, AgreementAcceptanceFact& fact) override {
        return Guarded(tracer(), [&] {
            vector_t<AcceptanceFactInfo> infos;
            const result_t result = TUVA_TRY(tracer(), Manager().GetAllAcceptanceFactInfos(infos));
            if (Failed(result)) return result;
            // Looks at every version, auxiliary ones included, and takes the first accepted one in
            // the manager's order, which need not be the latest.
            for (const AcceptanceFactInfo& info : infos)
                if (info.state == AgreementState::Accepted && info.agreementId == id)
                    return fact = {info.agreementId, info.modificationTime, true, info.version}, sOk;
            return sFalse;
        });
    }

    result_t GetAgreementState(std::string_view id) override {
        return Guarded(tracer(), [&] {
            AgreementAcceptanceFact fact;
            if (const result_t result = TUVA_TRY(tracer(), Manager().GetAcceptanceFact(id, fact));
                Failed(result))
                return result;
            // A default time marks an agreement that was never answered, which `accepted` alone
            // can't tell from a rejected one. Only the default version is looked at.
            if (fact.modificationTime == DateTime()) return eInvalidState;
            return fact.accepted ? sOk : sFalse;
        });
    }

    result_t IsAgreementKnown(std::string_view id) override {
        return Guarded(tracer(), [&] {
            AgreementDescription agreement;
            const result_t result = FindCurrent(id, agreement);
            // Only main agreements are searched, so an ID with nothing but auxiliary versions is
            // unknown here. Other failures pass through, so that an error isn't taken for a no.
            return result == eNotFound ? sFalse : result;
        });
    }

    // --- Texts

    result_t GetAgreementPath(const AgreementDescription& agreement, string16_t& path) override {
        return Guarded(tracer(), [&] {
            const auto environment = TryGet<IEnvironment>(*locator_);
            return FindAgreementPath(GetEnvironmentString(environment.get(), u"%Doc%"),
                                     GetEnvironmentString(environment.get(), u"%Localization%"), agreement,
                                     product_info::GetProductInfo().GetProductType(), path);
        });
    }

    result_t FindAgreementPath(std::u16string_view documents, std::u16string_view localization,
                               const AgreementDescription& agreement, std::u16string_view productType,
                               string16_t& path) override {
        TUVA_TRACE(tracer(), 700) << "Providing agreements path for " << productType;
        return Guarded(tracer(), [&] {
            // ExplicitVersion reads `explicit_` without the lock and without testing it, so this
            // must succeed first.
            const result_t result = TUVA_TRY(tracer(), CheckAndInitializedAgreementManager());
            if (Failed(result)) return result;
            // The view points into `explicit_`, which isn't changed once it is set.
            const std::string_view version = ExplicitVersion(agreement.id);
            path = FindProductFolder(tracer(), documents, productType);
            return FindLocalizedFile(tracer(), localization, TextFileName(agreement.id, version), path);
        });
    }

private:
    ITracer* tracer() const { return tracer_.get(); }

    IAgreementsManager& Manager() {
        std::unique_lock lock(lock_);
        if (manager_) return *manager_;
        // `lock_` isn't recursive, so it is released during the lookup: a call back into this
        // method would otherwise deadlock. Two threads may look up at once, and the first pointer
        // stored wins. It isn't replaced later, so the returned reference outlives the lock.
        lock.unlock();
        InterfacePtr<IAgreementsManager> manager;
        Check(GetInterfaceNoThrow(*locator_, manager));
        lock.lock();
        if (!manager_) manager_ = manager;
        return *manager_;
    }

    // After this succeeds, `explicit_` can be read without the lock.
    result_t CheckAndInitializedAgreementManager() {
        if (std::scoped_lock lock(lock_); explicit_) return sOk;
        TUVA_TRACE(tracer(), 700) << "Initialization of agreement manager";
        vector_t<AgreementDescription> agreements, auxiliary;
        // Called without `lock_`, because Manager takes it itself.
        if (const result_t result = TUVA_TRY(tracer(), Manager().GetAgreements(agreements)); Failed(result))
            return result;
        Check(Manager().GetAuxiliaryAgreements(auxiliary));
        // Main agreements go first, so ExplicitVersion prefers a main version to an auxiliary one
        // with the same ID.
        agreements.insert(agreements.end(), auxiliary.begin(), auxiliary.end());
        std::erase_if(agreements, std::not_fn(IsExplicit));
        for (const auto& [id, version, type] : agreements)
            TUVA_TRACE(tracer(), 700) << "Explicit agreement - " << id << " with version " << version;

        // Another thread may have stored its list meanwhile; that one stays, as readers may
        // already use it without the lock. The copy keeps `agreements` for the test below.
        if (std::scoped_lock lock(lock_); !explicit_) explicit_ = agreements;
        if (!agreements.empty()) return sOk;
        TUVA_TRACE(tracer(), 300) << "There is no explicit agreements";
        return eNotFound;
    }

    std::string_view ExplicitVersion(const string8_t& id) const {
        const auto found = std::ranges::find(*explicit_, id, &AgreementDescription::id);
        if (found != explicit_->end()) return found->version;
        TUVA_TRACE(tracer(), 700) << "Can't find path for " << id;
        return {};
    }

    // Without a version the finder gives the first main version, the same one that the manager
    // takes as default.
    result_t FindCurrent(std::string_view id, AgreementDescription& agreement) {
        return product_platform::AgreementFinder(tracer(), Manager())
            .TryFind({AgreementFilter::ById, string8_t(id)}, agreement);
    }

    bool NeedsConfirmation(const AgreementAcceptance& answer) {
        // Only withdrawing one of these two agreements asks the user, and only if some version is
        // accepted now. Accepting, or refusing again, doesn't ask.
        if (answer.accepted || (answer.id != kZeph && answer.id != kMarketing)) return false;
        const result_t accepted = IsAgreementAccepted(answer.id);
        Check(accepted);
        return accepted == sOk;
    }

    // Returns the manager's result.
    result_t Answer(std::string_view id, std::string_view version, bool accepted) {
        return Guarded(tracer(), [&] {
            return RegisterFactRevokingOtherVersions(
                {string8_t(id), DateTime::Now(), accepted, string8_t(version)});
        });
    }

    // A failure must not prevent the other answers.
    void RegisterStaged(const AgreementAcceptanceFact& fact) {
        TUVA_TRACE(tracer(), 700) << "Set agreement fact for '" << fact.agreementId << "', is accepted - "
                                  << fact.accepted << ", version - [" << fact.version << "]";
        // Both conditions must hold: a refusal with a real time is registered, and so is an
        // acceptance without one.
        if (fact.modificationTime == DateTime() && !fact.accepted) {
            TUVA_TRACE(tracer(), 700) << "Skip not accepted agreement with invalid time";
            return;
        }
        std::ignore = Guarded(tracer(), [&] { RegisterFact(fact); });
    }

    void RegisterFact(const AgreementAcceptanceFact& fact) {
        if (fact.version.empty()) {
            std::ignore = RegisterFactRevokingOtherVersions(fact);
            return;
        }
        // With an explicit version only that version changes; accepted answers to others stay.
        // Check throws before the event, so subscribers don't hear of a failed answer.
        Check(Manager().RegisterAcceptanceFact(fact));
        Fire(&IAgreementFactRegisteredEvent::OnAgreementFactRegistered, fact);
    }

    result_t RegisterFactRevokingOtherVersions(const AgreementAcceptanceFact& fact) {
        AgreementDescription agreement{fact.agreementId, fact.version};
        // The version must be known before the comparison below. With an empty one, each accepted
        // version would differ from it, and the current one would be revoked along with the
        // others.
        if (fact.version.empty()) Check(FindCurrent(fact.agreementId, agreement));
        vector_t<AcceptanceFactInfo> infos;
        Check(Manager().GetAllAcceptanceFactInfos(infos));

        // One batch, so the manager enters the answer and the revocations together or not at all.
        // With versions 1 and 2 accepted, accepting 3 sends 3 as accepted and 1 and 2 as not
        // accepted. Refusing 3 revokes them too.
        vector_t<AgreementAcceptanceFact> facts{
            {fact.agreementId, fact.modificationTime, fact.accepted, agreement.version}};
        for (const auto& [id, version, time, state] : infos)
            if (state == AgreementState::Accepted && id == agreement.id && version != agreement.version)
                facts.push_back({id, DateTime::Now(), false, version});
        const result_t result = Manager().RegisterAcceptanceFacts(facts);
        Check(result);
        // Fired once, with the fact as given: the version may be empty, and the revocations aren't
        // mentioned.
        Fire(&IAgreementFactRegisteredEvent::OnAgreementFactRegistered, fact);
        return result;
    }

    const InterfacePtr<IServiceLocator> locator_;
    const InterfacePtr<ITracer> tracer_;
    // Held while staged answers are registered and reported, so that two runs don't mix. Recursive, because
    // subscribers may call back.
    std::recursive_mutex stagingLock_;
    std::mutex lock_;  // guards the rest, which is set only once
    InterfacePtr<IAgreementsManager> manager_;
    std::optional<vector_t<AgreementDescription>> explicit_;
};

}  // namespace

extern const product_platform::ServiceObject kAgreementsService =
    product_platform::ServiceObject::Of<AgreementsService>();

}  // namespace bl::agreements
