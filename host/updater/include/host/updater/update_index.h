// What a source of updates offers. A source is a folder or a web site with
//
//   index/u1313g.xml        the index; the updater's settings name it
//   index/u1313g.xml.sig    the publisher's detached CMS signature over it, in DER
//   files/<SHA-256>         each file, under its hash in lower case
//
//   <update successPeriod="120" failurePeriod="20" date="2026-01-05 09:00:00">
//     <component name="VESP">
//       <file name="vesp.xms" folder="bases" size="12" sha256="..." actions="restart_gui" delay="60"
//       hotfix="A"/>
//     </component>
//   </update>
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tuva/string.h"

namespace host::updater {

inline constexpr std::size_t kLargestIndex = 1 << 20;
inline constexpr char16_t kSignatureSuffix[] = u".sig";

enum class Folder { Bases, Data, Patches, Product };

struct UpdateFile {
    tuva::string16_t name;
    Folder folder = Folder::Bases;
    std::uint64_t size = 0;
    std::string sha256;
    tuva::string16_t actions;        // "restart_service"
    std::uint64_t restartDelay = 0;  // in seconds
    tuva::string16_t hotfix;         // the file is a binary of this hotfix
};

struct Component {
    tuva::string16_t name;
    std::vector<UpdateFile> files;
};

struct UpdateIndex {
    std::vector<Component> components;
    std::uint32_t successPeriod = 0,
                  failurePeriod = 0;  // minutes until the next run; 0: the source has no wish
    tuva::string16_t date;            // the maker's statistics take any text
};

// As tuva::FormatDateTime writes it, so the later date is the greater text. Empty, and so the oldest, when it
// is anything else.
tuva::string16_t DateOf(const UpdateIndex& index);

// Both throw for an index that is too large, for a name of a component or hotfix that has more than letters,
// digits, "_" and "-", for a file name that could be a path, for actions in more than a line, and for a
// component or file that stands twice.
UpdateIndex ReadIndex(const std::string& text);
std::string WriteIndex(const UpdateIndex& index);

tuva::string16_t LocationOf(const UpdateFile& file);  // within the source

}  // namespace host::updater
