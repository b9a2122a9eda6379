#include "shell_link.h"

#include "tuva/exception.h"

namespace bl::product {
namespace {

void CheckHresult(winapi::HRESULT result) {
    if (result < 0) throw tuva::CheckResultFailedException(tuva::Result(static_cast<std::uint32_t>(result)));
}

}  // namespace

ShellLink::ShellLink(std::u16string_view path) : path_(path) {
    using namespace winapi;
    constexpr DWORD kAnyServer = 0x17;
    CheckHresult(CoCreateInstance(CLSID_ShellLink, nullptr, kAnyServer, IShellLinkW::kIid, link_.PutVoid()));
    tuva::Check(link_->QueryInterface(IPersistFile::kIid, file_.PutVoid()) == S_OK);
    CheckHresult(file_->Load(path_.c_str(), STGM_READWRITE));
}

tuva::string16_t ShellLink::GetShellLinkRawPath() const {
    constexpr int kAttempts = 5;
    tuva::string16_t target(260, 0);
    for (int attempt = 1;; ++attempt) {
        const winapi::HRESULT result =
            link_->GetPath(target.data(), static_cast<int>(target.size()), nullptr, winapi::SLGP_RAWPATH);
        if (result != winapi::E_INSUFFICIENT_BUFFER || attempt == kAttempts) {
            CheckHresult(result);
            return target.c_str();
        }
        target.resize(target.size() * 2);
    }
}

void ShellLink::SetTarget(const tuva::string16_t& target) {
    CheckHresult(link_->SetPath(target.c_str()));
}
void ShellLink::SetDescription(const tuva::string16_t& description) {
    CheckHresult(link_->SetDescription(description.c_str()));
}
void ShellLink::Save() {
    CheckHresult(file_->Save(path_.c_str(), true));
}

}  // namespace bl::product
