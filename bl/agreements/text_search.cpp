/*
 * Finds the file with an agreement's text in three steps that build on each other.
 * FindProductFolder() picks the folder to search, TextFileName() makes the file's name from ID and
 * version, and FindLocalizedFile() joins both with a language and falls back to more general ones.
 * No state is kept between the calls.
 */
#include "text_search.h"

#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/filesystem.h"

namespace bl::agreements {
namespace {

using namespace tuva;
using filesystem::PathAppend;

// Holds the dot and both slashes, so a version can't add a folder to the path. "-" and "_" are
// kept.
constexpr std::string_view kNotInFileNames = " ~\"@%&*^();,:<>|?!/\\{}+=.";

// Compares whole parts: "dov-VESP" names "vesp", but "myvesp" doesn't. `position` serves the trace
// only.
bool NamesProduct(ITracer* tracer, std::string_view folder, std::string_view productType) {
    int position = 0;
    for (const std::string_view part : text::Split(folder, "-")) {
        TUVA_TRACE(tracer, 800) << "Position: " << position << " Substring - " << part;
        if (text::EqualsIgnoreCase(part, productType)) return true;
        ++position;
    }
    return false;
}

bool LeavesItsFolder(std::u16string_view name) {
    // Refuses ".." anywhere, even inside a name such as "a..b".
    return std::ranges::any_of(name, filesystem::IsPathSeparator) || name.find(u"..") != name.npos;
}

}  // namespace

string16_t FindProductFolder(ITracer* tracer, std::u16string_view documents,
                             std::u16string_view productType) {
    string16_t path(documents);
    TUVA_TRACE(tracer, 700) << "Finding product in [" << path << "]";
    filesystem::FindHandle entry;
    result_t result = entry.FindFirst(path);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << "Can't open directory [" << path << "]";
        return path;
    }
    // A match leaves the loop with `result` still sOk, so the check below reports only a listing
    // that broke off. The first matching folder wins.
    for (; result == sOk; result = entry.FindNext()) {
        const string16_t name = entry.GetFileName();
        if (!entry.IsFolder()) {
            TUVA_TRACE(tracer, 800) << "Found file " << name;
        } else if (NamesProduct(tracer, text::Utf16ToUtf8(name), text::Utf16ToUtf8(productType))) {
            TUVA_TRACE(tracer, 700) << "Found " << name;
            PathAppend(path, name);
            break;
        }
    }
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << "Can't iterate on directory, rc = " << result;
    }
    return path;
}

// "A.b/ (c)" and "Eula" give "a_b___c__eula.txt"; without a version, "Ads" gives "ads.txt". The ID
// is added after the replacement and keeps its characters, so FindLocalizedFile() has to check the
// name.
string16_t TextFileName(std::string_view id, std::string_view version) {
    string8_t name(version);
    std::ranges::replace_if(
        name, [](char unit) { return kNotInFileNames.find(unit) != kNotInFileNames.npos; }, '_');
    if (!name.empty()) name += '_';
    auto wide = text::Cast<string16_t>(name.append(id));
    text::ToLowerInPlace(wide);
    return wide + u".txt";
}

result_t FindLocalizedFile(ITracer* tracer, std::u16string_view localization, std::u16string_view fileName,
                           string16_t& path) {
    // Callers can pass any ID and localization.
    for (bool more = !LeavesItsFolder(localization) && !LeavesItsFolder(fileName); more;) {
        // Works on a copy, so `path` still holds the folder if nothing is found.
        string16_t candidate = path;
        PathAppend(candidate, localization);
        PathAppend(candidate, fileName);
        TUVA_TRACE(tracer, 800) << "Try to find " << candidate;
        if (filesystem::IsPlainFile(candidate)) {
            path = std::move(candidate);
            TUVA_TRACE(tracer, 700) << "Returns path to " << path;
            return sOk;
        }
        // "de-Latn-AT" is followed by "de-Latn" and "de". With no "-" left, the language just
        // tried was the last.
        const std::size_t region = localization.rfind(u'-');
        more = region != localization.npos;
        localization = localization.substr(0, region);
    }
    TUVA_TRACE(tracer, 300) << "Can't find file - " << fileName;
    return eNotFound;
}

}  // namespace bl::agreements
