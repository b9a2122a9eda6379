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

// Records committed transactions as "5: a=1 b=2".
struct Services final : tuva::Implements<tuva::IServiceManager> {
    struct Transaction final : tuva::Implements<tuva::ISettingsTransaction> {
        explicit Transaction(Services& owner) : owner(owner) {}
        result_t SetFlags(std::uint32_t key, const tuva::vector_t<tuva::ServiceFlag>& flags) override {
            text = std::to_string(key) + ":";
            for (const tuva::ServiceFlag& flag : flags)
                text += " " + std::string(flag.name.begin(), flag.name.end()) + "=" +
                        std::string(flag.value.begin(), flag.value.end());
            return tuva::eNotFound;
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

    std::vector<std::string> committed;
    std::string refused = "none";
};

tuva::any_struct_t Settings(std::vector<ServiceFlags> records) {
    AppConfigSettings settings;
    settings.settings.emplace_back(NamedFlag{u"of another", u"type"});
    for (const ServiceFlags& record : records) settings.settings.emplace_back(record);
    return tuva::any_struct_t(settings);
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
    const tuva::InterfacePtr<vesp::FakeIpmService> messages = tuva::Make<vesp::FakeIpmService>();
    const tuva::InterfacePtr<Services> services = tuva::Make<Services>();
};

TEST_F(ServiceSettingsPatcherTest, SetsAllFlagsOfAServiceInOneTransaction) {
    Start();
    EXPECT_EQ(services->committed, (std::vector<std::string>{"5: b=2 c=3 d=4", "9: a=1", "11: e=5"}));

    services->committed.clear();
    messages->contents = {Settings({{7, {{u"x", u"y"}}}})};
    std::ignore = messages->sink->OnContentUpdated(tuva::SerId{1}, nullptr);
    for (int update = 0; update < 2; ++update)
        std::ignore = messages->sink->OnContentUpdated(AppConfigSettings::kSerId, nullptr);
    Settle();
    EXPECT_EQ(services->committed, (std::vector<std::string>{"7: x=y", "7: x=y"}));
}

TEST_F(ServiceSettingsPatcherTest, KeepsEarlierTransactionsWhenOneFails) {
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
