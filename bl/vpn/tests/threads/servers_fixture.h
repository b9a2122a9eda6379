// Fixture with the facade and the host's VPN client.
#pragma once

#include <latch>
#include <mutex>
#include <sstream>

#include "bl/agreements/acceptance_events.h"
#include "bl/core/lifecycle.h"
#include "bl/network/internet_state.h"
#include "bl/product/product_locale.h"
#include "bl/vpn/infra_errors.h"
#include "host/vpn/vpn_client.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"

namespace bl::vpn {

// `ServersTest` registers both records, so each test built on it runs the logic behind them
// against the host's client.
extern const product_platform::LogicRegistryRecord kInfraRequestErrorPublisher, kVpnClientFacade;

using Lines = std::vector<std::string>;

// A thread-safe log of what sinks have received.
class Log {
public:
    // Returns success in each case, so a sink's method can log a line and give its own result in
    // one statement.
    tuva::result_t Add(std::string_view line) {
        std::scoped_lock lock(mutex_);
        lines_.emplace_back(line);
        return tuva::sOk;
    }
    // Empties the log under the same lock, so a line added at the same moment lands either in this
    // result or in the next one.
    Lines Take() {
        std::scoped_lock lock(mutex_);
        return std::exchange(lines_, {});
    }

private:
    std::mutex mutex_;
    Lines lines_;
};

// Logs lines such as "Regions a0010006 retry".
struct Errors final : tuva::Implements<vesp::IInfraRequestErrorPublisherEvents>, Log {
    // Adds the parameter with a space before it if there is one, so a line without a parameter has
    // no trailing space.
    tuva::result_t OnInfraRequestError(const vesp::ErrorInfo& error) override {
        std::ostringstream line;
        line << GetName(error.request) << " " << std::hex << error.error
             << (error.retryScheduled ? " retry" : "") << (error.param.empty() ? "" : " ") << error.param;
        return Add(line.str());
    }
};

// Blocks the client's thread, so that its next reports are late.
class Jam {
public:
    // The client must deliver the result on another thread: on the caller's own, `OnResult` would
    // wait here for a destructor that cannot run yet.
    explicit Jam(host::VpnClient& client) {
        tuva::IVpnServiceClient::Request request;
        tuva::Check(client.RequestFeatures(sink_.get(), request));
    }
    // Don't wait for all tasks while a jam exists, because the blocked one ends only after this
    // call.
    ~Jam() { sink_->over.count_down(); }

private:
    struct Sink final : tuva::Implements<tuva::IFeaturesResultSink> {
        tuva::result_t OnResult(const vpn_client_facade::Features&) override {
            return over.wait(), tuva::sOk;
        }
        tuva::result_t OnError(tuva::result_t) override { return tuva::sOk; }
        // Stays open once counted down, so a result that comes after the jam has ended doesn't
        // wait.
        std::latch over{1};
    };
    const tuva::InterfacePtr<Sink> sink_ = tuva::Make<Sink>();
};

// Tests assign `tag` to change the locale; `GetLocale` reads it anew at each call.
struct Locale final : tuva::Implements<IProductLocaleManager> {
    tuva::result_t GetLocale(tuva::string8_t& now) override { return now = tag, tuva::sOk; }
    tuva::result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>&) override {
        return tuva::eNotImplemented;
    }
    bool IsAutoLocalizationDisabled() override { return false; }
    tuva::string8_t tag = "en";
};

inline constexpr tuva::result_t kCouldntConnect = tuva::Result(0xA0010006);

struct ServersTest : vesp::LogicTest {
    // Consent is given from the start, so a test of a refusal must first call `SetConsent(false)`.
    ServersTest() {
        SetConsent(true);
        Put<tuva::IVpnServiceClient>(client);
        Put<licensing::agreements::IFeatureAllowedChecker>(consent);
        PutEvents<IInternetStateEvents>();
        PutEvents<licensing::agreements::IAcceptanceFactChangedEvent>();
        Register(kInfraRequestErrorPublisher);
        Register(kVpnClientFacade);
        Subscribe<vesp::IInfraRequestErrorPublisherEvents>(errors.get());
    }

    // Replaces the whole set: it holds either this one feature number or nothing.
    void SetConsent(bool given) {
        consent->allowedFeatures = given ? std::set{0x440393A6u} : std::set<std::uint32_t>();
    }
    // Returns what a sink has received since the last call, after all tasks have run.
    Lines Heard(const auto& sink) { return Settle(), sink->Take(); }

    const tuva::InterfacePtr<host::VpnClient> client = tuva::Make<host::VpnClient>(*timer, *pools);
    const tuva::InterfacePtr<vesp::FakeAgreements> consent = tuva::Make<vesp::FakeAgreements>();
    const tuva::InterfacePtr<Errors> errors = tuva::Make<Errors>();
};

}  // namespace bl::vpn
