// Byte streams: files, memory, and whatever the host opens.
#pragma once

#include "tuva/vector.h"

namespace tuva {

enum class SeekOrigin : std::uint32_t { Begin = 0, Current = 1, End = 2 };

struct IIO : IObject {
    static constexpr InterfaceId kIid{0x0000000A};
    // At the end nothing is read, and that is no failure.
    virtual result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) = 0;
    virtual result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) = 0;
    virtual result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) = 0;
    virtual result_t Tell(std::uint64_t& position) = 0;
    virtual result_t GetSize(std::uint64_t& size) = 0;
    virtual result_t SetSize(std::uint64_t size) = 0;
    virtual result_t Flush() = 0;
};

// Reads and writes the caller's buffer, which has to live longer. Writing past its end makes it grow.
InterfacePtr<IIO> CreateIOFromBuffer(vector_t<std::uint8_t>& buffer);
InterfacePtr<IIO> CreateIOFromBuffer(string8_t& buffer);
// Works on a copy of its own.
InterfacePtr<IIO> CreateIOFromCopy(std::string_view bytes);

// The whole content, from the start; 0x80000078 above 256 MB.
result_t ReadAll(IIO& io, string8_t& content);
// Replaces the content.
result_t WriteAll(IIO& io, std::string_view content);

}  // namespace tuva
