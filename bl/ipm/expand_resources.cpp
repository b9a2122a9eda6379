// Replaces the content's references to pictures and pages with file addresses.
#include "bl/cabinet/cab_extractor.h"
#include "bl/core/persistent_param.h"
#include "decorators.h"
#include "layout.h"
#include "templates.h"
#include "tuva/exception.h"
#include "tuva/host/environment.h"
#include "tuva/outside_name.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace bl::ipm {
namespace {

namespace fs = tuva::filesystem;
using tuva::Check;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

constexpr std::u16string_view kFileUrl = u"file:///";

constexpr std::string_view kResourceFields[] = {
    "contentUri",
    "mainPageContentUri",
    "productIconUri",
    "bundleIconUri",
    "benefitIconUri",
    "marketingImageUri",
    "extraMarketingImageList",
    "highResolutionMarketingImageList",
    "imageUri",
    "iconUri",
    "descriptionHtmlUri",
};

bool IsResourceUri(const tuva::SerObjFieldInfo& field) {
    return tuva::FieldType{field.type} == tuva::FieldType::String16 &&
           std::ranges::count(kResourceFields, std::string_view(field.name)) > 0;
}

bool IsFolder(const string16_t& path) {
    std::uint32_t attributes = 0;
    return Succeeded(fs::GetFileAttributes(path, attributes)) &&
           (attributes & winapi::FILE_ATTRIBUTE_DIRECTORY);
}

string16_t AsFolder(string16_t path) {
    while (fs::EndsWithSeparator(path)) path.pop_back();
    return path + u'\\';
}

class ExpandContentResourcesDecorator final : public ContentDecorator {
public:
    ExpandContentResourcesDecorator(tuva::IServiceLocator& locator, Next next)
        : ContentDecorator(locator, "ExpandContentResourcesDecorator", std::move(next)),
          environment_(tuva::Get<tuva::IEnvironment>(locator)),
          layout_(locator),
          templates_(locator),
          isUnpacked_(*tuva::Get<product_platform::IBlPersistentStorage>(locator),
                      {"Ipm", "DefaultContentEnvIsInitialized"}) {}

private:
    void Apply(tuva::SerId type, ContentArrayPtr& contents) const override {
        for (const ContentPtr& content : ItemsOf(*contents)) {
            const result_t result =
                tuva::Guarded(tracer(), [&] { return ProcessContent(type, content.get()); });
            if (Failed(result)) {
                TUVA_TRACE(tracer(), 300) << "Process content " << InTrace(type) << " failed, rc: " << result;
            }
        }
    }

    // Leaves the item unchanged if expanding one of its references fails.
    result_t ProcessContent(tuva::SerId type, ::ipm::IContent* content) const {
        string16_t contentFolder;
        tuva::InterfacePtr<IInternalContent> internalContent;
        tuva::LocalePair locale;
        tuva::any_struct_t anyContent;
        result_t result = TUVA_TRY(tracer(), content->GetContentCacheFolder(contentFolder));
        if (Succeeded(result))
            result = TUVA_TRY(tracer(),
                              content->QueryInterface(IInternalContent::kIid, internalContent.PutVoid()));
        if (Succeeded(result)) result = TUVA_TRY(tracer(), internalContent->GetLocale(locale));
        if (Succeeded(result)) result = TUVA_TRY(tracer(), content->GetContent(anyContent));
        if (Failed(result)) return result;

        std::unique_lock lock(mutex_);
        WalkFields(anyContent, [&](const tuva::SerObjFieldInfo& field, void* value) {
            TUVA_TRACE(tracer(), 800) << "Expand field " << field.name << ", fieldFlags " << field.flags;
            if (!IsResourceUri(field)) return true;
            result = ExpandResourceUri(type, contentFolder, locale, *static_cast<string16_t*>(value));
            if (result != tuva::sFalse) {
                TUVA_TRACE(tracer(), 800) << "Expand result " << result;
            }
            Check(result);
            return true;
        });
        lock.unlock();
        internalContent->SetContent(std::move(anyContent));
        return sOk;
    }

    result_t ExpandResourceUri(tuva::SerId serid, const string16_t& folder, const tuva::LocalePair& locale,
                               string16_t& value) const {
        if (value.empty() || value.starts_with(kFileUrl)) return tuva::sFalse;
        string16_t resourceUri = value;
        if (!fs::IsAbsolute(resourceUri)) {
            fs::PrependFolder(resourceUri, folder);
            fs::NormalizePath(resourceUri);
            std::ranges::replace(resourceUri, u'\\', u'/');
            TUVA_TRACE(tracer(), 700) << "Expand resourceUri " << value << " -> " << resourceUri;
        }
        const result_t result = TUVA_TRY(tracer(), ReplaceAsteriskWithLocale(serid, locale, resourceUri));
        if (Succeeded(result)) value = string16_t(kFileUrl) + resourceUri;
        return result;
    }

    result_t ReplaceAsteriskWithLocale(tuva::SerId serid, const tuva::LocalePair& locale,
                                       string16_t& value) const {
        EnsureDefaultContentEnvironment();
        const std::size_t asterisk = value.find(u'*');
        if (asterisk == value.npos) return sOk;
        const string16_t localeText = LocalePairToText(locale, /*withRebranding=*/true);
        std::vector<string16_t> candidates = LocaleCandidates(localeText);
        for (string16_t& candidate : candidates)
            candidate = string16_t(value).replace(asterisk, 1, candidate);

        if (const auto file = std::ranges::find_if(candidates, fs::IsPlainFile); file != candidates.end()) {
            TUVA_TRACE(tracer(), 700) << "Expand resourceUri locale " << value << " -> " << *file;
            value = *file;
            return sOk;
        }
        TUVA_TRACE(tracer(), 500) << "Resource not found " << value << ", locale " << localeText;
        for (string16_t& candidate : candidates) candidate = AsFolder(std::move(candidate));
        const auto folder = std::ranges::find_if(candidates, IsFolder);
        if (folder == candidates.end()) return sOk;
        if (serid == kMessageBoxType && templates_.CreateTemplates(*folder) != sOk) return tuva::eNotFound;
        value = *folder;
        TUVA_TRACE(tracer(), 700) << "Result of expanding: " << value;
        return sOk;
    }

    // Unpacks the shipped files once per installed version, even if some files fail. If the cabinet can't be
    // read, the next reference tries again.
    void EnsureDefaultContentEnvironment() const {
        if (isUnpacked_) return;
        const auto extractor = cabinet::CreateCabExtractor();
        if (!extractor) {
            TUVA_TRACE(tracer(), 700) << "Failed to create cab extractor";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Try to extract " << kCabDefaultFolder;
        const string16_t cabPath = layout_.GetCabPath();
        std::vector<cabinet::CabFileEntry> files;
        const auto error = extractor->ExtractToMemory(
            cabPath, files,
            [](std::u16string_view name, std::int64_t) { return name.starts_with(kCabDefaultFolder); });
        if (error.hasError) {
            TUVA_TRACE(tracer(), 300) << "Cab file '" << cabPath << "' extraction error: " << error;
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Files extracted: " << files.size();
        const string16_t root = tuva::GetEnvironmentString(environment_.get(), u"%DataRoot%");
        for (const cabinet::CabFileEntry& file : files) Unpack(root, file);
        isUnpacked_ = true;
    }

    void Unpack(const string16_t& root, const cabinet::CabFileEntry& file) const {
        const string16_t target = fs::JoinPath(root, file.name);
        if (!fs::StaysBelow(std::u16string_view(file.name).substr(1))) {
            TUVA_TRACE(tracer(), 500) << "File '" << target << "' is skipped: its name leads elsewhere";
            return;
        }
        std::ignore = fs::CreateDirectories(fs::GetParentPath(target));
        tuva::InterfacePtr<tuva::IIO> out;
        if (const result_t result = fs::File::Open(target, fs::kWrite, fs::Disposition::CreateAlways, out);
            Failed(result)) {
            TUVA_TRACE(tracer(), 500) << "Create file '" << target << "' failed, rc: " << result;
            return;
        }
        if (file.data.empty()) {
            TUVA_TRACE(tracer(), 500) << "File '" << target << "' is empty";
            return;
        }
        std::uint32_t written = 0;
        const result_t result =
            out->Write(file.data.data(), static_cast<std::uint32_t>(file.data.size()), written);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 500) << "Write file '" << target << "' failed, rc: " << result;
        } else if (written != file.data.size()) {
            TUVA_TRACE(tracer(), 500)
                << "Write file '" << target
                << "' failed(Number of written bytes is wrong! Cab file size: " << file.data.size()
                << ", written bytes: " << written << ")";
        } else {
            TUVA_TRACE(tracer(), 700) << "File '" << target << "' extracted";
            return;
        }
        // An incomplete picture would be preferred to a complete one in another locale.
        out.reset();
        std::ignore = fs::DeleteFile(target);
    }

    const tuva::InterfacePtr<tuva::IEnvironment> environment_;
    const IpmLayout layout_;
    mutable std::mutex mutex_;  // held while an item's references are expanded; guards the members below
    mutable DefaultContentTemplateBuilder templates_;
    mutable product_platform::PersistentParam<bool> isUnpacked_;
};

}  // namespace

ContentDecorator::Next MakeExpandContentResourcesDecorator(tuva::IServiceLocator& locator,
                                                           ContentDecorator::Next next) {
    return std::make_unique<ExpandContentResourcesDecorator>(locator, std::move(next));
}

}  // namespace bl::ipm
