/*
 * Parses XML text into a property tree after a first pass has measured how deeply its elements
 * nest. The pass keeps one position, moves it from one '<' to the next and adds up the depth
 * change of each tag. Comments, CDATA, declarations and quoted values are skipped, so that markup
 * inside them doesn't count.
 */
#include "tuva/xml.h"

#include <boost/property_tree/xml_parser.hpp>
#include <sstream>

#include "tuva/exception.h"

namespace tuva {
namespace {

// 100 nested elements pass; the 101st opening tag exceeds the limit.
constexpr int kDeepest = 100;
constexpr std::size_t kEnd = std::string_view::npos;
constexpr char kBlanks[] = " \t\r\n";
constexpr char kNameEnds[] = " \t\r\n/>?";

// Follows the tags of a document by the parser's rules, without its recursion. After a syntax error, the
// result doesn't matter, because the parser fails there.
class TagWalk {
public:
    explicit TagWalk(std::string_view text) : text_(text) {}

    bool GoesDeeperThan(int limit) {
        for (int depth = 0; depth <= limit; depth += Next())
            if ((at_ = text_.find('<', at_)) == kEnd) return false;
        return true;
    }

private:
    // Skips a tag, and returns the change in depth.
    int Next() {
        ++at_;
        if (Takes("!--")) return SkipTo("-->");
        if (Takes("![CDATA[")) return SkipTo("]]>");
        for (const char* doctype : {"!DOCTYPE ", "!DOCTYPE\t", "!DOCTYPE\r", "!DOCTYPE\n"})
            if (Takes(doctype)) return SkipDoctype();
        // Must follow the longer beginnings above, since it would match them too and stop at the
        // first '>' inside a comment.
        if (Takes("!")) return SkipTo(">");
        if (Takes("?")) return SkipTo("?>");

        const bool closes = Takes("/");
        at_ = text_.find_first_of(kNameEnds, at_);
        if (closes) return -1;
        // Jumps over quoted values, so that their '>' doesn't end the tag. In <a b="x>y">, the
        // search resumes after the second quote and finds the last '>'. The character before it
        // isn't '/', so the depth grows by 1.
        while ((at_ = text_.find_first_of("=>", at_)) != kEnd && text_[at_] == '=') {
            const std::size_t quote = text_.find_first_not_of(kBlanks, at_ + 1);
            at_ = quote == kEnd ? kEnd : text_.find(text_[quote], quote + 1);
            if (at_ != kEnd) ++at_;
        }
        return at_ != kEnd && text_[at_ - 1] != '/' ? 1 : 0;
    }

    bool Takes(std::string_view beginning) {
        if (!text_.substr(at_).starts_with(beginning)) return false;
        at_ += beginning.size();
        return true;
    }

    int SkipTo(std::string_view end) {
        at_ = text_.find(end, at_);
        return 0;
    }

    int SkipDoctype() {
        int brackets = 0;
        // A '>' within brackets belongs to a declaration inside the DOCTYPE, and doesn't end it.
        for (; at_ < text_.size() && (brackets > 0 || text_[at_] != '>'); ++at_)
            brackets += text_[at_] == '[' ? 1 : text_[at_] == ']' && brackets > 0 ? -1 : 0;
        return 0;
    }

    std::string_view text_;
    std::size_t at_ = 0;
};

}  // namespace

boost::property_tree::ptree ReadXml(const std::string& text) {
    // Has to come before read_xml, whose recursion could exhaust the stack on deep nesting.
    Check(!TagWalk(text).GoesDeeperThan(kDeepest));
    std::istringstream stream(text);
    boost::property_tree::ptree tree;
    read_xml(stream, tree, boost::property_tree::xml_parser::no_comments);
    return tree;
}

}  // namespace tuva
