// A host that takes statistics, and the services that feature usage needs.
#pragma once

#include <set>

#include "bl/agreements/agreements_service.h"
#include "bl/agreements/feature_permission.h"
#include "bl/core/custom_build_info.h"
#include "bl/core/lifecycle.h"
#include "bl/statistics/feature_usage.h"
#include "bl/statistics/feature_usage_storage.h"
#include "feature_usage_records.h"
#include "host/framework/documents.h"
#include "testing/schedule_test.h"
#include "tuva/host/statistics.h"

namespace bl::statistics {

using namespace product_platform;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;

extern const Package kPackage;
extern const LogicRegistryRecord kFeatureUsageStatistics;

struct FakeTransport final : tuva::Implements<tuva::IStatisticsSendChecker, tuva::IStatisticsStreamFilter> {
    struct Sent {
        std::u16string stream;
        tuva::any_struct_t record;
    };
    struct Sender final : tuva::Implements<tuva::IStatisticsStreamSender> {
        Sender(FakeTransport& owner, std::u16string_view id) : transport(owner), stream(id) {}
        result_t Send(tuva::anydescrptr_t record) override {
            const result_t result = transport.answer();
            if (Succeeded(result)) transport.sent.push_back({stream, tuva::any_struct_t(record)});
            return result;
        }
        FakeTransport& transport;
        const std::u16string stream;
    };

    // Returns a sender even if it refuses the stream.
    result_t NeedToSend(std::u16string_view stream,
                        InterfacePtr<tuva::IStatisticsStreamSender>& sender) override {
        ++checks;
        sender = tuva::Make<Sender>(*this, stream);
        return refused.contains(std::u16string(stream)) ? sFalse : sOk;
    }
    result_t GetFilter(std::u16string_view, tuva::string16_t& text) override {
        if (!filter) return tuva::eNotFound;
        return text = filter(), sOk;
    }

    std::set<std::u16string> refused;
    std::function<result_t()> answer = [] { return sOk; };
    std::function<const char16_t*()> filter;
    std::vector<Sent> sent;
    int checks = 0;
};

struct FakeInstallation final
    : tuva::Implements<licensing::agreements::IFeatureAllowedChecker, ICustomBuildInfoProvider> {
    result_t IsFeatureAllowed(std::uint32_t kind) override {
        return allowed == kind || allowed == kAll ? sOk : sFalse;
    }
    result_t GetApplicationId(std::uint32_t& id) override { return id = 1234, appIdResult; }

    result_t CheckCustomBuildInfoVersion() override { return sOk; }
    result_t GetCurrentAppInfo(AppInfo&) override { return tuva::eNotFound; }
    result_t GetAppInfo(const char*, const char*, AppInfo&) override { return tuva::eNotFound; }
    result_t GetAppInfos(const char*, tuva::vector_t<AppInfo>&, tuva::vector_t<tuva::string8_t>&) override {
        return tuva::eNotFound;
    }

    static constexpr std::uint32_t kAll = 1, kNone = 0;
    std::atomic<std::uint32_t> allowed = kAll;  // or a single kind
    result_t appIdResult = sOk;
};

struct StatisticsFixture : vesp::ScheduleTest {
    StatisticsFixture() {
        locator->AddAll(tuva::Make<host::JsonStorageFactory>());
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        locator->AddAll(transport);
    }
    const InterfacePtr<FakeTransport> transport = tuva::Make<FakeTransport>();
};

struct FeatureUsageFixture : StatisticsFixture {
    using Packet = packet::FeatureUsageStatistics;

    FeatureUsageFixture() {
        locator->AddAll(installation);
        PutEvents<agreements::IAgreementFactRegisteredEvent>();
        Register(kPackage);
        Register(kFeatureUsageStatistics);
    }

    InterfacePtr<IFeatureUsageControlFactory> Factory() { return Get<IFeatureUsageControlFactory>(); }
    InterfacePtr<IFeatureUsageStatisticsStorage> Storage() {
        return tuva::Get<IFeatureUsageStatisticsStorage>(*locator);
    }
    InterfacePtr<IFeatureUsageControl> Control(std::u16string_view feature) {
        InterfacePtr<IFeatureUsageControl> control;
        tuva::Check(Factory()->CreateControl(feature, control));
        return control;
    }
    void StartDelayed() { Fire(&IStartupDelayedEvent::OnStartupDelayed); }
    void Answer(std::string_view agreement, bool accepted) {
        Factory();
        agreements::AgreementAcceptanceFact fact;
        fact.agreementId = agreement;
        fact.accepted = accepted;
        Fire(&agreements::IAgreementFactRegisteredEvent::OnAgreementFactRegistered, fact);
    }
    tuva::vector_t<tuva::string8_t> Events(std::string_view feature) {
        FeatureUsageStatisticsActions stored;
        Storage()->LoadActions(feature, stored);
        return stored.actions;
    }
    std::vector<Packet> TakePackets() {
        std::vector<Packet> packets;
        for (const auto& sent : std::exchange(transport->sent, {}))
            packets.push_back(tuva::Cast<Packet>(sent.record));
        return packets;
    }

    const InterfacePtr<FakeInstallation> installation = tuva::Make<FakeInstallation>();
};

}  // namespace bl::statistics
