// The index of an update source. A source is a folder or a website with these files:
//
//   index/u1313g.xml        the index, as named in the updater's settings
//   index/u1313g.xml.sig    the publisher's detached CMS signature of the index, in DER
//   files/<SHA-256>         each file, named by its lowercase hash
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
    tuva::string16_t actions;        // such as "restart_service"
    std::uint64_t restartDelay = 0;  // in seconds
    tuva::string16_t hotfix;         // the hotfix to which this binary belongs
};

struct Component {
    tuva::string16_t name;
    std::vector<UpdateFile> files;
};

struct UpdateIndex {
    std::vector<Component> components;
    std::uint32_t successPeriod = 0,
                  failurePeriod = 0;  // minutes until the next run; ignored unless both are set
    tuva::string16_t date;            // any text; statistics send it unchanged
};

// Returns the date if it has the format of tuva::FormatDateTime, so that later dates compare greater.
// Otherwise returns an empty text, the oldest date.
tuva::string16_t DateOf(const UpdateIndex& index);

// Both throw if the index is too large or repeats a component or file, if a file name could be a path, if
// actions contain control characters, and if other names contain more than letters, digits, "_", and "-".
UpdateIndex ReadIndex(const std::string& text);
std::string WriteIndex(const UpdateIndex& index);

tuva::string16_t LocationOf(const UpdateFile& file);  // relative to the source

}  // namespace host::updater
