// Splits lines into words, and matches these with the words that commands declare.
#include <algorithm>
#include <ranges>
#include <set>
#include <utility>

#include "host/console/commands.h"

namespace host {
namespace {

// Reads a declaration once, and follows all its alternatives at the same time.
class Matcher {
public:
    Matcher(std::string_view declared, Arguments arguments) : rest_(declared), arguments_(arguments) {}

    // True if one way through the declaration uses up exactly the given arguments, starting from
    // none.
    bool Fits() { return Phrases({0}).contains(arguments_.size()); }

    // Returns the possible next words, without placeholders.
    std::set<std::string> Following() {
        // The counts don't matter here; the run fills following_ on its way.
        Phrases({0});
        return std::move(following_);
    }

private:
    using Counts = std::set<std::size_t>;  // how many arguments may have matched so far

    // Matches phrases up to the end of the declaration or the closing bracket.
    Counts Phrases(const Counts& before) {
        Counts all, phrase = before;
        for (std::string_view token; !(token = Next()).empty() && token != "]";) {
            if (token == "|") {
                // A "|" that stands alone separates whole phrases, so the next one starts again
                // from the counts before the first.
                all.merge(std::exchange(phrase, before));
            } else if (token == "[") {
                // Keeps the counts without the bracket and adds those with it: for "[all] NAME"
                // and the arguments "all x", {0} becomes {0, 1}, and NAME then makes {1, 2} of it.
                phrase.merge(Phrases(phrase));
            } else {
                phrase = Word(token, phrase);
            }
        }
        all.merge(phrase);
        return all;
    }

    Counts Word(std::string_view word, const Counts& before) {
        const bool isRepeated = word.ends_with("...");
        if (isRepeated) word.remove_suffix(3);
        Counts after;
        for (std::size_t taken : before) {
            // The arguments are used up at this point, so this word could come next.
            if (taken == arguments_.size()) AddFollowing(word);
            // A repeated word takes one argument or more: with three arguments, "FILE..." turns
            // {1} into {2, 3}.
            while (taken < arguments_.size() && Allows(word, arguments_[taken])) {
                after.insert(++taken);
                if (!isRepeated) break;
            }
        }
        return after;
    }

    static bool Allows(std::string_view word, std::string_view argument) {
        const std::size_t bar = word.find('|');
        if (bar != word.npos)
            return Allows(word.substr(0, bar), argument) || Allows(word.substr(bar + 1), argument);
        return StandsForAny(word) || word == argument;
    }

    static bool StandsForAny(std::string_view word) {
        // Placeholders have no small letters: NUMBER allows any argument, "on" only itself.
        return std::ranges::none_of(word, [](char c) { return c >= 'a' && c <= 'z'; });
    }

    void AddFollowing(std::string_view word) {
        for (const auto each : std::views::split(word, '|'))
            if (const std::string_view one(each.begin(), each.end()); !StandsForAny(one))
                following_.emplace(one);
    }

    std::string_view Next() {
        while (rest_.starts_with(' ')) rest_.remove_prefix(1);
        // A bracket at the start gives length 0, which becomes 1, so brackets are tokens of their
        // own. A bar doesn't end a token: "on|off" stays whole. An empty token means the end.
        const std::string_view token = rest_.substr(0, std::max<std::size_t>(rest_.find_first_of(" []"), 1));
        rest_.remove_prefix(token.size());
        return token;
    }

    std::string_view rest_;
    const Arguments arguments_;
    std::set<std::string> following_;
};

}  // namespace

bool Fits(std::string_view declared, Arguments arguments) {
    return Matcher(declared, arguments).Fits();
}

std::set<std::string> WordsAfter(std::string_view declared, Arguments arguments) {
    return Matcher(declared, arguments).Following();
}

std::string Join(Arguments words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
    return text;
}

std::vector<std::string> Split(std::string_view line) {
    std::vector<std::string> words;
    // Blank lines give npos, for which substr would throw; the minimum makes it an empty text
    // instead.
    if (line.substr(std::min(line.find_first_not_of(" \t"), line.size())).starts_with('#')) return words;
    std::string word;
    // `open` tells an empty word from no word: a "" b gives three words.
    bool quoted = false, open = false;
    for (const char c : line) {
        if (c == '"') {
            // Quotes may begin inside a word: x"y z" is the single word xy z.
            quoted = !quoted;
            open = true;
        } else if ((c == ' ' || c == '\t' || c == '\r') && !quoted) {
            if (open) words.push_back(std::exchange(word, {}));
            open = false;
        } else {
            word += c;
            open = true;
        }
    }
    if (open) words.push_back(word);
    return words;
}

}  // namespace host
