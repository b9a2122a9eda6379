#include "bl/machine/smbios.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/system.h"

namespace {

using namespace std::string_literals;
using ::testing::ElementsAre;

constexpr std::pair<winapi::DWORD, winapi::DWORD> kSmbios{0x52534D42, 0};

std::string Header(std::size_t length, char minor = 8) {
    return "\0\2"s + minor + '\0' + static_cast<char>(length) + static_cast<char>(length >> 8) + "\0\0"s;
}
std::string Table(const std::string& structures, char minor = 8) {
    return Header(structures.size(), minor) + structures;
}

// A baseboard structure with all fields.
std::string Board(const std::string& maker, const std::string& product, char flags, char type) {
    return "\2\17\1\0\1\2\0\3\0"s + flags + "\0\7\0"s + type + '\0' + maker + '\0' + product + "\0S1\0\0"s;
}

struct SmbiosTest : ::testing::Test {
    void SetFirmware(std::string table) { machine.facts()->firmware[kSmbios] = std::move(table); }
    std::string ChosenProduct(const std::string& boards) {
        SetFirmware(Table(boards));
        return std::string(GetMotherboardInfo().product);
    }
    ~SmbiosTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    winapi::Machine machine;
};

TEST_F(SmbiosTest, ReadsBoardsWithTheirStrings) {
    const auto boards = ReadBaseboards();
    ASSERT_EQ(boards.size(), 1);
    EXPECT_EQ(boards[0].manufacturer, "Test Boards");
    EXPECT_EQ(boards[0].serialNumber, "TB0000001");
    EXPECT_EQ(boards[0].locationInChassis, "Chassis");
    EXPECT_EQ(boards[0].chassisHandle, 3);
    EXPECT_EQ(boards[0].boardType, 10);
    EXPECT_EQ(GetMotherboardInfo().product, "TB-1");
}

TEST_F(SmbiosTest, ParsesStructuresWithTheirStrings) {
    const std::string table = Table("\1\5\1\0\7\0\0"s + "\4\4\2\0a\0b\0\0"s + "\5\4\3\0\0x\0\0"s +
                                    "\177\4\0\0\0\0"s + "rubbish behind the end");
    const SmbiosTable parsed = ParseSmbiosTable(table);
    EXPECT_EQ(parsed.version, 0x0208);
    ASSERT_EQ(parsed.entries.size(), 3);
    EXPECT_THAT(parsed.entries[0].strings, ElementsAre());
    EXPECT_THAT(parsed.entries[1].strings, ElementsAre("a", "b"));
    EXPECT_THAT(parsed.entries[2].strings, ElementsAre("", "x"));
    EXPECT_EQ(parsed.entries[1].GetString(2), "b");
    EXPECT_EQ(parsed.entries[1].GetString(0), "");
    EXPECT_EQ(parsed.entries[1].GetString(3), "");

    EXPECT_THAT(ParseSmbiosTable(Table("\4\4\2\0open end"s)).entries[0].strings, ElementsAre("open end"));
    EXPECT_EQ(ParseSmbiosTable(Header(60'000) + "\4\4\2\0\0\0"s).entries.size(), 1);
}

TEST_F(SmbiosTest, RejectsDamagedTables) {
    const std::string board = Board("M", "P", 1, 10);
    const std::string table = Table(board + board + "\177\4\0\0\0\0"s);
    const std::size_t headers[] = {0, 8, 8 + board.size(), 8 + 2 * board.size()};
    for (std::size_t length = 0; length < table.size(); ++length) {
        // A structure that is cut off inside its strings is accepted, unless only one of their bytes is left.
        const std::size_t inside = length - *std::prev(std::ranges::upper_bound(headers, length));
        const bool refused = length < 8 || (length < headers[3] ? (inside > 0 && inside < 15) || inside == 16
                                                                : inside > 0 && inside < 4);
        if (refused) {
            EXPECT_THROW(ParseSmbiosTable(table.substr(0, length)), tuva::Exception) << length;
        } else {
            const std::string cut = table.substr(0, length);
            EXPECT_LE(ParseSmbiosTable(cut).entries.size(), 2) << length;
        }
    }
    EXPECT_THROW(ParseSmbiosTable("\0\1\11\0\0\0\0\0"s), tuva::CheckFailedException);  // version 1.9
    EXPECT_THROW(ParseSmbiosTable(Table("\1\0\0\0\0\0\0\0"s)), tuva::ResultCodeException);

    SetFirmware(Table("\2\7\1\0\1\2\3\0\0"s));
    EXPECT_THROW(ReadBaseboards(), tuva::CheckFailedException);
}

TEST_F(SmbiosTest, ReadsFewerBoardFieldsFromOlderTables) {
    for (const std::string& table :
         {Table(Board("M", "P", 1, 10), 3), Table("\2\16\1\0\1\2\0\3\0\1\0\7\0\12M\0P\0S1\0\0"s)}) {
        SetFirmware(table);
        const BaseboardInfo board = ReadBaseboards().at(0);
        EXPECT_EQ(board.serialNumber, "S1");
        EXPECT_EQ(board.featureFlags, 0);
        EXPECT_EQ(board.boardType, 0);
    }
}

TEST_F(SmbiosTest, FindsTheMotherboardAmongSeveralBoards) {
    const std::string surface = Board("Microsoft Corporation", "Surface Pro 4", 1, 1);
    EXPECT_EQ(ChosenProduct(Board("M", "only", 0, 2)), "only");
    EXPECT_EQ(ChosenProduct(Board("M", "a", 0, 10) + Board("M", "b", 1, 10) + Board("M", "c", 1, 2)), "b");
    EXPECT_EQ(ChosenProduct(surface + Board("M", "x", 1, 2)), "Surface Pro 4");
    EXPECT_EQ(ChosenProduct(surface + Board("M", "b", 1, 10)), "b");
    for (const std::string& boards : {surface + surface, Board("M", "a", 1, 1) + Board("M", "b", 1, 1),
                                      Board("M", "a", 1, 10) + Board("M", "b", 1, 10), ""s})
        EXPECT_THROW(ChosenProduct(boards), tuva::Exception);
}

TEST_F(SmbiosTest, GivesUpOnATableThatKeepsGrowing) {
    std::string table;
    SetFirmware(std::string(30'000, 'x'));
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::sOk);
    EXPECT_EQ(table.size(), 30'000);
    EXPECT_EQ(machine.Calls("GetSystemFirmwareTable"), 2);

    for (int call = 1; call <= 5; ++call)
        machine.Before(
            "GetSystemFirmwareTable", [&, call] { SetFirmware(std::string(50'000 * call, 'x')); }, call);
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::eInvalidSize);
    machine.Fail("GetSystemFirmwareTable", {.error = 5});
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::eAccessDenied);
}

TEST_F(SmbiosTest, ReadsTheTableFromPhysicalMemoryOnOldSystems) {
    machine.modules().RemoveExport(u"kernel32.dll", "GetSystemFirmwareTable");
    std::string table;
    EXPECT_THROW(std::ignore = ReadRawSmbiosTable(table), tuva::ResultCodeException);
    std::string memory(0x100000, '\0');
    machine.facts()->physicalMemory = memory;
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::eNotFound);

    const std::string board = Board("M", "P", 1, 10);
    std::string entry = "_SM_\0\37\2\1\0\0\1"s + std::string(11, '\0') + static_cast<char>(board.size()) +
                        "\0\0\x80\x0E\0\1\0\x27"s;
    for (const char byte : std::string(entry)) entry[4] -= byte;
    memory.replace(0xE8000, board.size(), board);
    memory.replace(0xF0010, 8, "_SM_\0\37\2\1"s);  // wrong checksum
    memory.replace(0xFFFE0, entry.size(), entry);
    machine.facts()->physicalMemory = memory;
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::sOk);
    EXPECT_EQ(table, "\0\2\7\1"s + static_cast<char>(board.size()) + "\0\0\0"s + board);
    EXPECT_EQ(GetMotherboardInfo().product, "P");

    memory[0xFFFE0 + 0x1A] = '\x7F';  // address beyond the memory
    memory[0xFFFE0 + 4] -= 0x7F - 0x0E;
    machine.facts()->physicalMemory = memory;
    EXPECT_EQ(ReadRawSmbiosTable(table), tuva::eInvalidSize);
}

}  // namespace
