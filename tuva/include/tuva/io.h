// Byte streams, such as files and memory buffers.
#pragma once

#include "tuva/vector.h"

namespace tuva {

enum class SeekOrigin : std::uint32_t { Begin = 0, Current = 1, End = 2 };

struct IIO : IObject {
    static constexpr InterfaceId kIid{0x0000000A};
    // At the end, succeeds and sets `read` to 0.
    virtual result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) = 0;
    virtual result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) = 0;
    virtual result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) = 0;
    virtual result_t Tell(std::uint64_t& position) = 0;
    virtual result_t GetSize(std::uint64_t& size) = 0;
    virtual result_t SetSize(std::uint64_t size) = 0;
    virtual result_t Flush() = 0;
};

// Uses the caller's buffer, which must outlive the stream. Writing past its end enlarges it.
InterfacePtr<IIO> CreateIOFromBuffer(vector_t<std::uint8_t>& buffer);
InterfacePtr<IIO> CreateIOFromBuffer(string8_t& buffer);

InterfacePtr<IIO> CreateIOFromCopy(std::string_view bytes);

result_t ReadAll(IIO& io, string8_t& content);  // 0x80000078 above 256 MB
result_t WriteAll(IIO& io, std::string_view content);

}  // namespace tuva
