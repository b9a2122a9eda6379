#include "host/framework/packed_io.h"

#define ZLIB_CONST
#include <zlib.h>

#include "tuva/exception.h"
#include "tuva/windows/file.h"

namespace host {
namespace {

using namespace tuva;

constexpr std::string_view kMark = "\x1F\x8B";
constexpr int kGzipWindow = 16 + MAX_WBITS;
constexpr std::size_t kLargest = 256 << 20;

class ReadOnlyIO final : public Implements<IIO> {
public:
    explicit ReadOnlyIO(string8_t content) : content_(std::move(content)) {}

    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        return io_->Read(buffer, size, read);
    }
    result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
        return io_->Seek(origin, offset, position);
    }
    result_t Tell(std::uint64_t& position) override { return io_->Tell(position); }
    result_t GetSize(std::uint64_t& size) override { return io_->GetSize(size); }
    result_t Write(const void*, std::uint32_t, std::uint32_t&) override { return eAccessDenied; }
    result_t SetSize(std::uint64_t) override { return eAccessDenied; }
    result_t Flush() override { return sOk; }

private:
    string8_t content_;
    const InterfacePtr<IIO> io_ = CreateIOFromBuffer(content_);
};

z_stream StreamOver(std::string_view input) {
    return {.next_in = reinterpret_cast<const Bytef*>(input.data()),
            .avail_in = static_cast<uInt>(input.size())};
}

// Gzip data may consist of several members in a row.
string8_t Inflate(std::string_view packed) {
    z_stream stream = StreamOver(packed);
    if (inflateInit2(&stream, kGzipWindow) != Z_OK) throw std::bad_alloc();
    const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, inflateEnd);
    string8_t content;
    for (char chunk[1 << 15];;) {
        stream.next_out = reinterpret_cast<Bytef*>(chunk);
        stream.avail_out = sizeof(chunk);
        const int state = inflate(&stream, Z_NO_FLUSH);
        if (state != Z_OK && state != Z_STREAM_END) throw ResultCodeException(eInvalidSize);
        const std::size_t size = sizeof(chunk) - stream.avail_out;
        if (content.size() + size > kLargest) throw ResultCodeException(eFileIsTooBig);
        content.append(chunk, size);
        if (state == Z_STREAM_END && stream.avail_in == 0) return content;
        if (state == Z_STREAM_END) inflateReset(&stream);
    }
}

}  // namespace

result_t PackedIOFactory::OpenPackedFile(std::u16string_view path, InterfacePtr<IIO>& unpacked) {
    using namespace filesystem;
    unpacked.reset();
    InterfacePtr<IIO> file;
    const result_t opened = File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file);
    if (Failed(opened)) return opened == ePathNotFound ? eFileNotFound : opened;
    return Unpack(file.get(), unpacked);
}

result_t PackedIOFactory::Unpack(IIO* packed, InterfacePtr<IIO>& unpacked) {
    if (!packed) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        string8_t bytes;
        Check(ReadAll(*packed, bytes));
        unpacked = Make<ReadOnlyIO>(bytes.starts_with(kMark) ? Inflate(bytes) : std::move(bytes));
    });
}

std::string Pack(std::string_view content) {
    constexpr int kMemoryLevel = 8;
    z_stream stream = StreamOver(content);
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kGzipWindow, kMemoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, deflateEnd);
    std::string packed(deflateBound(&stream, content.size()), '\0');
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    Check(deflate(&stream, Z_FINISH) == Z_STREAM_END);
    packed.resize(stream.total_out);
    return packed;
}

}  // namespace host
