#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "winapi/types.h"

namespace winapi {

class Store;

// Initially, drive C is on disk 0, which has a random serial number. Serial numbers are kept between runs. To
// make one control code fail: machine.Fail("DeviceIoControl", {.error = 1, .about = "7C088"}).
class Disks {
public:
    explicit Disks(Store& store);

    void SetDrive(char16_t letter, DWORD disk);
    std::optional<DWORD> DiskOf(char16_t letter) const;

    void SetSerial(DWORD disk, std::string serial);  // creates the disk if needed
    std::optional<std::string> Serial(DWORD disk) const;

    // All devices return these bytes for the code.
    void SetAnswer(DWORD code, std::string bytes);
    std::optional<std::string> Answer(DWORD code) const;

private:
    Store& store_;
    mutable std::mutex mutex_;
    std::map<char16_t, DWORD> drives_{{u'C', 0}};
    std::map<DWORD, std::string> serials_, answers_;
};

}  // namespace winapi
