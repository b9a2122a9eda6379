// Wrappers for the functions and handles of "msi.dll".
#pragma once

#include "msi_api.h"
#include "tuva/exception.h"
#include "tuva/windows/library.h"

namespace bl::patches {

// The loaded library. The constructor throws if a function is missing.
class MsiLibrary {
    const tuva::windows::Module module_;

    template <class Function>
    Function* Bind(std::uintptr_t ordinal) const {
        Function* function = nullptr;
        tuva::Check(
            tuva::windows::GetModuleSymbol(module_.get(), reinterpret_cast<const char*>(ordinal), function));
        return function;
    }

public:
    explicit MsiLibrary(tuva::windows::Module module) : module_(std::move(module)) {}

#define MSI_IMPORT(name, ordinal) decltype(&winapi::name) const name = Bind<decltype(winapi::name)>(ordinal)
    MSI_IMPORT(MsiCloseHandle, 8);
    MSI_IMPORT(MsiCreateRecord, 17);
    MSI_IMPORT(MsiDatabaseOpenViewW, 32);
    MSI_IMPORT(MsiGetLastErrorRecord, 48);
    MSI_IMPORT(MsiGetSummaryInformationW, 78);
    MSI_IMPORT(MsiOpenDatabaseW, 92);
    MSI_IMPORT(MsiRecordGetInteger, 116);
    MSI_IMPORT(MsiRecordGetStringW, 118);
    MSI_IMPORT(MsiRecordSetInteger, 121);
    MSI_IMPORT(MsiRecordSetStringW, 125);
    MSI_IMPORT(MsiSetInternalUI, 141);
    MSI_IMPORT(MsiSummaryInfoGetPropertyW, 150);
    MSI_IMPORT(MsiViewExecute, 159);
    MSI_IMPORT(MsiViewFetch, 160);
    MSI_IMPORT(MsiEnableLogW, 169);
    MSI_IMPORT(MsiFormatRecordW, 171);
    MSI_IMPORT(MsiApplyPatchW, 175);
    MSI_IMPORT(MsiGetPatchInfoW, 179);
    MSI_IMPORT(MsiEnumPatchesW, 181);
#undef MSI_IMPORT
};

// `api` keeps the library loaded.
struct MsiContext {
    tuva::InterfacePtr<IMsiApi> api;
    const MsiLibrary& library;
};

tuva::InterfacePtr<IMsiDatabase> OpenMsiDatabase(const MsiContext& context, const tuva::string16_t& path,
                                                 std::uintptr_t persistMode);
tuva::InterfacePtr<IMsiRecord> CreateMsiRecord(const MsiContext& context, std::uint32_t fields);

}  // namespace bl::patches
