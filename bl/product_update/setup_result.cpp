#include "setup_result.h"

namespace bl::product_update {

std::uint32_t ShownCategory(std::uint32_t category) {
    constexpr std::uint32_t kLastCategory = 12;
    return category > kLastCategory ? SetupResult::kUnknown : category;
}

std::optional<SetupResult> ReadSetupResult(const UpdateRegistryLocation& location, tuva::ITracer* tracer) {
    const auto read = [&](std::string_view name, auto& value) {
        std::uint32_t number = 0;
        const tuva::result_t result = location.ReadRegistryDword(name, number);
        if (Failed(result)) {
            TUVA_TRACE(tracer, 300) << "Setup result without " << name << ": " << result;
            return false;
        }
        value = static_cast<std::remove_reference_t<decltype(value)>>(number);
        return true;
    };
    SetupResult result;
    if (!read("ErrorCategory", result.errorCategory)) return std::nullopt;
    std::ignore = read("ErrorCode", result.errorCode);
    if (!read("WasSilent", result.wasSilent) || !read("WasStartedFromNC", result.wasStartedFromNC) ||
        !read("WasOemUpdateScenario", result.wasOemUpdateScenario))
        return std::nullopt;
    std::ignore = read("IsErrorRetriable", result.isErrorRetriable);
    return result;
}

}  // namespace bl::product_update
