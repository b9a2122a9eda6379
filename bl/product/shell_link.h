// A shortcut file, through the shell.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "winapi/shell.h"

namespace bl::product {

// The thread has to have entered an apartment. Everything throws for a failure.
class ShellLink {
public:
    explicit ShellLink(std::u16string_view path);  // loads it

    tuva::string16_t GetShellLinkRawPath() const;  // with its variables
    void SetTarget(const tuva::string16_t& target);
    void SetDescription(const tuva::string16_t& description);
    void Save();

private:
    const tuva::string16_t path_;
    tuva::InterfacePtr<winapi::IShellLinkW> link_;
    tuva::InterfacePtr<winapi::IPersistFile> file_;
};

}  // namespace bl::product
