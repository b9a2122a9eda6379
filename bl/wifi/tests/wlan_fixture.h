// Fakes for the host's Wi-Fi services and the reputation network. The machine's profiles are real.
#pragma once

#include "bl/product/machine_id.h"
#include "host/framework/data_protector.h"
#include "testing/logic_test.h"
#include "tuva/host/reputation_network.h"
#include "tuva/host/wifi_reputation.h"
#include "winapi/machine/network.h"
#include "winapi/machine/wlan.h"
#include "wlan_connection.h"

namespace bl::wifi {

extern const product_platform::Package kPackage;

using namespace network_services;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using tuva::result_t;
using tuva::sOk;
using Response = tuva::WiFiNetworkReputationResponse;

// Returns an open network.
inline WlanConnectionInfo Connection(std::string_view ssid, std::uint8_t accessPoint = 1) {
    // The last byte is the access point's number, so 1 gives 02000000ab01. The adapter id keeps
    // its default, which ties the network to no adapter of the machine.
    WlanConnectionInfo connection{
        .flags = WlanConnectionInfo::kConnected, .bssidLength = 6, .bssid = {2, 0, 0, 0, 0xAB, accessPoint}};
    // copy returns the number of characters it wrote, at most the size of the array. A longer name
    // is cut, and no terminator is added.
    connection.ssidLength = ssid.copy(connection.ssid.data(), connection.ssid.size());
    return connection;
}

// One object plays three host services, so a test changes the state of all of them in one place.
struct FakeWlan final
    : tuva::Implements<IWlanInfoProvider, IWlanAvailableNetworks, INetworkCategoryProvider> {
    result_t EnumerateConnections(WlanFilter, WlanConnections& out) override {
        // The list is handed out even when the result is an error, which lets tests tell whether a
        // caller uses or ignores it.
        return out = connections, enumerated;
    }
    result_t GetAvailableNetworks(WlanConnections& out) override { return out = available, sOk; }
    result_t GetNetworkCategoryByAdapterId(const winapi::GUID&, std::uint32_t& out) override {
        // An empty category makes the lookup fail, as for an adapter without one.
        return category ? (out = *category, sOk) : tuva::eNotFound;
    }

    WlanConnections connections, available;
    result_t enumerated = sOk;
    std::optional<std::uint32_t> category = 1;
};

// A reputation network that responds immediately.
struct FakeZeph final
    : tuva::Implements<tuva::IZephWifiReputation, tuva::IZephOperation, tuva::IZephStatusProvider> {
    // The callback runs before this method returns, so callers must be ready for their answer
    // during the call. The operation is set first. A network without an entry in the answers fails
    // with a network error.
    result_t SendRequest(const tuva::WiFiNetworkReputationRequest& request, std::uint32_t,
                         tuva::IZephWifiReputationCallback* callback,
                         tuva::InterfacePtr<tuva::IZephOperation>& operation) override {
        ++requests;
        operation = tuva::InterfacePtr<tuva::IZephOperation>(this);
        const auto answer = answers.find(request.networkDescriptor.ssid);
        return answer != answers.end() ? callback->OperationCompleted(answer->second)
                                       : callback->OperationFailed(tuva::eNetworkError);
    }
    // Both waits return the prepared result at once, whatever the callback was told.
    result_t Wait() override { return waited; }
    result_t WaitFor(std::uint32_t milliseconds) override { return timeout = milliseconds, waited; }
    void Cancel() override {}

    result_t Subscribe(tuva::IObject* object) override {
        // Holds just the latest subscriber. Tests read an empty sink as a sign that nobody is
        // listening.
        sink = tuva::InterfacePtr(object).As<tuva::IZephAvailabilityEvents>();
        return sOk;
    }
    result_t Unsubscribe(tuva::IObject*) override { return sink.reset(), sOk; }
    result_t SetBackgroundActivity(bool) override { return sOk; }

    // Looked up by network name, and tests may change it between requests.
    std::map<tuva::string8_t, Response> answers;
    int requests = 0;
    std::uint32_t timeout = 0;
    result_t waited = sOk;
    tuva::InterfacePtr<tuva::IZephAvailabilityEvents> sink;
};

struct FakeMachineId final : tuva::Implements<product_platform::IBinaryMachineId> {
    // A fixed id, so results that depend on the machine are the same in each run.
    result_t GetMachineId(tuva::Guid& id) override { return id.fill(7), sOk; }
};

struct WlanFixture : vesp::LogicTest {
    static constexpr char16_t kPopularNames[] = u"C:\\popular.dat";

    WlanFixture() {
        // The package brings the code under test, and the calls below put fakes in place of the
        // host's services. The same wlan and zeph objects stand behind several interfaces.
        Register(kPackage);
        Put<IWlanInfoProvider>(wlan);
        Put<IWlanAvailableNetworks>(wlan);
        Put<INetworkCategoryProvider>(wlan);
        Put<tuva::IZephWifiReputation>(zeph);
        Put<tuva::IZephStatusProvider>(zeph);
        Put<product_platform::IBinaryMachineId>(tuva::Make<FakeMachineId>());
        // This is the host's own protector and no fake, so protected data can be read back in the
        // tests.
        Put<tuva::IDataProtector>(tuva::Make<host::DataProtector>());
        environment->Set(u"PCID", u"{00112233-4455-6677-8899-AABBCCDDEEFF}");
        environment->Set(u"PopSSIDFile", kPopularNames);
    }

    // Returns a WPA2 network, and adds its profile to the machine.
    WlanConnectionInfo Join(std::string_view ssid, std::string_view key) {
        WlanConnectionInfo connection = Connection(ssid);
        connection.authAlgorithm = 5;
        connection.cipherAlgorithm = 3;
        // The adapter id links the connection to the profile on the machine. SetProfile needs it,
        // so it takes connections made here rather than by Connection.
        connection.adapterId = adapters().Join(ssid, winapi::WlanSecurity::Wpa2, key);
        return connection;
    }
    void SetProfile(const WlanConnectionInfo& connection, const std::u16string& xml) {
        // Replaces the whole text without looking at it, so damaged profiles are possible.
        adapters().Change(connection.adapterId, [&](auto& adapter) { adapter.profileXml = xml; });
    }
    winapi::Wlan& adapters() { return machine.network().wlan(); }

    // Both fakes are created before the constructor's body runs, which hands them to the locator.
    const tuva::InterfacePtr<FakeWlan> wlan = tuva::Make<FakeWlan>();
    const tuva::InterfacePtr<FakeZeph> zeph = tuva::Make<FakeZeph>();
};

}  // namespace bl::wifi
