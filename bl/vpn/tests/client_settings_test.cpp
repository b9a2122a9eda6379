/*
 * Tests how VPN client settings are filled in from the environment, the product's installation id
 * and a packed XML file of service hosts. The fixture supplies a fake product and in-memory
 * surroundings, then fires the host's events and inspects the resulting settings, traces and
 * update count. The logic that reads the file is registered only by `StartWith`, so a test must
 * call that before `Update`; without it, no hosts come from the file.
 */
#include "bl/core/lifecycle.h"
#include "bl/core/tm_events.h"
#include "bl/updater/updater_events.h"
#include "bl/vpn/updatable_base.h"
#include "bl/vpn_features/product_info_provider.h"
#include "host/framework/documents.h"
#include "host/framework/packed_io.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace bl::vpn {

using namespace product_platform;

// Declared outside the unnamed namespace below, where they would be different variables and would
// not link to the real records.
extern const LogicRegistryRecord kUpdatableBaseLogic, kVpnClientSettingsInitializer;

namespace {

using namespace testing;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;
using tuva::VpnClientSettings;

// The folder must match the `Bases` variable set in the fixture, since the logic builds its path
// from that.
constexpr char16_t kFile[] = u"C:\\Bases\\vesp.xms";

std::string Document(const std::string& items) {
    return "<vesp><vpn_services>" + items + "</vpn_services></vesp>";
}
std::string Item(const std::string& host, const std::string& ips = "192.0.2.1") {
    return "<item><host>" + host + "</host><ips>" + ips + "</ips></item>";
}
auto Host(const char* name) {
    return Field(&tuva::VpnServiceHost::host, name);
}

struct ClientSettingsTest : vesp::LogicTest {
    // Plays two parts: it supplies the installation id and counts the update notifications.
    struct Product final : tuva::Implements<vesp::IVespProductInfoProvider, vesp::IUpdatableBaseEvents> {
        result_t GetInstallationId(string16_t&) override { return tuva::eUnexpected; }
        result_t CopyInstallationId(string16_t& id) override {
            // The comma operator fills in `id` before returning `idResult`, so a test can have the
            // call fail even though the id was written.
            return id = u"00112233-4455-6677-8899-AABBCCDDEEFF", idResult;
        }
        result_t GetProductVersion(string16_t&) override { return tuva::eUnexpected; }
        result_t GetProductHotfix(string16_t&) override { return tuva::eUnexpected; }
        result_t OnBaseUpdated() override { return ++updates, sOk; }
        result_t idResult = sOk;
        int updates = 0;
    };

    ClientSettingsTest() {
        environment->Set(u"Bases", u"C:\\Bases");
        Put<tuva::IXmlStorageFactory>(tuva::Make<host::XmlStorageFactory>());
        Put<tuva::IPackedIOFactory>(tuva::Make<host::PackedIOFactory>());
        Put<vesp::IVespProductInfoProvider>(product);
        PutEvents<::updater::IUpdateEvents>();
        Register(kVpnClientSettingsInitializer);
    }

    // The order matters: the logic must exist before it can be subscribed to, and the file must be
    // in place before the settings event makes the logic load it. This first load is not counted
    // as an update.
    void StartWith(const std::string& document) {
        Register(kUpdatableBaseLogic);
        tuva::InterfacePtr<tuva::ISubscriptionTo<vesp::IUpdatableBaseEvents>> events;
        tuva::Check(Get<vesp::IUpdatableBase>()->GetUpdateEventsSubscription(events));
        tuva::Check(events->Subscribe(product.get()));
        machine.files().Write(kFile, host::Pack(document));
        Fire(&ISetSettingsEvent::OnSetSettings, ost::cProfileBase());
    }
    // The file is written before the event, which stands for the updater checking the component
    // with new files already in place.
    void Update(const std::string& file, const char16_t* component = u"VESP") {
        machine.files().Write(kFile, file);
        Fire(&::updater::IUpdateEvents::CheckingComponentUpdate, ::updater::ComponentUpdate{{}, component});
    }
    // `own` is what the service starts with, and the result is what the event handlers made of it.
    // The settings travel in an `any_struct_t`, so they are cast back to their type.
    VpnClientSettings Customized(const VpnClientSettings& own = {},
                                 const char16_t* service = u"VpnClientImpl") {
        tuva::any_struct_t settings(own);
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, service, settings);
        return tuva::Cast<VpnClientSettings>(settings);
    }

    const tuva::InterfacePtr<Product> product = tuva::Make<Product>();
    // A recognizable host, to show whether the service's own list was kept or replaced.
    const VpnClientSettings withHost{.serviceHosts = {{"own"}}};
};

TEST_F(ClientSettingsTest, SetsTheInstallationIdAndAddresses) {
    environment->Set(u"ProdDiscoveryUrl", u"https://prod");
    environment->Set(u"VpnKnownProblemUrl", u"https://problems");
    const VpnClientSettings client = Customized({}, u"vesp.MacVpnClient");
    // The service named no hosts and no file was loaded, so three built-in ones are expected.
    EXPECT_THAT(client, FieldsAre("https://prod", u"https://problems", _, 3, 1, 76, SizeIs(3)));
    // The id's bytes must follow its text: byte 1 is 0x11 and byte 15 is 15 * 0x11 = 0xFF. A GUID
    // structure in Windows memory would begin with 0x33 instead, because its first groups are
    // stored in reverse.
    for (int i = 0; i < 16; ++i) EXPECT_EQ(client.installationId[i], i * 0x11);

    // `DiscoveryUrl` takes precedence over `ProdDiscoveryUrl`, which is still set.
    environment->Set(u"DiscoveryUrl", u"https://test");
    EXPECT_THAT(Customized(withHost), FieldsAre("https://test", _, _, _, _, _, ElementsAre(Host("own"))));
    // Service names are case-sensitive, so this one is not customized.
    EXPECT_EQ(Customized({}, u"vpnclientimpl").discoveryUrl, "");
    // If the installation id cannot be obtained, the addresses are not filled in either.
    product->idResult = tuva::eAccessDenied;
    EXPECT_EQ(Customized().discoveryUrl, "");
}

TEST_F(ClientSettingsTest, KeepsEmptyHostsAndAddressesFromTheFile) {
    // "1;;2;" splits into four addresses, two of them empty, and an empty list gives one empty
    // address. The `other` element still yields an entry, but with neither its host nor any
    // address.
    StartWith(Document(Item("a", "1;;2;") + "<other><host>x</host></other>" + Item("b", "")));
    environment->Set(u"UseUpdatableDnsResolverSetting", u"1");
    EXPECT_THAT(Customized(withHost).serviceHosts,
                ElementsAre(FieldsAre("a", ElementsAre("1", "", "2", "")), FieldsAre("", IsEmpty()),
                            FieldsAre("b", ElementsAre(""))));
    EXPECT_THAT(Traces(), HasSubstr("Host: a. Resolved ips: [1, , 2, ], rc = "));

    // With "0" the file's hosts are ignored and the built-in ones are not added, so a service
    // without its own hosts ends up with none.
    environment->Set(u"UseUpdatableDnsResolverSetting", u"0");
    EXPECT_THAT(Customized(withHost).serviceHosts, ElementsAre(Host("own")));
    EXPECT_THAT(Customized().serviceHosts, IsEmpty());
}

TEST_F(ClientSettingsTest, ReplacesTheHostsOnlyAfterAValidUpdate) {
    StartWith(Document(Item("old")));
    // A repeated settings event must neither lose the loaded hosts nor count as an update.
    Fire(&ISetSettingsEvent::OnSetSettings, ost::cProfileBase());
    const std::string good = host::Pack(Document(Item("new")));
    // The file is valid, but the event names another component, so it must not be read.
    Update(good, u"HUXCFG");
    // In turn: a file cut by one byte, an empty one, packed text that is not XML, a valid document
    // padded with 1,048,576 spaces, an item without addresses, and a host holding an element
    // instead of text. A good item beside a bad one does not save the document.
    for (const std::string& bad : {good.substr(0, good.size() - 1), std::string(), host::Pack("no XML"),
                                   host::Pack(Document(Item("new") + std::string(1 << 20, ' '))),
                                   host::Pack(Document(Item("new") + "<item><host>x</host></item>")),
                                   host::Pack(Document(Item("<name/>")))})
        Update(bad);
    // `Update` still writes to the old folder, so the file is absent where the logic now looks.
    // This shows that the variable is read at each update.
    environment->Set(u"Bases", u"C:\\None");
    Update(good);
    EXPECT_THAT(Traces(), AllOf(HasSubstr("Base file C:\\None\\vesp.xms not found"),
                                HasSubstr("Failed to read updatable data")));
    EXPECT_THAT(Customized().serviceHosts, ElementsAre(Host("old")));
    EXPECT_EQ(product->updates, 0);

    environment->Set(u"Bases", u"C:\\Bases");
    Update(good);
    EXPECT_THAT(Customized().serviceHosts, ElementsAre(Host("new")));
    EXPECT_EQ(product->updates, 1);
    // A document without hosts is accepted too. The built-in three then apply, even in place of
    // the service's own host.
    Update(host::Pack("<vesp/>"));
    EXPECT_THAT(Customized(withHost).serviceHosts, SizeIs(3));
}

}  // namespace
}  // namespace bl::vpn
