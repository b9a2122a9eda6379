/*
 * Traced hands a trace stream to a function and returns the text written, which is compared with
 * the expected output. For whole records, RecordingTracer collects the finished lines, showing
 * which levels are written and what a prefix adds. The last test covers variants: how they
 * compare, refer to outside values, move, and print to the same stream.
 */
#include "tuva/trace.h"

#include <gtest/gtest.h>

#include "tuva/datetime.h"
#include "tuva/testing.h"
#include "tuva/variant.h"
#include "winapi/machine.h"

namespace tuva {
namespace {

using testing::RecordingTracer;
using testing::Traced;

TEST(TraceTest, WritesTextAndNumbers) {
    using namespace trace;
    using Out = TraceStream&;
    // Base and prefix settings last for the rest of a case, so -1 after hex prints as "ffffffff".
    // Zero keeps its "0x", unlike in standard streams. WriteDecHex and WriteHex64 use formats of
    // their own and leave the stream's settings alone: the 255 after them still prints as "0xff".
    const std::pair<std::string, std::function<void(Out)>> cases[] = {
        {"   abc", [](Out o) { o << setw(6) << "abc"; }},
        {"abc   |",
         [](Out o) {
             // The bar makes the padding visible, and shows that the width applies to one item
             // only.
             o << left << setw(6) << "abc"
               << "|";
         }},
        {"0x  ff", [](Out o) { o << internal << showbase << hex << setw(6) << 255; }},
        {"0x0", [](Out o) { o << hex << showbase << 0; }},
        {"-5 ffffffff 037", [](Out o) { o << -5 << " " << hex << -1 << " " << oct << showbase << 31; }},
        {"-128 -9223372036854775808",
         [](Out o) { o << std::int8_t{-128} << " " << std::int64_t{1} * INT64_MIN; }},
        {"(null)(null)",
         [](Out o) { o << static_cast<const char*>(nullptr) << static_cast<const char16_t*>(nullptr); }},
        {"\xF0\x9F\x98\x80 \xED\xA0\xBD", [](Out o) { o << u"\xD83D\xDE00 \xD83D"; }},
        {"0x8000004c (Not found)", [](Out o) { o << eNotFound; }},
        {"-1 (0xffffffff) 0x1f 0xff",
         [](Out o) { o << hex << showbase << WriteDecHex{-1} << " " << WriteHex64{31} << " " << 255; }},
        {"0x1f00 0x0",
         [](Out o) { o << reinterpret_cast<int*>(0x1F00) << " " << static_cast<int*>(nullptr); }},
        {"1.500000 1.500000e+00", [](Out o) { o << 1.5 << " " << scientific << 1.5; }},
    };
    for (const auto& [expected, write] : cases) EXPECT_EQ(Traced(write), expected);
    // In the default fixed notation the number has 301 digits before the point, then the point and
    // six decimals.
    EXPECT_EQ(Traced([](Out o) { o << 1e300; }).size(), 301 + 7);
}

TEST(TraceTest, FormatsNothingWhenTheLevelIsOff) {
    const auto tracer = Make<RecordingTracer>(300);
    int formatted = 0;
    // When the level is off or there is no active tracer, the operands are not evaluated. The
    // counter is still 0 before the last statement, so traced expressions must not have side
    // effects that the program needs.
    TUVA_TRACE(tracer.get(), 700) << ++formatted;
    TUVA_TRACE(nullptr, 300) << ++formatted;
    TUVA_TRACE(SilentTracer(), 300) << ++formatted;
    TUVA_TRACE(tracer.get(), 300) << ++formatted;
    EXPECT_EQ(formatted, 1);
    EXPECT_EQ(tracer->lines(), std::vector<std::string>{"1"});
}

TEST(TraceTest, KeepsThePrefixWhenARecordGrows) {
    const auto tracer = Make<RecordingTracer>();
    const auto prefixed = MakePrefixedTracer(tracer, "Name");
    const std::string text(5000, 'x');
    TUVA_TRACE(prefixed.get(), 700) << "a" << std::string_view(text) << "b";
    EXPECT_EQ(tracer->lines().back(), "Name\ta" + text + "b");
    // The record can no longer hold the text, and only the prefix remains; even the "a" that would
    // have fitted is missing.
    tracer->largest = 1000;
    TUVA_TRACE(prefixed.get(), 700) << "a" << std::string_view(text);
    EXPECT_EQ(tracer->lines().back(), "Name\t");
    // An empty prefix needs no wrapper, so the same tracer comes back.
    EXPECT_EQ(MakePrefixedTracer(tracer, ""), tracer);
}

TEST(VariantTest, ComparesAndPrintsValues) {
    const winapi::Machine machine;
    EXPECT_EQ(variant_t(5u), variant_t(std::uint64_t{5}));
    EXPECT_EQ(variant_t(5u), variant_t(5.0));
    // The signed byte is widened first and then read as unsigned, which gives 0xFFFFFFFF. The
    // unsigned byte 255 stays 255, so the next pair differs.
    EXPECT_EQ(variant_t(std::int8_t{-1}), variant_t(0xFFFFFFFFu));
    EXPECT_FALSE(variant_t(std::int8_t{-1}) == variant_t(std::uint8_t{255}));
    // An equal number is not enough when one side is a date, nor is equal text when the character
    // types differ.
    EXPECT_FALSE(variant_t(5u) == variant_t(DateTime(5)));
    EXPECT_FALSE(variant_t("a") == variant_t(u"a"));

    const variant_t::Bytes bytes{0x0A, 0xFF};
    EXPECT_EQ(variant_t(bytes), variant_t(variant_t::Range(bytes)));
    std::uint32_t number = 1;
    // The variant keeps the address, not the value, so it shows the 7 assigned later. The number
    // must outlive it.
    const variant_t reference = variant_t::Ref(number);
    number = 7;
    EXPECT_EQ(reference, variant_t(7));
    EXPECT_EQ(static_cast<std::uint32_t>(reference.type()), 0x4009);
    EXPECT_EQ(static_cast<std::uint32_t>(variant_t(bytes).type()), 0x1007);

    // An empty byte array prints the same as a variant without a value.
    const std::pair<variant_t, std::string> printed[] = {
        {bytes, "0aff"},   {variant_t::Bytes(), "{empty}"},
        {{}, "{empty}"},   {variant_t::Null(), "{null}"},
        {true, "1"},       {reference, "7"},
        {u"text", "text"}, {DateTime(5), "5"},
    };
    for (const auto& [value, text] : printed) EXPECT_EQ(Traced([&](auto& out) { out << value; }), text);

    variant_t text("a longer text than fits");
    const variant_t moved = std::move(text);
    EXPECT_TRUE(text.IsEmpty());  // NOLINT(bugprone-use-after-move): guaranteed
    EXPECT_EQ(*moved.Get<string8_t>(), "a longer text than fits");
    EXPECT_EQ(variant_t::FromAddress(&number, VariantType::UInt32), variant_t(7));
    // With this type number the result is an empty variant instead of an exception.
    EXPECT_TRUE(variant_t::FromAddress(&number, VariantType{18}).IsEmpty());
}

}  // namespace
}  // namespace tuva
