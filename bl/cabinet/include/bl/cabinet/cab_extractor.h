// Reading cabinets (.cab), through the system's library for them.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "tuva/trace.h"
#include "tuva/vector.h"

namespace bl::cabinet {

// The outcome of an operation. A success is all zeros.
struct CabinetError {
    std::int32_t nativeError = 0;  // of Windows or the framework; 0 when the failure is the library's
    std::int32_t fdiError = 0;
    std::int32_t fdiErrorType = 0;
    std::int32_t fdiFailed = 0;
    bool hasError = false;
};
// "Cabinet error - native code: 0, FDI code: 2(Not a cabinet)"
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const CabinetError& error);

struct CabFileEntry {
    tuva::string16_t name;  // as stored, with its folders
    tuva::vector_t<std::uint8_t> data;
};

// Gets the stored name and the size of each file, in the cabinet's order.
using CabFileFilter = std::function<bool(std::u16string_view name, std::int64_t size)>;

// Cabinets are outside input: whatever they hold is answered as a CabinetError. Without a filter every file
// is taken.
class CabExtractor {
public:
    virtual ~CabExtractor() = default;

    // Files are written below the folder and replace what is there. A name that would lead elsewhere ends the
    // run, and so does a file that can't be written; the files before it stay.
    virtual CabinetError ExtractFromMemory(std::string_view cabinet, std::u16string_view folder,
                                           const CabFileFilter& filter) = 0;
    virtual CabinetError ExtractToFolder(std::u16string_view cabPath, std::u16string_view folder,
                                         const CabFileFilter& filter) = 0;

    // After a failure `files` is as it was.
    virtual CabinetError ExtractToMemory(std::u16string_view cabPath, std::vector<CabFileEntry>& files,
                                         const CabFileFilter& filter) = 0;

    // The visitor goes on by answering true; else the result is the error 11 of the library.
    virtual CabinetError EnumerateFiles(std::u16string_view cabPath, const CabFileFilter& visitor) = 0;
};

// Null when the system has no such library.
std::unique_ptr<CabExtractor> CreateCabExtractor();

}  // namespace bl::cabinet
