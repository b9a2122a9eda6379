// Diagnostic traces. Statements format nothing if their level is off:
//
//   TUVA_TRACE(tracer, 700) << "Connected to " << address << ": " << result;
//
// Levels: 300 for failures, 500 for warnings, 700 for progress, and 800 for details; 100 and 600 are rare.
#pragma once

#include <concepts>
#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct ITracer;

namespace trace {

inline constexpr std::uint32_t kGrow = 1000;  // not a level: enlarges the buffer of an open record
inline constexpr std::uint32_t kFirstSize = 512;

// An open record. The tracer owns its buffer.
struct TraceRecord {
    char* buffer = nullptr;
    ITracer* tracer = nullptr;

    // Returns false if the level is off or there is no tracer.
    bool Begin(ITracer* target, std::uint32_t level);
};

}  // namespace trace

struct ITracer : IObject {
    static constexpr InterfaceId kIid{0x6EF3329B};
    // Provides a buffer of at least `size` bytes, or fails if the level is off. With kGrow, enlarges the
    // buffer of an open record and keeps its content.
    virtual result_t AcquireRecordBuffer(std::uint32_t level, trace::TraceRecord* record,
                                         std::uint32_t size) = 0;
    virtual result_t CommitRecord(char* buffer, std::uint32_t length) = 0;
};

namespace trace {

struct SetWidth {
    std::uint32_t width;
};
struct SetPrecision {
    std::uint32_t precision;
};
struct SetFill {
    char fill;
};
inline SetWidth setw(std::uint32_t width) {
    return {width};
}
inline SetPrecision setprecision(std::uint32_t precision) {
    return {precision};
}
inline SetFill setfill(char fill) {
    return {fill};
}

// Prints eight digits: "0x0000001f".
struct WriteHex32 {
    std::uint32_t value;
    const char* prefix = "0x";
};

// Formats one record, without throwing or allocating. If the buffer can't grow, the text so far is lost.
class TraceStream {
public:
    enum Flags : std::uint32_t {
        kShowBase = 0x8,
        kLeft = 0x40,
        kRight = 0x80,
        kInternal = 0x100,
        kDec = 0x200,
        kOct = 0x400,
        kHex = 0x800,
        kScientific = 0x1000,
        kFixed = 0x2000,
    };

    explicit TraceStream(TraceRecord& record);
    ~TraceStream();  // commits the record
    TraceStream(const TraceStream&) = delete;
    TraceStream& operator=(const TraceStream&) = delete;

    TraceStream& self() { return *this; }  // lets free operators print to a temporary stream

    TraceStream& operator<<(std::string_view text);
    TraceStream& operator<<(std::u16string_view text);
    TraceStream& operator<<(const char* text);      // null prints "(null)"
    TraceStream& operator<<(const char16_t* text);  // null prints "(null)"
    TraceStream& operator<<(const void* address);   // 0x7f0012
    TraceStream& operator<<(bool value) { return Number(value, false, 8); }
    TraceStream& operator<<(double value);
    TraceStream& operator<<(result_t result);  // 0x8000004c (Not found)
    template <std::integral T>
    TraceStream& operator<<(T value) {
        const bool negative = value < T{};
        return Number(static_cast<std::make_unsigned_t<T>>(value), negative, 8 * sizeof(T));
    }
    template <class Id>
        requires std::same_as<Id, InterfaceId> || std::same_as<Id, ClassId>
    TraceStream& operator<<(Id id) {
        return *this << WriteHex32{static_cast<std::uint32_t>(id)};
    }
    TraceStream& operator<<(SetWidth set) { return width_ = set.width, *this; }
    TraceStream& operator<<(SetPrecision set) { return precision_ = set.precision, *this; }
    TraceStream& operator<<(SetFill set) { return fill_ = set.fill, *this; }
    TraceStream& operator<<(TraceStream& (*manipulator)(TraceStream&)) { return manipulator(*this); }

    TraceStream& operator<<(WriteHex32 number);

    std::uint32_t flags() const { return flags_; }
    void SetFlags(std::uint32_t set, std::uint32_t clear) { flags_ = (flags_ & ~clear) | set; }

    // Writes prefix and text, padded to the width, and resets the width to 0.
    TraceStream& Adjusted(std::string_view prefix, std::string_view text);

private:
    TraceStream& Number(std::uint64_t bits, bool negative, int size);
    char* Reserve(std::uint32_t bytes);
    void Put(std::string_view text);
    template <class Write>
    void Pad(std::size_t prefix, std::size_t length, Write write);

    TraceRecord& record_;
    char* buffer_;
    std::uint32_t capacity_ = kFirstSize;
    std::uint32_t length_ = 0;
    std::uint32_t flags_ = kDec | 1;
    std::uint32_t precision_ = 6;
    std::uint32_t width_ = 0;
    char fill_ = ' ';
};

inline TraceStream& showbase(TraceStream& s) {
    return s.SetFlags(TraceStream::kShowBase, 0), s;
}
inline TraceStream& left(TraceStream& s) {
    return s.SetFlags(TraceStream::kLeft, 0x180), s;
}
inline TraceStream& right(TraceStream& s) {
    return s.SetFlags(TraceStream::kRight, 0x140), s;
}
inline TraceStream& internal(TraceStream& s) {
    return s.SetFlags(TraceStream::kInternal, 0xC0), s;
}
inline TraceStream& dec(TraceStream& s) {
    return s.SetFlags(TraceStream::kDec, 0xC00), s;
}
inline TraceStream& oct(TraceStream& s) {
    return s.SetFlags(TraceStream::kOct, 0xA00), s;
}
inline TraceStream& hex(TraceStream& s) {
    return s.SetFlags(TraceStream::kHex, 0x600), s;
}
inline TraceStream& fixed(TraceStream& s) {
    return s.SetFlags(TraceStream::kFixed, 0x1000), s;
}
inline TraceStream& scientific(TraceStream& s) {
    return s.SetFlags(TraceStream::kScientific, 0x2000), s;
}

// Print "0x1f" and "31 (0x1f)", without changing the stream's base.
struct WriteHex64 {
    std::uint64_t value;
};
struct WriteDecHex {
    explicit WriteDecHex(std::int32_t number) : value(number) {}
    explicit WriteDecHex(std::uint32_t number) : value(static_cast<std::int32_t>(number)) {}
    std::int32_t value;
};
TraceStream& operator<<(TraceStream& out, WriteHex64 number);
TraceStream& operator<<(TraceStream& out, WriteDecHex number);

}  // namespace trace

// The tracer of the calling module or program. The module's is null before the product's core exists and
// after its end.
ITracer* ModuleTracer();
// Keeps a reference to the tracer until the next call, which can pass null.
void InstallModuleTracer(InterfacePtr<ITracer> tracer);
// Returns a tracer that rejects every record. It always exists.
ITracer* SilentTracer();

// Returns a tracer that writes the name and a tab before every message, or `tracer` itself for an empty name.
InterfacePtr<ITracer> MakePrefixedTracer(const InterfacePtr<ITracer>& tracer, std::string_view name);

}  // namespace tuva

// The switch avoids the compiler's warning about an ambiguous "else".
#define TUVA_TRACE(tracer, level)                                                          \
    switch (0)                                                                             \
    case 0:                                                                                \
    default:                                                                               \
        if (::tuva::trace::TraceRecord tuvaRecord; !tuvaRecord.Begin((tracer), (level))) { \
        } else                                                                             \
            ::tuva::trace::TraceStream(tuvaRecord).self()
