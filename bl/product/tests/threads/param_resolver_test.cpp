#include "bl/product/param_resolver.h"

#include <future>

#include "bl/core/lifecycle.h"
#include "bl/core/product_hotfix.h"
#include "bl/partner/bundle_info.h"
#include "bl/portal/tolk.h"
#include "bl/vpn/provider_mode.h"
#include "host/framework/localizer.h"
#include "testing/fake_portal.h"
#include "testing/logic_test.h"
#include "tuva/host/portal_auth_token.h"
#include "tuva/text.h"
#include "tuva/windows/sync.h"
#include "winapi/machine/registry.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kVespParamResolver;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::HasSubstr;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using vpn_client_facade::VpnProvider;

struct Sources final
    : tuva::Implements<tolk::facade::IDeviceInfoProvider, IProductHotfix, IVpnBundleInfoProvider> {
    result_t GetDeviceInfo(tolk::facade::DeviceInfo& info) override { return info.osKind = number, sOk; }
    result_t GetFullHotfixName(tuva::string16_t& names) override { return names = hotfixes, sOk; }
    result_t GetLastHotfixName(tuva::string16_t& name) override { return name = u"half", tuva::eUnexpected; }
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }
    result_t GetBundleProductType(std::uint32_t& type) override { return type = number, sOk; }
    result_t CheckHuxTier() override { return sOk; }

    std::uint32_t number = 0;
    tuva::string16_t hotfixes;
};

// Answers requests only when a test says so.
struct Servers final
    : tuva::Implements<tolk::IPortalAuthTokenProviderFactory, tolk::IPortalAuthTokenProvider,
                       tolk::IOperationController, vesp::IVpnProviderModeRequester, tuva::IAsyncController> {
    Servers() { tuva::Check(ended.Create(/*autoReset=*/true)); }

    result_t CreateAuthTokenProvider(tolk::ITolkClient*,
                                     InterfacePtr<IPortalAuthTokenProvider>& provider) override {
        return provider = InterfacePtr<IPortalAuthTokenProvider>(this), sOk;
    }
    result_t RequestToken(tolk::IPortalAuthTokenCallback* callback,
                          InterfacePtr<IOperationController>& controller) override {
        tokenCallback = InterfacePtr(callback);
        return controller = InterfacePtr<IOperationController>(this), sOk;
    }
    result_t PerformRequest(vesp::IVpnProviderModeCallback* callback,
                            InterfacePtr<IAsyncController>& controller) override {
        modeCallback = InterfacePtr(callback);
        return controller = InterfacePtr<IAsyncController>(this), sOk;
    }

    bool IsRunning() override { return true; }
    result_t Wait() override { return ended.Wait(); }
    result_t WaitFor(std::uint32_t milliseconds) override {
        return waited = milliseconds, ended.Wait(milliseconds);
    }
    result_t Wait(std::uint32_t milliseconds) override {
        return WaitFor(milliseconds) == sOk ? sOk : tuva::eOperationTimeout;
    }
    result_t Cancel() override { return ended.Set(); }

    InterfacePtr<tolk::IPortalAuthTokenCallback> tokenCallback;
    InterfacePtr<vesp::IVpnProviderModeCallback> modeCallback;
    tuva::windows::Event ended;
    std::uint32_t waited = 0;
};

std::string Failure(result_t result) {
    return "failed: " + std::string(tuva::ToString(Code(result), {.base = 16}));
}

struct ParamResolverTest : vesp::LogicTest {
    ParamResolverTest() {
        locator->AddAll(tuva::Make<host::CultureConverter>());
        locator->AddAll(sources);
        Put<IProductHotfix>(sources);
        Register(kVespParamResolver);
    }

    void SetVariable(std::u16string_view name, std::u16string_view value) {
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", name, value);
    }
    template <class Resolver = IParamResolver>
    std::string Resolve(std::u16string_view name,
                        result_t (Resolver::*resolve)(std::u16string_view,
                                                      tuva::string16_t&) = &Resolver::ResolveParameter) {
        tuva::string16_t value = u"before";
        const result_t result = (Get<Resolver>().get()->*resolve)(name, value);
        return result == sOk ? std::string(tuva::text::Utf16ToUtf8(value)) : Failure(result);
    }
    // Calls `meanwhile` while the resolver waits.
    std::string ResolveWhile(std::u16string_view name, const std::function<void()>& meanwhile) {
        auto answer = std::async(std::launch::async, [&] { return Resolve(name); });
        machine.clock().AwaitSleepers(1);
        meanwhile();
        return answer.get();
    }
    void ServeRequests() {
        locator->AddAll(servers);
        locator->AddAll(tuva::Make<vesp::FakePortalClient>());
    }

    const InterfacePtr<Sources> sources = tuva::Make<Sources>();
    const InterfacePtr<Servers> servers = tuva::Make<Servers>();
};

TEST_F(ParamResolverTest, ConvertsSystemAndInstallationTypesToTexts) {
    const std::tuple<std::uint32_t, std::string, std::string> cases[] = {{0, "", "standalone"},
                                                                         {1, "Win", "bundle-hux"},
                                                                         {2, "Mac", "bundle-dov"},
                                                                         {6, "Win", ""},
                                                                         {107, "", "bundle-norvane-win"}};
    for (const auto& [number, os, installation] : cases) {
        sources->number = number;
        EXPECT_EQ(Resolve(u"OsType"), std::to_string(number));
        EXPECT_EQ(Resolve(u"os"), os);
        EXPECT_EQ(Resolve(u"INSTALLATIONTYPE"), installation);
    }
    EXPECT_THAT(Traces(), HasSubstr("Unknown bundleProductType: '6'"));

    EXPECT_EQ(Resolve(u"DwelType"), "prod");
    for (const auto& [variable, type] : {std::pair{u"0", "prod"}, {u"2", "demo"}, {u"1", "beta"}}) {
        SetVariable(u"TolkUseTestUrls", variable);
        EXPECT_EQ(Resolve(u"DwelType"), type);
    }
    EXPECT_EQ(Resolve(u"GlobalProductHotfix"), "0");
    sources->hotfixes = u"a.b";
    EXPECT_EQ(Resolve(u"LocalProductHotfix"), "a.b");
}

TEST_F(ParamResolverTest, ComputesTheLifetimeFromTheInstallDate) {
    EXPECT_EQ(Resolve(u"LifetimeValue"), Failure(tuva::eNotFound));
    const std::int64_t now = tuva::DateTime::Now().ToEpochSeconds();
    const std::pair<tuva::string16_t, std::string> cases[] = {
        {u"12abc", std::to_string(now - 12)},
        {u"-5", std::to_string(now + 5)},
        {tuva::ToString16(now), "0"},
        {tuva::ToString16(now + 1), Failure(tuva::eInvalidArgument)},
        {u"abc", Failure(tuva::eInvalidArgument)},
        {u"99999999999999999999", Failure(tuva::eInvalidArgument)},
        {u"922337203686", Failure(tuva::eInvalidArgument)},  // out of range for a time
    };
    for (const auto& [date, lifetime] : cases) {
        SetVariable(u"InstallDate", date);
        EXPECT_EQ(Resolve(u"LifetimeValue"), lifetime);
    }
}

TEST_F(ParamResolverTest, ReturnsAnEmptyValueOnFailureWhenLenient) {
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    for (const auto* name :
         {u"PatchVersion", u"ZephParticipant", u"ServicePartnerName", u"token", u"UserID"}) {
        const std::string strict = Resolve(name);  // the source fails or is missing
        EXPECT_THAT(strict, HasSubstr("failed"));
        EXPECT_EQ(Resolve<ILenientParamResolver>(name), strict == Failure(tuva::eNotFound) ? strict : "");
    }
    EXPECT_THAT(Traces(), HasSubstr("Failed to resolve parameter: PatchVersion"));
    for (const auto* name : {u"OsVersion ", u"", u"ServiceId"}) {
        tuva::string16_t value = u"before";
        EXPECT_EQ(Get<ILenientParamResolver>()->ResolveParameter(name, value), tuva::eNotFound);
        EXPECT_EQ(value, u"before");
    }
    EXPECT_EQ(Resolve(u"login"), "");
    EXPECT_EQ(Resolve(u"SourceID"), "");
}

TEST_F(ParamResolverTest, EncodesReservedCharactersForUrls) {
    SetVariable(u"ProductName", u"aZ9-._~ /ü&\U0001F600");
    EXPECT_EQ(Resolve(u"ProductName", &IParamResolver::ResolveUrlParameter),
              "aZ9-._~%20%2F%C3%BC%26%F0%9F%98%80");
    EXPECT_EQ(Resolve(u"Nothing", &IParamResolver::ResolveUrlParameter), Failure(tuva::eNotFound));
}

TEST_F(ParamResolverTest, WaitsTenSecondsForTheTokenWithoutTracingIt) {
    ServeRequests();
    EXPECT_EQ(Resolve(u"token"), Failure(tuva::eNotReady));
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    const auto answer = [&](result_t result) {
        return [&, result] {
            EXPECT_EQ(servers->tokenCallback->OnCompleted(result, "sesame"), result);
            tuva::Check(servers->ended.Set());
        };
    };
    EXPECT_EQ(ResolveWhile(u"token", answer(sOk)), "sesame");
    EXPECT_EQ(ResolveWhile(u"token", answer(tuva::eNetworkError)), Failure(tuva::eNetworkError));
    EXPECT_EQ(ResolveWhile(u"token", [&] { tuva::Check(servers->Cancel()); }),
              Failure(tuva::eOperationCancelled));
    EXPECT_EQ(ResolveWhile(u"token", [&] { machine.clock().Advance(10s); }),
              Failure(tuva::eOperationTimeout));
    EXPECT_EQ(servers->waited, 10'000u);
    answer(sOk)();
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("sesame")));
}

TEST_F(ParamResolverTest, WaitsFiveSecondsForTheVpnProvider) {
    using enum vesp::VpnProviderModeSource;
    ServeRequests();
    const auto answer = [&](vesp::VpnProviderMode mode) {
        return [&, mode] {
            tuva::Check(servers->modeCallback->OnVpnProviderModeReceived(mode));
            tuva::Check(servers->ended.Set());
        };
    };
    EXPECT_EQ(ResolveWhile(u"ServicePartnerName", answer({VpnProvider::Pango, VpnStatement})), "1");
    EXPECT_EQ(ResolveWhile(u"ServicePartnerName", answer({std::nullopt, RegionalSettings})), "0");
    EXPECT_THAT(ResolveWhile(u"ServicePartnerName", answer({std::nullopt, VpnStatement})),
                HasSubstr("failed"));
    EXPECT_EQ(ResolveWhile(u"ServicePartnerName", [&] { machine.clock().Advance(5s); }), "4");
    EXPECT_EQ(servers->waited, 5'000u);
    answer({VpnProvider::Pango, VpnStatement})();
}

}  // namespace
}  // namespace bl::product
