// Interface of "cbi.dll" in the product's folder. The library owns the texts and lists that a block points
// to.
#pragma once

#include <array>

#include "tuva/vector.h"

namespace custom_build {

inline constexpr char16_t kLibraryName[] = u"cbi.dll";
inline constexpr char kPrimarySlot[] = "Primary";

// Version of the records' layout.
struct CustomBuildInfoVersion {
    std::uint32_t major = 0, minor = 0;

    bool operator==(const CustomBuildInfoVersion&) const = default;
};
inline constexpr CustomBuildInfoVersion kVersion{21, 26};

struct AppInfoBlock {
    template <class Item>
    struct List {
        const Item* items = nullptr;
        std::uint32_t count = 0;
    };
    struct Numbers {
        std::uint32_t first, second;
    };
    template <std::size_t kCount>
    struct Texts {
        std::uint32_t number;
        std::array<const char*, kCount> texts;
    };
    struct TextsWithOption : Texts<2> {
        std::uint32_t option;
    };

    const char* name = nullptr;
    std::uint32_t number = 0;
    std::uint32_t year = 0, month = 0, day = 0;
    std::uint32_t kind = 0;
    std::uint32_t applicationId = 0;
    const char* text1 = nullptr;
    const char* text2 = nullptr;
    std::uint32_t flag = 0;
    List<Numbers> list1;
    List<Numbers> list2;
    List<TextsWithOption> list3;
    List<Texts<6>> list4;
    List<Texts<1>> list5;
};

struct CustomBuildInfoRecord {
    tuva::string8_t productType;
    tuva::string8_t locale;  // empty: any
    AppInfoBlock appInfo;    // for unreleased builds
    tuva::string8_t reserved1;
    AppInfoBlock releaseAppInfo;
    tuva::string8_t reserved2;
    tuva::vector_t<tuva::string8_t> reserved3;
    tuva::string8_t slotId = kPrimarySlot;
};
using Records = tuva::vector_t<CustomBuildInfoRecord>;

// Type of the exported function GetAPIs.
using GetAPIs = bool(const tuva::string16_t* dataFolder, Records* records, CustomBuildInfoVersion* version);

}  // namespace custom_build
