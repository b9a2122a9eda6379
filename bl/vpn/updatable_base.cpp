// Reads the product's data file at startup and after updates. An invalid file changes nothing.
#include "bl/vpn/updatable_base.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/updater/component_file.h"
#include "bl/updater/updater_events.h"
#include "tuva/host/storage.h"
#include "tuva/text.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::Check;
using tuva::InterfacePtr;
using tuva::IStorage;
using tuva::result_t;
using tuva::string8_t;
using tuva::VpnServiceHost;

using Hosts = tuva::vector_t<VpnServiceHost>;

constexpr std::u16string_view kPath = u"%Bases%\\vesp.xms", kComponent = u"VESP";
// Enough for thousands of hosts. Parsing a larger file could take much memory, and delay startup.
constexpr std::uint64_t kLargestText = 1 << 20;

// --- The file's tree ----------------------------------------------------------------------------------

result_t FindChild(tuva::ITracer* tracer, std::string_view caller, IStorage& node, std::string_view name,
                   InterfacePtr<IStorage>& child) {
    const result_t result = TUVA_TRY(tracer, node.GetNode(name, child));
    if (Failed(result)) {
        TUVA_TRACE(tracer, 500) << caller << ". Could not get node with path " << name << ". rc = " << result;
    }
    return result;
}

string8_t GetNodeAttributeValue(tuva::ITracer* tracer, IStorage& node, std::string_view name) {
    InterfacePtr<IStorage> child;
    Check(FindChild(tracer, "GetNodeAttributeValue", node, name, child));
    tuva::variant_t value;
    Check(child->GetValue("", value));
    if (const auto* const text = value.Get<tuva::string16_t>()) return tuva::text::Utf16ToUtf8(*text);
    if (const auto* const text = value.Get<string8_t>()) return *text;
    throw std::bad_cast();
}

// Children whose name isn't `itemName` become empty records.
template <class Record>
result_t ReadStructList(tuva::ITracer* tracer, IStorage& node, std::string_view name,
                        std::string_view itemName, Record (*parse)(tuva::ITracer*, IStorage&),
                        tuva::vector_t<Record>& records) {
    InterfacePtr<IStorage> list;
    if (const result_t found = FindChild(tracer, "ReadStructList", node, name, list); Failed(found))
        return found;
    std::uint32_t count = 0;
    Check(list->GetNodesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> item;
        string8_t childName;
        Check(list->GetNode(i, item));
        Check(item->GetName(childName));
        records.push_back(childName == itemName ? parse(tracer, *item) : Record());
    }
    return tuva::sOk;
}

// --- The service hosts --------------------------------------------------------------------------------

VpnServiceHost ReadHost(tuva::ITracer* tracer, IStorage& item) {
    VpnServiceHost entry{.host = GetNodeAttributeValue(tracer, item, "host")};
    const string8_t ips = GetNodeAttributeValue(tracer, item, "ips");
    for (const std::string_view ip : tuva::text::Split(ips, ";")) entry.ips.emplace_back(ip);
    return entry;
}

string8_t Listed(const tuva::vector_t<string8_t>& ips) {
    string8_t text;
    for (const string8_t& ip : ips) text.append(&ip == ips.data() ? "" : ", ").append(ip);
    return text;
}

Hosts ReadHosts(tuva::ITracer* tracer, IStorage& root) {
    Hosts hosts;
    const result_t result = ReadStructList(tracer, root, "vpn_services", "item", ReadHost, hosts);
    for (const VpnServiceHost& entry : hosts) {
        TUVA_TRACE(tracer, 700) << "Host: " << entry.host << ". Resolved ips: [" << Listed(entry.ips)
                                << "], rc = " << result;
    }
    return hosts;
}

class VpnServicesData final : public tuva::Implements<IVpnServicesData> {
public:
    result_t GetVpnServices(Hosts& hosts) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            std::scoped_lock lock(mutex_);
            hosts = hosts_;
        });
    }

    void Set(Hosts hosts) {
        std::scoped_lock lock(mutex_);
        hosts_ = std::move(hosts);
    }

private:
    std::mutex mutex_;
    Hosts hosts_;
};

// --- The logic ----------------------------------------------------------------------------------------

class UpdatableBaseLogic final
    : public Logic<UpdatableBaseLogic, Uses<tuva::IXmlStorageFactory>, Publishes<IUpdatableBase>,
                   CreatedBy<ISetSettingsEvent>, Listens<::updater::IUpdateEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x27F65B91};
    static constexpr char kName[] = "UpdatableBaseLogic";
    using Logic::Logic;

    result_t GetUpdateEventsSubscription(
        InterfacePtr<tuva::ISubscriptionTo<IUpdatableBaseEvents>>& subscription) override {
        subscription = subscribers_;
        return tuva::sOk;
    }

    result_t GetVpnServicesData(InterfacePtr<IVpnServicesData>& data) override {
        data = services_;
        return tuva::sOk;
    }

    result_t OnSetSettings(const ost::Serializable&) override {
        std::ignore = Guarded([&] {
            if (!IsSubscribed<::updater::IUpdateEvents>()) Check(Subscribe<::updater::IUpdateEvents>());
            TUVA_TRACE(tracer(), 700) << "Load current state of " << kPath;
            Apply(ReadAll(), false);
        });
        return tuva::sOk;
    }

    result_t ComponentInstalling(std::u16string_view name) override {
        TUVA_TRACE(tracer(), 700) << "ComponentInstalling: component_name = " << name;
        return tuva::sOk;
    }

    // Never fails: that would roll back the component's other files, too.
    result_t CheckingComponentUpdate(const ::updater::ComponentUpdate& update) override {
        TUVA_TRACE(tracer(), 700) << "Checking '" << update.componentName << "' component update...";
        if (update.componentName != kComponent) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "UpdateComponent event handler called";
        std::ignore = Guarded([&] { Apply(ReadAll(), true); });
        return tuva::sOk;
    }

    result_t ComponentInstalled(std::u16string_view name) override {
        TUVA_TRACE(tracer(), 700) << "ComponentInstalled: component_name = " << name;
        return tuva::sOk;
    }

private:
    InterfacePtr<IStorage> Open() {
        using namespace updatable_component;
        const auto io = ComponentFile(*context().locator, kPath, {}, LoadMode::SqueezedFile).GetIO();
        std::uint64_t size = 0;
        Check(io->GetSize(size));
        // The storage would accept an empty file as a document without hosts.
        if (size == 0) throw tuva::ResultCodeException(tuva::eInvalidSize) << kPath;
        if (size > kLargestText) throw tuva::ResultCodeException(tuva::eFileIsTooBig) << kPath;
        InterfacePtr<IStorage> root;
        Check(Get<tuva::IXmlStorageFactory>().CreateXmlStorageFromIO(io.get(), true, root));
        return root;
    }

    std::optional<Hosts> ReadAll() {
        const InterfacePtr<IStorage> root = Open();
        std::optional<Hosts> hosts;
        std::ignore = tuva::Guarded(
            tracer(), [&] { hosts = ReadHosts(tracer(), *root); }, "Failed to read updatable data");
        return hosts;
    }

    void Apply(std::optional<Hosts> hosts, bool updated) {
        if (!hosts) {
            TUVA_TRACE(tracer(), 700) << "No updatable data was read";
            return;
        }
        services_->Set(std::move(*hosts));
        if (!updated) return;
        TUVA_TRACE(tracer(), 700) << "OnBaseUpdated";
        subscribers_->Fire(&IUpdatableBaseEvents::OnBaseUpdated);
    }

    const InterfacePtr<VpnServicesData> services_ = tuva::Make<VpnServicesData>();
    const InterfacePtr<EventsHub<IUpdatableBaseEvents>> subscribers_ =
        tuva::Make<EventsHub<IUpdatableBaseEvents>>();
};

}  // namespace

extern const LogicRegistryRecord kUpdatableBaseLogic = LogicRegistryRecord::Of<UpdatableBaseLogic>();

}  // namespace bl::vpn
