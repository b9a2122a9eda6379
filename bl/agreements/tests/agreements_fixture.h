/*
 * Sets up the agreements package with the host's serializer and gives tests short helpers for it.
 * A test may change `settings` first and then calls Start, which initializes the manager and
 * subscribes the sink. Answer registers an answer, while Answered and Heard return the manager's
 * state and the reported changes. Both use the same short text lines, so tests can compare whole
 * lists.
 */
#pragma once

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/manager_settings.h"
#include "host/framework/documents.h"
#include "testing/logic_test.h"

namespace bl::agreements {
extern const product_platform::Package kPackage;
}

namespace licensing::agreements {

using testing::ElementsAre;
using testing::HasSubstr;
using tuva::DateTime;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using Fact = AgreementAcceptanceFact;
using Lines = std::vector<std::string>;

// "+Eula(2)" if accepted, otherwise "-Eula(2)".
inline std::string Text(std::string_view id, std::string_view version, bool accepted) {
    return std::string(accepted ? "+" : "-").append(id).append("(").append(version).append(")");
}
// Shows the version as the fact holds it: an answer given without one reads "+Zeph()".
inline std::string Text(const Fact& fact) {
    return Text(fact.agreementId, fact.version, fact.accepted);
}

struct ChangeSink final : tuva::Implements<IAcceptanceFactChangedEvent> {
    result_t OnAcceptanceFactChanged(const Fact& fact) override {
        heard.push_back(Text(fact));
        // Runs inside the notification, after the line is recorded, so a test can react while the
        // manager is still reporting.
        if (then) then(fact);
        return sOk;
    }
    Lines heard;
    std::function<void(const Fact&)> then;
};

// The host's serializer, which tests can make fail.
struct FailingSerializer final : tuva::Implements<tuva::IStorageSerializer2> {
    result_t Serialize(tuva::anydescrptr_t record, tuva::IStorage* node,
                       tuva::SerializationError* error) override {
        // A set failure keeps the node untouched here, whereas Deserialize still fills the record
        // before it reports the failure. That shows whether a reader ignores the contents of a
        // failed read.
        return Failed(failure) ? failure : real->Serialize(record, node, error);
    }
    result_t Deserialize(tuva::any_struct_t& record, tuva::IStorage* node,
                         tuva::SerializationError* error) override {
        const result_t result = real->Deserialize(record, node, error);
        return Failed(failure) ? failure : result;
    }
    // Tests use this directly to prepare or inspect nodes regardless of `failure`.
    const tuva::InterfacePtr<tuva::IStorageSerializer2> real =
        tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>());
    result_t failure = sOk;
};

struct AgreementsFixture : vesp::LogicTest {
    AgreementsFixture() {
        Register(bl::agreements::kPackage);
        Put<tuva::IStorageSerializer2>(serializer);
        Put<tuva::IJsonStorageFactory2>(tuva::Make<host::JsonStorageFactory>());
    }

    template <class I>
    tuva::InterfacePtr<I> Service() {
        return tuva::Get<I>(*locator);
    }
    tuva::InterfacePtr<IAgreementsManager> Manager() { return Service<IAgreementsManager>(); }

    // Creates new objects with the same storage.
    void Start() {
        tuva::Check(locator->FreeUnusedServices());
        tuva::Check(Service<IAgreementsManagerInit>()->Init(&settings));
        // New objects don't know the sink yet. It is subscribed after Init, so it doesn't hear
        // what Init itself changes.
        tuva::Check(Service<IAgreementChangedEventsSubscription>()->Subscribe(changes.get()));
    }
    result_t Reset() { return Service<IAgreementsManagerReset>()->ResetSettings(&settings); }
    void Answer(const char* id, bool accepted, const char* version = "") {
        // The time is fixed but differs from the default one, which a stored answer can't have. An
        // empty version stands for the current one.
        EXPECT_EQ(Manager()->RegisterAcceptanceFact({id, DateTime(5), accepted, version}), sOk);
    }
    Lines Answered() {
        tuva::vector_t<AcceptanceFactInfo> infos;
        tuva::Check(Manager()->GetAllAcceptanceFactInfos(infos));
        Lines lines;
        for (const auto& [id, version, time, state] : infos)
            if (state != AgreementState::NotAccepted)
                lines.push_back(Text(id, version, state == AgreementState::Accepted));
        return lines;
    }
    // Empties the list, so each call returns only the changes since the last one.
    Lines Heard() { return std::exchange(changes->heard, {}); }

    AgreementsManagerSettings settings{
        .agreements = {{"Zeph", "1", "explicit"}, {"ads", "1", "other"}, {"Eula", "2", "Explicit"}},
        .auxiliaryAgreements = {{"Eula", "1"}, {"Old", "1"}},
        .statisticsSendLimit = 1,
    };
    const tuva::InterfacePtr<FailingSerializer> serializer = tuva::Make<FailingSerializer>();
    const tuva::InterfacePtr<ChangeSink> changes = tuva::Make<ChangeSink>();
};

}  // namespace licensing::agreements
