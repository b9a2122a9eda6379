/*
 * Pins the growth and allocator rules of the framework's strings and vectors, then the conversion,
 * comparison, splitting and formatting of text. Conversions report bad input with a result code
 * and leave the output as it was, while text::Cast throws. Wide comparisons ignore case beyond
 * ASCII; narrow ones ignore it only within ASCII, because other bytes may be parts of a longer
 * sequence.
 */
#include "tuva/text.h"

#include <gtest/gtest.h>

#include "tuva/letter_case.h"
#include "tuva/vector.h"

namespace tuva {
namespace {

class CountingAllocator final : public Implements<IAllocator> {
public:
    void* Allocate(std::size_t size) override {
        // Only fresh allocations are counted, so growing a block in place or by moving it does not
        // change the number.
        ++allocated;
        return std::malloc(size);
    }
    void* Reallocate(void* memory, std::size_t size) override { return std::realloc(memory, size); }
    void Free(void* memory) override { std::free(memory); }
    int allocated = 0;
};

TEST(StringTest, FollowsTheFrameworksGrowthRule) {
    string16_t wide;
    EXPECT_EQ(wide.capacity(), 7);
    wide.assign(7, u'x');
    EXPECT_EQ(wide.capacity(), 7);
    wide += u'x';
    // A full string doubles its capacity: 7 becomes 14, and 15 becomes 30 below. With the
    // terminator, the starting capacities of both character types fill 16 bytes.
    EXPECT_EQ(wide.capacity(), 14);
    string8_t narrow(15, 'x');
    EXPECT_EQ(narrow.capacity(), 15);
    narrow += 'x';
    EXPECT_EQ(narrow.capacity(), 30);
    const string8_t moved = std::move(narrow);
    EXPECT_EQ(narrow.capacity(), 15);  // NOLINT(bugprone-use-after-move): guaranteed
    EXPECT_EQ(moved.size(), 16);

    vector_t<std::uint64_t> numbers;
    numbers.push_back(1);
    EXPECT_EQ(numbers.capacity(), 4);
    // The argument refers to an element of the vector itself. The fifth element forces growth from
    // 4 to 8, so the value must be taken before the old storage is released.
    for (int i = 0; i < 4; ++i) numbers.push_back(numbers.front());
    EXPECT_EQ(numbers.capacity(), 8);
    EXPECT_EQ(numbers.back(), 1);
}

TEST(StringTest, CopiesTheAllocatorOfAnAssignedString) {
    const auto host = Make<CountingAllocator>();
    const string8_t source(40, 'x', abi_v1_allocator(host));
    string8_t target = "short";
    target = source;
    EXPECT_EQ(target.get_allocator(), source.get_allocator());
    // Forty characters do not fit into the string object, so source and target allocate once each,
    // both through the host.
    EXPECT_EQ(host->allocated, 2);
}

TEST(TextTest, ConvertsOnlyValidUtf8) {
    const std::pair<std::string_view, std::u16string_view> valid[] = {
        {"\xC3\xA9", u"\u00E9"},
        {"a\xF0\x9F\x98\x80", u"a\xD83D\xDE00"},
        {"\xED\xA0\xBD", u"\xD83D"},  // an unpaired surrogate, as Utf16ToUtf8 writes it
    };
    for (const auto& [narrow, wide] : valid) {
        string16_t out;
        EXPECT_EQ(text::Utf8ToUtf16(narrow, out), sOk);
        EXPECT_EQ(out, wide);
        EXPECT_EQ(text::Utf16ToUtf8(wide), narrow);
    }
    // In order: a lone continuation byte, a cut-off sequence, a value above U+10FFFF, an overlong
    // slash, a wrong second byte, and a byte that UTF-8 does not use.
    for (const char* invalid : {"\x80", "\xC3", "\xF4\x90\x80\x80", "\xC0\xAF", "\xE2(\xA1", "\xFF"}) {
        string16_t out = u"kept";
        EXPECT_EQ(text::Utf8ToUtf16(invalid, out), eInvalidArgument);
        EXPECT_EQ(out, u"kept");
        EXPECT_THROW(text::Cast<string16_t>(invalid), std::bad_cast);
    }
}

TEST(TextTest, DecodesCodePointsOneByOne) {
    text::Utf16CharConverter units(u"\xD83D\xDE00\xD83Dx\xD83D");
    EXPECT_EQ(units.Decode(), 0x1F600);
    // An unpaired surrogate consumes only itself, so the x after it is still returned by the next
    // call.
    EXPECT_EQ(units.Decode(), 0xFFFD);
    EXPECT_EQ(units.Decode(), U'x');
    EXPECT_EQ(units.Decode(), 0xFFFD);
    EXPECT_TRUE(units.AtEnd());
}

TEST(TextTest, ComparesTextWithoutRegardToCase) {
    EXPECT_TRUE(text::EqualsIgnoreCase(u"Stra\u00DFe \u00C9\u0416", u"sTRA\u00DFE \u00E9\u0436"));
    EXPECT_FALSE(text::EqualsIgnoreCase(u"abc", u"ab"));
    EXPECT_TRUE(text::StartsWithIgnoreCase(u"en-US", u"EN"));
    EXPECT_FALSE(text::StartsWithIgnoreCase(u"en", u"en-US"));
    EXPECT_TRUE(text::ContainsIgnoreCase(u"one Two", u"E t"));
    EXPECT_TRUE(text::ContainsIgnoreCase(u"", u""));
    EXPECT_FALSE(text::ContainsIgnoreCase(u"", u"x"));
    string16_t text = u"\u0416B1";
    text::ToLowerInPlace(text);
    EXPECT_EQ(text, u"\u0436b1");
}

TEST(TextTest, SplitsAtSingleSeparatorsOrRuns) {
    using Pieces = std::vector<std::string_view>;
    EXPECT_EQ(text::Split("a;,b;", ";,"), Pieces({"a", "", "b", ""}));
    // Adjacent separators count as one, even when they differ, as in ";,". A run at the start or
    // end still leaves an empty piece.
    EXPECT_EQ(text::Split(";a;,b;;", ";,", text::Separators::Runs), Pieces({"", "a", "b", ""}));
    EXPECT_EQ(text::Split("", ";"), Pieces({""}));
}

TEST(TextTest, FormatsNumbersAndText) {
    using Align = FormatSpec::Align;
    EXPECT_EQ(ToString(-5), "-5");
    // The value keeps the width of its own type: eight bits give "ff", not "ffffffff".
    EXPECT_EQ(ToString(std::int8_t{-1}, {.base = 16}), "ff");
    // Internal alignment pads between prefix and digits; "0x" and "ff" take four places, leaving
    // two spaces.
    EXPECT_EQ(ToString(255, {.width = 6, .base = 16, .align = Align::Internal, .showbase = true}), "0x  ff");
    EXPECT_EQ(ToString(-7, {.width = 4, .align = Align::Left, .fill = '.'}), "-7..");
    // This value has no positive counterpart in its type, so formatting cannot simply negate it.
    EXPECT_EQ(ToString(std::numeric_limits<std::int64_t>::min()), "-9223372036854775808");
    string8_t out;
    // Precision cuts the text to three characters before the width pads it to five.
    Append(out, "abcdef", {.width = 5, .precision = 3});
    EXPECT_EQ(out, "  abc");
}

TEST(TextTest, WritesOneBytePerCharacter) {
    string8_t out("old");
    // U+0100 is the first character too large for one byte.
    EXPECT_EQ(text::WideToMultibyte(u"\u0100", out), eInvalidArgument);
    EXPECT_EQ(out, "old");
    EXPECT_EQ(text::WideToMultibyte(u"a\u00E9", out), sOk);
    EXPECT_EQ(out, "a\xE9");
}

TEST(TextTest, IgnoresOnlyAsciiCaseInNarrowText) {
    EXPECT_TRUE(text::EqualsIgnoreCase("Vesp", "vESP"));
    EXPECT_FALSE(text::EqualsIgnoreCase("\xC3\xA9", "\xC3\x89"));
}

}  // namespace
}  // namespace tuva
