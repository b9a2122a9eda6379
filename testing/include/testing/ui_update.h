// An update of the user interface's files, as its maker prepares it.
#pragma once

#include <map>
#include <string>
#include <vector>

namespace vesp {

using NamedFiles = std::map<std::string, std::string>;  // contents by their names

std::string MakeZip(const NamedFiles& files);
std::string Sha256(std::string_view bytes);  // in hexadecimal, small letters

struct UiUpdate {
    std::string Archive() const { return MakeZip(newFiles); }
    std::string Index() const;  // index.json

    NamedFiles oldFiles;  // that it is made for
    NamedFiles newFiles;
    std::string source = "https://ui.norvane.example/data.zip";
    std::string rules = "[]";
};

}  // namespace vesp
