// Keeps the user's answers: in a table, in the storage, and as a history for statistics.
//
// `agreementsLock_` is held during calls to the storage and the statistics transport, so that answers are
// stored and sent in order. It is recursive, because a transport may ask for the facts. Subscribers are
// notified without it, and feature checks never take it.
#include "bl/agreements/agreements_manager.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/feature_permission.h"
#include "bl/core/package.h"
#include "diagnostics.h"
#include "feature_permissions.h"
#include "history.h"
#include "tuva/host/feature_flags.h"
#include "tuva/host/json.h"
#include "tuva/windows/version_info.h"

namespace licensing::agreements {
namespace {

using bl::agreements::AgreementFact;
using tuva::result_t;
using tuva::vector_t;
using Facts = std::span<const AgreementAcceptanceFact>;

constexpr char kNoHistorySwitch[] = "lic.agr.DoNotCollectAcceptanceFactsChanges";

// A rejected and an unanswered entry both become not accepted here; the unanswered one still has
// its default time.
AgreementAcceptanceFact ToFact(const AgreementEntry& entry) {
    return {entry.id, entry.modificationTime, entry.IsAccepted(), entry.version};
}

AcceptanceFactInfo ToInfo(const AgreementEntry& entry) {
    return {entry.id, entry.version, entry.modificationTime, entry.state};
}

// Maps the state to the stored answer. Unanswered entries are written too, as kNoFact, which
// ReplayStoredFacts skips when it reads them back.
Agreement ToStored(const AgreementEntry& entry) {
    const std::uint8_t answer = entry.IsAccepted() ? Agreement::kAccepted : Agreement::kRejected;
    return {entry.id, entry.version, entry.modificationTime,
            entry.state == AgreementState::NotAccepted ? Agreement::kNoFact : answer};
}

tuva::string8_t Named(std::string_view id, std::string_view version) {
    return tuva::string8_t(id).append("(").append(version).append(")");
}

struct FeatureNumber {
    std::uint32_t value;
    friend tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, FeatureNumber number) {
        return out << number.value << " [" << tuva::trace::WriteHex32{number.value} << "]";
    }
};

// The settings make the table, ReplayStoredFacts fills in the saved answers, and Register changes
// them later. After each change the features are recomputed. Until Init has run the table is
// empty, so lists come back empty and a fact lookup gives eNotFound.
class AgreementsManager final
    : public tuva::Implements<IAgreementsManager, IAgreementsManagerInit, IAgreementsManagerReset,
                              IFeatureAllowedChecker, IFeatureAllowedChecker2, IFeatureAllowedChecker3,
                              IFeatureAllowedChecker4, IAgreementFactsProvider, IAgreementsStatisticsSender,
                              IUserAgreementsProvider> {
public:
    static constexpr tuva::ClassId kClassId = kAgreementsManagerClass;

    explicit AgreementsManager(tuva::IServiceLocator& locator)
        : own_(locator),
          data_(locator),
          events_(Query<IAcceptanceFactEventQueue>(*Require<IAgreementChangedEventsSubscription>(
              locator, "Failed to get AgreementChangedEventsSubscription"))) {}

    // --- Settings

    result_t Init(const AgreementsManagerSettings* settings) override {
        return Guard(tracer(), "AgreementsManager::ApplySettings", [&] {
            AGREEMENTS_TRACE(tracer(), 700) << tuva::ModuleVersionText();
            AGREEMENTS_TRACE(tracer(), 700) << "Constructing AgreementManager";
            // Read only here, so ResetSettings keeps the choice made at Init.
            historyDisabled_ = IsSwitchedOn(kNoHistorySwitch);
            AGREEMENTS_TRACE(tracer(), 700) << "Collecting of acceptance facts changes history is "
                                            << (historyDisabled_ ? "disabled" : "enabled");
            // The revoked facts returned here are dropped: Init announces nothing, unlike
            // ResetSettings.
            ApplySettings(settings);
        });
    }

    result_t ResetSettings(const AgreementsManagerSettings* settings) override {
        AGREEMENTS_TRACE(tracer(), 700) << "Resetting AgreementsManager settings";
        return Guard(tracer(), "AgreementsManager::ApplySettings", [&] {
            if (const auto gone = ApplySettings(settings); !gone.empty()) Announce(gone);
        });
    }

    // --- Answers

    result_t RegisterAcceptanceFact(const AgreementAcceptanceFact& fact) override {
        return Register({&fact, 1});
    }
    result_t RegisterAcceptanceFacts(const vector_t<AgreementAcceptanceFact>& facts) override {
        // An empty list would otherwise add a history record and save the table for no change.
        return facts.empty() ? tuva::sOk : Register(facts);
    }

    // --- Queries

    result_t GetAgreements(vector_t<AgreementDescription>& agreements) override {
        return Describe("AgreementsManager::GetAgreements", false, agreements);
    }

    result_t GetAuxiliaryAgreements(vector_t<AgreementDescription>& agreements) override {
        AGREEMENTS_TRACE(tracer(), 700) << "All auxiliary agreements requested";
        return Describe("AgreementsManager::GetAuxiliaryAgreements", true, agreements);
    }

    result_t GetAcceptanceFact(std::string_view agreementId, AgreementAcceptanceFact& fact) override {
        AGREEMENTS_TRACE(tracer(), 700) << "Acceptance fact for " << agreementId << " requested";
        return GetFact(agreementId, std::nullopt, fact);
    }

    result_t GetAcceptanceFact(const AgreementKey& key, AgreementAcceptanceFact& fact) override {
        AGREEMENTS_TRACE(tracer(), 700)
            << "Acceptance fact for " << key.id << "(" << key.version << ") requested";
        return GetFact(key.id, key.version, fact);
    }

    result_t GetAllAcceptanceFacts(vector_t<AgreementAcceptanceFact>& facts) override {
        AGREEMENTS_TRACE(tracer(), 700) << "All acceptance facts requested";
        return List("AgreementsManager::GetAllAcceptanceFacts", facts,
                    [&](const AgreementEntry& entry) { facts.push_back(ToFact(Traced(entry))); });
    }

    result_t GetAllAcceptanceFactInfos(vector_t<AcceptanceFactInfo>& infos) override {
        AGREEMENTS_TRACE(tracer(), 700) << "All acceptance facts' infos requested";
        return List("AgreementsManager::GetAllAcceptanceFactInfos", infos,
                    [&](const AgreementEntry& entry) { infos.push_back(ToInfo(Traced(entry))); });
    }

    result_t GetAgreementFacts(vector_t<AgreementFact>& facts) override {
        AGREEMENTS_TRACE(tracer(), 700) << "IPM requested agreement facts";
        return ListForServers("AgreementsManager::GetAgreementFacts", facts);
    }

    result_t GetAllUserAgreements(vector_t<AgreementFact>& facts) override {
        AGREEMENTS_TRACE(tracer(), 700) << "All user agreements requested";
        return ListForServers("AgreementsManager::GetAllUserAgreements", facts);
    }

    // --- Features

    result_t IsFeatureAllowed(std::uint32_t featureId) override { return IsFeatureAllowed(featureId, 0); }

    result_t IsFeatureAllowed(std::uint32_t featureId, std::uint32_t subId) override {
        const bool allowed = features_.IsAllowed({featureId, subId});
        AGREEMENTS_TRACE(tracer(), 700)
            << "Feature (id: " << FeatureNumber{featureId} << ", subid: " << FeatureNumber{subId} << ") is "
            << (allowed ? "allowed" : "not allowed");
        // sFalse is a success code, so callers must compare with sOk instead of testing for
        // failure.
        return allowed ? tuva::sOk : tuva::sFalse;
    }

    result_t HasAgreementRequirement(std::uint32_t featureId, std::uint32_t subId) override {
        return features_.HasRequirement({featureId, subId}) ? tuva::sOk : tuva::sFalse;
    }

    // --- Statistics

    result_t SendAgreementsStatistics() override {
        return Guard(tracer(), "AgreementsManager::SendAgreementsStatistics", [&] {
            // Held from the read to the save. Otherwise an answer registered by another thread in
            // between could add a history record that SaveHistory would then overwrite.
            std::scoped_lock lock(agreementsLock_);
            AGREEMENTS_TRACE(tracer(), 700) << "Sending Agreements statistics";
            StatisticsHistory history = data_.ReadHistory();
            if (history.records.empty()) {
                AGREEMENTS_TRACE(tracer(), 700) << "No acceptance facts are in history to send at this time";
                return;
            }
            SendHistory(*own_.locator, table_, history);
            // Records stay until their send count reaches the limit. With a limit of 3, counts 1,
            // 2 and 3 leave the first two records.
            std::erase_if(history.records,
                          [&](const auto& record) { return record.sentCount >= sendLimit_; });
            data_.SaveHistory(history);
        });
    }

private:
    tuva::ITracer* tracer() const { return own_.tracer.get(); }

    // An absent flag service, a failed read and an undefined switch all count as off.
    bool IsSwitchedOn(std::string_view name) const {
        const auto switches = tuva::TryGet<tuva::IHostFeatureFlags>(*own_.locator);
        bool value = false, present = false;
        return switches && Succeeded(switches->GetSwitch(name, value, present)) && present && value;
    }

    // Returns stored facts about agreements that the settings lack, as revoked.
    std::vector<AgreementAcceptanceFact> ApplySettings(const AgreementsManagerSettings* settings) {
        if (!settings) throw tuva::InvalidArgumentException();
        // The settings must apply even if tracing them fails.
        std::ignore = tuva::Guarded(tracer(), [&] {
            const tuva::anydescrptr_t record{settings, &tuva::DescriptorOf<AgreementsManagerSettings>()};
            AGREEMENTS_TRACE(tracer(), 700) << "Settings = \n"
                                            << tuva::WriteObjectAsJson(*own_.locator, record);
        });
        // Built before the lock is taken, so settings that the table or the requirements refuse by
        // throwing leave the current state untouched.
        AgreementTable table(*settings);
        auto requirements = FeaturePermissions::Resolve(*settings, table);

        std::scoped_lock lock(agreementsLock_);
        sendLimit_ = settings->statisticsSendLimit;
        // Replaced before the table, so that the old requirements go before the entries they were
        // resolved against. The new ones were resolved against `table`, whose entries keep their
        // addresses in the move.
        features_.Replace(std::move(requirements));
        table_ = std::move(table);
        // The new table starts with no answers, so they come from the storage again. Recompute has
        // to follow, because it works on the answers just entered.
        auto gone = ReplayStoredFacts();
        features_.Recompute();
        return gone;
    }

    std::vector<AgreementAcceptanceFact> ReplayStoredFacts() {
        std::vector<AgreementAcceptanceFact> unknown;
        for (const auto& [id, version, time, answer] : data_.ReadAgreementsInfo().agreements) {
            // An entry saved without an answer, or with a default time, says nothing about the
            // user, so it neither changes the table nor counts as revoked.
            if (answer == Agreement::kNoFact || time == tuva::DateTime()) continue;
            if (AgreementEntry* const entry = table_.FindVersion(id, version)) {
                Enter({id, time, answer == Agreement::kAccepted, version}, *entry);
            } else {
                // Reported as not accepted whatever the stored answer was, with the stored time.
                // Nothing is erased from the storage here, but SaveTable later writes only what
                // the table holds.
                unknown.push_back({id, time, false, version});
                AGREEMENTS_TRACE(tracer(), 700) << "Unknown agreement: " << Named(id, version);
            }
        }
        return unknown;
    }

    // Overwrites the earlier answer without comparing times, so an older fact can replace a newer
    // one. A refusal gives Rejected; nothing here goes back to NotAccepted.
    void Enter(const AgreementAcceptanceFact& fact, AgreementEntry& entry) const {
        AGREEMENTS_TRACE(tracer(), 700)
            << "Registering acceptance fact for " << fact.agreementId << "(" << fact.version
            << "), state = " << (fact.accepted ? "accepted" : "not accepted");
        entry.modificationTime = fact.modificationTime;
        entry.state = fact.accepted ? AgreementState::Accepted : AgreementState::Rejected;
    }

    result_t Register(Facts facts) {
        return Guard(tracer(), "AgreementsManager::RegisterAcceptanceFactsImpl", [&] {
            AGREEMENTS_TRACE(tracer(), 700) << "Registering " << facts.size() << " acceptance fact(s)";
            std::optional<vector_t<AdditionalInfo>> addons;
            // Gathered before the lock is taken, so other threads needn't wait for it. An empty
            // optional, unlike an empty list, means that no history is kept.
            if (!historyDisabled_) addons = GatherAdditionalInfo(*own_.locator);
            result_t stored{};
            {
                std::scoped_lock lock(agreementsLock_);
                EnterAllOrNone(facts);
                features_.Recompute();
                if (addons) AppendToHistory(std::move(*addons));
                stored = SaveTable();
            }
            // Announced as the caller gave them: a fact without a version goes out without one,
            // even though the default version took the answer.
            Announce(facts);
            // The answers are already in force, so a failed save must not look like a refused
            // call. Clearing the failure bit leaves a success code that differs from sOk, and the
            // service's RequireStored sets the bit again for callers who need the answers stored.
            return tuva::Result(tuva::Code(stored) & ~kFailureBit);
        });
    }

    void EnterAllOrNone(Facts facts) {
        // All facts are checked before the first is entered, so one unknown agreement leaves the
        // table unchanged. If A(1) is known and A(9) isn't, neither is entered.
        for (const AgreementAcceptanceFact& fact : facts)
            if (!table_.Find(fact.agreementId, fact.version))
                throw tuva::CheckResultFailedException(tuva::eInvalidArgument)
                    << "Unknown agreement: " << Named(fact.agreementId, fact.version);
        // Facts apply in the given order, so the last of several for one entry wins. An empty
        // version means the default one.
        for (const AgreementAcceptanceFact& fact : facts)
            Enter(fact, *table_.Find(fact.agreementId, fact.version));
    }

    void AppendToHistory(vector_t<AdditionalInfo> addons) {
        StatisticsHistory history = data_.ReadHistory();
        // The record is made from the whole table with the new answers in it, so this must run
        // after EnterAllOrNone and under the same lock.
        history.records.push_back(MakeHistoryRecord(table_, std::move(addons)));
        data_.SaveHistory(history);
    }

    result_t SaveTable() {
        AgreementsInfo info;
        for (const AgreementEntry& entry : table_.entries()) info.agreements.push_back(ToStored(entry));
        return data_.SaveAgreementsInfo(std::move(info));
    }

    // The facts apply even if the dispatcher can't queue them.
    void Announce(Facts facts) const {
        std::ignore = events_->Push(facts);
        std::ignore = events_->Dispatch();
    }

    const AgreementEntry& Traced(const AgreementEntry& entry) const {
        AGREEMENTS_TRACE(tracer(), 700) << entry;
        return entry;
    }

    result_t GetFact(std::string_view id, std::optional<std::string_view> version,
                     AgreementAcceptanceFact& fact) {
        return Guard(tracer(), "AgreementsManager::GetAcceptanceFactImpl", [&] {
            std::scoped_lock lock(agreementsLock_);
            // A given but empty version matches nothing, since no entry has one; only nullopt
            // selects the default. Registering differs: there an empty version means the default.
            if (const auto* entry = version ? table_.FindVersion(id, *version) : table_.FindDefault(id))
                return fact = ToFact(Traced(*entry)), tuva::sOk;
            AGREEMENTS_TRACE(tracer(), 300)
                << "Agreement " << Named(id, version.value_or("")) << " was not found";
            return tuva::eNotFound;
        });
    }

    // Runs `add` for each entry in table order while the lock is held, so `add` must be short. The
    // output is cleared first, so old contents don't mix in.
    template <class T, class Add>
    result_t List(const char* operation, vector_t<T>& list, Add add) {
        return Guard(tracer(), operation, [&] {
            std::scoped_lock lock(agreementsLock_);
            list.clear();
            list.reserve(table_.entries().size());
            for (const AgreementEntry& entry : table_.entries()) add(entry);
        });
    }

    // Keeps the table's order, so the first description with a given ID in the main list is the
    // one FindDefault returns. AgreementFinder relies on this when it looks up by ID alone.
    result_t Describe(const char* operation, bool auxiliary, vector_t<AgreementDescription>& agreements) {
        return List(operation, agreements, [&](const AgreementEntry& entry) {
            if (entry.auxiliary == auxiliary) agreements.push_back({entry.id, entry.version, entry.type});
        });
    }

    // Includes auxiliary and unanswered agreements; an unanswered one goes out as not accepted,
    // just like a rejected one.
    result_t ListForServers(const char* operation, vector_t<AgreementFact>& facts) {
        return List(operation, facts, [&](const AgreementEntry& entry) {
            facts.push_back({entry.id, entry.version, entry.IsAccepted()});
        });
    }

    const tuva::ObjectEnvironment own_;
    std::recursive_mutex agreementsLock_;  // guards the next three
    PersistentData data_;
    AgreementTable table_;
    std::uint32_t sendLimit_ = 0;
    FeaturePermissions features_;
    const tuva::InterfacePtr<IAcceptanceFactEventQueue> events_;
    // Atomic, because Init writes it and Register reads it without the lock.
    std::atomic<bool> historyDisabled_ = false;
};

}  // namespace

// A const object at namespace scope is local to its source file by default; `extern` lets others
// refer to it.
extern const product_platform::ServiceObject kAgreementsManager =
    product_platform::ServiceObject::Of<AgreementsManager>();

}  // namespace licensing::agreements
