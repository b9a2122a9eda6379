/*
 * Checks ResolveUrlTemplate against a fake resolver whose answers show which call was made and
 * what became of its value. The cases run in order with one resolver and one tracer, so the Next
 * counter and the trace lines carry over from case to case.
 */
#include "bl/product/url_template.h"

#include <gtest/gtest.h>

#include "tuva/testing.h"

namespace {

struct Resolver final : tuva::Implements<IParamResolver> {
    tuva::result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) override {
        // Set before a failure is returned, so the Broken case proves that a value left behind by
        // a failed call stays out of the text.
        value = u"half";
        if (name == u"Broken") return tuva::eUnexpected;
        if (name == u"Token") return value = u"sesame", tuva::sOk;
        if (name == u"Next") return value = {next++}, tuva::sOk;
        if (name != u"Name") return value.clear(), tuva::eNotFound;
        // The $1 would be lost or changed if the value were used as a regex replacement pattern.
        return value = u"a $1", tuva::sOk;
    }
    tuva::result_t ResolveUrlParameter(std::u16string_view, tuva::string16_t& value) override {
        return value = u"a%20b", tuva::sOk;
    }
    char16_t next = u'1';
};

TEST(UrlTemplate, ReplacesPlaceholdersWithTheirValues) {
    const auto resolver = tuva::Make<Resolver>();
    const auto tracer = tuva::Make<tuva::testing::RecordingTracer>();
    const auto resolve = [&](std::u16string_view text, bool encode = false) {
        return ResolveUrlTemplate(tracer.get(), *resolver, text, encode);
    };
    // In the Next case the repeated spelling shows the first value again, while the escaped one
    // shows 3, so two calls came before it.
    const struct {
        std::u16string_view text, resolved;
    } cases[] = {
        {u"https://host/page", u"https://host/page"},
        {u"x<Name>y&lt;Name&gt;z<Name&GT;", u"xa $1ya $1za $1"},
        {u"<Na me> <> &lt; <Name", u"<Na me> <> &lt; <Name"},
        {u"<<Name>", u"<a $1"},
        {u"<Next><Next>&lt;Next>", u"113"},
        {u"HTTPS://host/?t=<Token>", u"HTTPS://host/?t=sesame"},
        {u"http://host/?t=<Token>&https://", u"http://host/?t=&https://"},
        {u"1<Broken>2<Unknown>3", u"123"},
    };
    for (const auto& [text, resolved] : cases) EXPECT_EQ(resolve(text), resolved);
    // Looks at the last trace line, so the case with Unknown has to stay last.
    EXPECT_NE(tracer->lines().back().find("Failed to resolve param Unknown"), std::string::npos);
    EXPECT_EQ(resolve(u"?q=<Name>", true), u"?q=a%20b");
}

}  // namespace
