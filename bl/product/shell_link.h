#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "winapi/shell.h"

namespace bl::product {

// Reads and changes a shortcut file. The thread must have initialized COM. All functions throw on failure.
class ShellLink {
public:
    explicit ShellLink(std::u16string_view path);

    tuva::string16_t GetShellLinkRawPath() const;  // with unexpanded variables
    void SetTarget(const tuva::string16_t& target);
    void SetDescription(const tuva::string16_t& description);
    void Save();

private:
    const tuva::string16_t path_;
    tuva::InterfacePtr<winapi::IShellLinkW> link_;
    tuva::InterfacePtr<winapi::IPersistFile> file_;
};

}  // namespace bl::product
