#include "bl/statistics/uninstall_packet.h"

#include "bl/core/product_id.h"
#include "os_statistics.h"
#include "tuva/base64.h"
#include "tuva/host/environment.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/os_info.h"
#include "tuva/windows/version_info.h"

namespace bl::statistics {
namespace {

using tuva::Check;
using Bytes = tuva::vector_t<std::uint8_t>;

std::uint8_t ZephProductCodeOf(product_platform::ProductId product) {
    constexpr std::uint8_t kByProductId[] = {2, 2, 1, 8, 22, 23, 65, 76, 81};
    const auto id = static_cast<std::uint32_t>(product);
    return kByProductId[id < std::size(kByProductId) ? id : 0];
}

// As in other requests, but the format is older: it has no ARM processors, and gives service packs as
// numbers.
OsStatisticInfo DescribeOs() {
    constexpr std::uint8_t kOtherProcessor = 3;
    tuva::sys_info::OsInfo os;
    Check(tuva::sys_info::GetOsInfo(os));
    OsStatisticInfo info = BuildOsStatisticInfo();
    info.servicePack = tuva::ToString16(os.servicePackMajor);
    info.processorType = std::min(info.processorType, kOtherProcessor);
    return info;
}

Bytes Serialize(tuva::IServiceLocator& locator, tuva::anydescrptr_t piece) {
    tuva::InterfacePtr<tuva::IZephBinarySerializer> serializer;
    Check(tuva::GetInterfaceNoThrow(locator, serializer));
    std::uint32_t size = 0;
    if (const tuva::result_t measured = serializer->Serialize(piece, nullptr, size);
        measured != tuva::eBufferTooSmall)
        Check(measured);
    Bytes bytes(size);
    Check(serializer->Serialize(piece, bytes.data(), size));
    bytes.resize(size);
    return bytes;
}

// Uses the host's descriptor of the record.
template <class Record>
Bytes Serialize(tuva::IServiceLocator& locator, const Record& record) {
    return Serialize(locator,
                     tuva::anydescrptr_t{&record, &tuva::GetSerObjDescriptor(locator, Record::kSerId)});
}

template <class Record>
tuva::ZephInfoItem ItemOf(tuva::IServiceLocator& locator, const Record& record) {
    return {Record::kSerId, Serialize(locator, tuva::anydescrptr_t{&record, &tuva::DescriptorOf<Record>()})};
}

}  // namespace

ZephUninstallPacketGenerator::ZephUninstallPacketGenerator(tuva::IServiceLocator& locator,
                                                           std::u16string_view hotfixSuffix)
    : locator_(&locator) {
    const auto environment = tuva::Get<tuva::IEnvironment>(locator);
    const auto read = [&](std::string_view name) {
        return tuva::GetEnvironmentString(environment.get(), name);
    };
    const tuva::Version version = tuva::ParseVersion(read("%ProductVersion%"));
    product_ = {
        .major = static_cast<std::uint8_t>(version.Major),
        .minor = static_cast<std::uint8_t>(version.Minor),
        .build = static_cast<std::uint8_t>(version.Build),
        .revision = static_cast<std::uint16_t>(version.Compilation),
        .languageLetter =
            static_cast<std::uint8_t>(hotfixSuffix.empty() ? 0 : tuva::text::ToLower(hotfixSuffix[0])),
        .productCode = ZephProductCodeOf(product_platform::ProductIdFromProductType(read("%ProductType%")))};
}

tuva::string8_t ZephUninstallPacketGenerator::Generate(const statistics::UninstallEvent& event,
                                                       const tuva::Guid& id,
                                                       std::uint8_t bundleProductType) const {
    tuva::ClientRequestData data{.type = statistics::UninstallEvent::kSerId,
                                 .scrambled = Serialize(*locator_, event)};
    tuva::ScrambleStatisticsBytes(data.scrambled);

    tuva::ZephRequestEntry entry{.request = Serialize(*locator_, data)};
    entry.items.push_back(ItemOf(*locator_, DescribeOs()));
    entry.items.push_back(ItemOf(*locator_, ProductStatisticInfo{.bundleProductType = bundleProductType}));

    tuva::InfrastructureRequest request{.product = product_};
    request.product.id.assign(id.begin(), id.end());
    request.entries.push_back(std::move(entry));

    tuva::string8_t packet = tuva::text::EncodeBase64(Serialize(*locator_, request));
    Check(packet.empty() ? tuva::eInvalidSize : tuva::sOk);
    return packet;
}

}  // namespace bl::statistics
