#include "winapi/disks.h"

#include <algorithm>
#include <cstdio>
#include <random>

#include "kernel.h"

namespace winapi {
namespace {

constexpr std::string_view kStored = "disk:";

struct Device final : Object {
    Device(std::u16string_view name, DWORD number) : path(name), disk(number) {}
    std::string Describe() const override { return "Device " + ToUtf8(path); }

    const std::u16string path;
    const DWORD disk;
};

template <class Key, class Value>
std::optional<Value> Find(std::mutex& mutex, const std::map<Key, Value>& map, Key key) {
    std::scoped_lock lock(mutex);
    const auto entry = map.find(key);
    return entry == map.end() ? std::nullopt : std::optional(entry->second);
}

std::optional<DWORD> FindDisk(std::u16string_view device) {
    constexpr std::u16string_view kDisk = u"PhysicalDrive";
    if (device.starts_with(kDisk)) return ParseNumber(ToUtf8(device.substr(kDisk.size())));
    return device.size() == 2 && device[1] == u':' ? Parts().disks.DiskOf(device[0]) : std::nullopt;
}

bool IsAdministrator(const Token& token) {
    return token.user == kLocalSystem || std::ranges::any_of(token.groups, [](const Group& group) {
               return group.sid == kAdministrators && (group.attributes & SE_GROUP_ENABLED);
           });
}

std::string Numbers(std::initializer_list<DWORD> numbers) {
    return {reinterpret_cast<const char*>(numbers.begin()), numbers.size() * sizeof(DWORD)};
}

// 16 bytes from the driver, then 512 from the disk. The disk's texts have the bytes of each word swapped.
std::string IdentifyData(std::string serial) {
    constexpr std::size_t kSerial = 36, kLength = 20;
    serial.resize(kLength, ' ');
    std::string data(16 + 512, '\0');
    for (std::size_t i = 0; i < kLength; ++i) data[kSerial + i] = serial[i ^ 1];
    return data;
}

std::string DeviceDescriptor(std::string serial) {
    constexpr DWORD kHead = 40;
    const DWORD offset = serial.empty() ? 0 : kHead;
    serial.resize(std::max<std::size_t>(serial.size(), 20) + 1);
    return Numbers({kHead, kHead + static_cast<DWORD>(serial.size()), 0, 0, 0, 0, offset, 0, 0, 0}) + serial;
}

// The request, followed by the page with the serial number.
std::string InquiryData(std::string request, std::string_view serial) {
    request.resize(80);
    serial = serial.substr(0, 188);
    return request + std::string{'\0', '\x80', '\0', static_cast<char>(serial.size())}.append(serial);
}

std::optional<std::string> AnswerOf(DWORD disk, DWORD code, std::string_view request) {
    if (auto own = Parts().disks.Answer(code)) return own;
    constexpr DWORD kDiskDevice = 7;
    const std::string serial = Parts().disks.Serial(disk).value();
    switch (code) {
        case IOCTL_STORAGE_GET_DEVICE_NUMBER:
            return Numbers({kDiskDevice, disk, 1});
        case IOCTL_VOLUME_GET_VOLUME_DISK_EXTENTS:
            return Numbers({1, 0, disk, 0, 0x100000, 0, 0, 0x40});  // one extent of 256 GB
        case SMART_RCV_DRIVE_DATA:
            return IdentifyData(serial);
        case IOCTL_STORAGE_QUERY_PROPERTY:
            return DeviceDescriptor(serial);
        case IOCTL_SCSI_PASS_THROUGH:
            return InquiryData(std::string(request), serial);
        default:
            return std::nullopt;
    }
}

}  // namespace

Disks::Disks(Store& store) : store_(store) {
    store.ForEach(kStored, [&](std::string_view key, std::string_view serial) {
        if (const auto disk = ParseNumber(key.substr(key.find(':') + 1))) serials_[*disk] = serial;
    });
    if (serials_.contains(0)) return;
    std::random_device random;
    char serial[21];
    std::snprintf(serial, sizeof(serial), "TD-%08X%08X", random(), random());
    SetSerial(0, serial);
}

void Disks::SetDrive(char16_t letter, DWORD disk) {
    std::scoped_lock lock(mutex_);
    drives_[letter] = disk;
}
std::optional<DWORD> Disks::DiskOf(char16_t letter) const {
    return Find(mutex_, drives_, static_cast<char16_t>(letter & ~0x20));
}

void Disks::SetSerial(DWORD disk, std::string serial) {
    std::scoped_lock lock(mutex_);
    store_.Put(std::string(kStored) + std::to_string(disk), serial);
    serials_[disk] = std::move(serial);
}
std::optional<std::string> Disks::Serial(DWORD disk) const {
    return Find(mutex_, serials_, disk);
}

void Disks::SetAnswer(DWORD code, std::string bytes) {
    std::scoped_lock lock(mutex_);
    answers_[code] = std::move(bytes);
}
std::optional<std::string> Disks::Answer(DWORD code) const {
    return Find(mutex_, answers_, code);
}

HANDLE OpenDevice(std::u16string_view path, DWORD access) {
    const auto disk = FindDisk(path.substr(kDevices.size()));
    if (!disk || !Parts().disks.Serial(*disk)) return Fail(ERROR_FILE_NOT_FOUND, INVALID_HANDLE_VALUE);
    if (access != 0 && !IsAdministrator(CurrentThread().EffectiveToken()))
        return Fail(ERROR_ACCESS_DENIED, INVALID_HANDLE_VALUE);
    return Parts().handles.Add(std::make_shared<Device>(path, *disk), access, "CreateFileW");
}

BOOL DeviceIoControl(HANDLE handle, DWORD code, const void* in, DWORD inSize, void* out, DWORD outSize,
                     DWORD* returned, void*) {
    char about[11];
    std::snprintf(about, sizeof(about), "0x%08X", code);
    if (const DWORD error = Enter(__func__, ToUtf16(about))) return Fail(error);
    const auto device = Parts().handles.Find<Device>(handle);
    if (!device) return Fail(ERROR_INVALID_HANDLE);
    constexpr DWORD kNeedsAccess = 0xC000;  // access bits of a control code
    if ((code & kNeedsAccess) && device.access == 0) return Fail(ERROR_ACCESS_DENIED);
    const auto answer = AnswerOf(device->disk, code, {static_cast<const char*>(in), inSize});
    if (!answer) return Fail(ERROR_INVALID_FUNCTION);
    if (answer->size() > outSize) return Fail(ERROR_INSUFFICIENT_BUFFER);
    *returned = static_cast<DWORD>(answer->copy(static_cast<char*>(out), outSize));
    return TRUE;
}

}  // namespace winapi
