#include "tuva/trace.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string>
#include <tuple>

#include "tuva/text.h"

namespace tuva {
namespace trace {

bool TraceRecord::Begin(ITracer* target, std::uint32_t level) {
    if (!target) return false;
    buffer = nullptr;
    tracer = target;
    return target->AcquireRecordBuffer(level, this, kFirstSize) == sOk && buffer;
}

TraceStream::TraceStream(TraceRecord& record) : record_(record), buffer_(record.buffer) {}

TraceStream::~TraceStream() {
    char* const buffer = std::exchange(record_.buffer, nullptr);
    if (buffer) std::ignore = record_.tracer->CommitRecord(buffer, length_);
}

char* TraceStream::Reserve(std::uint32_t bytes) {
    const std::uint64_t need = std::uint64_t{length_} + bytes;
    if (need > 0xFFFFFFFF) return nullptr;
    if (need > capacity_) {
        const auto capacity = static_cast<std::uint32_t>(std::max<std::uint64_t>(2ull * capacity_, need));
        const bool grown =
            record_.tracer->AcquireRecordBuffer(kGrow, &record_, capacity) == sOk && record_.buffer;
        if (!grown) length_ = 0;
        capacity_ = grown ? capacity : 0;
        buffer_ = record_.buffer;
        if (!grown) return nullptr;
    }
    char* const at = buffer_ + length_;
    length_ = static_cast<std::uint32_t>(need);
    return at;
}

void TraceStream::Put(std::string_view text) {
    if (text.empty()) return;
    if (char* at = Reserve(static_cast<std::uint32_t>(text.size())))
        std::memcpy(at, text.data(), text.size());
}

// Calls `write` for the prefix (0) and the text (1), with padding where the alignment requires it.
template <class Write>
void TraceStream::Pad(std::size_t prefix, std::size_t length, Write write) {
    const std::size_t used = prefix + length;
    const std::size_t pad = width_ > used ? width_ - used : 0;
    const auto fill = [&] {
        if (pad == 0) return;
        if (char* at = Reserve(static_cast<std::uint32_t>(pad))) std::memset(at, fill_, pad);
    };
    const std::uint32_t align = flags_ & (kLeft | kRight | kInternal);
    if (align != kLeft && align != kInternal) fill();
    write(0);
    if (align == kInternal) fill();
    write(1);
    if (align == kLeft) fill();
    width_ = 0;
}

TraceStream& TraceStream::Adjusted(std::string_view prefix, std::string_view text) {
    Pad(prefix.size(), text.size(), [&](int part) { Put(part == 0 ? prefix : text); });
    return *this;
}

TraceStream& TraceStream::operator<<(std::string_view text) {
    return Adjusted({}, text);
}

TraceStream& TraceStream::operator<<(std::u16string_view text) {
    Pad(0, text.size(), [&](int part) {
        if (part == 0) return;
        for (std::size_t i = 0; i < text.size(); ++i) {
            char32_t c = text[i];
            const bool pair =
                (c & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
            if (pair) c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
            char bytes[4];
            Put({bytes, static_cast<std::size_t>(text::EncodeUtf8(c, bytes))});
        }
    });
    return *this;
}

TraceStream& TraceStream::operator<<(const char* text) {
    return *this << std::string_view(text ? text : "(null)");
}
TraceStream& TraceStream::operator<<(const char16_t* text) {
    return text ? *this << std::u16string_view(text) : *this << std::string_view("(null)");
}

TraceStream& TraceStream::Number(std::uint64_t bits, bool negative, int size) {
    const std::uint32_t baseFlags = flags_ & (kDec | kOct | kHex);
    const int base = baseFlags == kOct ? 8 : baseFlags == kHex ? 16 : 10;
    std::string_view prefix;
    if (negative && base == 10) {
        prefix = "-";
        bits = size == 64 ? 0 - bits : (std::uint64_t{1} << size) - bits;
    } else if (flags_ & kShowBase) {
        prefix = base == 16 ? "0x" : base == 8 ? "0" : "";
    }
    char digits[24];
    const char* const end = std::to_chars(digits, std::end(digits), bits, base).ptr;
    return Adjusted(prefix, {digits, end});
}

TraceStream& TraceStream::operator<<(double value) {
    const char* const format = (flags_ & (kScientific | kFixed)) == kScientific ? "%*.*e" : "%*.*f";
    const int width = static_cast<int>(std::exchange(width_, 0)), precision = static_cast<int>(precision_);
    const int length = std::snprintf(nullptr, 0, format, width, precision, value);
    if (length <= 0) return *this;
    // One more byte for the terminator of snprintf.
    if (char* at = Reserve(static_cast<std::uint32_t>(length) + 1)) {
        std::snprintf(at, length + 1, format, width, precision, value);
        --length_;
    }
    return *this;
}

TraceStream& TraceStream::operator<<(WriteHex32 number) {
    char text[16];
    std::snprintf(text, sizeof(text), "%s%08x", number.prefix, number.value);
    return *this << std::string_view(text);
}

TraceStream& TraceStream::operator<<(result_t result) {
    return *this << WriteHex32{Code(result)} << " (" << GetResultCodeText(result) << ")";
}

TraceStream& TraceStream::operator<<(const void* address) {
    return *this << WriteHex64{reinterpret_cast<std::uintptr_t>(address)};
}

TraceStream& operator<<(TraceStream& out, WriteHex64 number) {
    const std::uint32_t flags = out.flags();
    out << "0x" << hex;
    out.SetFlags(0, TraceStream::kShowBase);
    out << number.value;
    out.SetFlags(flags, ~0u);
    return out;
}

TraceStream& operator<<(TraceStream& out, WriteDecHex number) {
    const std::uint32_t flags = out.flags();
    out << dec << number.value << " (" << WriteHex64{static_cast<std::uint32_t>(number.value)} << ")";
    out.SetFlags(flags, ~0u);
    return out;
}

}  // namespace trace

namespace {

struct Silent final : ITracer {
    std::uint32_t AddRef() override { return 10; }
    std::uint32_t Release() override { return 10; }
    result_t QueryInterface(InterfaceId iid, void** out) override {
        *out = iid == IObject::kIid || iid == kIid ? this : nullptr;
        return *out ? sOk : eInterfaceNotSupported;
    }
    result_t AcquireRecordBuffer(std::uint32_t, trace::TraceRecord*, std::uint32_t) override {
        return eNotSupported;
    }
    result_t CommitRecord(char*, std::uint32_t) override { return eNotSupported; }
};

std::atomic<ITracer*> moduleTracer = nullptr;

class PrefixedTracer final : public Implements<ITracer> {
public:
    PrefixedTracer(InterfacePtr<ITracer> inner, std::string_view name)
        : inner_(std::move(inner)), prefix_(std::string(name) + '\t') {}

    result_t AcquireRecordBuffer(std::uint32_t level, trace::TraceRecord* record,
                                 std::uint32_t size) override {
        if (!record) return inner_->AcquireRecordBuffer(level, record, size);
        const auto room = static_cast<std::uint32_t>(prefix_.size());
        if (size > 0xFFFFFFFF - room) return eInvalidSize;
        // The caller's buffer begins after the prefix, but the inner tracer needs the actual beginning.
        if (record->buffer) record->buffer -= room;
        const result_t result = inner_->AcquireRecordBuffer(level, record, size + room);
        if (record->buffer) record->buffer += room;
        return result;
    }

    result_t CommitRecord(char* buffer, std::uint32_t length) override {
        char* const whole = buffer - prefix_.size();
        std::memcpy(whole, prefix_.data(), prefix_.size());
        return inner_->CommitRecord(whole, length + static_cast<std::uint32_t>(prefix_.size()));
    }

private:
    const InterfacePtr<ITracer> inner_;
    const std::string prefix_;
};

}  // namespace

ITracer* SilentTracer() {
    static Silent silent;
    return &silent;
}

ITracer* ModuleTracer() {
    return moduleTracer.load(std::memory_order_acquire);
}

void InstallModuleTracer(InterfacePtr<ITracer> tracer) {
    static InterfacePtr<ITracer> holder;
    moduleTracer.store(tracer.get(), std::memory_order_release);
    holder = std::move(tracer);
}

InterfacePtr<ITracer> MakePrefixedTracer(const InterfacePtr<ITracer>& tracer, std::string_view name) {
    if (name.empty()) return tracer;
    return Make<PrefixedTracer>(tracer, name);
}

}  // namespace tuva
