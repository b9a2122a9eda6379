#include "winapi/installer_patches.h"

#include <charconv>
#include <deque>
#include <utility>

#include "installer_entries.h"
#include "kernel.h"

namespace winapi {
namespace {

using Fields = std::vector<std::u16string>;  // an empty text is null

constexpr std::size_t kCodeLength = kInstallerCodeSize - 1;
constexpr char kRevision[] = "summary.9";
constexpr char16_t kPatchesKey[] = u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Installer\\Patches";
constexpr char16_t kCacheFolder[] = u"C:\\Windows\\Installer";

struct InstallerObject : Object {};

struct Record final : InstallerObject {
    explicit Record(Fields all) : fields(std::move(all)) {}
    std::string Describe() const override { return "Installer record"; }
    bool Has(UINT field) const { return field >= 1 && field <= fields.size(); }
    std::u16string Get(UINT field) const { return Has(field) ? fields[field - 1] : u""; }

    Fields fields;
};

struct Database final : InstallerObject {
    std::string Describe() const override { return "Installer database " + ToUtf8(path); }

    std::u16string path;
    PatchPackage package;
};

struct Summary final : InstallerObject {
    std::string Describe() const override { return "Installer summary"; }

    std::u16string revision;
};

struct Query final : InstallerObject {
    std::string Describe() const override { return "Installer view"; }

    std::vector<PatchPackage::Row> rows;
    bool byProduct = false;
    std::optional<std::deque<std::u16string>> found;  // set when the view is executed
};

thread_local Fields lastError;

template <class T>
std::shared_ptr<T> Use(MSIHANDLE handle) {
    return Parts().handles.Find<T>(handle).object;
}

MSIHANDLE Open(std::shared_ptr<InstallerObject> object, const char* opener) {
    return Parts().handles.Add<MSIHANDLE>(std::move(object), 0, opener);
}

std::u16string Decimal(std::int64_t number) {
    return ToUtf16(std::to_string(number));
}

UINT FailWithRecord(UINT error, std::u16string_view about) {
    lastError = {Decimal(error), std::u16string(about)};
    return error;
}

UINT SetField(MSIHANDLE handle, UINT field, std::u16string_view value) {
    const auto record = Use<Record>(handle);
    if (!record) return ERROR_INVALID_HANDLE;
    if (!record->Has(field)) return ERROR_INVALID_PARAMETER;
    record->fields[field - 1] = value;
    return ERROR_SUCCESS;
}

std::optional<std::string> ReadFileOf(std::u16string_view path) {
    std::optional<std::string> bytes;
    DiskError([&] {
        if (Parts().files.Exists(path)) bytes = Parts().files.Read(path);
    });
    return bytes;
}

std::string RowName(std::size_t row, std::string_view column) {
    return "patch." + std::to_string(row) + "." + std::string(column);
}

// Returns the patch codes, one after another.
std::u16string PatchesOf(std::u16string_view productKey) {
    return Parts().registry.GetText(productKey, u"Patches").value_or(u"");
}

// A patch counts as applied as soon as a product lists it, so the products' lists are updated last.
UINT Apply(std::u16string_view path) {
    const auto bytes = ReadFileOf(path);
    if (!bytes) return ERROR_PATCH_PACKAGE_OPEN_FAILED;
    const auto package = ReadPatchPackage(*bytes);
    const std::u16string code = package ? package->revision.substr(0, kCodeLength) : u"";
    if (!IsInstallerCode(code) || code.find_first_not_of(u"{-}0123456789ABCDEFabcdef") != code.npos)
        return ERROR_PATCH_PACKAGE_INVALID;
    std::vector<std::u16string> products;
    for (const auto& row : package->rows)
        if (auto key = KeyOfInstalledProduct(row.productCode); !key.empty()) products.push_back(key);
    if (products.empty()) return ERROR_PATCH_TARGET_NOT_FOUND;

    const DWORD refused = DiskError([&] {
        const std::u16string copy = kCacheFolder + (u"\\" + code) + u".msp";
        Parts().files.Write(copy, *bytes);
        Parts().registry.SetText(kPatchesKey, code, copy);
        for (const std::u16string& product : products)
            if (const std::u16string known = PatchesOf(product); known.find(code) == known.npos)
                Parts().registry.SetText(product, u"Patches", known + code);
    });
    return refused ? ERROR_INSTALL_FAILURE : ERROR_SUCCESS;
}

// Failing to write the log doesn't undo the patch.
void Log(std::u16string_view package, std::u16string_view commandLine, UINT result) {
    const std::u16string file = InstallerLogFile();
    if (file.empty()) return;
    DiskError([&] {
        Parts().files.Write(file, "Patch: " + ToUtf8(package) + "\r\nCommand line: " + ToUtf8(commandLine) +
                                      "\r\nResult: " + std::to_string(result) + "\r\n");
    });
}

std::shared_ptr<std::atomic<int>> Installations() {
    static PerMachine<std::shared_ptr<std::atomic<int>>> count;
    return count.Get([] { return std::make_shared<std::atomic<int>>(0); });
}

}  // namespace

UINT MsiCloseHandle(MSIHANDLE handle) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    return handle == MSIHANDLE{} || CloseAs<InstallerObject>(handle) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE;
}

// --- Records ------------------------------------------------------------------------------------------

MSIHANDLE MsiCreateRecord(UINT fields) {
    if (Enter(__func__) || fields > 0xFFFF) return {};
    return Open(std::make_shared<Record>(Fields(fields)), __func__);
}

int MsiRecordGetInteger(MSIHANDLE handle, UINT field) {
    const auto record = Enter(__func__) ? nullptr : Use<Record>(handle);
    const std::string text = record ? ToUtf8(record->Get(field)) : "";
    int value = MSI_NULL_INTEGER;
    const char* const end = text.data() + text.size();
    return std::from_chars(text.data(), end, value).ptr == end ? value : MSI_NULL_INTEGER;
}

UINT MsiRecordSetInteger(MSIHANDLE record, UINT field, int value) {
    if (const DWORD error = Enter(__func__)) return error;
    return SetField(record, field, value == MSI_NULL_INTEGER ? u"" : Decimal(value));
}

UINT MsiRecordGetStringW(MSIHANDLE handle, UINT field, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto record = Use<Record>(handle);
    return record ? AnswerText(record->Get(field), buffer, size) : ERROR_INVALID_HANDLE;
}

UINT MsiRecordSetStringW(MSIHANDLE record, UINT field, const WCHAR* value) {
    if (const DWORD error = Enter(__func__)) return error;
    return SetField(record, field, View(value));
}

UINT MsiFormatRecordW(MSIHANDLE, MSIHANDLE handle, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto record = Use<Record>(handle);
    if (!record) return ERROR_INVALID_HANDLE;
    std::u16string text;
    for (UINT field = 1; record->Has(field); ++field)
        text += Decimal(field) + u": " + record->Get(field) + u" ";
    return AnswerText(text, buffer, size);
}

MSIHANDLE MsiGetLastErrorRecord() {
    if (Enter(__func__) || lastError.empty()) return {};
    return Open(std::make_shared<Record>(std::exchange(lastError, {})), __func__);
}

// --- Packages -----------------------------------------------------------------------------------------

UINT MsiOpenDatabaseW(const WCHAR* path, const WCHAR* mode, MSIHANDLE* handle) {
    lastError.clear();
    if (const DWORD error = Enter(__func__, View(path))) return error;
    if (!path || !handle || reinterpret_cast<std::uintptr_t>(mode) != MSIDBOPEN_PATCHFILE)
        return ERROR_INVALID_PARAMETER;
    const auto bytes = ReadFileOf(path);
    if (!bytes) return FailWithRecord(ERROR_OPEN_FAILED, path);
    auto package = ReadPatchPackage(*bytes);
    if (!package) return FailWithRecord(ERROR_INSTALL_PACKAGE_INVALID, path);
    const auto database = std::make_shared<Database>();
    database->path = path;
    database->package = std::move(*package);
    *handle = Open(database, __func__);
    return ERROR_SUCCESS;
}

UINT MsiGetSummaryInformationW(MSIHANDLE from, const WCHAR*, UINT updates, MSIHANDLE* handle) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto database = Use<Database>(from);
    if (!database) return ERROR_INVALID_HANDLE;
    if (updates != 0 || !handle) return ERROR_INVALID_PARAMETER;
    const auto summary = std::make_shared<Summary>();
    summary->revision = database->package.revision;
    *handle = Open(summary, __func__);
    return ERROR_SUCCESS;
}

UINT MsiSummaryInfoGetPropertyW(MSIHANDLE handle, UINT property, UINT* type, int*, FILETIME*, WCHAR* buffer,
                                DWORD* size) {
    constexpr UINT kEmptyType = 0, kTextType = 30;
    if (const DWORD error = Enter(__func__)) return error;
    const auto summary = Use<Summary>(handle);
    if (!summary) return ERROR_INVALID_HANDLE;
    if (type) *type = property == PID_REVNUMBER ? kTextType : kEmptyType;
    return AnswerText(property == PID_REVNUMBER ? summary->revision : u"", buffer, size);
}

UINT MsiDatabaseOpenViewW(MSIHANDLE from, const WCHAR* text, MSIHANDLE* handle) {
    const std::u16string byFamily = u"SELECT Sequence FROM MsiPatchSequence WHERE PatchFamily=?";
    lastError.clear();
    if (const DWORD error = Enter(__func__, View(text))) return error;
    const auto database = Use<Database>(from);
    if (!database) return ERROR_INVALID_HANDLE;
    if (!handle) return ERROR_INVALID_PARAMETER;
    const auto query = std::make_shared<Query>();
    query->byProduct = View(text) == byFamily + u" AND ProductCode=?";
    if (!query->byProduct && View(text) != byFamily)
        return FailWithRecord(ERROR_BAD_QUERY_SYNTAX, View(text));
    query->rows = database->package.rows;
    *handle = Open(query, __func__);
    return ERROR_SUCCESS;
}

UINT MsiViewExecute(MSIHANDLE view, MSIHANDLE given) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto query = Use<Query>(view);
    const auto parameters = given == MSIHANDLE{} ? std::make_shared<Record>(Fields()) : Use<Record>(given);
    if (!query || !parameters) return ERROR_INVALID_HANDLE;
    query->found.emplace();
    for (const auto& [family, product, sequence] : query->rows)
        if (family == parameters->Get(1) && (!query->byProduct || product == parameters->Get(2)))
            query->found->push_back(sequence);
    return ERROR_SUCCESS;
}

UINT MsiViewFetch(MSIHANDLE view, MSIHANDLE* record) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto query = Use<Query>(view);
    if (!query) return ERROR_INVALID_HANDLE;
    if (!record) return ERROR_INVALID_PARAMETER;
    if (!query->found) return ERROR_FUNCTION_FAILED;
    if (query->found->empty()) return ERROR_NO_MORE_ITEMS;
    *record = Open(std::make_shared<Record>(Fields{query->found->front()}), __func__);
    query->found->pop_front();
    return ERROR_SUCCESS;
}

// --- Patches ------------------------------------------------------------------------------------------

UINT MsiEnumPatchesW(const WCHAR* productCode, DWORD index, WCHAR* patchCode, WCHAR* transforms,
                     DWORD* size) {
    if (const DWORD error = Enter(__func__, View(productCode))) return error;
    if (!IsInstallerCode(View(productCode)) || !patchCode) return ERROR_INVALID_PARAMETER;
    const std::u16string product = KeyOfInstalledProduct(productCode);
    if (product.empty()) return ERROR_UNKNOWN_PRODUCT;
    const std::u16string patches = PatchesOf(product);
    if (index >= patches.size() / kCodeLength) return ERROR_NO_MORE_ITEMS;
    CopyText(patches.substr(index * kCodeLength, kCodeLength), patchCode, kInstallerCodeSize);
    return AnswerText(u"", transforms, size);  // packages have no transforms
}

UINT MsiGetPatchInfoW(const WCHAR* patchCode, const WCHAR* property, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__, View(patchCode))) return error;
    if (!IsInstallerCode(View(patchCode))) return ERROR_INVALID_PARAMETER;
    const auto copy = Parts().registry.GetText(kPatchesKey, patchCode);
    if (!copy) return ERROR_UNKNOWN_PRODUCT;
    return View(property) == u"LocalPackage" ? AnswerText(*copy, buffer, size) : ERROR_UNKNOWN_PROPERTY;
}

UINT MsiApplyPatchW(const WCHAR* package, const WCHAR*, int, const WCHAR* commandLine) {
    const auto busy = KeepInstallerBusy();
    UINT result = Enter(__func__, View(package));
    if (result == ERROR_SUCCESS || result == ERROR_SUCCESS_REBOOT_INITIATED ||
        result == ERROR_SUCCESS_REBOOT_REQUIRED || result == ERROR_SUCCESS_RESTART_REQUIRED) {
        if (const UINT error = Apply(View(package))) result = error;
    }
    Log(View(package), View(commandLine), result);
    return result;
}

std::vector<Export> InstallerOrdinals() {
    return {{"#8", &MsiCloseHandle},
            {"#17", &MsiCreateRecord},
            {"#32", &MsiDatabaseOpenViewW},
            {"#48", &MsiGetLastErrorRecord},
            {"#78", &MsiGetSummaryInformationW},
            {"#92", &MsiOpenDatabaseW},
            {"#116", &MsiRecordGetInteger},
            {"#118", &MsiRecordGetStringW},
            {"#121", &MsiRecordSetInteger},
            {"#125", &MsiRecordSetStringW},
            {"#141", &MsiSetInternalUI},
            {"#150", &MsiSummaryInfoGetPropertyW},
            {"#159", &MsiViewExecute},
            {"#160", &MsiViewFetch},
            {"#169", &MsiEnableLogW},
            {"#171", &MsiFormatRecordW},
            {"#175", &MsiApplyPatchW},
            {"#179", &MsiGetPatchInfoW},
            {"#181", &MsiEnumPatchesW}};
}

// --- Access for tests and the host --------------------------------------------------------------------

std::string MakePatchPackage(const PatchPackage& package) {
    ImageFile image{.values = {{kRevision, ToUtf8(package.revision)}}};
    for (std::size_t row = 0; const auto& [family, product, sequence] : package.rows) {
        image.values[RowName(row, "family")] = ToUtf8(family);
        image.values[RowName(row, "product")] = ToUtf8(product);
        image.values[RowName(row++, "sequence")] = ToUtf8(sequence);
    }
    return MakeImageFile(image);
}

std::optional<PatchPackage> ReadPatchPackage(std::string_view bytes) {
    ImageFile image;
    if (!ReadImageFile(bytes, image) || !image.values.contains(kRevision)) return std::nullopt;
    PatchPackage package{ToUtf16(image.values[kRevision])};
    for (std::size_t row = 0; image.values.contains(RowName(row, "family")); ++row) {
        const auto cell = [&](std::string_view column) {
            return ToUtf16(image.values[RowName(row, column)]);
        };
        package.rows.push_back({cell("family"), cell("product"), cell("sequence")});
    }
    return package;
}

std::shared_ptr<void> KeepInstallerBusy() {
    const auto count = Installations();
    ++*count;
    return {count.get(), [count](void*) { --*count; }};
}

bool IsInstallerBusy() {
    return *Installations() != 0;
}

}  // namespace winapi
