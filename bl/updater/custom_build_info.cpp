// Queries the library of custom builds for each call. Without the library, only these calls fail.
#include "bl/core/custom_build_info.h"

#include "bl/core/logic.h"
#include "bl/core/product_info.h"
#include "bl/updater/custom_build_library.h"
#include "tuva/expect.h"
#include "tuva/host/dump_writer.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/library.h"

namespace bl::updater {
namespace {

using namespace custom_build;
using namespace product_platform;
using tuva::result_t;
using tuva::string8_t;

string8_t TextOf(const char* text) {
    return text ? text : "";
}

// Throws if the month doesn't have this day, or the year is after 30827.
tuva::DateTime DateOf(const AppInfoBlock& block) {
    if (block.day < 1 || block.day > 31 || block.month < 1 || block.month > 12 || block.year < 1601)
        return {};
    // Limit large years, so that they don't wrap to a valid one.
    const auto field = [](std::uint32_t value) {
        return static_cast<winapi::WORD>(std::min(value, 0xFFFFu));
    };
    return tuva::datetime::FromSystemTime(
        {.wYear = field(block.year), .wMonth = field(block.month), .wDay = field(block.day)});
}

AppInfo::Numbers Convert(const AppInfoBlock::Numbers& item) {
    return {item.first, item.second};
}

template <std::size_t kCount>
AppInfo::NumberedTexts Convert(const AppInfoBlock::Texts<kCount>& item, std::uint32_t option = 0) {
    AppInfo::NumberedTexts converted{.number = item.number, .option = option};
    for (const char* text : item.texts) converted.texts.push_back(TextOf(text));
    return converted;
}

AppInfo::NumberedTexts Convert(const AppInfoBlock::TextsWithOption& item) {
    return Convert(item, item.option);
}

template <class Item>
auto Convert(const AppInfoBlock::List<Item>& list) {
    tuva::vector_t<decltype(Convert(*list.items))> converted;
    for (const Item& item : std::span(list.items, list.items ? list.count : 0))
        converted.push_back(Convert(item));
    return converted;
}

AppInfo Convert(const AppInfoBlock& block) {
    return {.name = TextOf(block.name),
            .number = block.number,
            .date = DateOf(block),
            .kind = block.kind <= 2 ? block.kind : 0,
            .applicationId = block.applicationId,
            .text1 = TextOf(block.text1),
            .text2 = TextOf(block.text2),
            .flag = block.flag != 0,
            .list1 = Convert(block.list1),
            .list2 = Convert(block.list2),
            .list3 = Convert(block.list3),
            .list4 = Convert(block.list4),
            .list5 = Convert(block.list5)};
}

bool IsSlotOf(const CustomBuildInfoRecord& record, const char* productType) {
    return record.locale.empty() && record.productType == productType;
}

class CustomBuildInfo final : public Logic<CustomBuildInfo, Publishes<ICustomBuildInfoProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x02457276};
    static constexpr char kName[] = "CustomBuildInfo";

    explicit CustomBuildInfo(Context context) : Logic(std::move(context)) {
        if (Succeeded(Guarded([this] { Load(); }))) return;
        if (auto* const writeDump = dump_writer::Find<dump_writer::WriteFullDump>("WriteFullDump"))
            writeDump();
    }

    result_t CheckCustomBuildInfoVersion() override {
        return Guarded([&] {
            CustomBuildInfoVersion version;
            const result_t result = TUVA_TRY(tracer(), GetCustomBuildInfoVersion(version));
            return Failed(result) || version == kVersion ? result : tuva::eUnspecifiedError;
        });
    }

    result_t GetApplicationId(std::uint32_t& id) override {
        return WithCurrentBuild([&](const AppInfoBlock& block) { id = block.applicationId; });
    }

    result_t GetCurrentAppInfo(AppInfo& info) override {
        return WithCurrentBuild([&](const AppInfoBlock& block) { info = Convert(block); });
    }

    result_t GetAppInfo(const char* productType, const char* slotId, AppInfo& info) override {
        if (!TUVA_EXPECT(tracer(), productType) || !TUVA_EXPECT(tracer(), slotId))
            return tuva::eInvalidArgument;
        return Guarded([&] {
            for (const CustomBuildInfoRecord& record : GetRecords()) {
                if (!IsSlotOf(record, productType) || record.slotId != slotId) continue;
                info = Convert(BlockOf(record));
                return tuva::sOk;
            }
            return tuva::eNotFound;
        });
    }

    result_t GetAppInfos(const char* productType, tuva::vector_t<AppInfo>& infos,
                         tuva::vector_t<string8_t>& slotIds) override {
        if (!TUVA_EXPECT(tracer(), productType)) return tuva::eInvalidArgument;
        return Guarded([&] {
            tuva::vector_t<AppInfo> found;
            tuva::vector_t<string8_t> slots;
            for (const CustomBuildInfoRecord& record : GetRecords()) {
                if (!IsSlotOf(record, productType)) continue;
                const auto place = record.slotId == kPrimarySlot ? 0 : std::ssize(slots);
                found.insert(found.begin() + place, Convert(BlockOf(record)));
                slots.insert(slots.begin() + place, record.slotId);
            }
            if (slots.empty() || slots.front() != kPrimarySlot)
                throw tuva::CheckFailedException() << "Primary slot id " << productType << " isn't found";
            infos = std::move(found);
            slotIds = std::move(slots);
        });
    }

private:
    void Load() {
        tuva::string16_t path = tuva::GetEnvironmentString(context().environment.get(), u"%ProductFolder%");
        // Windows would search for a relative path, and run what it finds with the service's rights.
        const bool absolute = tuva::filesystem::IsAbsolute(path);
        tuva::filesystem::PathAppend(path, kLibraryName);
        const result_t loaded = absolute ? tuva::windows::LoadModule(path, library_) : tuva::ePathNotFound;
        if (Failed(loaded)) throw tuva::SystemException(loaded, u"Failed to load " + path);
        const result_t resolved = tuva::windows::GetModuleSymbol(library_.get(), "GetAPIs", getApis_);
        if (Failed(resolved)) throw tuva::SystemException(resolved, u"Failed to resolve symbol");
    }

    bool AskLibrary(Records& records, CustomBuildInfoVersion& version) const {
        return getApis_(&product_info::GetProductInfo().productDataPath, &records, &version);
    }

    result_t GetCustomBuildInfoVersion(CustomBuildInfoVersion& version) const {
        if (!getApis_) return tuva::eNotFound;
        Records unused;
        return AskLibrary(unused, version) ? tuva::sOk : tuva::eUnspecifiedError;
    }

    Records GetRecords() const {
        if (!getApis_) throw tuva::CheckFailedException() << "Not initialized";
        Records records;
        if (CustomBuildInfoVersion unused; !AskLibrary(records, unused))
            throw tuva::CheckFailedException() << "Failed to get custom build info";
        return records;
    }

    const AppInfoBlock& BlockOf(const CustomBuildInfoRecord& record) const {
        const bool release =
            tuva::GetEnvironmentString(context().environment.get(), u"%ProductStatus%") == u"release";
        return release ? record.releaseAppInfo : record.appInfo;
    }

    template <class Use>
    result_t WithCurrentBuild(Use use) const {
        return Guarded([&] {
            const string8_t type = tuva::GetEnvironmentString(context().environment.get(), "%ProductType%");
            const Records records = GetRecords();
            const auto current = std::ranges::find(records, type, &CustomBuildInfoRecord::productType);
            if (!tuva::Expect(tracer(), current != records.end(), "GetCurrentAppInfo(appInfoValue)"))
                return tuva::eNotFound;
            TUVA_TRACE(tracer(), 800) << "Successfully initialized application info for " << type;
            use(BlockOf(*current));
            return tuva::sOk;
        });
    }

    tuva::windows::Module library_;
    GetAPIs* getApis_ = nullptr;
};

}  // namespace

extern const LogicRegistryRecord kCustomBuildInfo = LogicRegistryRecord::Of<CustomBuildInfo>();

}  // namespace bl::updater
