#include "bl/core/lifecycle.h"
#include "bl/ipm/service_flags.h"
#include "testing/fake_ipm_service.h"
#include "testing/logic_test.h"
#include "tuva/host/service_settings.h"

namespace bl::ipm {

extern const product_platform::LogicRegistryRecord kServiceSettingsPatcher;

namespace {

using namespace ::ipm;
using tuva::result_t;

// Writes down what is committed: "5: a=1 b=2".
struct Services final : tuva::Implements<tuva::IServiceManager> {
    struct Transaction final : tuva::Implements<tuva::ISettingsTransaction> {
        explicit Transaction(Services& owner) : owner(owner) {}
        result_t SetFlags(std::uint32_t key, const tuva::vector_t<tuva::ServiceFlag>& flags) override {
            text = std::to_string(key) + ":";
            bool areKnown = true;
            for (const tuva::ServiceFlag& flag : flags) {
                areKnown = areKnown && flag.name != owner.unknown;
                text += " " + std::string(flag.name.begin(), flag.name.end()) + "=" +
                        std::string(flag.value.begin(), flag.value.end());
            }
            return areKnown ? tuva::sOk : tuva::eNotFound;
        }
        result_t Commit() override {
            if (text.starts_with(owner.refused)) return tuva::eUnexpected;
            return owner.committed.push_back(text), tuva::sOk;
        }
        Services& owner;
        std::string text;
    };

    result_t GetServiceSettings(std::u16string_view, tuva::any_struct_t&) override { return tuva::eNotFound; }
    result_t SetServiceSettings(std::u16string_view, const tuva::any_struct_t&) override {
        return tuva::eNotFound;
    }
    result_t GetServiceList(tuva::vector_t<tuva::string16_t>&) override { return tuva::eNotFound; }
    result_t GetServiceSettings2(tuva::ClassId, tuva::any_struct_t&, std::uint32_t&) override {
        return tuva::eNotFound;
    }
    result_t UpdateServiceSettings(tuva::ClassId, std::uint32_t, tuva::ISettingsModifier*,
                                   std::uint32_t&) override {
        return tuva::eNotFound;
    }
    result_t TryUpdateServiceSettings(tuva::ClassId, std::uint32_t, const tuva::any_struct_t&,
                                      std::uint32_t) override {
        return tuva::eNotFound;
    }
    result_t GetServiceConfig(std::u16string_view, tuva::any_struct_t&) override { return tuva::eNotFound; }
    result_t CreateTransaction(tuva::InterfacePtr<tuva::ISettingsTransaction>& transaction) override {
        return transaction = tuva::Make<Transaction>(*this), tuva::sOk;
    }
    result_t FlushSettings() override { return tuva::sOk; }

    std::vector<std::string> Take() { return std::exchange(committed, {}); }

    std::vector<std::string> committed;
    std::string refused = "none";
    std::u16string_view unknown = u"z";
};

tuva::any_struct_t Settings(std::vector<ServiceFlags> records) {
    AppConfigSettings settings;
    settings.settings.emplace_back(NamedFlag{u"of another", u"type"});
    for (const ServiceFlags& record : records) settings.settings.emplace_back(record);
    return tuva::any_struct_t(settings);
}

std::vector<std::string> None() {
    return {};
}

struct ServiceSettingsPatcherTest : vesp::LogicTest {
    ServiceSettingsPatcherTest() {
        Put<IIpmService>(messages);
        Put<tuva::IServiceManager>(services);
        Register(kServiceSettingsPatcher);
        messages->contents = {Settings({{9, {{u"a", u"1"}}}, {5, {{u"b", u"2"}}}}),
                              Settings({{5, {{u"c", u"3"}, {u"d", u"4"}}}, {11, {{u"e", u"5"}}}})};
    }
    void Start() {
        Fire(&product_platform::IStartupDelayedEvent::OnStartupDelayed);
        Settle();
    }
    std::vector<std::string> Update(std::vector<ServiceFlags> records) {
        messages->contents = {Settings(std::move(records))};
        std::ignore = messages->sink->OnContentUpdated(AppConfigSettings::kSerId, nullptr);
        Settle();
        return services->Take();
    }
    const tuva::InterfacePtr<vesp::FakeIpmService> messages = tuva::Make<vesp::FakeIpmService>();
    const tuva::InterfacePtr<Services> services = tuva::Make<Services>();
};

TEST_F(ServiceSettingsPatcherTest, SetsTheFlagsOfEachServiceAtOnce) {
    Start();
    EXPECT_EQ(services->committed, (std::vector<std::string>{"5: b=2 c=3 d=4", "9: a=1", "11: e=5"}));

    services->committed.clear();
    std::ignore = messages->sink->OnContentUpdated(tuva::SerId{1}, nullptr);
    Settle();
    EXPECT_EQ(services->Take(), None());
}

TEST_F(ServiceSettingsPatcherTest, WritesAFlagWhenTheServerHasChangedIt) {
    Start();
    services->committed.clear();
    EXPECT_EQ(Update({{5, {{u"b", u"0"}, {u"z", u"1"}, {u"d", u"4"}, {u"b", u"2"}}}}), None());
    EXPECT_EQ(Update({}), None());
    services->unknown = u"d";
    Restart();
    Start();
    EXPECT_EQ(Update({{5, {{u"b", u"2"}, {u"z", u"1"}, {u"c", u"4"}, {u"d", u"5"}}}, {6, {{u"b", u"2"}}}}),
              (std::vector<std::string>{"5: z=1 c=4", "6: b=2"}));
}

TEST_F(ServiceSettingsPatcherTest, WritesAllAgainAfterAResetAlsoWhenThatWasCutOff) {
    const std::vector<std::string> all{"5: b=2 c=3 d=4", "9: a=1", "11: e=5"};
    Start();
    EXPECT_EQ(services->Take(), all);
    Fire(&product_platform::ISettingsResetEvents::OnSettingsResetBegins);
    Fire(&product_platform::ISettingsResetEvents::OnSettingsResetEnded);
    Settle();
    EXPECT_EQ(services->Take(), all);
    Fire(&product_platform::ISettingsResetEvents::OnSettingsResetBegins);
    Restart();
    Start();
    EXPECT_EQ(services->Take(), all);
}

TEST_F(ServiceSettingsPatcherTest, AFailureKeepsWhatWasDone) {
    services->refused = "9";
    Start();
    EXPECT_EQ(services->committed, std::vector<std::string>{"5: b=2 c=3 d=4"});

    services->committed.clear();
    messages->contents = {tuva::any_struct_t(NamedFlag{})};
    std::ignore = messages->sink->OnContentUpdated(AppConfigSettings::kSerId, nullptr);
    Settle();
    EXPECT_TRUE(services->committed.empty());
    EXPECT_NE(Traces().find("doesn`t match the requested one"), std::string::npos);
}

}  // namespace
}  // namespace bl::ipm
