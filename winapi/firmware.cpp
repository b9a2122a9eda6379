// Firmware tables, physical memory, and processor instructions, which identify a machine.
#include <algorithm>
#include <cstring>

#include "kernel.h"
#include "winapi/sync.h"
#include "winapi/system.h"

namespace winapi {
namespace {

constexpr std::size_t kMegabyte = 0x100000;

constexpr DWORD kSmbios = 0x52534D42;  // "RSMB"
constexpr DWORD kAcpi = 0x41435049;
constexpr DWORD kFacp = 0x50434146, kDsdt = 0x54445344;

struct PhysicalMemory : Object {
    explicit PhysicalMemory(std::string content) : bytes(std::move(content)) { bytes.resize(kMegabyte); }
    std::string Describe() const override { return "Section \\Device\\PhysicalMemory"; }

    std::string bytes;
};

// Returns SMBIOS 2.8 tables that describe one board.
std::string SmbiosWithBoard() {
    using namespace std::string_literals;
    const std::string tables =
        "\x02\x0F\x02\x00\x01\x02\x03\x04\x00\x09\x05\x03\x00\x0A\x00"s
        "Test Boards\0TB-1\0"s
        "1.0\0"s
        "TB0000001\0Chassis\0\0"s
        "\x7F\x04\x7F\x00\x00\x00"s;
    const auto length = static_cast<DWORD>(tables.size());
    std::string blob = "\x00\x02\x08\x00"s;
    blob.append(reinterpret_cast<const char*>(&length), sizeof(length));
    return blob + tables;
}

std::string AcpiTable(std::string table, std::size_t size) {
    table += static_cast<char>(size);
    table.resize(size);
    return table;
}

UINT Answer(std::string_view data, void* buffer, DWORD size) {
    if (data.empty()) return Fail<UINT>(ERROR_NOT_FOUND);
    if (size < data.size()) return Fail(ERROR_INSUFFICIENT_BUFFER, static_cast<UINT>(data.size()));
    std::memcpy(buffer, data.data(), data.size());
    return static_cast<UINT>(data.size());
}

}  // namespace

SystemFacts::SystemFacts(Store& store) : store_(store) {
    values_.firmware[{kSmbios, 0}] = SmbiosWithBoard();
    values_.firmware[{kAcpi, kFacp}] = AcpiTable("FACP", 116);
    values_.firmware[{kAcpi, kDsdt}] = AcpiTable("DSDT", 36);
    values_.cpuid[0] = {22, 0x756E6547, 0x6C65746E, 0x49656E69};  // "GenuineIntel"
    LoadBuilds();
}

UINT GetSystemFirmwareTable(DWORD provider, DWORD table, void* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<UINT>(error);
    const auto facts = Parts().facts.Lock();
    const auto entry = facts->firmware.find({provider, table});
    return Answer(entry == facts->firmware.end() ? std::string_view() : entry->second, buffer, size);
}

UINT EnumSystemFirmwareTables(DWORD provider, void* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<UINT>(error);
    std::string ids;
    for (const auto facts = Parts().facts.Lock(); const auto& [key, content] : facts->firmware)
        if (key.first == provider && key.second != kDsdt)  // Windows doesn't list the DSDT
            ids.append(reinterpret_cast<const char*>(&key.second), sizeof(key.second));
    return Answer(ids, buffer, size);
}

NTSTATUS NtOpenSection(HANDLE* section, DWORD access, const OBJECT_ATTRIBUTES* attributes) {
    const UNICODE_STRING& text = *attributes->ObjectName;
    const std::u16string_view name(text.Buffer, text.Length / sizeof(WCHAR));
    if (const DWORD error = Enter(__func__, name)) return StatusOf(error);
    if (name != u"\\Device\\PhysicalMemory") return StatusOf(ERROR_FILE_NOT_FOUND);
    auto memory = Parts().facts->physicalMemory;
    if (!memory) return StatusOf(ERROR_FILE_NOT_FOUND);
    *section = Parts().handles.Add(std::make_shared<PhysicalMemory>(std::move(*memory)), access, __func__);
    return 0;
}

// Views are copies, so they outlive the handle, and sanitizers report views that are never unmapped.
void* MapViewOfFile(HANDLE section, DWORD, DWORD offsetHigh, DWORD offsetLow, std::size_t bytes) {
    if (const DWORD error = Enter(__func__)) return Fail<void*>(error);
    const auto memory = Parts().handles.Find<PhysicalMemory>(section);
    if (!memory) return Fail<void*>(ERROR_INVALID_HANDLE);
    if (offsetHigh || offsetLow > kMegabyte || bytes > kMegabyte - offsetLow)
        return Fail<void*>(ERROR_INVALID_PARAMETER);
    const std::size_t size = bytes ? bytes : kMegabyte - offsetLow;
    char* const view = new char[size];
    std::copy_n(memory->bytes.data() + offsetLow, size, view);
    return view;
}

BOOL UnmapViewOfFile(const void* view) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    delete[] static_cast<const char*>(view);
    return TRUE;
}

CpuRegisters Cpu::Cpuid(DWORD leaf) {
    const auto facts = Parts().facts.Lock();
    const auto entry = facts->cpuid.find(leaf);
    return entry == facts->cpuid.end() ? CpuRegisters{} : entry->second;
}
bool Cpu::PortProbe() {
    return Parts().facts->answersPortProbe;
}
bool Cpu::IllegalOpcodeProbe() {
    return Parts().facts->answersIllegalOpcode;
}

}  // namespace winapi
