#include "bl/machine/smbios.h"

#include <algorithm>

#include "raw_bytes.h"
#include "tuva/exception.h"

namespace {

using namespace bl::machine;

constexpr std::size_t kTableHeader = 8, kEntryHeader = 4;
constexpr std::uint8_t kBaseboard = 2, kEndOfTable = 127;
constexpr std::uint8_t kHostingBoard = 1;                      // feature flag
constexpr std::uint32_t kUnknownBoard = 1, kMotherboard = 10;  // board types

// Removes the strings after a formatted area from `rest`.
std::vector<std::string_view> TakeStrings(std::string_view& rest) {
    std::vector<std::string_view> strings;
    if (rest.size() < 2) return strings;
    if (rest.starts_with(std::string_view("\0", 2))) {
        rest.remove_prefix(2);
        return strings;
    }
    do {
        strings.push_back(rest.substr(0, rest.find('\0')));
        rest.remove_prefix(std::min(strings.back().size() + 1, rest.size()));
    } while (!rest.empty() && rest.front() != '\0');
    rest.remove_prefix(std::min<std::size_t>(1, rest.size()));
    return strings;
}

SmbiosEntry TakeEntry(std::string_view& rest) {
    const std::size_t length = Byte(rest, 1);
    tuva::Check(length < kEntryHeader || length > rest.size() ? tuva::eInvalidSize : tuva::sOk);
    SmbiosEntry entry{.formatted = rest.substr(0, length), .strings = {}};
    rest.remove_prefix(length);
    entry.strings = TakeStrings(rest);
    return entry;
}

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const SmbiosEntry& entry) {
    const std::string_view data = entry.formatted;
    out << "Entry: {\r\nEntryHeader: {type: " << entry.type() << ", length: " << data.size() << ", handle: 0x"
        << tuva::trace::hex << Word(data, 2) << "}\r\n";
    for (std::size_t at = kEntryHeader; at < data.size(); ++at)
        out << (at == kEntryHeader ? "EntryBody: {rawData: {0x" : ",0x") << Byte(data, at);
    out << (data.size() > kEntryHeader ? "},\r\n" : "") << "strings: {";
    for (const char* separator = ""; const std::string_view text : entry.strings)
        out << std::exchange(separator, ",") << "\"" << text << "\"";
    return out << "}\r\n}";
}

BaseboardInfo ReadBaseboard(const SmbiosEntry& entry, std::uint16_t version) {
    const std::string_view data = entry.formatted;
    tuva::Check(data.size() >= 8);
    BaseboardInfo board;
    const auto text = [&](std::size_t at) { return entry.GetString(Byte(data, at)); };
    board.manufacturer = text(4);
    board.product = text(5);
    board.version = text(6);
    board.serialNumber = text(7);
    if (version <= 0x0203 || data.size() < 15) return board;
    board.assetTag = text(8);
    board.featureFlags = Byte(data, 9);
    board.locationInChassis = text(10);
    board.chassisHandle = Word(data, 11);
    const std::uint8_t type = Byte(data, 13);
    board.boardType = type >= 1 && type <= 12 ? type : kUnknownBoard;
    return board;
}

// The firmware of this model doesn't report its board type.
bool IsKnownMotherboard(const BaseboardInfo& board) {
    return board.manufacturer == "Microsoft Corporation" && board.product == "Surface Pro 4";
}

const BaseboardInfo& ChooseMotherboard(const std::vector<BaseboardInfo>& boards) {
    if (boards.size() == 1) return boards.front();
    std::vector<const BaseboardInfo*> candidates;
    const auto collect = [&](std::uint32_t type, auto accepts) {
        for (const BaseboardInfo& board : boards)
            if ((board.featureFlags & kHostingBoard) && board.boardType == type && accepts(board))
                candidates.push_back(&board);
    };
    collect(kMotherboard, [](const BaseboardInfo&) { return true; });
    if (candidates.empty()) collect(kUnknownBoard, IsKnownMotherboard);
    tuva::Check(candidates.size() == 1);
    return *candidates.front();
}

}  // namespace

tuva::string8_t SmbiosEntry::GetString(std::uint8_t number) const {
    if (number == 0) return {};
    if (number <= strings.size()) return tuva::string8_t(strings[number - 1]);
    TUVA_TRACE(tuva::ModuleTracer(), 800) << "smbios\tEntry with invalid strings count: type - " << type()
                                          << ", index - " << number << ", count - " << strings.size();
    return {};
}

SmbiosTable ParseSmbiosTable(std::string_view table) {
    tuva::Check(table.size() >= kTableHeader);
    SmbiosTable parsed{.version = static_cast<std::uint16_t>(Byte(table, 1) << 8 | Byte(table, 2)),
                       .entries = {}};
    tuva::Check(parsed.version >= 0x0200);
    const std::uint32_t length = Dword(table, 4);
    TUVA_TRACE(tuva::ModuleTracer(), 700)
        << "smbios\tTable: TableHeader: {used20CallingMethod: " << Byte(table, 0)
        << ", version: " << Byte(table, 1) << "." << Byte(table, 2) << ", dmiRevision: " << Byte(table, 3)
        << ", length: " << length << "}";

    std::string_view rest = table.substr(kTableHeader, length);
    const auto address = reinterpret_cast<std::uintptr_t>(rest.data());
    TUVA_TRACE(tuva::ModuleTracer(), 800)
        << "smbios\tTable: (0x" << tuva::trace::hex << address << ":0x" << address + rest.size() << ")";
    while (!rest.empty()) {
        tuva::Check(rest.size() < kEntryHeader ? tuva::eInvalidSize : tuva::sOk);
        if (Byte(rest, 0) == kEndOfTable) break;
        parsed.entries.push_back(TakeEntry(rest));
        TUVA_TRACE(tuva::ModuleTracer(), 800) << "smbios\t" << parsed.entries.back();
    }
    return parsed;
}

std::vector<BaseboardInfo> ReadBaseboards() {
    std::string bytes;
    tuva::Check(ReadRawSmbiosTable(bytes));
    const SmbiosTable table = ParseSmbiosTable(bytes);
    std::vector<BaseboardInfo> boards;
    for (const SmbiosEntry& entry : table.entries)
        if (entry.type() == kBaseboard) boards.push_back(ReadBaseboard(entry, table.version));
    return boards;
}

MotherboardInfo GetMotherboardInfo() {
    const std::vector<BaseboardInfo> boards = ReadBaseboards();
    tuva::Check(boards.empty() ? tuva::eInvalidArgument : tuva::sOk);
    const BaseboardInfo& board = ChooseMotherboard(boards);
    return {board.manufacturer, board.product, board.serialNumber};
}
