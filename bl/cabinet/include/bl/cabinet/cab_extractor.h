// Reads cabinets (.cab) through the system's library.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "tuva/trace.h"
#include "tuva/vector.h"

namespace bl::cabinet {

// The result of an operation. All members are zero on success.
struct CabinetError {
    std::int32_t nativeError = 0;  // from Windows or the framework; 0 if the library failed
    std::int32_t fdiError = 0;
    std::int32_t fdiErrorType = 0;
    std::int32_t fdiFailed = 0;
    bool hasError = false;
};
// Writes "Cabinet error - native code: 0, FDI code: 2(Not a cabinet)".
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const CabinetError& error);

struct CabFileEntry {
    tuva::string16_t name;  // as stored, including folders
    tuva::vector_t<std::uint8_t> data;
};

// Called with the stored name and the size of each file, in the cabinet's order.
using CabFileFilter = std::function<bool(std::u16string_view name, std::int64_t size)>;

// Cabinets are external input, so all their faults are returned as a CabinetError. Without a filter, all
// files are extracted.
class CabExtractor {
public:
    virtual ~CabExtractor() = default;

    // Files are written below the folder, even if their names are absolute, and replace existing ones. Stops
    // at an invalid name, such as "..\x", or at a file that can't be written. Earlier files stay.
    virtual CabinetError ExtractFromMemory(std::string_view cabinet, std::u16string_view folder,
                                           const CabFileFilter& filter) = 0;
    virtual CabinetError ExtractToFolder(std::u16string_view cabPath, std::u16string_view folder,
                                         const CabFileFilter& filter) = 0;

    // After a failure, `files` is unchanged.
    virtual CabinetError ExtractToMemory(std::u16string_view cabPath, std::vector<CabFileEntry>& files,
                                         const CabFileFilter& filter) = 0;

    // Continues while the visitor returns true. Otherwise, returns the library's error 11.
    virtual CabinetError EnumerateFiles(std::u16string_view cabPath, const CabFileFilter& visitor) = 0;
};

// Returns null if the system has no such library.
std::unique_ptr<CabExtractor> CreateCabExtractor();

}  // namespace bl::cabinet
