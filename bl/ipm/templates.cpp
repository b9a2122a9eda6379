/*
 * Produces a page of the shipped content together with its JSON data file. A resource path is
 * split into key, locale and subfolder; the key selects a template in templates.json, which is
 * written to its own file, and then template.htm is copied as the page. Existing files are kept.
 * The JSON comes first, and without it no page is made. A key is remembered once both files exist,
 * so a failed attempt can be repeated.
 */
#include "templates.h"

#include <boost/property_tree/json_parser.hpp>

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/trace.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace bl::ipm {
namespace {

namespace fs = tuva::filesystem;
using tuva::ModuleTracer;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using tuva::string16_t;
using tuva::filesystem::JoinPath;

// 16 << 20 is 16,777,216 bytes, the limit for templates.json.
constexpr std::uint32_t kMostSize = 16 << 20;

// These are views that own no text, so they can be used only while the parsed path is alive.
struct Resource {
    std::u16string_view key, locale, subfolder;
};

// Parses ".../ipm/default/loc/LOCALE/html/[SUBFOLDER/]KEY.html". The key is empty for paths outside
// ipm/default.
Resource ParseResourcePath(std::u16string_view path) {
    const auto parts = tuva::text::Split(path, u"\\/");
    const auto fromEnd = [&](std::size_t index) {
        // An index beyond the first part yields an empty view. Without the check, the subtraction
        // would wrap around for short paths.
        return index < parts.size() ? parts[parts.size() - 1 - index] : std::u16string_view();
    };
    // A copy with one kind of separator, so that a single search finds both "ipm\default" and
    // "ipm/default".
    string16_t slashes(path);
    std::ranges::replace(slashes, u'\\', u'/');
    // The parts are later joined into paths for writing, where ".." would lead out of the intended
    // folder.
    if (!tuva::text::ContainsIgnoreCase(slashes, u"ipm/default") || std::ranges::count(parts, u"..") > 0)
        return {};

    // Cuts at the last dot, so "a.b.html" gives "a.b". A name without a dot is kept whole, because
    // rfind then returns npos.
    const std::u16string_view key = fromEnd(0).substr(0, fromEnd(0).rfind(u'.'));
    // For ".../loc/de/html/page.html" the part before the file name is "html" and the locale is
    // third from the end. For ".../loc/de/html/sub/page.html" it is "sub", so the locale is fourth
    // from the end.
    if (fromEnd(1) == u"html") return {key, fromEnd(2), {}};
    return {key, fromEnd(3), fromEnd(1)};
}

result_t WriteFile(const string16_t& path, std::string_view content) {
    tuva::InterfacePtr<tuva::IIO> file;
    result_t result = fs::File::Open(path, fs::kWrite, fs::Disposition::CreateAlways, file);
    if (Failed(result)) return result;
    result = tuva::WriteAll(*file, content);
    // Releases the file before the deletion, since Windows normally refuses to delete a file that
    // is still open.
    file.reset();
    if (Failed(result)) std::ignore = fs::DeleteFile(path);  // an incomplete file would count as existing
    return result;
}

// A failure is only traced. If the folder is really missing, writing or copying into it fails
// later and is handled there.
void MakeFolder(const string16_t& folder) {
    if (const result_t result = fs::CreateDirectories(folder); Failed(result)) {
        TUVA_TRACE(ModuleTracer(), 300) << "CreateFolders for '" << folder << "' failed, rc: " << result;
    }
}

// Creates the file if it doesn't exist. Returns whether it exists now.
template <class Create>
bool Ensure(std::string_view kind, const string16_t& path, Create create) {
    // Compared with sOk itself because sFalse isn't a failure code either. Every other result
    // leads to an attempt to create the file.
    if (fs::IsExists(path) == sOk) {
        TUVA_TRACE(ModuleTracer(), 700) << kind << " already exists";
        return true;
    }
    TUVA_TRACE(ModuleTracer(), 700) << kind << " not exists";
    const bool created = create();
    TUVA_TRACE(ModuleTracer(), 700) << kind << (created ? " created successfully" : " creation error");
    return created;
}

}  // namespace

// Errors, such as an unreadable file, invalid JSON or an unknown key, end the guarded block early
// and leave text empty, which is how the caller notices them.
tuva::string8_t GetTemplate(std::u16string_view templatesFile, std::u16string_view key) {
    tuva::string8_t text;
    std::ignore = tuva::Guarded(ModuleTracer(), [&] {
        tuva::vector_t<std::uint8_t> content;
        tuva::Check(fs::LoadFileContents(templatesFile, content, kMostSize));
        std::istringstream in(std::string(content.begin(), content.end()));
        boost::property_tree::ptree document;
        read_json(in, document);

        const std::string path(tuva::text::Utf16ToUtf8(key));  // dots select nested members
        // Searches the groups under "Contents" in file order and takes the first that has the key.
        // The key "a.b" is found in {"Contents": {"x": {"a": {"b": {}}}}}. If "Contents" is
        // missing, get_child throws.
        for (const auto& [name, templates] : document.get_child("Contents")) {
            const auto found = templates.get_child_optional(path);
            if (!found) continue;
            std::ostringstream out;
            // Boost's property trees keep values as text, so numbers and booleans are written as
            // JSON strings: 5 becomes "5".
            write_json(out, *found);
            text = out.str();
            return;
        }
        tuva::Check(false);
    });
    return text;
}

// templateFolder_ is built from defaultFolder_, which therefore has to be declared first. If
// %DataFolder% is C:\Data, they are C:\Data\ipm\default and C:\Data\ipm\default\template.
DefaultContentTemplateBuilder::DefaultContentTemplateBuilder(tuva::IServiceLocator& locator)
    : defaultFolder_(JoinPath(
          JoinPath(tuva::GetEnvironmentStringFromLocator(&locator, u"%DataFolder%"), u"ipm"), u"default")),
      templateFolder_(JoinPath(defaultFolder_, u"template")) {}

result_t DefaultContentTemplateBuilder::CreateTemplates(std::u16string_view resourcePath) {
    return tuva::Guarded(ModuleTracer(), [&] {
        TUVA_TRACE(ModuleTracer(), 700) << "Creating templates for: " << resourcePath;
        const auto [key, locale, subfolder] = ParseResourcePath(resourcePath);
        TUVA_TRACE(ModuleTracer(), 700) << "Key found: " << key;
        if (key.empty()) return sFalse;
        if (createdKeys_.contains(string16_t(key))) {
            TUVA_TRACE(ModuleTracer(), 700) << "Already created";
            return sOk;
        }

        const string16_t htmlFolder = JoinPath(JoinPath(JoinPath(defaultFolder_, u"loc"), locale), u"html");
        MakeFolder(JoinPath(htmlFolder, subfolder));
        MakeFolder(JoinPath(templateFolder_, subfolder));

        const string16_t json = JoinPath(templateFolder_, string16_t(key) + u".json");
        const bool hasJson = Ensure("Json", json, [&] {
            const tuva::string8_t text = GetTemplate(JoinPath(templateFolder_, u"templates.json"), key);
            // An empty text must not be written, because the file would then count as existing and
            // the template would not be looked up again.
            return !text.empty() && Succeeded(WriteFile(json, text));
        });
        if (!hasJson) return sFalse;

        const string16_t source = JoinPath(templateFolder_, u"template.htm");
        const string16_t dest = JoinPath(htmlFolder, string16_t(key) + u".html");
        const bool hasHtml = Ensure("Html", dest, [&] {
            // If the page has appeared since the check in Ensure, it isn't overwritten, and this
            // attempt counts as failed.
            return Succeeded(tuva::TraceFailure(ModuleTracer(),
                                                fs::CopyFile(source, dest, /*failIfExists=*/true),
                                                "fs::CopyFileW(source, dest)"));
        });
        if (!hasHtml) return sFalse;
        createdKeys_.emplace(key);
        return sOk;
    });
}

}  // namespace bl::ipm
