// Reads the SMBIOS table from Windows or, on old versions, from physical memory.
#include <algorithm>
#include <memory>
#include <numeric>

#include "bl/machine/smbios.h"
#include "raw_bytes.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/library.h"
#include "tuva/windows/windows_error.h"
#include "winapi/system.h"

namespace {

using namespace bl::machine;
using tuva::result_t;

constexpr std::size_t kMegabyte = 0x100000;

// Returns the structure that contains the table's address.
std::string_view FindEntryPoint(std::string_view memory) {
    constexpr std::size_t kFirst = 0xF0000, kStep = 16, kSize = 0x1F;
    for (std::size_t at = kFirst; at + kSize <= memory.size(); at += kStep) {
        const std::string_view found = memory.substr(at);
        const std::uint8_t length = Byte(found, 5);
        if (!found.starts_with("_SM_") || length > found.size()) continue;
        const auto sum = std::accumulate(found.begin(), found.begin() + length, 0u);
        if (sum % 256 == 0) return found;
    }
    return {};
}

result_t ReadFromMemory(std::string_view memory, std::string& table) {
    const std::string_view entry = FindEntryPoint(memory);
    if (entry.empty()) return tuva::eNotFound;
    const std::uint32_t length = Word(entry, 0x16), address = Dword(entry, 0x18);
    if (address > memory.size() || length > memory.size() - address) return tuva::eInvalidSize;

    const std::uint8_t revision = Byte(entry, 0x1E);  // version in BCD; if 0, use bytes 6 and 7
    table = {'\0',
             static_cast<char>(revision ? revision >> 4 : Byte(entry, 6)),
             static_cast<char>(revision ? revision & 0xF : Byte(entry, 7)),
             entry[0x0A],
             entry[0x16],
             entry[0x17],
             '\0',
             '\0'};
    table += memory.substr(address, length);
    return tuva::sOk;
}

result_t ReadFromPhysicalMemory(std::string& table) {
    winapi::HMODULE ntdll;
    decltype(winapi::NtOpenSection)* open;
    tuva::Check(tuva::windows::GetModuleHandle(u"ntdll.dll", ntdll));
    tuva::Check(tuva::windows::GetModuleSymbol(ntdll, "NtOpenSection", open));

    constexpr char16_t kName[] = u"\\Device\\PhysicalMemory";
    constexpr winapi::ULONG kKernelHandle = 0x200;
    const winapi::UNICODE_STRING name{sizeof(kName) - sizeof(char16_t), sizeof(kName), kName};
    const winapi::OBJECT_ATTRIBUTES attributes{
        .Length = sizeof(attributes), .ObjectName = &name, .Attributes = kKernelHandle};
    tuva::windows::Handle section;
    if (const auto status = open(section.Put(), winapi::SECTION_MAP_READ, &attributes); status < 0)
        throw windows_helpers::WindowsErrorException(static_cast<std::uint32_t>(status),
                                                     "ntOpenSection(&handle, 0x0004, &attr)");

    const auto unmap = [](const void* view) { winapi::UnmapViewOfFile(view); };
    const std::unique_ptr<const void, decltype(unmap)> view(
        winapi::MapViewOfFile(section.get(), winapi::FILE_MAP_READ, 0, 0, kMegabyte));
    if (!view) tuva::Check(tuva::windows::ResultCodeFromLastError());
    return ReadFromMemory({static_cast<const char*>(view.get()), kMegabyte}, table);
}

}  // namespace

result_t ReadRawSmbiosTable(std::string& table) {
    const auto read = winapi::GetExport<decltype(winapi::GetSystemFirmwareTable)>(u"kernel32.dll",
                                                                                  "GetSystemFirmwareTable");
    if (!read) return ReadFromPhysicalMemory(table);
    constexpr winapi::DWORD kProvider = 0x52534D42;  // "RSMB"
    constexpr int kMostCalls = 5;
    std::string buffer(10240, '\0');
    for (int call = 0; call < kMostCalls; ++call) {
        const std::size_t size = read(kProvider, 0, buffer.data(), static_cast<winapi::DWORD>(buffer.size()));
        if (size == 0) return tuva::windows::ResultCodeFromLastError();
        const bool complete = size <= buffer.size();
        buffer.resize(size);
        if (!complete) continue;
        table = std::move(buffer);
        return tuva::sOk;
    }
    return tuva::eInvalidSize;
}
