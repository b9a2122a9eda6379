#include "host/framework/documents.h"

#include "document.h"
#include "host/framework/files.h"
#include "host/framework/packed_io.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

Document::Write WriteTo(IIO* io) {
    return [target = InterfacePtr<IIO>(io)](std::string_view content) { return WriteAll(*target, content); };
}

Document::Form Json(bool pretty) {
    return [pretty](const Node& root) { return ToJson(root, pretty); };
}

// Empty text creates a new document.
void OpenXml(std::string_view text, Document::Write write, InterfacePtr<IStorage>& storage) {
    const Tree root = FromXml(text.empty() ? "<root/>" : text);
    storage = OpenStorage(std::make_shared<Document>(root, Document::Kind::Xml, ToXml, std::move(write)));
}

}  // namespace

result_t JsonStorageFactory::OpenJsonStorage(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) {
    storage.reset();
    if (!io) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        string8_t text;
        Check(ReadAll(*io, text));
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

result_t XmlStorageFactory::CreateXmlStorageFromIO(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) {
    storage.reset();
    if (!io) return eInvalidArgument;
    return Guarded(nullptr, [&] {
        string8_t text;
        Check(ReadAll(*io, text));
        OpenXml(text, readOnly ? nullptr : WriteTo(io), storage);
    });
}

result_t XmlStorageFactory::CreateXmlStorageFromFile(std::u16string_view path, bool readOnly,
                                                     InterfacePtr<IStorage>& storage) {
    storage.reset();
    return Guarded(nullptr, [&] {
        string8_t text;
        const result_t loaded = LoadFile(string16_t(path), text);
        if (readOnly || loaded != eFileNotFound) Check(loaded);
        const auto write = [path = string16_t(path)](std::string_view content) {
            return SaveFile(path, content);
        };
        OpenXml(text, readOnly ? Document::Write() : write, storage);
    });
}

result_t XmlStorageFactory::CreateXmlStorageFromString(string16_t& text, bool readOnly,
                                                       InterfacePtr<IStorage>& storage) {
    storage.reset();
    return Guarded(nullptr, [&] {
        const auto write = [&text](std::string_view content) { return text::Utf8ToUtf16(content, text); };
        OpenXml(text::Utf16ToUtf8(text), readOnly ? Document::Write() : write, storage);
    });
}

result_t UpdatableSettingsSource::GetSettings(InterfacePtr<IStorage>& settings) {
    settings.reset();
    return Guarded(nullptr, [&] {
        const auto root = std::make_shared<Node>();
        string8_t text = "<Settings/>";
        InterfacePtr<IIO> file;
        if (const result_t opened = Make<PackedIOFactory>()->OpenPackedFile(path_, file);
            !IsMissing(opened)) {
            Check(opened);
            Check(ReadAll(*file, text));
        }
        root->nodes.push_back(FromXml(text));
        settings = OpenStorage(std::make_shared<Document>(root, Document::Kind::Xml, nullptr, nullptr));
    });
}

}  // namespace host
