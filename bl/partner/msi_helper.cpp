#include "msi_helper.h"

#include "tuva/exception.h"
#include "winapi/base.h"
#include "winapi/com.h"

namespace bl::partner {
namespace {

using tuva::Check;
using tuva::string16_t;

constexpr std::size_t kMostProducts = 3;
constexpr int kMostRetries = 10;
constexpr std::uint32_t kRetryPauseMs = 200;

void CheckInstaller(winapi::UINT error, std::source_location where = std::source_location::current()) {
    if (error != winapi::ERROR_SUCCESS) Check(tuva::windows::ResultCodeFromSystemError(error), where);
}

struct MultithreadedCom {
    MultithreadedCom() { Check(winapi::CoInitializeEx(nullptr, winapi::COINIT_MULTITHREADED) >= 0); }
    MultithreadedCom(const MultithreadedCom&) = delete;
    ~MultithreadedCom() { winapi::CoUninitialize(); }
};

}  // namespace

void MsiHelper::EnsureLoaded() {
    std::scoped_lock lock(loading_);
    if (module_) return;
    tuva::windows::Module module(winapi::LoadLibraryW(u"msi.dll"));
    if (!module) throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromLastError());
    Check(tuva::windows::GetModuleSymbol(module.get(), "MsiEnumRelatedProductsW", enumRelatedProducts_));
    for (const char* name : {"MsiConfigureProductExW", "MsiEnableLogW", "MsiSetInternalUI"}) {
        winapi::FARPROC unused;
        Check(tuva::windows::GetModuleSymbol(module.get(), name, unused));
    }
    Check(tuva::windows::GetModuleSymbol(module.get(), "MsiGetProductInfoW", getProductInfo_));
    module_ = std::move(module);
}

std::vector<string16_t> MsiHelper::GetProductCodes(const char16_t* upgradeCode) {
    Check(upgradeCode != nullptr);
    EnsureLoaded();
    TUVA_TRACE(tracer_.get(), 700) << "GetProductCodes: upgradeCode = " << upgradeCode;
    std::vector<string16_t> codes;
    for (int retries = 0; codes.size() < kMostProducts && retries < kMostRetries;) {
        char16_t code[winapi::kInstallerCodeSize] = {};
        const winapi::UINT error = enumRelatedProducts_(upgradeCode, 0, codes.size(), code);
        if (error == winapi::ERROR_NO_MORE_ITEMS) {
            if (!codes.empty() || stop_.Wait(kRetryPauseMs) == tuva::sOk) break;
            ++retries;
            continue;
        }
        CheckInstaller(error);
        // Outside the trace, because failures must not depend on the trace level.
        const string16_t version = GetProductProperty(codes.emplace_back(code), u"VersionMajor");
        TUVA_TRACE(tracer_.get(), 700)
            << "GetProductCodes: productCode = " << codes.back() << ", version = " << version;
    }
    Check(!codes.empty());
    return codes;
}

string16_t MsiHelper::GetProductProperty(const string16_t& productCode, const char16_t* property) {
    EnsureLoaded();
    const MultithreadedCom com;
    winapi::DWORD length = 0;
    CheckInstaller(getProductInfo_(productCode.c_str(), property, nullptr, &length));
    string16_t value(++length, u'\0');
    CheckInstaller(getProductInfo_(productCode.c_str(), property, value.data(), &length));
    value.resize(length);
    return value;
}

}  // namespace bl::partner
