// Reads serial numbers in three ways, because drivers can answer each of them wrongly. The buffers have the
// 32-bit layout, so their members are addressed by offset.
#include "bl/machine/disk_serial.h"

#include <algorithm>
#include <charconv>

#include "raw_bytes.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/handle.h"
#include "winapi/disks.h"

namespace {

using namespace bl::machine;
using namespace winapi;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

constexpr DWORD kReadWrite = GENERIC_READ | GENERIC_WRITE;
constexpr DWORD kShareReadWrite = FILE_SHARE_READ | FILE_SHARE_WRITE;
constexpr std::size_t kAtaSerialLength = 20;

struct Request {
    DWORD access, share, code;
    DWORD inSize;  // size of the input in the buffer
};

// The answer replaces the contents of `buffer`.
result_t Ask(const string16_t& path, const Request& request, std::string& buffer) {
    const tuva::windows::Handle device(
        CreateFileW(path.c_str(), request.access, request.share, nullptr, OPEN_EXISTING, 0, {}));
    const auto room = static_cast<DWORD>(buffer.size());
    DWORD size = 0;
    if (!device || !DeviceIoControl(device.get(), request.code, buffer.data(), request.inSize, buffer.data(),
                                    room, &size, nullptr))
        return tuva::windows::ResultCodeFromLastError();
    buffer.resize(std::min(size, room));
    return tuva::sOk;
}

bool IsPrintable(int byte) {
    return byte >= 0x20 && byte <= 0x7E;
}

result_t GetPhysicalDriveNumber(std::u16string_view volume, DWORD& number) {
    constexpr std::size_t kSize = 12, kDeviceNumber = 4;
    std::string answer(kSize, '\0');
    const result_t result = Ask(u"\\\\.\\" + string16_t(volume),
                                {kReadWrite, kShareReadWrite, IOCTL_STORAGE_GET_DEVICE_NUMBER, 0}, answer);
    if (Failed(result)) return result;
    if (answer.size() < kDeviceNumber + sizeof(number)) return tuva::eUnexpected;
    number = Dword(answer, kDeviceNumber);
    return tuva::sOk;
}

result_t ReadAtaIdentifySerial(const string16_t& drive, string8_t& serial) {
    constexpr std::size_t kCommand = 10, kSerial = 36;
    std::string buffer(545, '\0');
    buffer[kCommand] = '\xEC';  // IDENTIFY DEVICE
    const result_t result =
        Ask(drive, {kReadWrite, kShareReadWrite | FILE_SHARE_DELETE, SMART_RCV_DRIVE_DATA, 33}, buffer);
    if (Failed(result)) return result;
    // A truncated serial number could match a whole series of disks.
    if (buffer.size() < kSerial + kAtaSerialLength) return tuva::eUnexpected;
    serial = std::string_view(buffer).substr(kSerial, kAtaSerialLength);
    SwapBytePairs(serial);
    return tuva::sOk;
}

// Some drivers return hexadecimal digits.
string8_t DecodeSerialNumberText(std::string_view bytes) {
    string8_t decoded;
    for (std::string_view rest = bytes;;) {
        const std::string_view pair = rest.substr(0, 2);
        std::uint8_t byte = 0;
        if (std::from_chars(pair.begin(), pair.end(), byte, 16).ptr != pair.end()) break;
        if (pair.size() < 2) return {};  // truncated
        if (!IsPrintable(byte)) break;
        decoded += static_cast<char>(byte);
        rest.remove_prefix(2);
        if (rest.starts_with('\0')) return decoded;
    }
    const std::string_view text = bytes.substr(0, bytes.find('\0'));
    return string8_t(std::ranges::all_of(text, IsPrintable) ? text : "");
}

result_t ReadStorageDescriptorSerial(const string16_t& drive, string8_t& serial) {
    constexpr std::size_t kSerialNumberOffset = 24;
    std::string buffer(4096, '\0');
    const result_t result = Ask(drive, {0, kShareReadWrite, IOCTL_STORAGE_QUERY_PROPERTY, 12}, buffer);
    if (Failed(result)) return result;
    if (buffer.size() < 40) return tuva::eUnexpected;
    const std::size_t offset = Dword(buffer, kSerialNumberOffset);
    if (offset > buffer.size() - kAtaSerialLength) return tuva::eUnexpected;
    if (offset != 0) serial = DecodeSerialNumberText(std::string_view(buffer).substr(offset));
    return tuva::sOk;
}

result_t ReadScsiInquirySerial(const string16_t& drive, string8_t& serial) {
    constexpr std::uint8_t kData = 80, kDataLength = 192, kSerialPage = 0x80, kPageHeader = 4;
    constexpr DWORD kSize = 592;
    constexpr std::pair<std::size_t, std::uint8_t> kInquiry[] = {
        {0, 44},            // Length
        {6, 6},             // CdbLength
        {7, 32},            // SenseInfoLength
        {8, 1},             // DataIn
        {12, kDataLength},  // DataTransferLength
        {16, 2},            // TimeOutValue
        {20, kData},        // DataBufferOffset
        {24, 48},           // SenseInfoOffset
        {28, 0x12},         // command: INQUIRY
        {29, 1},            // return a page of vital product data
        {30, kSerialPage},
        {32, kDataLength},
    };
    std::string buffer(kSize, '\0');
    for (const auto& [at, value] : kInquiry) buffer[at] = static_cast<char>(value);
    const result_t result =
        Ask(drive, {kReadWrite, kShareReadWrite | FILE_SHARE_DELETE, IOCTL_SCSI_PASS_THROUGH, kSize}, buffer);
    if (Failed(result)) return result;
    const std::size_t answered = buffer.size();
    buffer.resize(kSize);
    const std::string_view page = std::string_view(buffer).substr(kData);
    if (Byte(page, 1) != kSerialPage) return tuva::sOk;
    const std::size_t length = Byte(page, 3);
    if (answered < kData + kPageHeader + length) return tuva::eUnexpected;
    serial = page.substr(kPageHeader, length);
    return tuva::sOk;
}

bool SerialNumbersMatch(std::string_view a, std::string_view b) {
    return a.find(b) != a.npos || b.find(a) != b.npos;
}

result_t ReadSerial(tuva::ITracer* tracer, DWORD number, string8_t& serial) {
    const string16_t drive = u"\\\\.\\PhysicalDrive" + tuva::ToString16(number);
    const auto read = [&](int way, auto routine, string8_t& text) {
        const result_t result = routine(drive, text);
        if (Succeeded(result)) return result;
        TUVA_TRACE(tracer, 300) << "Failed to get physical drive id: " << number << "; error " << way << " : "
                                << result;
        return result;
    };
    string8_t legacy, modern;
    std::ignore = read(0, ReadAtaIdentifySerial, legacy);
    result_t result = read(1, ReadStorageDescriptorSerial, modern);
    if (modern.empty()) result = read(2, ReadScsiInquirySerial, modern);
    string8_t swapped = modern;
    SwapBytePairs(swapped);

    if (legacy.empty()) {
        TUVA_TRACE(tracer, 500) << "Legacy HD s/n routine failed; using "
                                << (modern.empty() ? "empty" : "non empty") << " output of new routine";
        return serial = swapped, result;
    }
    if (modern.empty()) {
        TUVA_TRACE(tracer, 500) << "New HD s/n routine failed; using non empty output of legacy routine";
        return serial = legacy, tuva::sOk;
    }
    if (SerialNumbersMatch(legacy, modern) || SerialNumbersMatch(legacy, swapped)) {
        TUVA_TRACE(tracer, 700) << "Result of legacy HD s/n routine is reliable";
        return serial = legacy, tuva::sOk;
    }
    TUVA_TRACE(tracer, 700) << "Result of legacy HD s/n routine is not reliable; using output of new routine";
    return serial = swapped, result;
}

}  // namespace

void SwapBytePairs(string8_t& text) {
    for (std::size_t i = 1; i < text.size(); i += 2) std::swap(text[i - 1], text[i]);
}

result_t GetSystemVolumeName(string16_t& volume) {
    string16_t folder;
    const result_t result = tuva::filesystem::GetWindowsDirectory(folder);
    if (Failed(result)) return result;
    const bool onDrive =
        folder.size() > 2 && folder[1] == u':' && tuva::filesystem::IsPathSeparator(folder[2]);
    volume = folder.substr(0, onDrive ? 2 : 0);
    return tuva::sOk;
}

result_t GetDiskSerialNumber(std::u16string_view volume, string8_t& serial) {
    tuva::ITracer* const tracer = tuva::ModuleTracer();
    return tuva::Guarded(tracer, [&] {
        DWORD number = 0;
        const result_t result = GetPhysicalDriveNumber(volume, number);
        if (Succeeded(result)) return ReadSerial(tracer, number, serial);
        TUVA_TRACE(tracer, 300) << "Failed to get physical drive number: 0x" << tuva::trace::hex
                                << Code(result);
        return result;
    });
}
