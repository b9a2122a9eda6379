#include "manifest.h"

#include <boost/property_tree/ptree.hpp>

#include "tuva/service_locator.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/xml.h"

namespace patch_metadata {
namespace {

using tuva::result_t;

constexpr std::size_t kLargestManifest = 16 << 20;

constexpr char kReadManifest[] = "`anonymous-namespace'::ReadManifest_1_0";
constexpr char kGetMetadata[] = "patch_metadata::MetadataProviderImpl::GetMetadata";
constexpr char kFromIo[] = "patch_metadata::MetadataProviderImpl::GetMetadataFromTuvaIo";
constexpr char kFromPtree[] = "patch_metadata::MetadataProviderImpl::GetMetadataFromPtree";

constexpr char kGuid[] = "<xmlattr>.guid";
constexpr char kFilename[] = "<xmlattr>.filename";
constexpr char kLocaleId[] = "<xmlattr>.locale_id";

tuva::Guid ReadStrictGuid(const Element& element) {
    return tuva::GuidFromString(element.Get(kGuid).text());
}

// Throws if the text is damaged, because it affects what is executed.
tuva::string16_t ReadStrictText(const Element& parent, const char* path) {
    const auto element = parent.Find(path);
    return element ? element->GetValue() : tuva::string16_t();
}

template <class Read>
auto ReadEntries(const std::optional<Element>& list, const char* item, const char* function, Read read) {
    tuva::vector_t<std::invoke_result_t<Read, Element>> entries;
    if (list)
        list->ForEach(item, function, UnknownNode::Found,
                      [&](const Element& entry) { entries.push_back(read(entry)); });
    return entries;
}

LocalizedText ReadLocalizedText(const Element& text) {
    return {text.GetInt(kLocaleId), text.GetValue()};
}

LocalizedTexts ReadUpdateNames_1_0(const std::optional<Element>& list) {
    return ReadEntries(list, "update_name", "`anonymous-namespace'::ReadUpdateNames_1_0", ReadLocalizedText);
}

LocalizedTexts ReadUrl_1_0(const std::optional<Element>& list, const char* item) {
    return ReadEntries(list, item, "`anonymous-namespace'::ReadUrl_1_0", ReadLocalizedText);
}

LocalizedTexts ReadDescriptions_1_0(const std::optional<Element>& list) {
    return ReadEntries(list, "description", "`anonymous-namespace'::ReadDescriptions_1_0", ReadLocalizedText);
}

tuva::vector_t<EulaReference> ReadAgreements_1_0(const std::optional<Element>& list) {
    return ReadEntries(list, "eula", "`anonymous-namespace'::ReadAgreements_1_0", [](const Element& eula) {
        return EulaReference{eula.GetGuid(kGuid), eula.GetInt(kLocaleId), eula.GetValue()};
    });
}

tuva::vector_t<ZephAgreement> ReadZephAgreements_1_0(const std::optional<Element>& list) {
    return ReadEntries(
        list, "zeph_agreement", "`anonymous-namespace'::ReadZephAgreements_1_0", [](const Element& entry) {
            return ZephAgreement{entry.GetGuidList(kGuid), entry.GetInt(kLocaleId), entry.GetValue()};
        });
}

tuva::vector_t<AdditionalPatch> ReadAdditionalPatches_1_0(const std::optional<Element>& list) {
    return ReadEntries(list, "patch", "`anonymous-namespace'::ReadAdditionalPatches_1_0",
                       [](const Element& patch) {
                           return AdditionalPatch{patch.GetString(kFilename), patch.GetGuid(kGuid),
                                                  patch.GetString("<xmlattr>.installer_params")};
                       });
}

// Returns the name for all languages or, if there is none, one name per language.
LocalizedTexts ReadNames(const Element& patch) {
    const tuva::string16_t name = patch.GetString("update_name");
    if (name.empty()) return ReadUpdateNames_1_0(patch.Find("update_name_list"));
    LocalizedTexts names;
    names.push_back({0, name});
    return names;
}

tuva::vector_t<tuva::Guid> ReadProducts(const Element& patch) {
    const auto list = patch.Find("product_list");
    if (!list) {
        MANIFEST_TRACE(patch.tracer(), 500, kReadManifest) << "There is no products for this patch!";
        return {};
    }
    tuva::vector_t<tuva::Guid> products;
    list->ForEach("product", kReadManifest, UnknownNode::Both, [&](const Element& product) {
        products.push_back(ReadStrictGuid(product));
        MANIFEST_TRACE(patch.tracer(), 700, kReadManifest)
            << "Patch for product with GUID: " << tuva::FormatGuidBraced(products.back());
    });
    return products;
}

UpdaterFilter ReadFilter(const Element& filter) {
    return {filter.GetString("<xmlattr>.filters"), filter.GetString("<xmlattr>.index"),
            filter.GetString("<xmlattr>.section"), filter.GetString("<xmlattr>.paramFilters"),
            filter.GetString("<xmlattr>.paramIndex")};
}

// Legacy modes without a filter of their own use the current filter.
UpdaterFilter ReadFilter(const Element& parent, const char* legacy, const UpdaterFilter& current) {
    const auto filter = parent.Find(legacy);
    return filter ? ReadFilter(*filter) : current;
}

BasesFilterSet ReadBasesFilters(const Element& settings, const char* name) {
    BasesFilterSet out;
    const auto filters = settings.Find(name);
    if (!filters) return out;
    out.update = ReadFilter(filters->Get("update"));
    out.selfupdate = ReadFilter(filters->Get("selfupdate"));
    out.update_legacy_qand = ReadFilter(*filters, "update_legacy_qand", out.update);
    out.selfupdate_legacy_qand = ReadFilter(*filters, "selfupdate_legacy_qand", out.selfupdate);
    return out;
}

BasesRetranslationSettings ReadBasesRetranslationSettings_1_0(const Element& patch) {
    const auto found = patch.Find("bases_retranslation_settings");
    if (!found) {
        MANIFEST_TRACE(patch.tracer(), 700, "`anonymous-namespace'::ReadBasesRetranslationSettings_1_0")
            << "Bases retranslation settings are not defined";
        return {};
    }
    const Element& settings = *found;
    BasesRetranslationSettings out;
    out.enabled = settings.GetBool("<xmlattr>.enabled", true);
    out.update_cleaner = settings.GetBool("<xmlattr>.updateCleaner", false);
    out.filename = settings.GetString(kFilename);
    if (out.enabled) {
        out.light = ReadBasesFilters(settings, "light");
        out.full = ReadBasesFilters(settings, "full");
        out.gorve = ReadBasesFilters(settings, "gorve");
        out.plint = ReadBasesFilters(settings, "plint");
    }
    if (out.update_cleaner) {
        const Element cleaner = settings.Get("cleaner");
        out.cleaner.update = ReadFilter(cleaner.Get("update"));
        out.cleaner.update_legacy_qand = ReadFilter(cleaner, "update_legacy_qand", out.cleaner.update);
    }
    return out;
}

SecurityCenterInfo ReadSecurityCenterInfo(const Element& info) {
    return {.updated_policy_version = info.GetString("updated_policy_version"),
            .updated_product_name_internal = info.GetString("updated_product_name_internal"),
            .updated_product_version = info.GetString("updated_product_version"),
            .plugin_version = info.GetString("plugin_version"),
            .web_plugin_version = info.GetString("web_plugin_version"),
            .plugin_download_urls = ReadUrl_1_0(info.Find("plugin_download_url_list"), "plugin_download_url"),
            .min_qand_version = info.GetString("min_qand_version")};
}

AdditionalInfo ReadAdditionalInfo(const Element& info) {
    return {.application_id = ReadIntegerElement(info, "application_id", "application ID"),
            .distributive_download_url =
                ReadStringElement(info, "distributive_download_url", "distributive download URL"),
            .show_message_in_days = ReadIntegerElement(info, "show_message_in_days", "show message in days"),
            .show_message_delay_in_days =
                ReadIntegerElement(info, "show_message_delay_in_days", "show message delay in days"),
            .skip_eula_acceptance =
                ReadBooleanElement(info, "skip_eula_acceptance", false, "skip eula acceptance"),
            .use_ziva_settings_from_installed_version =
                ReadBooleanElement(info, "use_ziva_settings_from_installed_version", true,
                                   "use ZIVA settings from installed version")};
}

PatchFamily ReadFamily(const Element& patch) {
    PatchFamily family;
    const auto text = patch.Find("<xmlattr>.family");
    // Accept patches of unknown families.
    if (text && !text->text().empty())
        std::ignore = tuva::Guarded(patch.tracer(), [&] { family = ParsePatchFamily(text->text()); });
    return family;
}

PatchMetadata ReadPatch(const Element& patch) {
    tuva::ITracer* const tracer = patch.tracer();
    PatchMetadata out;
    out.filename = ReadStrictText(patch, kFilename);
    out.guid = ReadStrictGuid(patch);
    MANIFEST_TRACE(tracer, 700, kReadManifest)
        << "New path with name '" << out.filename << "' and GUID: " << tuva::FormatGuidBraced(out.guid);
    out.products = ReadProducts(patch);

    out.revoked = patch.GetBool("revoked", false);
    out.critical = patch.GetBool("critical", false);
    out.ignore_installation_constraints = patch.GetBool("ignore_installation_constraints", false);
    out.disable_reboot_notification = patch.GetBool("disable_reboot_notification", false);
    out.release_time = patch.GetDateTime("release_time");
    out.uninstallable = patch.GetBool("uninstallable", true);
    const auto type = patch.Find("<xmlattr>.type");
    out.type = type ? PatchTypeFromName(type->text()) : PatchType::MinorUpdate;
    out.installer_params = ReadStrictText(patch, "installer_params");
    out.update_names = ReadNames(patch);
    if (const auto properties = patch.Find("major_update_properties"))
        out.major_update_properties = {properties->GetGuid("<xmlattr>.product_code"),
                                       ReadAdditionalPatches_1_0(properties->Find("additional_patches"))};
    out.dot_net_framework = {patch.GetInt("dot_net_framework.<xmlattr>.version"),
                             patch.GetString("dot_net_framework.<xmlattr>.filename")};

    out.description_urls = ReadUrl_1_0(patch.Find("description_urls"), "info_url");
    out.descriptions = ReadDescriptions_1_0(patch.Find("description_list"));
    out.zeph_agreements = ReadZephAgreements_1_0(patch.Find("zeph_agreements"));
    out.eulas = ReadAgreements_1_0(patch.Find("eulas"));
    out.family = ReadFamily(patch);

    out.bases_retranslation_settings = ReadBasesRetranslationSettings_1_0(patch);
    if (const auto rules = patch.Find("filter_rules")) {
        out.targeting_rules = ReadTargetingRules_1_0(*rules);
    } else {
        MANIFEST_TRACE(tracer, 700, kReadManifest) << "There is no targeting rules for this patch";
    }
    if (const auto info = patch.Find("security_center_info"))
        out.security_center_info = ReadSecurityCenterInfo(*info);
    if (const auto info = patch.Find("additional_info")) out.additional_info = ReadAdditionalInfo(*info);
    return out;
}

void ReadManifest_1_0(const Element& list, PatchMetadataList& patches) {
    list.ForEach("patch", kReadManifest, UnknownNode::Both, [&](const Element& patch) {
        patches.push_back(ReadPatch(patch));
        TracePatchMetadata(patch.tracer(), patches.back());
    });
}

// Throws if the manifest is too large or can't be read completely. The tracer may be null.
std::string ReadText(tuva::IIO& io, tuva::ITracer* tracer) {
    const auto trace = [&](const char* name, const auto& value) {
        MANIFEST_TRACE(tracer, 700, kFromIo) << name << " = " << value;
    };
    std::uint64_t size = 0;
    tuva::Check(io.GetSize(size));
    trace("Size of IO", size);
    if (size > kLargestManifest) throw tuva::CheckResultFailedException(tuva::eFileIsTooBig);

    std::string text(size, '\0');
    std::uint32_t read = 0;
    tuva::Check(io.Read(text.data(), static_cast<std::uint32_t>(size), read));
    tuva::Check(read == size);
    trace("sizeOfBlock", size);
    trace("bytesRead", read);
    trace("bytesReadTotal", read);
    trace("data.size()", text.size());
    trace("data", text);
    return text;
}

class MetadataProviderImpl final : public tuva::Implements<IMetadataProvider> {
public:
    explicit MetadataProviderImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "patch_metadata")) {}

    result_t GetMetadata(std::u16string_view path, PatchMetadataList& patches) override {
        using namespace tuva::filesystem;
        MANIFEST_TRACE(tracer(), 700, kGetMetadata) << "Read metadata from the file: " << path;
        patches.clear();
        return tuva::Guarded(tracer(), [&] {
            tuva::InterfacePtr<tuva::IIO> file;
            if (Failed(File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file))) {
                MANIFEST_TRACE(tracer(), 300, kGetMetadata) << "Can't create input stream for file: " << path;
                return tuva::sFalse;
            }
            const tuva::string8_t source = ": " + tuva::text::Utf16ToUtf8(path);
            GetMetadataFromPtree(Parse(ReadText(*file, nullptr), kGetMetadata, source), patches);
            return tuva::sOk;
        });
    }

    result_t GetMetadataFromTuvaIo(tuva::IIO* io, PatchMetadataList& patches) override {
        MANIFEST_TRACE(tracer(), 700, kFromIo) << "Read metadata from TUVA IO interface";
        patches.clear();
        if (!io) return tuva::eInvalidArgument;
        return tuva::Guarded(tracer(), [&] {
            GetMetadataFromPtree(Parse(ReadText(*io, tracer()), kFromIo, " from TUVA IO interface"), patches);
        });
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    boost::property_tree::ptree Parse(const std::string& text, const char* function,
                                      std::string_view source) const {
        try {
            return tuva::ReadXml(text);
        } catch (const boost::property_tree::ptree_error& error) {
            MANIFEST_TRACE(tracer(), 300, function) << "Can't parse a property tree" << source;
            MANIFEST_TRACE(tracer(), 300, function) << error.what();
            throw;
        }
    }

    void GetMetadataFromPtree(const boost::property_tree::ptree& tree, PatchMetadataList& patches) const {
        const Element document(tracer(), tree);
        const tuva::string16_t version = document.GetString("update_metadata.<xmlattr>.version");
        if (version != u"1.0") {
            const tuva::string16_t problem = u"Unknown manifest version: " + version;
            MANIFEST_TRACE(tracer(), 300, kFromPtree) << problem;
            throw tuva::CheckFailedException() << problem;
        }
        try {
            ReadManifest_1_0(document.Get("update_metadata.patch_list"), patches);
        } catch (const boost::property_tree::ptree_error& error) {
            MANIFEST_TRACE(tracer(), 300, kFromPtree) << "Manifest read error: " << error.what();
            throw;
        }
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

tuva::InterfacePtr<IMetadataProvider> CreateMetadataProvider(tuva::IServiceLocator& locator) {
    return tuva::Make<MetadataProviderImpl>(locator);
}

}  // namespace patch_metadata
