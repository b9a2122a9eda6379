#include "bl/crypto/crypto_module.h"

#include <optional>
#include <stdexcept>

#include "tuva/hex.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/library.h"
#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/system.h"

namespace huxwend_common {
namespace {

using tuva::result_t;
using tuva::string16_t;

constexpr char16_t kConfigName[] = u"crypto_ssl.config";
constexpr char16_t kLibraryName[] = u"crypto_ssl_1_1.dll";

// --- Failures -----------------------------------------------------------------------------------------

std::mutex failureMutex;
std::string lastLoaderFailure;

[[noreturn]] void Fail(const std::string& problem) {
    constexpr std::size_t kLongest = 579;
    const std::string text = "CryptoSSL-loader: " + problem;
    {
        std::scoped_lock lock(failureMutex);
        lastLoaderFailure = text.substr(0, kLongest);
    }
    throw std::runtime_error(text);
}

std::string CodeText(result_t result) {
    return std::string(tuva::FormatHex32(Code(result))) + " (" +
           std::string(tuva::GetResultCodeText(result)) + ")";
}

std::string LastErrorText() {
    return "system result code: " + std::to_string(winapi::GetLastError());
}

// Returns UTF-8, or hexadecimal bytes if the path isn't valid UTF-16.
std::string PathText(const string16_t& path) {
    for (tuva::text::Utf16CharConverter characters(path); !characters.AtEnd();) {
        constexpr char32_t kInvalid = 0xFFFD;
        if (characters.Decode() != kInvalid) continue;
        const auto* const bytes = reinterpret_cast<const std::uint8_t*>(path.data());
        return std::string(tuva::ToLowerHexString({bytes, path.size() * sizeof(char16_t)}));
    }
    return std::string(tuva::text::Utf16ToUtf8(path));
}

// --- The library's path -------------------------------------------------------------------------------

// Returns 0 for a plain file, and 1 for a folder or a link.
result_t IsDirectoryOrReparsePoint(std::u16string_view path) {
    std::uint32_t attributes = 0;
    const result_t result = tuva::filesystem::GetFileAttributes(path, attributes);
    if (Failed(result)) return result;
    constexpr auto kOthers = winapi::FILE_ATTRIBUTE_DIRECTORY | winapi::FILE_ATTRIBUTE_REPARSE_POINT;
    return attributes & kOthers ? tuva::sFalse : tuva::sOk;
}

result_t PathBesideModule(std::u16string_view name, string16_t& path) {
    const result_t found = tuva::windows::GetOwnFileName(path);
    if (Failed(found)) return found;
    path = tuva::filesystem::GetParentPath(path);
    tuva::filesystem::PathAppend(path, name);
    return tuva::sOk;
}

// Unlike Windows, fails if a variable is set but empty.
result_t ExpandEnvironmentReferences(std::u16string_view text, string16_t& expanded) {
    for (;;) {
        const std::size_t begin = text.find(u'%');
        const std::size_t end = begin == text.npos ? text.npos : text.find(u'%', begin + 1);
        if (end == text.npos) break;
        expanded += text.substr(0, begin);
        const string16_t name(text.substr(begin + 1, end - begin - 1));
        if (const winapi::DWORD size = winapi::GetEnvironmentVariableW(name.c_str(), nullptr, 0)) {
            string16_t value(size, u'\0');
            value.resize(winapi::GetEnvironmentVariableW(name.c_str(), value.data(), size));
            if (value.empty()) return tuva::eUnspecifiedError;
            expanded += value;
        } else if (winapi::GetLastError() == winapi::ERROR_ENVVAR_NOT_FOUND) {
            expanded += text.substr(begin, end + 1 - begin);
        } else {
            return tuva::eUnspecifiedError;
        }
        text.remove_prefix(end + 1);
    }
    expanded += text;
    return tuva::sOk;
}

// Returns the text after the configuration file's byte order mark, with expanded variables.
string16_t ReadConfiguredFolder(std::u16string_view config) {
    constexpr std::uint64_t kMarkSize = 2, kLargest = 65536;
    using namespace tuva::filesystem;
    tuva::InterfacePtr<tuva::IIO> file;
    if (Failed(File::Open(config, kRead | kShareRead, Disposition::OpenExisting, file)))
        Fail("Can't open config file");
    std::uint64_t size = 0;
    if (Failed(file->GetSize(size)) || size < kMarkSize || size > kLargest) Fail("Invalid config file size");
    if (Failed(file->Seek(tuva::SeekOrigin::Begin, kMarkSize, nullptr))) Fail("Failed to seek config file");
    string16_t text((size - kMarkSize) / sizeof(char16_t), u'\0');
    const auto bytes = static_cast<std::uint32_t>(text.size() * sizeof(char16_t));
    std::uint32_t read = 0;
    if (Failed(file->Read(text.data(), bytes, read)) || read != bytes) Fail("Failed to read config file");
    string16_t folder;
    if (Failed(ExpandEnvironmentReferences(text, folder)))
        Fail("Failed to expand environment variables in config");
    return folder;
}

// Returns `std::nullopt` if there is no configuration file.
std::optional<string16_t> ReadConfiguredPath() {
    string16_t config;
    if (Failed(PathBesideModule(kConfigName, config))) Fail("Can't get crypto_ssl module path");
    if (IsDirectoryOrReparsePoint(config) != tuva::sOk) return std::nullopt;

    string16_t path = ReadConfiguredFolder(config);
    tuva::filesystem::PathAppend(path, kLibraryName);
    const result_t plain = IsDirectoryOrReparsePoint(path);
    if (plain != tuva::sOk)
        Fail("Config file contains invalid path: '" + PathText(path) + "'. Error: " + CodeText(plain));
    return path;
}

string16_t GetModulePath() {
    if (auto configured = ReadConfiguredPath()) return *configured;
    string16_t path;
    const result_t found = PathBesideModule(kLibraryName, path);
    if (Failed(found)) Fail("Can't get crypto_ssl module path: " + CodeText(found));
    return path;
}

}  // namespace

std::shared_ptr<CryptoSslLoader> CryptoSslLoader::Instance() {
    static winapi::PerProcess<std::shared_ptr<CryptoSslLoader>> kept;
    return kept.Get([] { return std::make_shared<CryptoSslLoader>(); });
}

CryptoSslLoader::CryptoSslLoader() : machine_(winapi::Machine::Generation()) {}

CryptoSslLoader::~CryptoSslLoader() {
    // When the process ends, the machine may be destroyed first, together with the library.
    if (module_.load() != winapi::HMODULE{} && machine_ == winapi::Machine::Generation())
        winapi::FreeLibrary(module_);
}

void CryptoSslLoader::EnsureLoaded() {
    std::scoped_lock lock(mutex_);
    if (module_.load() != winapi::HMODULE{}) return;
    const string16_t path = GetModulePath();
    const winapi::HMODULE module = winapi::LoadLibraryW(path.c_str());
    if (module == winapi::HMODULE{})
        Fail("Can't load crypto_ssl module: '" + PathText(path) + "'. Error: " + LastErrorText());
    module_ = module;
}

winapi::FARPROC CryptoSslLoader::Find(const char* name) noexcept {
    try {
        if (module_.load() == winapi::HMODULE{}) EnsureLoaded();
        const winapi::FARPROC function = winapi::GetProcAddress(module_, name);
        if (!function) Fail("Can't resolve address of '" + std::string(name) + "': " + LastErrorText());
        return function;
    } catch (const std::exception&) {
        return nullptr;  // `LastFailure` returns the reason
    }
}

std::string CryptoSslLoader::LastFailure() {
    std::scoped_lock lock(failureMutex);
    return lastLoaderFailure;
}

}  // namespace huxwend_common
