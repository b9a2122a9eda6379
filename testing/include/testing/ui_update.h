// An update of the user interface's files, as the vendor prepares it.
#pragma once

#include <map>
#include <string>
#include <vector>

namespace vesp {

using NamedFiles = std::map<std::string, std::string>;  // contents by name

std::string MakeZip(const NamedFiles& files);
std::string Sha256(std::string_view bytes);  // in lower-case hexadecimal

struct UiUpdate {
    std::string Archive() const { return MakeZip(newFiles); }
    std::string Index() const;  // contents of index.json

    NamedFiles oldFiles;  // to which the update applies
    NamedFiles newFiles;
    std::string source = "https://ui.norvane.example/data.zip";
    std::string rules = "[]";
};

}  // namespace vesp
