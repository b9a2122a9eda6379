#include "com_object.h"
#include "kernel.h"
#include "winapi/machine/shell.h"
#include "winapi/shell.h"

namespace winapi {
namespace {

// The target follows, then the description, which may have several lines.
constexpr std::string_view kHead = "[Shortcut]\n";

class ShellLink;

// The second interface of a link. Both share one reference count.
class LinkFile final : public IPersistFile {
public:
    explicit LinkFile(ShellLink& link) : link_(link) {}
    HRESULT QueryInterface(const GUID& iid, void** object) override;
    ULONG AddRef() override;
    ULONG Release() override;
    HRESULT Load(const WCHAR* path, DWORD mode) override;
    HRESULT Save(const WCHAR* path, BOOL remember) override;

private:
    ShellLink& link_;
};

class ShellLink final : public ComObject<IShellLinkW> {
public:
    HRESULT QueryInterface(const GUID& iid, void** object) override {
        if (iid != IPersistFile::kIid) return ComObject::QueryInterface(iid, object);
        AddRef();
        *object = static_cast<IPersistFile*>(&file_);
        return S_OK;
    }
    HRESULT GetPath(WCHAR* path, int size, void*, DWORD) override {
        if (const DWORD error = Enter("IShellLinkW::GetPath")) return ToHresult(error);
        if (shortcut.target.size() >= static_cast<std::size_t>(size)) return E_INSUFFICIENT_BUFFER;
        CopyText(shortcut.target, path, static_cast<std::size_t>(size));
        return S_OK;
    }
    HRESULT SetDescription(const WCHAR* description) override {
        shortcut.description = description;
        return S_OK;
    }
    HRESULT SetPath(const WCHAR* path) override {
        shortcut.target = path;
        return S_OK;
    }

    Shortcut shortcut;

private:
    LinkFile file_{*this};
};

HRESULT LinkFile::QueryInterface(const GUID& iid, void** object) {
    return link_.QueryInterface(iid, object);
}
ULONG LinkFile::AddRef() {
    return link_.AddRef();
}
ULONG LinkFile::Release() {
    return link_.Release();
}

HRESULT LinkFile::Load(const WCHAR* path, DWORD) {
    if (const DWORD error = Enter("IPersistFile::Load", path)) return ToHresult(error);
    const Files& files = Parts().files;
    if (!files.Exists(path)) return ToHresult(ERROR_FILE_NOT_FOUND);
    std::optional<Shortcut> shortcut;
    if (const DWORD error = DiskError([&] { shortcut = ReadShortcut(files, path); })) return ToHresult(error);
    if (!shortcut) return E_FAIL;
    link_.shortcut = std::move(*shortcut);
    return S_OK;
}

HRESULT LinkFile::Save(const WCHAR* path, BOOL) {
    if (const DWORD error = Enter("IPersistFile::Save", path)) return ToHresult(error);
    const DWORD error = DiskError([&] { WriteShortcut(Parts().files, path, link_.shortcut); });
    return error ? ToHresult(error) : S_OK;
}

}  // namespace

void WriteShortcut(Files& files, std::u16string_view path, const Shortcut& shortcut) {
    files.Write(path, std::string(kHead) + ToUtf8(shortcut.target) + "\n" + ToUtf8(shortcut.description));
}

std::optional<Shortcut> ReadShortcut(const Files& files, std::u16string_view path) {
    const std::string text = files.Read(path);
    const std::size_t end = text.find('\n', kHead.size());
    if (!text.starts_with(kHead) || end == text.npos) return std::nullopt;
    return Shortcut{ToUtf16(text.substr(kHead.size(), end - kHead.size())), ToUtf16(text.substr(end + 1))};
}

IUnknown* MakeShellLink() {
    return new ShellLink;
}

}  // namespace winapi
