/*
 * Writes an XML file with one node for each recorded answer to an agreement. The document is built
 * in memory first: WriteUpgradeCfg creates the root, AppendUpgradeCfgContent adds the answers, and
 * ToStorage fills each node. Only a complete document is converted to UTF-8 and written, so an
 * error while collecting leaves an existing file as it was.
 */
#include "upgrade_cfg.h"

#include "bl/agreements/agreements_path.h"
#include "tuva/host/storage.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/protected_folder.h"

namespace bl::product_update {

using namespace tuva;
using agreements::AgreementFilter;
using agreements::IAgreementsPathProvider;
using licensing::agreements::AgreementAcceptanceFact;
using licensing::agreements::IAgreementsManager;

namespace {

// Stops at the first value that can't be set. The caller then gives up the whole document, so a
// partly filled node never gets into the file.
result_t ToStorage(const AgreementAcceptanceFact& fact, const string16_t& path, ITracer* tracer,
                   IStorage& node) {
    // These names are the format that the reader of the file relies on. A refusal is written too,
    // with a false "isaccepted", although the parent node is called "AcceptedAgreements".
    const std::pair<const char*, variant_t> values[] = {{"id", fact.agreementId},
                                                        {"version", fact.version},
                                                        {"isaccepted", fact.accepted},
                                                        {"time", fact.modificationTime},
                                                        {"path", path}};
    for (const auto& [name, value] : values)
        if (const result_t result = TUVA_TRY(tracer, node.SetValue(name, value)); Failed(result))
            return result;
    return sOk;
}

// Without any answers the result is an empty "AcceptedAgreements" node, which isn't an error.
result_t AppendUpgradeCfgContent(IServiceLocator& locator, ITracer* tracer, IStorage& root) {
    InterfacePtr<IStorage> accepted, agreement;
    result_t result = TUVA_TRY(tracer, root.AppendNode("AcceptedAgreements", accepted));
    if (Failed(result)) return result;
    InterfacePtr<IAgreementsManager> manager;
    result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, manager));
    if (Failed(result)) return result;
    vector_t<AgreementAcceptanceFact> facts;
    result = TUVA_TRY(tracer, manager->GetAllAcceptanceFacts(facts));
    if (Failed(result)) return result;
    InterfacePtr<IAgreementsPathProvider> paths;
    result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, paths));
    if (Failed(result)) return result;

    for (const AgreementAcceptanceFact& fact : facts) {
        string16_t path;  // stays empty if the agreement has no text
        // A missing path doesn't stop the export, because the answer matters even without the
        // text.
        std::ignore = paths->GetPath({AgreementFilter::ByIdAndVersion, fact.agreementId, fact.version}, path);
        result = TUVA_TRY(tracer, accepted->AppendNode("Agreement", agreement));
        if (Succeeded(result)) result = ToStorage(fact, path, tracer, *agreement);
        if (Failed(result)) return result;
    }
    return sOk;
}

}  // namespace

result_t WriteUpgradeCfg(IServiceLocator& locator, ITracer* tracer, const string16_t& path) {
    // Both the input and the output: the storage starts from this text and replaces it on Flush.
    // The text must therefore outlive the document and may be read only after Flush.
    string16_t text = u"<?xml version=\"1.0\"?><UpgradeConfig/>";
    InterfacePtr<IXmlStorageFactory> documents;
    result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, documents));
    if (Failed(result)) return result;
    InterfacePtr<IStorage> document;
    result = TUVA_TRY(tracer, documents->CreateXmlStorageFromString(text, false, document));
    if (Failed(result)) return result;
    result = AppendUpgradeCfgContent(locator, tracer, *document);
    if (Succeeded(result)) result = TUVA_TRY(tracer, document->Flush());
    if (Failed(result)) return result;

    // The declaration above names no encoding, for which XML assumes UTF-8.
    const string8_t bytes = text::Utf16ToUtf8(text);
    InterfacePtr<IIO> file;
    using namespace filesystem;
    // Held until the function returns, so that it covers both opening and writing the file.
    const windows::Handle folder = HoldProtectedFolderOf(path);
    // Discards the old content, so it has to come after everything that can fail while the
    // document is built. Others may read the file meanwhile, but not write to it.
    result = TUVA_TRY(tracer, File::Open(path, kWrite | kShareRead, Disposition::CreateAlways, file));
    if (Failed(result)) return result;
    std::uint32_t written = 0;
    result = TUVA_TRY(tracer, file->Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), written));
    // A write that reports success must have taken all the bytes, because a shortened document
    // would be invalid XML.
    Check(Failed(result) || written == bytes.size());
    return result;
}

}  // namespace bl::product_update
