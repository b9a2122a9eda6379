// Checks of files and applications. This host doesn't provide them.
#pragma once

#include "tuva/io.h"
#include "tuva/string.h"

namespace tuva {

struct FileCheckResult {
    std::uint32_t verdict = 0;
};

struct IFileChecker : IObject {
    static constexpr InterfaceId kIid{0x67E0A8B3};
    virtual result_t CheckFile(IIO* file, std::u16string_view path, std::int32_t processId,
                               std::uint32_t flags, std::uint32_t timeoutMs,
                               const vector_t<string16_t>& exclusions, IObject* progress, IObject* detections,
                               FileCheckResult& result) = 0;
};

struct IApplicationProvider : IObject {
    static constexpr InterfaceId kIid{0x163BDB22};
    virtual result_t GetApplication(std::u16string_view path, InterfacePtr<IObject>& application) = 0;
};

struct IApplicationChecker : IObject {
    static constexpr InterfaceId kIid{0x12536E52};
    static constexpr std::uint32_t kKey = 0x4AE30F79;
    virtual result_t CheckApplication(IObject* application) = 0;
};

}  // namespace tuva
