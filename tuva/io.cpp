/*
 * Gives bytes in memory the IIO interface, and moves whole contents between an IIO and a string.
 * One template serves both the caller's own container and a private copy, with a single position
 * shared by Read, Write and Seek. ReadAll and WriteAll accept other IIO objects too; both go back
 * to the start first and report failures as result codes.
 */
#include "tuva/io.h"

#include <cstring>

#include "tuva/exception.h"

namespace tuva {
namespace {

// `Buffer` is a container of bytes, or a reference to the caller's.
template <class Buffer>
class MemoryBufferIO final : public Implements<IIO> {
public:
    // For a reference type this binds to the caller's container; otherwise it moves the copy in.
    explicit MemoryBufferIO(Buffer buffer) : buffer_(std::forward<Buffer>(buffer)) {}

    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        // Seek may leave the position past the end, where a read succeeds with 0 bytes. With 10
        // bytes and position 8, a request for 4 gives 2.
        const std::uint64_t left = position_ < buffer_.size() ? buffer_.size() - position_ : 0;
        read = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, left));
        if (read > 0) std::memcpy(buffer, buffer_.data() + position_, read);
        position_ += read;
        return sOk;
    }

    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        if (position_ > kLargest - size) return eOutOfMemory;
        if (position_ + size > buffer_.size()) {
            // This also fills a gap left by a seek past the end with zeros.
            const result_t grown = SetSize(position_ + size);
            if (Failed(grown)) return grown;
        }
        if (size > 0) std::memcpy(buffer_.data() + position_, buffer, size);
        position_ += size;
        written = size;
        return sOk;
    }

    result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
        const std::uint64_t base = origin == SeekOrigin::Current ? position_
                                   : origin == SeekOrigin::End   ? buffer_.size()
                                                                 : 0;
        const std::uint64_t target = base + static_cast<std::uint64_t>(offset);
        // Detects wraparound of the unsigned sum: from base 10, offset -12 gives a huge target
        // above the base and fails, while -4 gives 6.
        if (offset < 0 ? target > base : target < base) return eInvalidArgument;
        position_ = target;
        if (position) *position = target;
        return sOk;
    }

    result_t Tell(std::uint64_t& position) override { return position = position_, sOk; }
    result_t GetSize(std::uint64_t& size) override { return size = buffer_.size(), sOk; }

    result_t SetSize(std::uint64_t size) override {
        if (size > kLargest) return eOutOfMemory;
        return Guarded(ModuleTracer(), [&] { buffer_.resize(size); });
    }

    result_t Flush() override { return sOk; }

private:
    static constexpr std::uint64_t kLargest = 0xFFFFFFFF;

    Buffer buffer_;
    std::uint64_t position_ = 0;
};

}  // namespace

// The container must outlive the returned object, which refers to it.
InterfacePtr<IIO> CreateIOFromBuffer(vector_t<std::uint8_t>& buffer) {
    return Make<MemoryBufferIO<vector_t<std::uint8_t>&>>(buffer);
}
InterfacePtr<IIO> CreateIOFromBuffer(string8_t& buffer) {
    return Make<MemoryBufferIO<string8_t&>>(buffer);
}
InterfacePtr<IIO> CreateIOFromCopy(std::string_view bytes) {
    return Make<MemoryBufferIO<string8_t>>(string8_t(bytes));
}

result_t ReadAll(IIO& io, string8_t& content) {
    // 256 MiB, so the size also fits the 32-bit counts below.
    constexpr std::uint64_t kLimit = 256 << 20;
    std::uint64_t size = 0;
    result_t result = io.GetSize(size);
    if (Succeeded(result) && size > kLimit) result = eFileIsTooBig;
    if (Succeeded(result)) result = io.Seek(SeekOrigin::Begin, 0, nullptr);
    if (Failed(result)) return result;
    return Guarded(ModuleTracer(), [&] {
        string8_t bytes(size, '\0');
        std::uint32_t total = 0;
        // A read may return less than requested, so this repeats until the buffer is full or a
        // read gives 0 bytes. The initial 1 just lets the loop start.
        for (std::uint32_t read = 1; read > 0 && total < size; total += read)
            Check(io.Read(bytes.data() + total, static_cast<std::uint32_t>(size) - total, read));
        bytes.resize(total);
        // Replaced last, so a failed read leaves the caller's content as it was.
        content = std::move(bytes);
    });
}

result_t WriteAll(IIO& io, std::string_view content) {
    result_t result = io.Seek(SeekOrigin::Begin, 0, nullptr);
    std::uint32_t written = 0;
    if (Succeeded(result))
        result = io.Write(content.data(), static_cast<std::uint32_t>(content.size()), written);
    if (Succeeded(result) && written != content.size()) result = eOutOfSpace;
    // Cuts off what remains of older, longer content.
    if (Succeeded(result)) result = io.SetSize(content.size());
    return Succeeded(result) ? io.Flush() : result;
}

}  // namespace tuva
