#pragma once

#include <span>
#include <string>

namespace winapi {

struct CabinetFile {
    std::string name;  // stored name, including folders
    std::string bytes;
};

enum class CabinetCompression { None, MsZip };

// Returns a cabinet with the files in this order. Throws std::length_error if there are more than 65,535
// files or 2 GB.
std::string MakeCabinet(std::span<const CabinetFile> files,
                        CabinetCompression compression = CabinetCompression::MsZip);

}  // namespace winapi
