#include "host/updater/publisher.h"

#include <istream>

#include "host/framework/data_protector.h"
#include "host/framework/files.h"
#include "host/framework/store.h"
#include "host/process/host.h"
#include "host/process/require.h"
#include "host/updater/signatures.h"
#include "openssl.h"
#include "ostrel/records/updater.h"
#include "pieces.h"
#include "source.h"
#include "tuva/base64.h"
#include "tuva/datetime_text.h"
#include "tuva/host/service_settings.h"
#include "tuva/letter_case.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"

namespace host::updater {
namespace {

using tuva::Check;
using tuva::string16_t;

constexpr char16_t kKeyStore[] = u"C:\\Publisher\\key.dat";
constexpr char kPublisherName[] = "Norvane Lab";

// The result is valid until the next write to `memory`.
std::string_view ContentOf(BIO& memory) {
    char* bytes = nullptr;
    const long size = BIO_get_mem_data(&memory, &bytes);
    return {bytes, static_cast<std::size_t>(size)};
}

std::span<const std::uint8_t> AsBytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Returns null if there is no key yet.
Owned<EVP_PKEY> LoadKey() {
    std::string block;
    Require(LoadStore(kKeyStore, [&](std::string_view stored) { return block = stored, true; }),
            "the publisher's key can't be read");
    if (block.empty()) return nullptr;
    const auto text = tuva::Unprotect(*tuva::Make<DataProtector>(), AsBytes(block));
    const tuva::SecureVector<char> pem(text.view().begin(), text.view().end());
    return Own(PEM_read_bio_PrivateKey(Reading({pem.data(), pem.size()}).get(), nullptr, nullptr, nullptr));
}

Owned<EVP_PKEY> MakeKey() {
    auto key = Own(EVP_EC_gen("P-256"));
    const auto memory = Own(BIO_new(BIO_s_secmem()));
    Check(PEM_write_bio_PrivateKey(memory.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) == 1);
    const std::string_view pem = ContentOf(*memory);
    const tuva::SecureVector<char16_t> text(pem.begin(), pem.end());
    const auto block = tuva::Protect(*tuva::Make<DataProtector>(), {text.data(), text.size()});
    Require(SaveStore(kKeyStore, {reinterpret_cast<const char*>(block.data()), block.size()}),
            "the publisher's key can't be saved");
    return key;
}

Owned<X509> InstallCertificate(EVP_PKEY& key) {
    auto certificate = Own(X509_new());
    X509* const made = certificate.get();
    X509_NAME* const name = X509_get_subject_name(made);
    const auto pem = Own(BIO_new(BIO_s_mem()));
    Check(X509_set_version(made, X509_VERSION_3) &&
          ASN1_INTEGER_set_uint64(X509_get_serialNumber(made), tuva::DateTime::Now().ticks()) &&
          ASN1_TIME_set(X509_getm_notBefore(made), tuva::DateTime::Now().ToEpochSeconds()) &&
          ASN1_TIME_set_string(X509_getm_notAfter(made), "99991231235959Z") &&
          X509_NAME_add_entry_by_NID(name, NID_commonName, MBSTRING_UTF8, AsBytes(kPublisherName).data(), -1,
                                     -1, 0) &&
          X509_set_issuer_name(made, name) && X509_set_pubkey(made, &key) &&
          X509_sign(made, &key, EVP_sha256()) && PEM_write_bio_X509(pem.get(), made));
    Require(SaveFile(kPublisherCertificate, ContentOf(*pem)), "the publisher's certificate can't be saved");
    return certificate;
}

// Returns a detached signature, in DER.
std::string Sign(std::string_view content) {
    const ForgetErrorsAtEnd forget;
    Owned<X509> certificate = LoadPublisherCertificate();
    Owned<EVP_PKEY> key = LoadKey();
    if (!certificate) {
        if (!key) key = MakeKey();
        certificate = InstallCertificate(*key);
    }
    Require(key && X509_check_private_key(certificate.get(), key.get()) == 1,
            "publisher.pem in the product's folder belongs to another publisher");
    const auto cms = Own(
        CMS_sign(certificate.get(), key.get(), nullptr, Reading(content).get(), CMS_BINARY | CMS_DETACHED));
    const auto der = Own(BIO_new(BIO_s_mem()));
    Check(i2d_CMS_bio(der.get(), cms.get()) == 1);
    return std::string(ContentOf(*der));
}

UpdateIndex LoadIndex(const string16_t& path) {
    tuva::string8_t text;
    const tuva::result_t loaded = LoadFile(path, text);
    if (IsMissing(loaded)) return {};
    Require(loaded, "the index can't be read");
    return ReadIndex(std::string(text));
}

void Add(UpdateIndex& index, std::u16string_view name, const UpdateFile& file) {
    using tuva::text::EqualsIgnoreCase;
    for (Component& component : index.components)
        std::erase_if(component.files, [&](const UpdateFile& other) {
            return other.folder == file.folder && EqualsIgnoreCase(other.name, file.name);
        });
    auto& all = index.components;
    const auto known =
        std::ranges::find_if(all, [&](auto& other) { return EqualsIgnoreCase(other.name, name); });
    (known == all.end() ? all.emplace_back(string16_t(name)) : *known).files.push_back(file);
}

void Copy(std::istream& content, const string16_t& path, UpdateFile& file) {
    FileWriter copy(path);
    for (std::vector<char> piece(kPieceSize); content.read(piece.data(), kPieceSize).gcount() > 0;)
        copy.Add({piece.data(), static_cast<std::size_t>(content.gcount())});
    Require(content.eof() && !content.bad(), "the file can't be read");
    file.size = copy.size();
    file.sha256 = copy.Finish();
}

}  // namespace

void Publish(std::u16string_view component, UpdateFile file, std::istream& content) {
    const string16_t indexPath = PathWithin(kPublishedFolder, tuva::UpdaterFacadeSettings().indexFile);
    const string16_t copy = PathWithin(kPublishedFolder, u"files/new");
    const tuva::AtScopeEnd tidy([&] { std::ignore = tuva::filesystem::DeleteFile(copy); });
    UpdateIndex index = LoadIndex(indexPath);
    Copy(content, copy, file);
    Add(index, component, file);
    // Never earlier than before, because updaters reject older indexes.
    index.date =
        std::max(DateOf(index), tuva::text::Cast<string16_t>(tuva::FormatDateTime(tuva::DateTime::Now())));
    const std::string text = WriteIndex(index), signature = Sign(text);

    Require(ReplaceFile(copy, PathWithin(kPublishedFolder, LocationOf(file))), "the file can't be saved");
    // Between these two calls, updaters reject the source. The index is saved last, because the next
    // `Publish` starts from it.
    Require(SaveFile(indexPath + kSignatureSuffix, signature), "the signature can't be saved");
    Require(SaveFile(indexPath, text), "the index can't be saved");
}

void UsePublishedFolder(Host& host) {
    ost::ITaskManager& tasks = host.framework->taskManager();
    ost::UpdaterTaskSettings settings;
    Require(ost_tuva::OstrelErrorToTuvaResult(tasks.GetProfileInfo("Updater", settings)),
            "the task's sources can't be read");
    auto& sources = settings.sources;
    sources.erase(std::remove_if(sources.begin(), sources.end(),
                                 [](const auto& other) { return other.address == kPublishedFolder; }),
                  sources.end());
    ost::UpdateSourceRecord folder;
    folder.protocol = ost::UpdateProtocol::Folder;
    folder.address = kPublishedFolder;
    folder.inUse = true;
    sources.insert(sources.begin(), folder);
    Require(ost_tuva::OstrelErrorToTuvaResult(
                tasks.SetProfileInfo("Updater", settings, nullptr, ost::ITaskManager::kStoreNow)),
            "the task's sources can't be saved");
}

std::string SignImage(std::string image) {
    if (!image.ends_with('\n')) image += '\n';
    const tuva::string8_t signature = tuva::text::EncodeBase64(AsBytes(Sign(image)));
    return image.append(kSignatureLine).append(signature).append("\n");
}

}  // namespace host::updater
