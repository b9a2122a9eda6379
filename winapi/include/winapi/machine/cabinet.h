#pragma once

#include <span>
#include <string>

namespace winapi {

struct CabinetFile {
    std::string name;  // with its folders, as it is stored
    std::string bytes;
};

enum class CabinetCompression { None, MsZip };

// The bytes of a cabinet that holds the files in their order. Throws std::length_error for what has no room
// in one: 65,535 files, and 2 GB of them.
std::string MakeCabinet(std::span<const CabinetFile> files,
                        CabinetCompression compression = CabinetCompression::MsZip);

}  // namespace winapi
