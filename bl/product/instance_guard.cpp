#include "instance_guard.h"

#include "bl/core/product_info.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/principals.h"
#include "tuva/windows/scrambled_name.h"
#include "winapi/files.h"
#include "winapi/sync.h"

namespace bl::product {
namespace {

using namespace winapi;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;
using tuva::windows::Handle;

Handle OpenGuardFile(std::u16string_view name, std::u16string_view salt, std::uint32_t session) {
    string16_t file = tuva::ScrambleName(u"QMX.Mutex." + string16_t(name) + u"Mutex", salt);
    if (session != kNoSession) file += tuva::ToString16(session);
    string16_t path = product_info::GetProductInfo().ReadEnvironmentValue(u"DataRoot");
    tuva::filesystem::PathAppend(path, file);
    return Handle(CreateFileW(path.c_str(), GENERIC_READ | GENERIC_WRITE,
                              FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr, OPEN_ALWAYS,
                              FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE,
                              {}));
}

// Returns the name in the file, or a new one if the file is empty.
string8_t GetMutexName(const Handle& file) {
    char text[256];
    DWORD size = 0;
    if (ReadFile(file.get(), text, sizeof(text), &size, nullptr) && size != 0) return {text, size};
    return "Global\\" + tuva::FormatGuid(tuva::NewGuid());
}

bool Overwrite(const Handle& file, std::string_view text) {
    DWORD written = 0;
    return SetFilePointerEx(file.get(), 0, nullptr, FILE_BEGIN) && SetEndOfFile(file.get()) &&
           WriteFile(file.get(), text.data(), static_cast<DWORD>(text.size()), &written, nullptr) &&
           written == text.size();
}

}  // namespace

result_t CreateInstanceGuard(std::u16string_view name, std::u16string_view salt, std::uint32_t session,
                             GuiInstanceGuard& guard) {
    Handle file = OpenGuardFile(name, salt, session);
    if (!file) return tuva::sOk;
    const string8_t mutexName = GetMutexName(file);

    // Programs of all users open the mutex.
    const auto everyone = tuva::security::SecurityAttributesForWellKnownSid(WinWorldSid, GENERIC_ALL, false);
    if (!everyone.get()) return tuva::eUnexpected;
    Handle mutex(CreateMutexA(everyone.get(), TRUE, mutexName.c_str()));
    if (!mutex || GetLastError() == ERROR_ALREADY_EXISTS) return tuva::windows::ResultCodeFromLastError();
    if (!Overwrite(file, mutexName)) return tuva::eUnexpected;
    guard = {std::move(file), std::move(mutex)};
    return tuva::sOk;
}

result_t CreateGuiInstanceGuard(std::uint32_t session, GuiInstanceGuard& guard) {
    const auto& product = product_info::GetProductInfo();
    return CreateInstanceGuard(product.companyShortName + u".GUI", product.uiBaseName, session, guard);
}

}  // namespace bl::product
