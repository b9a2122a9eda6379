/*
 * Opens JSON text from a stream as a storage, or starts an empty one. Both methods clear the
 * output first, so an early error leaves no old storage behind, and give a Document its tree, a
 * formatter and a writer for the same stream.
 */
#include "host/documents.h"

#include "document.h"
#include "tuva/exception.h"

namespace host {

using namespace tuva;

namespace {

Document::Write WriteTo(IIO* io) {
    return [target = InterfacePtr<IIO>(io)](std::string_view content) { return WriteAll(*target, content); };
}

Document::Form Json(bool pretty) {
    return [pretty](const Node& root) { return ToJson(root, pretty); };
}

}  // namespace

result_t JsonStorageFactory::OpenJsonStorage(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) {
    storage.reset();
    if (!io) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        string8_t text;
        Check(ReadAll(*io, text));
        // Without a writer the document has no way back to the stream, which is how read-only
        // opening works.
        storage = OpenStorage(std::make_shared<Document>(FromJson(text), Document::Kind::Text, Json(false),
                                                         readOnly ? nullptr : WriteTo(io)));
    });
}

result_t JsonStorageFactory::CreateJsonStorage(IIO* io, bool pretty, InterfacePtr<IStorage>& storage) {
    storage.reset();
    if (!io) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        storage = OpenStorage(std::make_shared<Document>(std::make_shared<Node>(), Document::Kind::Text,
                                                         Json(pretty), WriteTo(io)));
    });
}

}  // namespace host
