#include "web_forms.h"

#include <algorithm>
#include <cctype>
#include <optional>

#include "tuva/exception.h"
#include "tuva/letter_case.h"

namespace host::shell {
namespace {

using tuva::text::EqualsIgnoreCase;

// Scans a page in one pass, even if its markup is invalid.
class Page {
public:
    explicit Page(std::string_view html) : rest_(html) {}

    bool HasPasswordField() {
        while (SkipPast("<")) {
            if (rest_.starts_with("!--")) {
                rest_.remove_prefix(1);  // "<!-->" is a complete comment
                SkipPast("-->");
                continue;
            }
            if (rest_.empty() || !std::isalpha(static_cast<unsigned char>(rest_.front()))) continue;
            const std::string_view name = TakeUntil(" \t\r\n\f/>");
            const std::optional<std::string_view> type = ReadTag("type");
            if (EqualsIgnoreCase(name, "input") && type && EqualsIgnoreCase(*type, "password")) return true;
            for (const std::string_view text : {"script", "style", "textarea", "title"})
                if (EqualsIgnoreCase(name, text)) SkipText(text);
        }
        return false;
    }

private:
    std::string_view Take(std::size_t count) {
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(taken.size());
        return taken;
    }
    std::string_view TakeUntil(std::string_view ends) { return Take(rest_.find_first_of(ends)); }
    void SkipAll(std::string_view characters) { Take(rest_.find_first_not_of(characters)); }
    bool SkipPast(std::string_view text) {
        const std::size_t at = rest_.find(text);
        Take(at == rest_.npos ? at : at + text.size());
        return at != rest_.npos;
    }

    // Reads to the end of the tag. Returns the attribute's value, or `std::nullopt` if the attribute is
    // missing or the tag is incomplete.
    std::optional<std::string_view> ReadTag(std::string_view attribute) {
        std::optional<std::string_view> found;
        for (;;) {
            SkipAll(" \t\r\n\f/");
            if (rest_.empty()) return std::nullopt;
            if (rest_.front() == '>') return Take(1), found;
            const std::string_view name = Take(std::max<std::size_t>(1, rest_.find_first_of(" \t\r\n\f/>=")));
            SkipAll(" \t\r\n\f");
            const std::string_view value = rest_.starts_with('=') ? ReadValue() : "";
            if (!found && EqualsIgnoreCase(name, attribute)) found = value;
        }
    }
    std::string_view ReadValue() {
        Take(1);
        SkipAll(" \t\r\n\f");
        if (!rest_.starts_with('"') && !rest_.starts_with('\'')) return TakeUntil(" \t\r\n\f>");
        const std::string_view quote = Take(1), value = TakeUntil(quote);
        Take(1);
        return value;
    }

    // Skips the text of an element that can't contain other elements.
    void SkipText(std::string_view element) {
        while (SkipPast("</"))
            if (EqualsIgnoreCase(rest_.substr(0, element.size()), element)) return;
    }

    std::string_view rest_;
};

class Analysis final : public tuva::Implements<tuva::IWebPageAnalysis> {
public:
    explicit Analysis(bool hasPasswordField) : hasPasswordField_(hasPasswordField) {}

    tuva::result_t GetLoginSelectors(tuva::vector_t<tuva::string8_t>& selectors) override {
        if (!hasPasswordField_) return tuva::eNotFound;
        selectors.assign(1, "input[type=\"password\" i]");
        return tuva::sOk;
    }

private:
    const bool hasPasswordField_;
};

}  // namespace

tuva::result_t WebPageFormAnalyzer::Analyze(std::string_view html,
                                            tuva::InterfacePtr<tuva::IWebPageAnalysis>& analysis) {
    return tuva::Guarded(tuva::ModuleTracer(),
                         [&] { analysis = tuva::Make<Analysis>(Page(html).HasPasswordField()); });
}

}  // namespace host::shell
