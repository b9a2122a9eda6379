/*
 * Drives an in-memory stream that works on the caller's own container or on a copy. Reads, writes
 * and seeks share one position, and each call returns a result code with the byte count passed
 * back separately. Reading at the end therefore succeeds with a count of zero.
 */
#include "tuva/io.h"

#include <gtest/gtest.h>

namespace tuva {
namespace {

TEST(MemoryIOTest, WritesIntoTheCallersBuffer) {
    vector_t<std::uint8_t> buffer;
    const auto io = CreateIOFromBuffer(buffer);
    std::uint32_t count = 0;
    EXPECT_EQ(io->Write("0123456789", 10, count), sOk);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(buffer.size(), 10);

    std::uint64_t position = 0;
    EXPECT_EQ(io->Seek(SeekOrigin::End, -2, &position), sOk);
    EXPECT_EQ(position, 8);
    char read[4];
    EXPECT_EQ(io->Read(read, 4, count), sOk);
    EXPECT_EQ(std::string_view(read, count), "89");
    EXPECT_EQ(io->Read(read, 4, count), sOk);
    EXPECT_EQ(count, 0);

    // Moves from 10 to 12, past the end. The write lands at index 12, so the size becomes 13 and
    // the gap is filled with zeros.
    EXPECT_EQ(io->Seek(SeekOrigin::Current, 2, nullptr), sOk);
    EXPECT_EQ(io->Write("x", 1, count), sOk);
    EXPECT_EQ(buffer.size(), 13);
    EXPECT_EQ(buffer[11], 0);
}

TEST(MemoryIOTest, RejectsInvalidPositionsAndSizes) {
    string8_t buffer = "kept";
    const auto io = CreateIOFromBuffer(buffer);
    EXPECT_EQ(io->Seek(SeekOrigin::Begin, -1, nullptr), eInvalidArgument);
    EXPECT_EQ(io->SetSize(std::uint64_t{1} << 32), eOutOfMemory);
    // Seeking far beyond the end is allowed because it needs no storage; only the write fails.
    EXPECT_EQ(io->Seek(SeekOrigin::Begin, std::int64_t{1} << 40, nullptr), sOk);
    std::uint32_t count = 0;
    EXPECT_EQ(io->Read(&count, 1, count), sOk);
    EXPECT_EQ(io->Write("x", 1, count), eOutOfMemory);
    EXPECT_EQ(buffer, "kept");
}

TEST(MemoryIOTest, ReplacesAndReadsTheWholeContent) {
    const auto io = CreateIOFromCopy("a long old text");
    // The new text is shorter, so the old tail must be cut off.
    EXPECT_EQ(WriteAll(*io, "new"), sOk);
    string8_t content;
    EXPECT_EQ(ReadAll(*io, content), sOk);
    EXPECT_EQ(content, "new");
}

}  // namespace
}  // namespace tuva
