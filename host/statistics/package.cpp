#include "host/process/package.h"

#include "bl/statistics/additional_info.h"
#include "bl/statistics/feature_usage.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/statistics/page_heap.h"
#include "host/statistics/statistics_file.h"
#include "host/statistics/url_bases.h"
#include "tuva/host/ipm_component.h"
#include "tuva/host/serialization.h"
#include "tuva/host/zeph_request.h"

namespace host::statistics {
namespace {

// Looks up the module's provider for each call, because keeping it would prevent unloading the module.
class StatisticInfoProvider final : public tuva::Implements<tuva::IStatisticInfoProvider> {
public:
    explicit StatisticInfoProvider(Host& host) : locator_(*host.locator) {}

    tuva::result_t GetInfo(tuva::SerId id, tuva::vector_t<std::uint8_t>& bytes) override {
        tuva::InterfacePtr<IZephAdditionalInfoProvider> provider;
        const tuva::result_t found =
            tuva::GetInterfaceNoThrow(locator_, provider, Code(bl::statistics::kAdditionalInfoProviderClass));
        return Failed(found) ? found : provider->GetAdditionalInfo(id, bytes);
    }

private:
    tuva::IServiceLocator& locator_;
};

// The reputation network uses the binary format of the host's serializer.
class ZephBinarySerializer final : public tuva::Implements<tuva::IZephBinarySerializer> {
public:
    explicit ZephBinarySerializer(Host& host) {
        tuva::Check(tuva::Get<tuva::ISerializerFactory>(*host.locator)->CreateSerializer(serializer_));
    }

    tuva::result_t Serialize(tuva::anydescrptr_t structure, std::uint8_t* buffer,
                             std::uint32_t& size) override {
        tuva::vector_t<std::uint8_t> bytes;
        tuva::IBufferSerializer::Error error;
        if (const tuva::result_t result = serializer_->Serialize(structure, bytes, error); Failed(result))
            return result;
        const std::uint32_t room = std::exchange(size, static_cast<std::uint32_t>(bytes.size()));
        if (!buffer || room < size) return tuva::eBufferTooSmall;
        std::ranges::copy(bytes, buffer);
        return tuva::sOk;
    }

private:
    tuva::InterfacePtr<tuva::IBufferSerializer> serializer_;
};

void Serve(Host& host) {
    host.Serve<StatisticsFile>();
    host.Serve<StatisticInfoProvider>();
    host.Serve<ZephBinarySerializer>();
    host.Serve<UrlBases>();
    host.Serve<PageHeap>();
}

void ListStatistics(Console& console, Arguments) {
    std::vector<std::string> lines;
    if (Failed(tuva::Guarded(console.host.tracer.get(),
                             [&] { lines = console.host.Get<StatisticsFile>().Lines(); })))
        throw std::runtime_error("the file with the records can't be read");
    if (lines.empty()) console.Say("Nothing was sent.");
    for (const std::string& line : lines) console.Say(line);
}

void RecordUsage(Console& console, Arguments arguments) {
    const auto factory = tuva::Get<product_platform::IFeatureUsageControlFactory>(*console.host.locator);
    tuva::InterfacePtr<product_platform::IFeatureUsageControl> control;
    Require(factory->CreateControl(Wide(arguments[0]), control), "the product doesn't accept statistics");
    const tuva::result_t added = control->AddEvent(Wide(arguments[1]), Wide(arguments[2]));
    Require(added, "the record can't be saved");
    Require(added == tuva::sOk, "this isn't allowed without the agreements Zeph and Marketing");
    console.Say("Recorded.");
}

constexpr Command kCommands[] = {
    {"statistics", "", "List the statistics that were sent", ListStatistics,
     "Each line shows the ID of a stream and a record. The records are in statistics.txt in the\n"
     "product's data folder."},
    {"usage", "FEATURE KEY VALUE", "Record the use of a feature", RecordUsage,
     "This needs the agreements Zeph and Marketing. The product sends the record after the next successful\n"
     "update or its next start."},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<ipm_pdk::ApplicationButton, ipm_pdk::ContentRead, ipm_pdk::LicenseNotification,
                              tuva::ClientRequestData, tuva::ZephInfoItem, tuva::ZephRequestEntry,
                              tuva::ZephProductBlock, tuva::InfrastructureRequest>,
    .serve = Serve,
    .subject = "Statistics",
    .commands = kCommands,
};

}  // namespace host::statistics
