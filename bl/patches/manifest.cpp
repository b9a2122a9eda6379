#include "manifest.h"

#include <boost/property_tree/ptree.hpp>

#include "tuva/file.h"
#include "tuva/service_locator.h"
#include "tuva/text.h"
#include "tuva/xml.h"

namespace patch_metadata {
namespace {

using tuva::result_t;

constexpr std::size_t kLargestManifest = 16 << 20;

constexpr char kGuid[] = "<xmlattr>.guid";
constexpr char kFilename[] = "<xmlattr>.filename";
constexpr char kLocaleId[] = "<xmlattr>.locale_id";

tuva::Guid ReadStrictGuid(const Element& element) {
    return tuva::GuidFromString(element.Get(kGuid).text());
}

// For what is run: a damaged text must not pass for an empty one.
tuva::string16_t ReadStrictText(const Element& parent, const char* path) {
    const auto element = parent.Find(path);
    return element ? element->GetValue() : tuva::string16_t();
}

LocalizedTexts ReadTexts(const Element& parent, const char* list, const char* item) {
    LocalizedTexts texts;
    for (const Element& text : parent.GetItems(list, item))
        texts.push_back({text.GetInt(kLocaleId), text.GetValue()});
    return texts;
}

// One name for all languages, or else one for each.
LocalizedTexts ReadNames(const Element& patch) {
    const tuva::string16_t name = patch.GetString("update_name");
    if (name.empty()) return ReadTexts(patch, "update_name_list", "update_name");
    LocalizedTexts names;
    names.push_back({0, name});
    return names;
}

MajorUpdateProperties ReadMajorUpdate(const Element& properties) {
    MajorUpdateProperties out{.product_code = properties.GetGuid("<xmlattr>.product_code"),
                              .additional_patches = {}};
    for (const Element& patch : properties.GetItems("additional_patches", "patch"))
        out.additional_patches.push_back({patch.GetString(kFilename), patch.GetGuid(kGuid),
                                          patch.GetString("<xmlattr>.installer_params")});
    return out;
}

UpdaterFilter ReadFilter(const Element& filter) {
    return {filter.GetString("<xmlattr>.filters"), filter.GetString("<xmlattr>.index"),
            filter.GetString("<xmlattr>.section"), filter.GetString("<xmlattr>.paramFilters"),
            filter.GetString("<xmlattr>.paramIndex")};
}

// Without filters of their own, older modes take those of the others.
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

BasesRetranslationSettings ReadBasesRetranslation(const Element& settings) {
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
            .plugin_download_urls = ReadTexts(info, "plugin_download_url_list", "plugin_download_url"),
            .min_qand_version = info.GetString("min_qand_version")};
}

AdditionalInfo ReadAdditionalInfo(const Element& info) {
    return {
        .application_id = info.ReadInteger("application_id", "application ID"),
        .distributive_download_url =
            info.ReadString("distributive_download_url", "distributive download URL"),
        .show_message_in_days = info.ReadInteger("show_message_in_days", "show message in days"),
        .show_message_delay_in_days =
            info.ReadInteger("show_message_delay_in_days", "show message delay in days"),
        .skip_eula_acceptance = info.ReadBoolean("skip_eula_acceptance", false, "skip eula acceptance"),
        .use_ziva_settings_from_installed_version = info.ReadBoolean(
            "use_ziva_settings_from_installed_version", true, "use ZIVA settings from installed version")};
}

PatchFamily ReadFamily(const Element& patch) {
    PatchFamily family;
    const auto text = patch.Find("<xmlattr>.family");
    // A family that this version doesn't know is no reason to refuse the patch.
    if (text && !text->text().empty())
        std::ignore = tuva::Guarded(patch.tracer(), [&] { family = ParsePatchFamily(text->text()); });
    return family;
}

PatchMetadata ReadPatch(const Element& patch) {
    tuva::ITracer* const tracer = patch.tracer();
    PatchMetadata out;
    out.filename = ReadStrictText(patch, kFilename);
    out.guid = ReadStrictGuid(patch);
    TUVA_TRACE(tracer, 700) << "New path with name '" << out.filename << "' and GUID: {"
                            << tuva::FormatGuid(out.guid) << "}";
    if (!patch.Find("product_list")) {
        TUVA_TRACE(tracer, 500) << "There is no products for this patch!";
    }
    for (const Element& product : patch.GetItems("product_list", "product")) {
        out.products.push_back(ReadStrictGuid(product));
        TUVA_TRACE(tracer, 700) << "Patch for product with GUID: {" << tuva::FormatGuid(out.products.back())
                                << "}";
    }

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
        out.major_update_properties = ReadMajorUpdate(*properties);
    out.dot_net_framework = {patch.GetInt("dot_net_framework.<xmlattr>.version"),
                             patch.GetString("dot_net_framework.<xmlattr>.filename")};

    out.description_urls = ReadTexts(patch, "description_urls", "info_url");
    out.descriptions = ReadTexts(patch, "description_list", "description");
    for (const Element& agreement : patch.GetItems("zeph_agreements", "zeph_agreement"))
        out.zeph_agreements.push_back(
            {agreement.GetGuidList(kGuid), agreement.GetInt(kLocaleId), agreement.GetValue()});
    for (const Element& eula : patch.GetItems("eulas", "eula"))
        out.eulas.push_back({eula.GetGuid(kGuid), eula.GetInt(kLocaleId), eula.GetValue()});
    out.family = ReadFamily(patch);

    if (const auto settings = patch.Find("bases_retranslation_settings")) {
        out.bases_retranslation_settings = ReadBasesRetranslation(*settings);
    } else {
        TUVA_TRACE(tracer, 700) << "Bases retranslation settings are not defined";
    }
    if (const auto rules = patch.Find("filter_rules")) {
        out.targeting_rules = ReadTargetingRules(*rules);
    } else {
        TUVA_TRACE(tracer, 700) << "There is no targeting rules for this patch";
    }
    if (const auto info = patch.Find("security_center_info"))
        out.security_center_info = ReadSecurityCenterInfo(*info);
    if (const auto info = patch.Find("additional_info")) out.additional_info = ReadAdditionalInfo(*info);
    return out;
}

class MetadataProviderImpl final : public tuva::Implements<IMetadataProvider> {
public:
    explicit MetadataProviderImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "patch_metadata")) {}

    result_t GetMetadata(std::u16string_view path, PatchMetadataList& patches) override {
        using namespace tuva::filesystem;
        TUVA_TRACE(tracer_.get(), 700) << "Read metadata from the file: " << path;
        patches.clear();
        tuva::InterfacePtr<tuva::IIO> file;
        if (Failed(File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file))) {
            TUVA_TRACE(tracer_.get(), 300) << "Can't create input stream for file: " << path;
            return tuva::sFalse;
        }
        return Read(*file, ": " + tuva::text::Utf16ToUtf8(path), patches);
    }

    result_t GetMetadataFromTuvaIo(tuva::IIO* io, PatchMetadataList& patches) override {
        TUVA_TRACE(tracer_.get(), 700) << "Read metadata from TUVA IO interface";
        patches.clear();
        return io ? Read(*io, " from TUVA IO interface", patches) : tuva::eInvalidArgument;
    }

private:
    result_t Read(tuva::IIO& io, std::string_view source, PatchMetadataList& patches) const {
        return tuva::Guarded(tracer_.get(), [&] {
            const boost::property_tree::ptree tree = Parse(ReadText(io), source);
            try {
                ReadManifest(Element(tree, tracer_.get()), patches);
            } catch (const boost::property_tree::ptree_error& error) {
                TUVA_TRACE(tracer_.get(), 300) << "Manifest read error: " << error.what();
                throw;
            }
        });
    }

    // A part of a manifest might be a whole one with fewer rules, so less than its size is a failure.
    std::string ReadText(tuva::IIO& io) const {
        std::uint64_t size = 0;
        tuva::Check(io.GetSize(size));
        TUVA_TRACE(tracer_.get(), 700) << "Size of IO = " << size;
        if (size > kLargestManifest) throw tuva::CheckResultFailedException(tuva::eFileIsTooBig);
        std::string text(size, '\0');
        std::uint32_t read = 0;
        tuva::Check(io.Read(text.data(), static_cast<std::uint32_t>(size), read));
        TUVA_TRACE(tracer_.get(), 700) << "bytesRead = " << read;
        tuva::Check(read == size);
        TUVA_TRACE(tracer_.get(), 700) << "data = " << text;
        return text;
    }

    boost::property_tree::ptree Parse(const std::string& text, std::string_view source) const {
        try {
            return tuva::ReadXml(text);
        } catch (const boost::property_tree::ptree_error&) {
            TUVA_TRACE(tracer_.get(), 300) << "Can't parse a property tree" << source;
            throw;
        }
    }

    static void ReadManifest(const Element& document, PatchMetadataList& patches) {
        const tuva::string16_t version = document.GetString("update_metadata.<xmlattr>.version");
        if (version != u"1.0") throw tuva::CheckFailedException() << "Unknown manifest version: " << version;
        constexpr char kList[] = "update_metadata.patch_list";
        document.Get(kList);  // it may be empty, but not missing
        for (const Element& patch : document.GetItems(kList, "patch")) {
            patches.push_back(ReadPatch(patch));
            TracePatchMetadata(patch.tracer(), patches.back());
        }
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

tuva::InterfacePtr<IMetadataProvider> CreateMetadataProvider(tuva::IServiceLocator& locator) {
    return tuva::Make<MetadataProviderImpl>(locator);
}

}  // namespace patch_metadata
