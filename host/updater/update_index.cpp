#include "host/updater/update_index.h"

#include <boost/property_tree/xml_parser.hpp>
#include <charconv>
#include <set>
#include <sstream>

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/xml.h"

namespace host::updater {
namespace {

using boost::property_tree::ptree;
using tuva::string16_t;

constexpr std::string_view kFolders[] = {"bases", "data", "patches", "product"};
constexpr std::size_t kLongestName = 128;

void Demand(bool holds, std::string_view problem, std::u16string_view about = {}) {
    if (!holds) throw tuva::ResultCodeException(tuva::eSyntaxError) << problem << about;
}

bool IsPlainName(std::u16string_view name) {
    return !name.empty() && name.size() <= kLongestName && std::ranges::all_of(name, [](char16_t unit) {
        const char16_t letter = tuva::text::ToLowerAscii(unit);
        return (letter >= u'a' && letter <= u'z') || (unit >= u'0' && unit <= u'9') || unit == u'_' ||
               unit == u'-';
    });
}

bool IsControl(char16_t unit) {
    return unit < u' ';
}

// Windows drops trailing dots and spaces, so such names mean another file or a folder.
bool IsFileName(std::u16string_view name) {
    return !name.empty() && name.size() <= kLongestName && !name.ends_with(u'.') && !name.ends_with(u' ') &&
           name.find_first_of(u"\\/:*?\"<>|") == name.npos && std::ranges::none_of(name, IsControl);
}

string16_t Lower(string16_t text) {
    tuva::text::ToLowerInPlace(text);
    return text;
}

void Validate(const UpdateIndex& index) {
    std::set<string16_t> components;
    std::set<std::pair<Folder, string16_t>> files;
    for (const auto& [name, list] : index.components) {
        Demand(IsPlainName(name), "a component can't be named ", name);
        Demand(components.insert(Lower(name)).second, "the index repeats ", name);
        for (const UpdateFile& file : list) {
            Demand(IsFileName(file.name), "a file can't be named ", file.name);
            Demand(files.emplace(file.folder, Lower(file.name)).second, "the index repeats ", file.name);
            Demand(file.sha256.size() == 64 &&
                       file.sha256.find_first_not_of("0123456789abcdef") == std::string::npos,
                   "the index has no hash of ", file.name);
            Demand(std::ranges::none_of(file.actions, IsControl), "the index has bad actions for ",
                   file.name);
            Demand(file.hotfix.empty() || IsPlainName(file.hotfix), "a hotfix can't be named ", file.hotfix);
        }
    }
}

// Returns the attribute's value, or an empty text if it is missing.
std::string Value(const ptree& element, const std::string& name) {
    return element.get("<xmlattr>." + name, "");
}

string16_t Text(const ptree& element, const std::string& name) {
    return tuva::text::Cast<string16_t>(Value(element, name));
}

std::uint64_t Number(std::string_view text) {
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    Demand(error == std::errc() && end == text.end(), "the index has a bad number");
    return number;
}

std::uint32_t Period(const ptree& element, const std::string& name) {
    const std::string text = Value(element, name);
    return text.empty() ? 0 : static_cast<std::uint32_t>(std::min<std::uint64_t>(Number(text), UINT32_MAX));
}

UpdateFile ReadFileElement(const ptree& element) {
    const auto folder = std::ranges::find(kFolders, Value(element, "folder"));
    Demand(folder != std::end(kFolders), "the index has no folder for ", Text(element, "name"));
    const std::string delay = Value(element, "delay");
    return {.name = Text(element, "name"),
            .folder = static_cast<Folder>(folder - kFolders),
            .size = Number(Value(element, "size")),
            .sha256 = Value(element, "sha256"),
            .actions = Text(element, "actions"),
            .restartDelay = delay.empty() ? 0 : Number(delay),
            .hotfix = Text(element, "hotfix")};
}

void Set(ptree& element, const std::string& name, std::string_view value) {
    if (!value.empty()) element.put("<xmlattr>." + name, std::string(value));
}

void Set(ptree& element, const std::string& name, std::u16string_view value) {
    Set(element, name, tuva::text::Utf16ToUtf8(value));
}

void WriteFileElement(const UpdateFile& file, ptree& element) {
    Set(element, "name", file.name);
    Set(element, "folder", kFolders[static_cast<std::size_t>(file.folder)]);
    Set(element, "size", std::to_string(file.size));
    Set(element, "sha256", file.sha256);
    Set(element, "actions", file.actions);
    if (file.restartDelay != 0) Set(element, "delay", std::to_string(file.restartDelay));
    Set(element, "hotfix", file.hotfix);
}

}  // namespace

string16_t DateOf(const UpdateIndex& index) {
    constexpr std::u16string_view kForm = u"0000-00-00 00:00:00";
    const auto fits = [](char16_t unit, char16_t form) {
        return form == u'0' ? unit >= u'0' && unit <= u'9' : unit == form;
    };
    return std::ranges::equal(index.date, kForm, fits) ? index.date : u"";
}

UpdateIndex ReadIndex(const std::string& text) {
    Demand(text.size() <= kLargestIndex, "the index is too large");
    const ptree document = tuva::ReadXml(text);
    const ptree& root = document.get_child("update");
    UpdateIndex index{{}, Period(root, "successPeriod"), Period(root, "failurePeriod"), Text(root, "date")};
    for (const auto& [kind, element] : root) {
        if (kind != "component") continue;
        Component& component = index.components.emplace_back(Text(element, "name"));
        for (const auto& [innerKind, inner] : element)
            if (innerKind == "file") component.files.push_back(ReadFileElement(inner));
    }
    Validate(index);
    return index;
}

std::string WriteIndex(const UpdateIndex& index) {
    Validate(index);
    ptree document;
    ptree& root = document.add_child("update", {});
    if (index.successPeriod != 0) Set(root, "successPeriod", std::to_string(index.successPeriod));
    if (index.failurePeriod != 0) Set(root, "failurePeriod", std::to_string(index.failurePeriod));
    Set(root, "date", index.date);
    for (const Component& component : index.components) {
        ptree& element = root.add_child("component", {});
        Set(element, "name", component.name);
        for (const UpdateFile& file : component.files) WriteFileElement(file, element.add_child("file", {}));
    }
    std::ostringstream text;
    write_xml(text, document, boost::property_tree::xml_writer_make_settings<std::string>(' ', 2));
    Demand(text.view().size() <= kLargestIndex, "the index is too large");
    return text.str();
}

string16_t LocationOf(const UpdateFile& file) {
    return u"files/" + tuva::text::Cast<string16_t>(file.sha256);
}

}  // namespace host::updater
