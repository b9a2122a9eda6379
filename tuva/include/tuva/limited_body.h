// A write-only stream that keeps a server's response in memory, up to a maximum size.
#pragma once

#include "tuva/exception.h"
#include "tuva/io.h"

namespace tuva {

// Appends each accepted write to `text` whole, so the position is the size, and refuses reading,
// seeking and resizing.
class LimitedBody final : public Implements<IIO> {
public:
    explicit LimitedBody(std::size_t largest) : largest_(largest) {}

    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        written = 0;
        // Needs `text` within the limit, else the subtraction wraps around. With a limit of 10 and
        // 8 bytes stored, 2 more fit, but 3 are refused entirely.
        if (size > largest_ - text.size()) return eFileIsTooBig;
        return Guarded(nullptr, [&] {
            // If this throws, `written` is still 0.
            text.append(static_cast<const char*>(buffer), size);
            written = size;
        });
    }
    result_t Flush() override { return sOk; }
    result_t Tell(std::uint64_t& position) override { return GetSize(position); }
    result_t GetSize(std::uint64_t& size) override { return size = text.size(), sOk; }
    result_t Read(void*, std::uint32_t, std::uint32_t&) override { return eNotSupported; }
    result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotSupported; }
    result_t SetSize(std::uint64_t) override { return eNotSupported; }

    string8_t text;

private:
    const std::size_t largest_;
};

}  // namespace tuva
