#include "common_info.h"

#include "bl/portal/identity.h"
#include "bl/portal/messages.h"

namespace bl {
namespace {

using portal::PortalMessage;

constexpr std::uint32_t kLastOsCode = 13, kLastDeviceType = 5;  // highest values that the portal knows

struct Structure {
    template <class T>
    void Set(std::string_view member, tuva::FieldType type, const T& value) const {
        for (const tuva::SerObjFieldInfo& field : descriptor->fields)
            if (field.name == member && tuva::FieldType{field.type} == type && field.flags == 0)
                *reinterpret_cast<T*>(address + field.offset) = value;
    }

    char* address;
    const tuva::SerObjDescriptor* descriptor;
};

std::optional<Structure> FindCommonBlock(Structure structure) {
    if (structure.descriptor->id == PortalMessage::kSerId) return structure;
    for (const tuva::SerObjFieldInfo& field : structure.descriptor->fields) {
        if (field.flags != tuva::kStructureField) continue;
        if (const auto found = FindCommonBlock({structure.address + field.offset, &field.structure()}))
            return found;
    }
    return std::nullopt;
}

void SetTime(const Structure& block) {
    constexpr std::int64_t kTicksPerMinute = 60 * tuva::DateTime::kPerSecond;
    const tuva::DateTime now = tuva::DateTime::Now();
    block.Set("time", tuva::FieldType::DateTime, now);
    bool daylight = true;
    const std::int64_t bias =
        tuva::datetime::GetUtcBias(now, tuva::datetime::ToSystemTime(now).wYear, /*isUtc=*/true, daylight);
    block.Set("utcOffset", tuva::FieldType::Int64, -bias * kTicksPerMinute);
}

void SetDevice(const Structure& target, tuva::IServiceLocator& locator, tuva::ITracer* tracer) {
    tolk::facade::DeviceInfo device;
    if (Failed(tuva::Get<tolk::facade::IDeviceInfoProvider>(locator)->GetDeviceInfo(device))) {
        TUVA_TRACE(tracer, 300) << "Failed to get GetDevice: incorrect message params are possible";
        return;
    }
    const auto known = [](std::uint32_t code, std::uint32_t last) { return code <= last ? code : 0; };
    target.Set("osCode", tuva::FieldType::UInt32, known(device.osKind, kLastOsCode));
    target.Set("deviceType", tuva::FieldType::UInt32, known(device.deviceType, kLastDeviceType));
}

}  // namespace

void FillCommonInfo(tuva::any_struct_t& message, tuva::IServiceLocator& locator,
                    std::string_view productVersion) noexcept {
    tuva::ITracer* const tracer = tuva::ModuleTracer();
    const auto fill = [&] {
        tuva::Check(static_cast<bool>(message));
        const Structure whole{static_cast<char*>(message.get()), message.descriptor()};
        const std::optional<Structure> block = FindCommonBlock(whole);
        const Structure target = block.value_or(whole);
        target.Set("productVersion", tuva::FieldType::String8, tuva::string8_t(productVersion));
        if (block) SetTime(*block);
        SetDevice(target, locator, tracer);
    };
    std::ignore = tuva::Guarded(tracer, fill, "bl::FillCommonInfo");
}

}  // namespace bl
