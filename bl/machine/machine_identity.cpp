#include "bl/machine/machine_identity.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "bl/machine/disk_serial.h"
#include "bl/machine/smbios.h"
#include "bl/machine/vm_detector.h"
#include "tuva/exception.h"
#include "tuva/guid.h"
#include "tuva/letter_case.h"
#include "tuva/windows/token.h"
#include "winapi/system.h"

namespace {

using tuva::ITracer;
using tuva::result_t;
using tuva::string8_t;

constexpr std::string_view kPrefix = "[MachineId]\t";
constexpr std::string_view kHardwareMark = "FFFF", kRandomMark = "F1F1", kVirtualMark = "F2F2";

string8_t Marked(string8_t id, std::string_view mark) {
    return id.replace(1, mark.size(), mark);
}

string8_t SerialToMachineId(std::string_view serial) {
    // Widen bytes without decoding: they may not be valid text.
    std::string utf16;
    for (const char byte : serial) utf16 += {byte, '\0'};
    tuva::Guid digest;
    tuva::Check(EVP_Digest(utf16.data(), utf16.size(), digest.data(), nullptr, EVP_md5(), nullptr) == 1);
    return Marked(tuva::FormatGuidBraced(digest), kHardwareMark);
}

string8_t RandomMachineId() {
    return tuva::FormatGuidBraced(tuva::NewGuid());
}

result_t GetComputerAccountSid(ITracer* tracer, string8_t& text) {
    const auto fail = [&](const char* problem, result_t result) {
        TUVA_TRACE(tracer, 300) << kPrefix << problem << result;
        return result;
    };
    winapi::WCHAR name[16];
    winapi::DWORD size = std::size(name);
    if (!winapi::GetComputerNameW(name, &size))
        return fail("Cannot get computer name: ", tuva::windows::ResultCodeFromLastError());
    tuva::security::PrincipalId sid;
    winapi::SID_NAME_USE use;
    if (const result_t result = tuva::security::LookUpAccount(name, 2, sid, use); Failed(result))
        return fail("Cannot lookup account: ", result);
    const result_t result = tuva::security::SidToString(sid, text);
    return Failed(result) ? fail("Cannot convert sid to string: ", result) : result;
}

bool IsPlaceholderDiskSerial(string8_t serial) {
    const auto isKnown = [&] {
        return serial == "00000000000000000001" || serial == string8_t(20, ' ') || serial == "Volume0";
    };
    if (isKnown()) return true;
    SwapBytePairs(serial);
    return isKnown();
}

// Both functions return an empty text if there is no usable serial number.
string8_t ReadDiskSerial(ITracer* tracer) {
    tuva::string16_t volume;
    string8_t serial;
    result_t result = GetSystemVolumeName(volume);
    if (Succeeded(result)) result = GetDiskSerialNumber(volume, serial);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << kPrefix << "Failed to get HD s/n, rc=0x" << tuva::trace::hex
                                << Code(result);
        return {};
    }
    if (serial.empty() || (IsSerialUsable(tracer, serial) && !IsPlaceholderDiskSerial(serial))) return serial;
    TUVA_TRACE(tracer, 700) << kPrefix << "Can not use invalid HD serial";
    return {};
}

string8_t ReadBoardSerial(ITracer* tracer) {
    TUVA_TRACE(tracer, 500) << kPrefix << "Failed to get HD s/n; trying to get motherboard s/n";
    MotherboardInfo board;
    std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { board = GetMotherboardInfo(); });
    const string8_t serial = board.product + board.serialNumber;
    if (serial.empty() || (IsSerialUsable(tracer, board.serialNumber) && IsSerialUsable(tracer, serial) &&
                           serial != "None" && serial != "VAION/A"))
        return serial;
    TUVA_TRACE(tracer, 700) << kPrefix << "Can not use invalid MB info";
    return {};
}

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

}  // namespace

bool EvaluateSerialQuality(std::string_view serial, SerialQuality& quality) {
    constexpr double kLeastEntropy = 1.5, kLeastDensity = 0.22;
    quality = {};
    if (serial.empty()) return false;

    std::array<int, 256> counts{};
    double letters = 0, runs = 0;  // `runs` of digits, or of other characters
    for (std::size_t i = 0; i < serial.size(); ++i) {
        const auto byte = static_cast<std::uint8_t>(serial[i]);
        const std::uint8_t lower = tuva::text::ToLowerAscii(byte);
        ++counts[lower];
        letters += lower >= 'a' && lower <= 'z';
        runs += i == 0 || IsDigit(serial[i]) != IsDigit(serial[i - 1]);
    }
    const auto length = static_cast<double>(serial.size());
    for (const int count : counts)
        if (count != 0) quality.entropy -= count / length * std::log2(count / length);
    const double weight = 1 / (1 + std::exp((length - 8.5) * -0.6));  // short texts count less
    quality.clusterDensity = 4 * letters * (length - letters) * weight * (runs / length);

    if (std::ranges::all_of(serial, IsDigit)) return (quality.entropy *= weight) >= kLeastEntropy;
    return quality.entropy >= kLeastEntropy && quality.clusterDensity >= kLeastDensity;
}

bool IsSerialUsable(ITracer* tracer, std::string_view serial) {
    SerialQuality quality;
    const bool usable = EvaluateSerialQuality(serial, quality);
    TUVA_TRACE(tracer, 800) << kPrefix << "Serial = " << serial << tuva::trace::fixed
                            << ", entropy = " << quality.entropy
                            << ", clusterDensity = " << quality.clusterDensity;
    return usable;
}

string8_t ComputeMachineId(ITracer* tracer) {
    // Virtual machines can't be told apart by their hardware.
    if (IsVirtualMachine(tracer)) {
        string8_t sid;
        const bool known = Succeeded(GetComputerAccountSid(tracer, sid));
        return Marked(known ? SerialToMachineId(sid) : RandomMachineId(), kVirtualMark);
    }
    const tuva::windows::RevertToSelfScope asService;
    string8_t serial = ReadDiskSerial(tracer);
    if (serial.empty()) serial = ReadBoardSerial(tracer);
    if (serial.empty()) {
        TUVA_TRACE(tracer, 300) << kPrefix << "Failed to get s/n";
        return Marked(RandomMachineId(), kRandomMark);
    }
    TUVA_TRACE(tracer, 700) << kPrefix << "SN: " << serial;
    return SerialToMachineId(serial);
}

bool IsHardwareDerivedMachineId(std::string_view id) {
    return !id.empty() && id.substr(1).starts_with(kHardwareMark);
}
