// Provides the shipped content to the engine.
#include "static_content.h"

#include "bl/cabinet/cab_extractor.h"
#include "bl/core/logic.h"
#include "content.h"
#include "layout.h"
#include "tuva/exception.h"
#include "tuva/host/serialization.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
namespace fs = tuva::filesystem;
using tuva::Check;
using tuva::result_t;
using tuva::sOk;

// The test is "less than", so a file of exactly 5 bytes is still parsed.
constexpr std::size_t kLeastSize = 5;           // smaller files count as empty
// 256 << 20 is 268,435,456 bytes. ReadFolder passes this limit when it loads a file; ReadCabinet
// sets no limit of its own.
constexpr std::uint32_t kMostSize = 256 << 20;  // of a file on disk

// One content item as the engine sees it. Its fields are const and filled by the constructor, so
// the getters just hand out what was worked out there.
class StaticContent final : public tuva::Implements<ipm_pdk::IContent, ipm_pdk::IContentState> {
public:
    StaticContent(tuva::InterfacePtr<tuva::ITracer> tracer, tuva::any_struct_t content,
                  tuva::string16_t folder)
        : tracer_(std::move(tracer)),
          content_(std::move(content)),
          id_(tuva::GuidFromString(ContentIdOf(content_))),
          folder_(std::move(folder)) {}

    result_t GetId(tuva::Guid& id) override { return id = id_, sOk; }
    result_t GetReadState(std::uint32_t&) override { return sOk; }
    // Copying the content may throw, so the copy runs inside Guarded, which gives the caller a
    // result code instead of an exception.
    result_t GetContent(tuva::any_struct_t& content) override {
        return tuva::Guarded(tracer_.get(), [&] { content = content_; });
    }
    result_t Reserved() override { return tuva::eNotImplemented; }
    result_t GetContentCacheFolder(tuva::string16_t& folder) override {
        return tuva::Guarded(tracer_.get(), [&] { folder = folder_; });
    }
    result_t GetState(ipm_pdk::ContentState& state) override {
        return state = ipm_pdk::ContentState::Default, sOk;
    }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    // Must stay declared before id_. Members are initialized in the order of declaration, and id_
    // is computed from this field because the constructor's parameter has already been moved from
    // by then.
    const tuva::any_struct_t content_;
    const tuva::Guid id_;
    const tuva::string16_t folder_;
};

using Descriptors = tuva::vector_t<ipm_pdk::StaticContentDescriptor>;
using Files = std::vector<cabinet::CabFileEntry>;

// Loads the shipped records once and serves them through two parallel vectors. The first field of
// a descriptor is the index of its content in contents_, and a client passes that index to
// GetContent.
class StaticContentHolder final : public Logic<StaticContentHolder, Serves<IStaticContentLoader>,
                                               Publishes<ipm_pdk::IStaticContentHolder>> {
public:
    static constexpr tuva::ClassId kClassId{0x52936125};
    static constexpr char kName[] = "StaticContentHolder";
    using Logic::Logic;

    // Builds both vectors in local variables and stores them at the end. If something throws on
    // the way, the members keep their old values and loaded_ stays false, so a later call tries
    // again. A run that finds no records still counts as loaded.
    void LoadStaticContent() override {
        if (loaded_) {
            TUVA_TRACE(tracer(), 700) << "Static content already loaded";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Load static content...";
        const auto itemTracer = tuva::MakeComponentTracer(*context().locator, "StaticContent");
        Descriptors descriptors;
        ipm_pdk::Contents contents;
        // The records are taken by non-const reference because the loop edits the filter and moves
        // both fields out. The temporary vector lives until the loop ends.
        for (StaticContentRecord& record : CollectRecords()) {
            // A skipped record uses up no index: with the records A, empty, B, the contents get
            // the indexes 0 and 1.
            if (!record.content) {
                TUVA_TRACE(tracer(), 500) << "Empty content, filter: " << record.filter;
                continue;
            }
            // Lets a filter be spread over several lines in the file: "a\n\tb" becomes "ab".
            // Spaces stay, as they may separate parts of the expression.
            std::erase_if(record.filter, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
            // This must come before the push into contents: its size is then still the index that
            // the new content is about to get, and the type ID is read before the content is moved
            // away.
            descriptors.push_back({static_cast<std::uint32_t>(contents.size()),
                                   record.content.GetSerId(),
                                   {},
                                   std::move(record.filter)});
            contents.push_back(
                tuva::Make<StaticContent>(itemTracer, std::move(record.content), layout_.GetDefaultPath()));
        }
        descriptors_ = std::move(descriptors);
        contents_ = std::move(contents);
        loaded_ = true;
    }

    result_t GetDescriptors(Descriptors& descriptors) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Number of descriptors: " << descriptors_.size()
                                      << ", number of contents: " << contents_.size();
            descriptors = descriptors_;
        });
    }

    // Valid indexes run from 0 to the number of contents minus 1. For others, and thus for every
    // index before loading, the output argument is left as it was.
    result_t GetContent(std::uint32_t index, tuva::InterfacePtr<ipm_pdk::IContent>& content) override {
        if (index >= contents_.size()) return tuva::eOutOfRange;
        return content = contents_[index], sOk;
    }

private:
    std::vector<StaticContentRecord> CollectRecords() {
        std::vector<StaticContentRecord> records;
        // Each file gets its own Guarded call, so one that throws doesn't stop the rest.
        // ReadRecords appends after the whole file has been parsed, so a file that fails to parse
        // adds no records.
        for (const cabinet::CabFileEntry& file : FindFiles())
            std::ignore = Guarded([&] { ReadRecords(file, records); });
        return records;
    }

    // Uses only the first location that has files: the cabinet or the folder.
    Files FindFiles() {
        // Without a folder for the locale, neither the cabinet nor the folder is searched, and
        // loading ends with no contents.
        if (layout_.DefaultContentLocaleDirectory().empty()) return {};
        // Just the value 1 puts the folder first. With other values the cabinet is tried first and
        // the folder is the fallback.
        const bool folderFirst =
            tuva::GetEnvironmentValue(context().environment.get(), u"IpmDefaultContentUseUnpackedFirst") == 1;
        Files files = folderFirst ? ReadFolder() : ReadCabinet();
        if (files.empty()) files = folderFirst ? ReadCabinet() : ReadFolder();
        return files;
    }

    Files ReadCabinet() {
        const auto extractor = cabinet::CreateCabExtractor();
        // The empty result makes FindFiles turn to the folder, unless that has been tried already.
        if (!extractor) {
            TUVA_TRACE(tracer(), 300) << "Failed to create cab extractor";
            return {};
        }
        const tuva::string16_t path = layout_.GetCabPath();
        // The leading "**" accepts whatever path precedes the locale's directory, and the
        // separator after it keeps out longer names. If the directory were "\x\en", the mask would
        // match "Data\x\en\sub\a" but not "Data\x\en-US\a".
        const tuva::string16_t mask = u"**" + layout_.DefaultCabContentLocaleDirectory() + u"\\**";
        TUVA_TRACE(tracer(), 700) << "Searching for content files in cab '" << path << "', mask " << mask;
        Files files;
        // The callback decides for each name whether the file is extracted into memory. An error
        // is only traced, and the files collected up to then are still returned.
        const auto error =
            extractor->ExtractToMemory(path, files, [&](std::u16string_view name, std::int64_t) {
                if (!IsContentFile(name) || !WildcardMask(name, mask)) return false;
                TUVA_TRACE(tracer(), 700) << "File '" << name << "' will be loaded";
                return true;
            });
        if (error.hasError) {
            TUVA_TRACE(tracer(), 300) << "Content files extract error: " << error;
        } else if (files.empty()) {
            TUVA_TRACE(tracer(), 500) << "No metafiles found in cab archive";
        }
        return files;
    }

    Files ReadFolder() {
        const tuva::string16_t& folder = layout_.DefaultContentLocaleDirectory();
        TUVA_TRACE(tracer(), 700) << "Searching content files in " << folder;
        std::vector<tuva::string16_t> paths;
        // A failure here isn't passed on: whatever paths were collected are used, and if there are
        // none, FindFiles sees an empty result.
        std::ignore = fs::CollectFiles(tracer(), folder, paths);
        // The order of the files decides the order of the records and so the indexes of the
        // contents. Sorting makes it independent of the order in which the file system lists them.
        std::ranges::sort(paths);
        Files files;
        for (const tuva::string16_t& path : paths) {
            cabinet::CabFileEntry file{path, {}};
            const auto load = [&] { return fs::LoadFileContents(path, file.data, kMostSize); };
            // The name is checked first, so other files aren't read at all. A file that can't be
            // loaded, or is refused for its size, is left out without stopping the loop.
            if (IsContentFile(path) && Succeeded(tuva::Guarded(nullptr, load)))
                files.push_back(std::move(file));
        }
        TUVA_TRACE(tracer(), 700) << "Found " << files.size() << " content's files in default folder:";
        for (const auto& file : files) {
            TUVA_TRACE(tracer(), 700) << "File: " << file.name;
        }
        return files;
    }

    // Appends the file's records. Problems end in an early return or an exception, both before
    // records is touched, and CollectRecords goes on with the next file in either case.
    void ReadRecords(const cabinet::CabFileEntry& file, std::vector<StaticContentRecord>& records) {
        TUVA_TRACE(tracer(), 700) << "Try load static content from file: '" << file.name << "'";
        if (file.data.size() < kLeastSize) {
            TUVA_TRACE(tracer(), 500) << "Content is empty, skip...";
            return;
        }
        const std::string_view text(reinterpret_cast<const char*>(file.data.data()), file.data.size());
        tuva::IServiceLocator& locator = *context().locator;
        tuva::InterfacePtr<tuva::IStorage> document;
        Check(tuva::Get<tuva::IJsonStorageFactory2>(locator)->OpenJsonStorage(
            tuva::CreateIOFromCopy(text).get(), /*readOnly=*/true, document));
        // The holder already contains an empty StaticContentFile when it is passed to Deserialize,
        // and the cast below takes out that same type.
        tuva::any_struct_t content{StaticContentFile()};
        tuva::SerializationError error;
        const result_t result =
            tuva::Get<tuva::IStorageSerializer2>(locator)->Deserialize(content, document.get(), &error);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300)
                << "Serialization error: " << result << " [" << error.object << ", " << error.field << "]";
            return;
        }
        auto& found = tuva::Cast<StaticContentFile>(content).contents;
        // This moves the elements, not the vector itself, so found.size() in the trace below still
        // gives the number of records.
        std::ranges::move(found, std::back_inserter(records));
        TUVA_TRACE(tracer(), 700) << "Loaded " << found.size() << " static contents from file: '" << file.name
                                  << "'";
    }

    // Can use context() here because the base class is constructed before the members.
    const IpmLayout layout_{*context().locator};
    bool loaded_ = false;
    Descriptors descriptors_;
    ipm_pdk::Contents contents_;
};

// Converts one side at a time: 'k' in the name meets 'K' in the mask through the third test, and
// 'K' meets 'k' through the last. '/' and '\' count as equal.
bool IsSameInPath(char16_t a, char16_t b) {
    return a == b || (fs::IsPathSeparator(a) && fs::IsPathSeparator(b)) || tuva::text::ToUpper(a) == b ||
           a == tuva::text::ToUpper(b);
}

}  // namespace

// Tracks all partial matches at once, because backtracking could take exponential time.
bool WildcardMask(std::u16string_view name, std::u16string_view mask) {
    // matches[n] tells whether the first n characters of the name match the mask so far.
    std::vector<bool> matches(name.size() + 1);
    // Before the mask is read, just the empty beginning of the name matches. An empty mask
    // therefore accepts nothing but an empty name.
    matches[0] = true;
    while (!mask.empty()) {
        const char16_t wanted = mask.front();
        // Counts the stars at the front of the mask. If the rest consists of stars, the search
        // returns npos, which min turns into the remaining length. With no star, the max below
        // still removes the one character held in wanted.
        const std::size_t stars = std::min(mask.find_first_not_of(u'*'), mask.size());
        mask.remove_prefix(std::max<std::size_t>(stars, 1));
        if (stars > 0) {
            // Goes upwards so that matches[n - 1] is already updated and the star can extend over
            // several characters. For the name "ab/c" and the mask "a*", the "a" sets matches[1],
            // the star adds matches[2], and the separator stops it; "a**" goes on to matches[4].
            // matches[0] is kept, as stars may stand for nothing.
            for (std::size_t n = 1; n < matches.size(); ++n)
                matches[n] =
                    matches[n] || (matches[n - 1] && (stars > 1 || !fs::IsPathSeparator(name[n - 1])));
        } else {
            // Goes downwards because matches[n - 1] must still hold the value from before this
            // mask character. Going upwards, the mask "a" would also match the name "aa".
            for (std::size_t n = name.size(); n > 0; --n)
                matches[n] = matches[n - 1] && (wanted == u'?' ? !fs::IsPathSeparator(name[n - 1])
                                                               : IsSameInPath(name[n - 1], wanted));
            // This mask character has to consume one character, so the empty beginning can't match
            // from here on.
            matches[0] = false;
        }
    }
    return matches.back();
}

// A const at namespace scope is internal to its file by default; extern makes the record visible
// to other files.
extern const LogicRegistryRecord kStaticContentHolder = LogicRegistryRecord::Of<StaticContentHolder>();
}  // namespace bl::ipm
