// Provides additional data for requests to the reputation network: nothing during an upgrade, and only the
// two cached IDs during a migration.
#include "bl/core/init_mode.h"
#include "bl/core/package.h"
#include "bl/core/product_info.h"
#include "bl/statistics/additional_info_provider_helper.h"
#include "bl/vpn_features/product_facts.h"
#include "tuva/windows/registry.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using tuva::result_t;

using Source = AdditionalInfoProviderHelper;
using Bytes = Source::Bytes;

constexpr std::uint32_t kUpgrading = BL_INITMODE_UPGRADE | BL_INITMODE_MINOR_UPGRADE;

tuva::trace::WriteHex32 Hex(tuva::SerId id) {
    return {static_cast<std::uint32_t>(id)};
}

class ZephAdditionalInfoProvider final
    : public tuva::Implements<IZephAdditionalInfoProvider, IZephAdditionalInfoCache> {
public:
    static constexpr tuva::ClassId kClassId{0xFC3DF80E};

    explicit ZephAdditionalInfoProvider(tuva::IServiceLocator& locator)
        : environment_(locator), source_(tracer(), locator) {}

    result_t GetAdditionalInfo(tuva::SerId id, Bytes& bytes) override {
        return tuva::Guarded(tracer(), [&] {
            const std::uint32_t initMode = ReadInitMode();
            if (initMode & kUpgrading) return Refuse();
            return initMode & BL_INITMODE_MIGRATION ? FromCache(id, bytes) : FromSource(id, bytes);
        });
    }

    result_t UpdateCache() override {
        return tuva::Guarded(tracer(), [&] {
            if (ReadInitMode() & (kUpgrading | BL_INITMODE_MIGRATION)) return Refuse();
            Bytes userId = ReadOrEmpty(&Source::SerializeDwelUserId, "Can not get dwel user id: ");
            Bytes hardwareId =
                ReadOrEmpty(&Source::SerializeDwelHardwareId, "Can not get dwel hardware id: ");
            return SetCache(std::move(userId), std::move(hardwareId));
        });
    }

    result_t ResetCache() override { return SetCache({}, {}); }

private:
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    std::uint32_t ReadInitMode() const {
        if (const auto initMode = tuva::TryGet<IInitMode>(*environment_.locator))
            return initMode->GetInitMode();
        tuva::windows::RegKey key;
        tuva::Check(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE,
                                    product_info::GetProductInfo().productRegistryKey + u"\\settings"));
        std::uint32_t flags = 0;
        tuva::Check(key.QueryDword(u"Ins_InitMode", flags));
        return flags;
    }

    result_t Refuse() const {
        TUVA_TRACE(tracer(), 500)
            << "Unable to provide additional Zeph information because init mode is active";
        return tuva::eInvalidState;
    }

    result_t FromCache(tuva::SerId id, Bytes& bytes) {
        TUVA_TRACE(tracer(), 500) << "Try get additional into from cache for id: " << Hex(id);
        if (id != DwelHardwareId::kSerId && id != DwelUserId::kSerId) {
            TUVA_TRACE(tracer(), 300) << "Invalid additional info id for cache";
            return tuva::eInvalidState;
        }
        std::scoped_lock lock(cacheLock_);
        bytes = id == DwelUserId::kSerId ? userId_ : hardwareId_;
        return tuva::sOk;
    }

    result_t FromSource(tuva::SerId id, Bytes& bytes) {
        TUVA_TRACE(tracer(), 700) << "Additional data for id: " << Hex(id) << " required.";
        switch (id) {
            case DwelUserId::kSerId:
                return source_.SerializeDwelUserId(bytes);
            case DwelHardwareId::kSerId:
                return source_.SerializeDwelHardwareId(bytes);
            case ZephMetaInformation::kSerId:
                return SerializeMetaInformation(bytes);
            case licensing::agreements::AgreementAcceptanceStatistic::kSerId:
                return source_.SerializeAgreementAcceptance(bytes);
            case ProductFacts::kSerId:
                return source_.SerializeProductFacts(bytes);
        }
        TUVA_TRACE(tracer(), 300) << "Unknown additional info id";
        return tuva::eNotFound;
    }

    result_t SerializeMetaInformation(Bytes& bytes) {
        std::optional<tuva::Guid> userId;
        std::optional<Bytes> hardwareId;
        result_t result =
            tuva::TraceFailure(tracer(), source_.GetDwelUserId(userId), "GetDwelUserId(dwelUserId)");
        if (Succeeded(result))
            result = tuva::TraceFailure(tracer(), source_.GetDwelHardwareId(hardwareId),
                                        "GetDwelHardwareId(dwelHardwareId)");
        return Failed(result) ? result : source_.Serialize(ZephMetaInformation{*userId, *hardwareId}, bytes);
    }

    Bytes ReadOrEmpty(result_t (Source::*read)(Bytes&), const char* problem) {
        Bytes bytes;
        if (const result_t result = tuva::Guarded(tracer(), [&] { return (source_.*read)(bytes); });
            Failed(result)) {
            TUVA_TRACE(tracer(), 300) << problem << result;
        }
        return bytes;
    }

    result_t SetCache(Bytes userId, Bytes hardwareId) {
        std::scoped_lock lock(cacheLock_);
        userId_ = std::move(userId);
        hardwareId_ = std::move(hardwareId);
        return tuva::sOk;
    }

    const tuva::ObjectEnvironment environment_;
    Source source_;
    std::mutex cacheLock_;  // guards the rest
    Bytes userId_, hardwareId_;
};

}  // namespace

extern const ServiceObject kZephAdditionalInfoProvider = ServiceObject::Of<ZephAdditionalInfoProvider>();

}  // namespace bl::statistics
