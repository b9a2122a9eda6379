// Queries Windows Installer about products. Failures throw.
#pragma once

#include <mutex>
#include <vector>

#include "tuva/trace.h"
#include "tuva/windows/library.h"
#include "tuva/windows/sync.h"
#include "winapi/installer.h"

namespace bl::partner {

class MsiHelper {
public:
    MsiHelper(tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop)
        : tracer_(tracer), stop_(stop) {}

    // Returns one to three codes. Waits for the first one, which an installation may still be writing.
    std::vector<tuva::string16_t> GetProductCodes(const char16_t* upgradeCode);
    tuva::string16_t GetProductProperty(const tuva::string16_t& productCode, const char16_t* property);

private:
    void EnsureLoaded();

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::windows::WaitableHandle& stop_;

    std::mutex loading_;
    tuva::windows::Module module_;  // set only if it has all functions
    decltype(winapi::MsiEnumRelatedProductsW)* enumRelatedProducts_ = nullptr;
    decltype(winapi::MsiGetProductInfoW)* getProductInfo_ = nullptr;
};

}  // namespace bl::partner
